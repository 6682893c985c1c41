// Where extraction writes. An archive chooses names, but never a place outside the destination: below it no folder on
// the way may be a symbolic link, and a link at the end is a file like any other, never followed.

#pragma once

#include "foundation/files/file_stream.h"

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

struct stat;

class TargetFolder {
public:
    // The destination is the caller's own and may lie behind links. Without one, paths count from the current folder.
    // restoresOwner also keeps the mode's bits that give the owner's rights to whoever runs a file.
    TargetFolder(wchar_t const* destination, bool restoresOwner);
    ~TargetFolder();

    // A path that the application gave back may lead anywhere else. Inside the destination the archive may have
    // prepared the way, whoever chose the name.
    void trust(wchar_t const* path);

    // A file or folder in the folder that holds it, which stays the same whatever happens to the names above it.
    class Place {
    public:
        // For any call that takes a path, while the place lives.
        char const* path() const { return path_.c_str(); }
        ZuString widePath() const;
        // The same for calls that take a folder and a name in it: the system finds it sooner.
        int folder() const;
        char const* name() const { return path_.c_str() + nameStart_; }

    private:
        friend TargetFolder;
        std::shared_ptr<int const> folder_;
        std::string path_;
        std::size_t nameStart_ = 0;
    };

    // Throws 307 for a path that leads out of the destination. With create, missing folders are made.
    Place locate(wchar_t const* path, bool create);

    // What stands there, links not followed; false when nothing does.
    bool getStat(struct stat& out, wchar_t const* path);
    bool getStat(ZuStat& out, wchar_t const* path);

    // False when the folder was there; 301 when a file is in the way.
    bool createFolder(wchar_t const* path);
    // False when the file stays.
    bool replaceByFolder(wchar_t const* path);
    // Dates, mode and owner, as far as stat knows them.
    void applyStat(wchar_t const* path, ZuStat const& stat);
    unsigned int applicableAttributes(ZuStat const& stat) const;

    // trial_extraction.cpp. From the beginning of a trial on everything that is written can be taken back, until one of
    // the other two calls ends it.
    void beginTrial();
    void keepWritten();
    void takeBackWritten();
    // Puts a finished file in place of what stands there. False with errno set.
    bool replace(wchar_t const* path, Place const& place, char const* finished);
    // Of something new; older is the name under which waits what stood there.
    void noteWritten(wchar_t const* path, Place const& place, std::string_view older = {});

private:
    // The part of the path that is not the archive's choice.
    std::string_view baseOf(std::string_view path) const;
    std::shared_ptr<int const> openParent(std::string_view base, std::string_view relative, bool create);

    std::string destination_;
    bool const restoresOwner_;
    // Asked once: finding it out takes longer than writing a small file.
    unsigned int const umask_;
    std::set<std::string, std::less<>> trusted_;
    // Down to the last parent: items of one folder mostly come together.
    struct Step {
        std::string path;
        unsigned int depth;
        std::shared_ptr<int const> folder;
    };
    std::vector<Step> way_;

    struct Written {
        std::string path;
        unsigned long long device;
        unsigned long long serialNumber;
        std::string older;
    };
    std::optional<std::vector<Written>> trial_;
    void noteWritten(std::string path, int folder, char const* name, std::string_view older);
};

// A regular file that comes into being: an older one of its name stays until all is well.
class TargetFile {
public:
    // keepOld: fails with 301 when something stands there.
    TargetFile(TargetFolder& folder, wchar_t const* path, bool keepOld);
    ~TargetFile();

    ZuStream* getStream() { return waiting_ ? waiting_ : stream_; }
    // Gives the file the metadata, closes it and puts it in its place, where it also stays when the file system refuses
    // a date or mode. The stat keeps the attributes that were applied.
    void finish(ZuStat& stat);
    // Removes what was written; a partial file may stay where none stood before.
    void abandon(bool keepPartial) noexcept;

private:
    int openReplacement(unsigned int mode);
    void overwrite();

    TargetFolder& folder_;
    ZuString path_;
    TargetFolder::Place place_;
    std::string writtenPath_;
    // Whether an older file stands there. It stays until this one, which is written beside it, is finished.
    bool replaces_ = false;
    ZuPtr<FileStream> stream_;
    // Has the data until they are whole, when only the old file itself can take them.
    ZuPtr<FileStream> waiting_;
};
