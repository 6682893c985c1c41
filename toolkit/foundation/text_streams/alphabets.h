// The 64 characters of the text forms that put 6 bits into each.

#pragma once

#include <Brimcore/foundation/text_encoding.h>

#include <string_view>

// Empty for the forms that keep readable characters as they are.
constexpr std::string_view alphabetOf(ZU_ENCODE_TYPE type)
{
    switch (type) {
    case ZU_ENCODE_UU_SPACE:
        return " !\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_";
    case ZU_ENCODE_UU:
        return "`!\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_";
    case ZU_ENCODE_XX:
        return "+-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    case ZU_ENCODE_UU_BASE64:
    case ZU_ENCODE_BASE64:
    case ZU_ENCODE_RADIX64:
        return "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    case ZU_ENCODE_BINHEX:
        return "!\"#$%&'()*+,-012345689@ABCDEFGHIJKLMNPQRSTUVXYZ[`abcdefhijklmpqr";
    default:
        return {};
    }
}

// Lines that begin with the number of their bytes.
constexpr bool countsBytes(ZU_ENCODE_TYPE type)
{
    return type >= ZU_ENCODE_UU_SPACE && type <= ZU_ENCODE_XX;
}
