// Writes a block of tokens in the form that suits its data.

#pragma once

#include "codecs/deflate/bit_output.h"
#include "codecs/deflate/token_buffer.h"

// data is where the bytes end that the tokens stand for. With it, a block that compressing would make larger is stored.
void writeBlock(TokenBuffer const& tokens, bool isLast, std::uint8_t const* dataEnd, BitOutput& output);
