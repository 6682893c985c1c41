// An archive in several files, without the files.

#pragma once

#include "foundation/files/multi_stream.h"
#include "helpers/test_stream.h"

#include <vector>

class SegmentsInMemory : public MultiStream {
public:
    SegmentsInMemory(std::vector<std::string> contents, unsigned short flags, unsigned long long size = ~0ULL)
    {
        for (std::string& content : contents)
            segments.push_back(makeObject<TestStream>(std::move(content)));
        flags_ = flags;
        segmentSize_ = size;
    }

    std::vector<ZuPtr<TestStream>> segments;

    bool openSegment(unsigned int segment) override
    {
        if (segment == zuCurrentSegment)
            segment = getSegment();
        if (isOpen() && segment == getSegment())
            return true;
        if (segment >= segments.size())
            return false;
        setCurrent(segments[segment], segment);
        return true;
    }
};
