// A ZIP archive in several files. Split archives lie in one folder: name.z01, name.z02 and so on, name.zip last;
// spanned ones have a removable volume for each segment.

#pragma once

#include "archive/format_extras.h"
#include "foundation/files/multi_stream.h"
#include "zip/records/central_dir_end.h"

#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/foundation/file_system.h>

#include <mutex>

class ZipMultiStream : public MultiStream, public SegmentFiles {
public:
    enum ZipFlag : unsigned short {
        selfExtracting = 0x02,
        spanned = 0x04,
        hasStat = 0x10,
    };

    // stat is what the finished files get.
    static ZuPtr<ZipMultiStream> create(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat,
                                        unsigned long long segmentSize, unsigned short flags, ZuArchiveRootFolder* root,
                                        ZuArchiveOptions* options);
    ZipMultiStream(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat, unsigned long long segmentSize,
                   unsigned short flags, ZuArchiveRootFolder* root, ZuArchiveOptions* options);

    void* getInterface(unsigned int id) override;
    ZuPtr<ZuStream> clone() override;
    void close() override;
    bool openSegment(unsigned int segment) override;

    // Finds the last segment, and the records at its end.
    bool loadCentralDirEnd(ZipCentralDirEnd& end);
    // For an archive whose end may be missing, and with it the number of segments. They are read from the first on.
    void findWithoutEnd();
    // Whether the first segment may be a program.
    void setProgramFirst(bool program) { programFirst_ = program; }

    // Whether the file is one of the segments that have been begun. Any thread may ask.
    bool hasWritten(ZuExtraStat::Info const& file);
    ZuPtr<ZuStream> reopenForReading(bool reopen, ArchiveOptions* options) override;
    unsigned int deleteSegments() override;

private:
    // segments_write.cpp
    ZuPtr<ZuStream> createSegment(unsigned int segment);
    ZuPtr<ZuStream> createSplitSegment(unsigned int segment);
    ZuPtr<ZuStream> createSpanSegment(unsigned int segment);
    ZuPtr<ZuStream> createFile(ZuString const& path, unsigned int segment);
    void finishPreviousSegment(unsigned int segment);
    void finishPreviousVolume(unsigned int segment);
    void applyStat(ZuString const& path, bool isProgram);
    void adjustSpanSignature();

    // segments_read.cpp
    ZuPtr<ZuStream> loadSplitSegment(unsigned int segment);
    ZuPtr<ZuStream> loadSpanSegment(unsigned int segment);
    ZuPtr<ZuStream> tryNames(unsigned int segment, std::initializer_list<wchar_t const*> extensions);
    ZuPtr<ZuStream> findSplitSegment(unsigned int segment, bool isLast);
    bool loadEndFrom(ZuString const& path, ZipCentralDirEnd& end);
    void loadCentral(unsigned int segment);

    bool isLast(unsigned int segment) const;
    // Asks the listener for the folder of a segment; false when it gives up. Without a listener 102.
    bool askForFolder(unsigned int segment, unsigned int mode);

    ZuString folder_;
    ZuString name_;
    // Without an extension that says ZIP.
    ZuString baseName_;
    ZuString currentPath_;
    ZuStat stat_{nullptr, 0};
    // By segment, for when they have to go again.
    std::map<unsigned int, ZuExtraStat::Info> written_;
    std::mutex writtenMutex_;
    bool overwriteAll_ = false;
    bool programFirst_ = true;
    ZuArchiveRootFolder* root_;
    ZuPtr<ZuArchiveContext> context_;
    ZuPtr<ZuArchiveOptions> options_;
};

// ".z01" for segment 0.
ZuString zipSegmentSuffix(unsigned int segment, bool threeDigits = false);
// The label of a spanned archive's volume.
ZuString zipVolumeLabel(unsigned int segment);
