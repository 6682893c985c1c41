/*
 * Finds the files on the disk that fit a path with wildcards and a filter, and keeps them as
 * entries to be read by index. A Search holds the filters and the queue of folders for one call of
 * find. searchFolder lists a folder and hands what it finds to examine, which queues subfolders
 * through enters and passes matches on to accept, where the listener has the last word. Entries
 * hold names relative to searchPath_, so both are replaced together by the next find, while the
 * relative path and the storage mode stay.
 */
#include "archive/disk/file_search.h"

#include "foundation/files/file_find.h"
#include "foundation/files/file_system.h"

#include <cerrno>
#include <deque>

struct FileSearch::Search {
    Search(unsigned int searchFlags, ZuItemFilterListener* asked) : flags(searchFlags), listener(asked) {}

    // A copy of the caller's flags, as find may take recurse out.
    unsigned int flags;
    ZuItemFilterListener* listener;
    ZuPtr<ZuItemFilter> names = zuCreateItemFilter();
    // Made when a pattern needs them: for paths below the base, and for whole ones.
    ZuPtr<ZuItemFilter> relativePaths;
    // Null means that no pattern of this kind was given, and examine skips the test.
    ZuPtr<ZuItemFilter> wholePaths;
    // One pattern for each folder level below the base, used only without recurse. The pattern at
    // index 0 picks among the folders in the base itself.
    std::vector<ZuString> levelPatterns;
    bool entersHidden = true;
    bool stopped = false;
    std::deque<PathInfo> waiting;

    bool has(unsigned int flag) const { return flags & flag; }
};

namespace {

ZuItemFilter& made(ZuPtr<ZuItemFilter>& filter)
{
    if (!filter)
        filter = zuCreateItemFilter();
    return *filter;
}

bool isHidden(ZuString const& relativeName, ZuStat const& stat)
{
    return relativeName.startsWith(L'.') || (stat.getAttributes() & ZuAttribute::hidden);
}

} // namespace

ZuPtr<ZuFileSearch> zuCreateFileSearch(ZuArchiveContext* context)
{
    return FileSearch::create(context, nullptr);
}

ZuPtr<FileSearch> FileSearch::create(ZuArchiveContext* context, ZuArchiveRootFolder* root)
{
    // A context that isn't the toolkit's own becomes null here, and the search then reports no
    // progress.
    return makeObject<FileSearch>(ownContext(context), root);
}

void* FileSearch::getInterface(unsigned int id)
{
    if (id == zuInterfaceNumber<ZuArchiveContext>)
        return context_ ? context_->getInterface(id) : nullptr;
    return partOf<ZuFileSearch>(this, id);
}

unsigned int FileSearch::setRelativePath(wchar_t const* path)
{
    // Null leaves the path empty and answers 0. Otherwise it ends with a slash: a full path of
    // /a/b is kept as /a/b/, and the answer is 5.
    relativePath_ = ZuString();
    if (path) {
        g_pFileSystem->getFullPathNoResolveLinks(relativePath_, path);
        if (!relativePath_.endsWith(L'/'))
            relativePath_.append(L"/");
    }
    return relativePath_.length();
}

void FileSearch::clear()
{
    searchPath_ = ZuString();
    entries_.clear();
    unlisted_.clear();
}

FileSearch::SearchItem const& FileSearch::at(unsigned int index) const
{
    // The one check of the index for the getters below. The reference holds until the next find or
    // clear.
    if (index >= entries_.size())
        throw ZuException(ZuStatus::invalidArgument);
    return entries_[index];
}

void FileSearch::getItem(unsigned int index, ZuStat& out)
{
    // The name in this stat is the one to be stored, as accept has set it; getFileName gives the
    // path on the disk.
    out = at(index).stat;
}

void FileSearch::getFileName(unsigned int index, ZuString& out)
{
    ZuString const& name = at(index).relativeName;
    // Nothing is put between the two parts, so the base has to bring its own slash: /data/ and
    // a/b.txt give /data/a/b.txt.
    out = searchPath_;
    out.append(name);
}

unsigned int FileSearch::getFileAttributes(unsigned int index)
{
    return at(index).attributes;
}

unsigned int FileSearch::find(wchar_t const* path, unsigned int flags, ZuItemFilter* filter,
                              ZuItemFilterListener* listener)
{
    if (!path)
        throw ZuException(ZuStatus::invalidArgument);
    // Comes before the path is parsed, so that a search that fails later leaves no entries of the
    // one before.
    clear();
    SearchPath const parsed = parseSearchPath(path, relativePath_, flags & ZuSearchFlag::inFolder);
    // Names are to be stored relative to climbedTo then, and no longer to the base of the search.
    // Both changes outlast this call.
    if (!parsed.climbedTo.empty() && pathStorage_ == ZU_PATH_RELATIVE_2) {
        pathStorage_ = ZU_PATH_RELATIVE;
        setRelativePath(parsed.climbedTo);
    }
    Search search(flags, listener);
    // Without recurse, enters goes only into folders that a level pattern names, so a whole path
    // without wildcards isn't looked for in the folders below as well.
    if (parsed.isAbsolute && !parsed.hasWildcards && !search.has(ZuSearchFlag::keepRecurse))
        search.flags &= ~ZuSearchFlag::recurse;
    setupFilters(search, parsed, filter);
    // Has to follow the step above, which may have dropped recurse. With recurse the folders
    // aren't picked by level, and relativePaths alone decides.
    if (parsed.namesHavePath && !search.has(ZuSearchFlag::recurse))
        search.levelPatterns = parsed.levelPatterns();
    if (search.has(ZuSearchFlag::caseSensitive))
        search.names->setFilterFlags(ZuItemFilter::caseSensitive, 0);
    searchPath_ = parsed.base;
    performSearch(search);
    return entries_.size();
}

// The nearest folders come first.
void FileSearch::performSearch(Search& search)
{
    PathInfo top;
    // The base counts as a folder on the way too, or a link back to it would be followed once
    // more.
    if (search.has(ZuSearchFlag::followLinks))
        top.way.enter(searchPath_);
    search.waiting.push_back(std::move(top));
    while (!search.waiting.empty() && !search.stopped) {
        // Moved out of the queue first, because pop_front destroys the element that searchFolder
        // still needs.
        PathInfo const folder = std::move(search.waiting.front());
        search.waiting.pop_front();
        searchFolder(search, folder);
    }
}

void FileSearch::setupFilters(Search& search, SearchPath const& path, ZuItemFilter* filter)
{
    constexpr unsigned int patterns = ZuFilterUse::includePatterns | ZuFilterUse::excludePatterns;

    if (filter) {
        unsigned int const usage = filter->getUsageMask();
        // Patterns are held back from the merge. Exclusions are sorted by their slashes in
        // addExclusion, and what to include is said by the search path, not by the filter.
        search.names->merge(filter, usage & ~patterns);
        if (usage & ZuFilterUse::excludePatterns) {
            // The patterns stand one behind the other, each with its terminator, and an empty one
            // ends the list. After *.o the pointer moves on by 3 + 1 characters.
            for (wchar_t const* pattern = filter->getExcludePattern(); pattern && *pattern;
                 pattern += ZuString::length(pattern) + 1)
                addExclusion(search, pattern, path);
        }
        bool const leftOut =
            (usage & ZuFilterUse::includeTypes) && !(filter->getIncludeFileTypes() & ZuFileType::hidden);
        bool const excluded =
            (usage & ZuFilterUse::excludeTypes) && (filter->getExcludeFileTypes() & ZuFileType::hidden);
        // Leaving hidden files out has to keep the search out of hidden folders too: the filter
        // alone would drop the folder but still let its ordinary files through.
        search.entersHidden = !leftOut && !excluded;
    }
    if (path.namesHavePath && path.names.empty())
        throw ZuException(ZuStatus::invalidArgument);
    // A pattern with a slash can't fit a bare name, so it is matched against the path below the
    // base. A plain * is not added, since it would leave nothing out.
    if (path.namesHavePath)
        made(search.relativePaths).addIncludePattern(path.names);
    else if (!path.names.empty() && !(path.names == L"*"))
        search.names->addIncludePattern(path.names);
}

void FileSearch::addExclusion(Search& search, std::wstring_view pattern, SearchPath const& path)
{
    std::wstring_view const prefix = path.prefix.view();
    // Exclusions may repeat the beginning of a relative search path. With the prefix src/, the
    // exclusion src/gen/x becomes gen/x, which is how names below the base look.
    if (!path.isAbsolute && prefix.size() >= 2 && pattern.starts_with(prefix))
        pattern.remove_prefix(prefix.size());
    ZuString const text(pattern);
    if (pattern.find(L'/') == pattern.npos) {
        search.names->addExcludePattern(text);
    } else if (pattern.size() >= 2 && pattern.starts_with(L'/')) {
        made(search.wholePaths).addExcludePattern(text);
    } else {
        ZuString anywhere = L"*/";
        anywhere.append(text);
        made(search.relativePaths).addExcludePattern(text);
        search.relativePaths->addExcludePattern(anywhere);
    }
}

void FileSearch::searchFolder(Search& search, PathInfo const& folder)
{
    // With this answer the search ends early but keeps the entries found so far, whereas a cancel
    // throws.
    constexpr unsigned int stop = 3;

    ZuString path = searchPath_;
    if (folder.depth > 0)
        path.append(folder.relativeName).append(L"/");
    auto const react = [&](unsigned int answer) {
        throwIfCancelled(answer);
        search.stopped |= answer == stop;
    };
    if (context_)
        react(context_->notifyProgressBegin(root_, nullptr, ZU_PROGRESS_SEARCH, path, 0));
    // The folder is then neither listed nor reported as ended.
    if (search.stopped)
        return;

    ZuString all = path;
    all.append(L"*");
    ZuString name;
    FileFind found;
    bool more = found.find(all);
    // A folder that can be read lists at least itself.
    if (!more)
        unlisted_.push_back({path, g_pFileSystem->lookupError(errno)});
    for (; more; more = found.next()) {
        if (found.isDots())
            continue;
        // Most files are left out by their names: asking for their metadata would take the longest.
        found.getName(name, ZU_NAME_LONG);
        // A folder is let through whatever its name, since files inside it may still fit.
        if (!found.mayBeFolder() && !search.names->isNameMatch(name))
            continue;
        ZuStat stat, link;
        found.getStat(stat, ZU_NAME_LONG, search.has(ZuSearchFlag::followLinks) ? nullptr : &link);
        // When links aren't followed, a link is examined by its own metadata instead of those of
        // its target.
        if (!search.has(ZuSearchFlag::followLinks) && link.getUsageMask() != 0)
            stat.copy(link);
        examine(search, folder, stat);
    }
    if (context_)
        react(context_->notifyProgressEnd(root_, nullptr, ZU_PROGRESS_SEARCH, path, 0));
}

void FileSearch::examine(Search& search, PathInfo const& folder, ZuStat& stat)
{
    ZuString relativeName;
    if (folder.depth > 0)
        relativeName.append(folder.relativeName).append(L"/");
    relativeName.append(stat.getName());
    if (stat.isFolder()) {
        // enters is asked first for its effect: it queues the folder even when folders themselves
        // aren't wanted as entries.
        if (!enters(search, folder, relativeName, stat) || !search.has(ZuSearchFlag::folders))
            return;
    } else if (!search.has(ZuSearchFlag::recurse) && folder.depth != search.levelPatterns.size()) {
        // Files count only at the level where the patterns end: in the base when there are none,
        // and two folders down when there are two.
        return;
    }
    ZuString path = searchPath_;
    path.append(relativeName);
    // All filters that exist must agree. The stat still has its name on the disk here; accept
    // replaces it.
    if (search.names->isMatch(stat) && (!search.relativePaths || search.relativePaths->isNameMatch(relativeName)) &&
        (!search.wholePaths || search.wholePaths->isNameMatch(path)))
        accept(search, relativeName, stat);
}

bool FileSearch::enters(Search& search, PathInfo const& folder, ZuString const& relativeName, ZuStat const& stat)
{
    if (!search.entersHidden && isHidden(relativeName, stat))
        return false;
    // The depth is checked first, as folders below the last level have no pattern to compare with.
    bool const named = folder.depth < search.levelPatterns.size() &&
                       zuFileMatchUnix(stat.getName(), search.levelPatterns[folder.depth]);
    if (!search.has(ZuSearchFlag::recurse) && !named)
        return false;
    // Each folder gets its own copy of the way. Two links to one folder in different branches are
    // thus both followed, and only a loop within one branch is refused.
    PathInfo next{relativeName, folder.depth + 1, folder.way};
    if (search.has(ZuSearchFlag::followLinks)) {
        // A link back to a folder on the way down has no end.
        ZuString path = searchPath_;
        path.append(relativeName);
        if (!next.way.enter(path))
            return false;
    }
    search.waiting.push_back(std::move(next));
    return true;
}

ZuString FileSearch::storedName(ZuString const& name, ZuString const& fullPath) const
{
    // Without a conversion, these two modes need neither a base nor any trimming.
    if (nameConvert_ == ZU_NAME_LONG && pathStorage_ == ZU_PATH_NAME_ONLY)
        return name;
    if (nameConvert_ == ZU_NAME_LONG && pathStorage_ == ZU_PATH_FULL)
        return fullPath;
    ZuString base, path = fullPath;
    if (pathStorage_ == ZU_PATH_RELATIVE)
        base = relativePath_;
    else if (pathStorage_ == ZU_PATH_RELATIVE_2)
        base = searchPath_;
    // The base is converted along with the path, or it might no longer match the path's beginning
    // when that is trimmed.
    if (nameConvert_ != ZU_NAME_LONG) {
        zuFileNameConvertPath(path, nameConvert_);
        if (!base.empty())
            zuFileNameConvertPath(base, nameConvert_);
    }
    ZuString stored;
    zuFileNameTrimPath(stored, pathStorage_, base, path);
    return stored;
}

void FileSearch::accept(Search& search, ZuString const& relativeName, ZuStat& stat)
{
    // Taken before the listener gets the stat, so that getFileAttributes tells what the disk said.
    unsigned int const attributes = stat.getAttributes();
    ZuString path = searchPath_;
    path.append(relativeName);
    // Done before the listener is asked: it sees the name to be stored in the stat, and the place
    // on the disk in path.
    stat.setName(storedName(stat.getName(), path));
    unsigned int const answer =
        search.listener ? search.listener->filterItem(root_, path, stat, ZuItemFilterListener::adding) : 0;
    if (answer == ZuItemFilterListener::cancel) {
        if (context_)
            context_->notifyProgressEnd(root_, nullptr, ZU_PROGRESS_SEARCH, searchPath_, 0);
        throw ZuException(ZuStatus::cancelled);
    }
    // Any other answer leaves the file out, and the search goes on.
    if (answer == ZuItemFilterListener::accept)
        entries_.push_back({stat, relativeName, attributes});
}
