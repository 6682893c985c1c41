// Finds the 4-byte signatures by which archives mark their records.

#pragma once

class BufferUtil {
public:
    virtual ~BufferUtil() = default;

    // The first or last place where it stands, or null.
    static unsigned char const* findSignature(unsigned char const* data, unsigned int length, unsigned int signature,
                                              bool littleEndian);
    static unsigned char const* findLastSignature(unsigned char const* data, unsigned int length,
                                                  unsigned int signature, bool littleEndian);
};
