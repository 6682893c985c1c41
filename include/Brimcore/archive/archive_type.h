// The archive formats. A compound type holds the inner format in its low byte and the one around it in the next.

#pragma once

enum ZU_ARCHIVE_TYPE : int {
    ZU_ARCHIVE_ZIP = 0,
    ZU_ARCHIVE_BZIP2 = 1,
    ZU_ARCHIVE_CAB = 2,
    ZU_ARCHIVE_GZIP = 3,
    ZU_ARCHIVE_TAR = 4,
    ZU_ARCHIVE_TAR_5 = 5, // 5 to 7: variants of its header
    ZU_ARCHIVE_TAR_6 = 6,
    ZU_ARCHIVE_TAR_7 = 7,
    ZU_ARCHIVE_RAR = 8,
    ZU_ARCHIVE_LHA = 9,
    ZU_ARCHIVE_ARJ = 10,
    ZU_ARCHIVE_UU = 11,
    ZU_ARCHIVE_XX = 12,
    ZU_ARCHIVE_BINHEX = 14,
    ZU_ARCHIVE_ZIP_LOCAL = 17, // ZIP, read by its local headers
    ZU_ARCHIVE_COMPRESS = 19,
    ZU_ARCHIVE_7Z = 21,
    ZU_ARCHIVE_HFS = 22,
    ZU_ARCHIVE_ISO = 23,
    ZU_ARCHIVE_UDF = 24,
    ZU_ARCHIVE_OPENPGP = 25,
    ZU_ARCHIVE_PROGRAM = 254,
    ZU_ARCHIVE_DETECT = 255, // as an answer: unknown
    ZU_ARCHIVE_TAR_BZIP2 = 0x104,
    ZU_ARCHIVE_TAR_GZIP = 0x304,
    ZU_ARCHIVE_TAR_OPENPGP = 0x1904,
};

inline constexpr ZU_ARCHIVE_TYPE innerArchiveType(ZU_ARCHIVE_TYPE type)
{
    return static_cast<ZU_ARCHIVE_TYPE>(type & 0xFF);
}

// 0 for a simple type.
inline constexpr ZU_ARCHIVE_TYPE outerArchiveType(ZU_ARCHIVE_TYPE type)
{
    return static_cast<ZU_ARCHIVE_TYPE>(type >> 8);
}
