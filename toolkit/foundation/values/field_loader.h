// Reads the fields of a record one after the other. Each call answers where the next field begins and lowers the count
// of remaining bytes; a record that ends too early gives 104, and nothing has changed then.

#pragma once

unsigned char const* zuLoadVerifyBYTE(unsigned char const* cursor, unsigned int& remaining, unsigned char& value);
unsigned char const* zuLoadVerifyUINT16(unsigned char const* cursor, unsigned int& remaining, unsigned short& value,
                                        bool littleEndian);
unsigned char const* zuLoadVerifyUINT32(unsigned char const* cursor, unsigned int& remaining, unsigned int& value,
                                        bool littleEndian);
unsigned char const* zuLoadVerifyUINT64(unsigned char const* cursor, unsigned int& remaining, unsigned long long& value,
                                        bool littleEndian);
