// Reads the headers of ARJ archives, and decodes the data behind them.

#pragma once

#include <Brimcore/archive/items/archive_item.h>
#include <Brimcore/foundation/stream.h>

#include <span>
#include <string>

struct ArjHeader {
    enum Flag : unsigned char {
        // Encrypted.
        garbled = 0x01,
        ansiName = 0x02,
        // The next volume goes on with the entry; in the header of a volume, with the archive.
        continued = 0x04,
        // The entry began in the volume before.
        continuation = 0x08,
    };
    enum FileType : unsigned char { text = 1, archive = 2, folder = 3, special = 6 };
    static constexpr unsigned char unixHost = 2;

    unsigned char host = 0;
    unsigned char flags = 0;
    unsigned char method = 0;
    unsigned char fileType = 0;
    // Seconds since 1970 from a Unix host, else the DOS date and time.
    unsigned int time = 0;
    unsigned int compressSize = 0;
    unsigned int size = 0;
    unsigned int checkSum = 0;
    // The Unix mode or the DOS attributes.
    unsigned int mode = 0;
    // Where the entry's data belong in the file, when this began in an earlier volume.
    unsigned int place = 0;
    std::string name;
    // Of a hard link: the entry that has its data.
    std::string linkedFile;

    // Whether the entry goes on with the file where the one before ends.
    bool goesOnWith(ArjHeader const& before) const
    {
        // The shortest headers don't tell the place, and texts may have had other line ends on the disk.
        bool const isRightPlace = place == before.place + before.size || place == 0 || fileType == text;
        return (flags & continuation) && name == before.name && isRightPlace;
    }
};

class ArjExtract {
public:
    // arj_headers.cpp

    // Where the archive begins: a program may stand in front of it. -1 when there is none.
    static long long findHeader(ZuStream* stream);
    // Leaves the stream behind the header. False at the end of the archive or volume.
    bool readHeader(ZuStream* stream);
    ArjHeader const& getHeader() const { return header_; }

    // Goes to the start of a volume. 203 when it can't be had, 1251 without a header there.
    void openVolume(ZuStream* stream, unsigned int segment);

    // arj_decoder.cpp

    // All parts of an entry, volume by volume; out may be null. Answers 1002 when one doesn't match its checksum, and
    // 203 when the archive was opened behind the first part or a volume isn't the next one.
    unsigned int extract(ZuArchiveItem* item, ZuStream* in, ZuStream* out);

private:
    void decodePart(ZuStream* in, ZuStream* out);
    template <class Decode>
    void decodeWith(Decode decode, ZuStream* out);
    void copyStored(ZuStream* in, ZuStream* out);
    void putOut(std::span<unsigned char const> data, ZuStream* out);

    ArjHeader header_;
    unsigned int runningCheckSum_ = 0;
};
