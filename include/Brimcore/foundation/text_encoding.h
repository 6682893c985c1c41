// Bytes as 7-bit text.

#pragma once

#include <Brimcore/foundation/stream.h>

enum ZU_ENCODE_TYPE : int {
    ZU_ENCODE_UU_SPACE = 0,  // uuencode, a space for the value 0
    ZU_ENCODE_UU = 1,        // uuencode, a backquote for it
    ZU_ENCODE_UU_BASE64 = 2, // lines as in uuencode, characters of Base64
    ZU_ENCODE_XX = 3,        // XXencode
    ZU_ENCODE_BASE64 = 4,
    ZU_ENCODE_BINHEX = 5,      // decoding only
    ZU_ENCODE_QUOTED = 6,      // quoted-printable
    ZU_ENCODE_QUOTED_WORD = 7, // as "Q" words in mail headers
    ZU_ENCODE_WRAPPED = 8,     // only long lines are broken
    ZU_ENCODE_RADIX64 = 9,     // Base64 with a checksum, as OpenPGP writes it
};

enum ZU_EOL : int {
    ZU_EOL_NONE = 0,
    ZU_EOL_CRLF = 1,
    ZU_EOL_CR = 2,
    ZU_EOL_LF = 3,
    ZU_EOL_CR_2 = 4, // as 2
    ZU_EOL_REMOVE = 10,
};

// One line of Base64, padded with "=" and then zeros to the end of the buffer; answers the buffer's size.
BRIMCORE_FUNCTION unsigned int zuBase64Encode(ZuBuffer& buffer, void const* data, unsigned int length);
// Answers the number of decoded bytes, which is the buffer's size.
BRIMCORE_FUNCTION unsigned int zuBase64Decode(ZuBuffer& buffer, char const* text, unsigned int length);

// One line a read, without its end. Flags: 1 trims blanks at the end, 2 skips empty lines, 4 holds back the first line
// that holds nothing but Base64.
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateLineStream(ZuStream* parent, unsigned int flags);
