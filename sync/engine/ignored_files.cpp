/*
 * Tells by an item's name and kind whether the engine passes it over. Whole names and office
 * endings are compared without regard to case, but prefixes and the container's extension exactly.
 * isLeftOut joins the rules for the scans; isLeftover answers another question, namely what may
 * vanish along with a deleted folder. Nothing here keeps state or looks at the disk.
 */
#include "engine/ignored_files.h"

#include <algorithm>
#include <span>

namespace Daxel {

namespace {

// All names here are ASCII, and what counts as equal mustn't depend on the user's locale.
char lower(char character)
{
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
}

bool equalIgnoringCase(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, {}, lower, lower);
}

bool isOneOf(std::string_view name, std::span<std::string_view const> names)
{
    return std::ranges::any_of(names, [name](std::string_view other) { return equalIgnoringCase(name, other); });
}

bool endsWithOneOf(std::string_view name, std::span<std::string_view const> endings)
{
    return std::ranges::any_of(endings, [name](std::string_view ending) {
        // The length is checked first, since the subtraction would wrap around for a name shorter
        // than the ending, and substr would throw.
        return name.size() >= ending.size() && equalIgnoringCase(name.substr(name.size() - ending.size()), ending);
    });
}

constexpr std::string_view markerFiles[] = {".rid", ".DS_Store", "desktop.ini", "README.txt", ".daxel.akf"};
constexpr std::string_view metadata[] = {".selvane", ".daxel", ".daxel.lock", "SID", "SK", ".sid", ".sk"};
constexpr std::string_view cloudClientFiles[] = {".dropbox", ".dropbox.attr", ".dropbox.cache"};
constexpr std::string_view leftovers[] = {".rid", ".DS_Store", "desktop.ini", ".selvane"};
constexpr std::string_view officeEndings[] = {"pptx", "docx", "xlsx", "xls", "doc", "ppt"};
// The number sign is part of the ending: ".~lock.report.odt#" is a lock, "report.odt" a document.
constexpr std::string_view openDocumentLocks[] = {"odt#", "ods#", "odg#",  "odp#",  "odf#", "xls#",
                                                  "doc#", "ppt#", "xlsx#", "docx#", "pptx#"};

// The desktop's icon of a folder: "Icon" and a carriage return.
bool isIconFile(std::string_view name)
{
    return name.starts_with("Icon\r");
}

// A file that has no counterpart: a container that strayed into the plain tree would share its key with the plain file.
// In the encrypted tree that is one whose plain file would have a container's name.
bool hasNoCounterpart(std::string_view name, bool isEncrypted)
{
    // In the plain tree "a.daxel" has no counterpart. In the encrypted tree "a.daxel" becomes "a"
    // and has one, while "a.daxel.daxel" becomes "a.daxel" and has none.
    constexpr std::string_view extension = ".daxel";
    if (isEncrypted && name.ends_with(extension))
        name.remove_suffix(extension.size());
    else if (isEncrypted)
        return false;
    return name.ends_with(extension);
}

} // namespace

bool IgnoredFiles::ignore(std::string_view name, ItemKind kind)
{
    // Marker names only count for what isn't a folder, so a folder called README.txt is carried
    // over. Metadata and the cloud client's names count for folders, too.
    return kind == ItemKind::link || isIconFile(name) || (kind != ItemKind::folder && isOneOf(name, markerFiles)) ||
           (name.starts_with(".daxel") && name.ends_with(".akf")) || isOneOf(name, metadata) ||
           isOneOf(name, cloudClientFiles);
}

bool IgnoredFiles::isMetadata(std::string_view name, ItemKind kind)
{
    return kind == ItemKind::link || isOneOf(name, metadata);
}

bool IgnoredFiles::isDropboxMetadata(std::string_view name, ItemKind kind)
{
    return kind == ItemKind::link || isOneOf(name, cloudClientFiles);
}

bool IgnoredFiles::ignoreOfficeTempFile(std::string_view name, ItemKind kind)
{
    if (kind == ItemKind::folder)
        return false;
    // Prefix and ending must both fit: "~$report.docx" is left out, "~$report.txt" isn't.
    return (name.starts_with("~$") && endsWithOneOf(name, officeEndings)) ||
           (name.starts_with(".~") && endsWithOneOf(name, openDocumentLocks));
}

bool IgnoredFiles::isLeftover(std::string_view name, ItemKind kind)
{
    // README.txt is missing from the leftovers on purpose of this rule: ignore passes it over, yet
    // it keeps its folder from being deleted.
    return kind != ItemKind::link && (isOneOf(name, leftovers) || isIconFile(name) || name.starts_with(".daxel") ||
                                      isOneOf(name, cloudClientFiles) || ignoreOfficeTempFile(name, kind));
}

bool isLeftOut(FolderListing::Entry const& entry, bool isEncrypted)
{
    auto const& [name, version] = entry;
    // Only files are asked for a counterpart; a folder may bear the container's extension.
    return version.kind == ItemKind::other || IgnoredFiles::ignore(name, version.kind) ||
           IgnoredFiles::ignoreOfficeTempFile(name, version.kind) ||
           (version.kind == ItemKind::file && hasNoCounterpart(name, isEncrypted));
}

} // namespace Daxel
