// A file that stands where a new archive is to go: it is lost only to one that is whole.

#pragma once

#include "archive/editable/temporary_file.h"

#include <Brimcore/foundation/file_system.h>

#include <atomic>
#include <filesystem>
#include <memory>

class ReplacedFile {
public:
    // Null when nothing at path could be lost. An empty file may be one that the host has made for the archive.
    static std::shared_ptr<ReplacedFile> at(wchar_t const* path, struct stat const& status);

    ZuString const& getPath() const { return path_; }
    // Where to write: beside the file, or over it when no other can take its place.
    wchar_t const* writtenPath() const { return beside_ ? beside_->name() : path_.str(); }
    bool isWrittenOver() const { return !beside_; }
    ZuExtraStat::Info const& getFile() const { return file_; }
    // The archive was asked to take the file in, and didn't. Several threads may say so.
    void leaveOut() { isLeftOut_ = true; }
    bool isLeftOut() const { return isLeftOut_; }
    void noteMove() { wasToMove_ = true; }
    bool wasToMove() const { return wasToMove_; }
    // Moves the finished archive into place.
    void replace();

    ReplacedFile(wchar_t const* path, struct stat const& status);

private:
    ZuString path_;
    std::filesystem::path target_;
    ZuExtraStat::Info file_;
    std::unique_ptr<TemporaryFile> beside_;
    std::atomic<bool> isLeftOut_ = false;
    std::atomic<bool> wasToMove_ = false;
};
