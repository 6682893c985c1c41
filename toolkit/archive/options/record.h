// Options save themselves into little-endian records, their texts in UTF-16 behind a 16-bit length in bytes.

#pragma once

#include "foundation/values/record_fields.h"

#include <Brimcore/foundation/object_interfaces.h>

#include <string>

// Reads what may come from anywhere: 104 as soon as a field goes beyond the record.
class RecordReader : public FieldReader {
public:
    RecordReader(void const* data, unsigned int size);

    using FieldReader::take;
    std::wstring takeText();
    // Lets another object load itself from the rest.
    void take(ZuPersistMemory& object, unsigned int flags);
};

// Writes into a block that holds at least sizeMax bytes, as it checks first.
class RecordWriter : public FieldWriter {
public:
    RecordWriter(void* data, unsigned int size, unsigned int sizeMax);

    using FieldWriter::put;
    void putText(wchar_t const* text);
    void put(ZuPersistMemory const& object, unsigned int flags);
    // The object gets size bytes, whether it fills them or not.
    void putPadded(ZuPersistMemory const& object, unsigned int size, unsigned int flags);
};

// Lone surrogates pass unchanged: in names they stand for bytes that are no UTF-8.
std::u16string utf16FromWide(wchar_t const* text);

// The bytes that putText writes for a text, its length included. Throws 104 when 16 bits can't tell the length.
unsigned int recordTextSize(wchar_t const* text);
