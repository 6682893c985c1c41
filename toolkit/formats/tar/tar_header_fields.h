// Where the fields of a TAR header lie.

#pragma once

// Tells where each field of a TAR header lies, as an offset and a width in bytes, for code that
// cuts fields out of a raw block. The fields follow each other without gaps: name fills bytes 0 to
// 99, mode begins at 100, and prefix ends before byte 500.
struct TarField {
    unsigned short offset;
    unsigned short width;

    static TarField const name, mode, userId, groupId, size, date, checkSum, type, linkName, magic, userName, groupName,
        majorDevice, minorDevice, prefix;
};

// The struct is incomplete inside its own body, so its constants can only be defined out here.
inline constexpr TarField TarField::name{0, 100};
inline constexpr TarField TarField::mode{100, 8};
inline constexpr TarField TarField::userId{108, 8};
inline constexpr TarField TarField::groupId{116, 8};
inline constexpr TarField TarField::size{124, 12};
inline constexpr TarField TarField::date{136, 12};
inline constexpr TarField TarField::checkSum{148, 8};
inline constexpr TarField TarField::type{156, 1};
inline constexpr TarField TarField::linkName{157, 100};
// With the version behind it.
inline constexpr TarField TarField::magic{257, 8};
inline constexpr TarField TarField::userName{265, 32};
inline constexpr TarField TarField::groupName{297, 32};
inline constexpr TarField TarField::majorDevice{329, 8};
inline constexpr TarField TarField::minorDevice{337, 8};
inline constexpr TarField TarField::prefix{345, 155};
