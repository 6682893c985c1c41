// A link's saved form: its type in one byte, then its names.

#pragma once

#include "archive/options/record.h"

#include <Brimcore/archive/items/data_link.h>

// At the names. 104 for the record of another type.
RecordReader openLinkRecord(void const* data, unsigned int size, ZuDataLink::Type type);
