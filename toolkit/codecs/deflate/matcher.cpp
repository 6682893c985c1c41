#include "codecs/deflate/matcher.h"

void Matcher::addInput(std::size_t count)
{
    end_ += count;
    inputSize_ += count;
}

bool Matcher::makeTokens()
{
    // What lies behind the data gets into the hashes of the last bytes, and must not differ from run to run.
    store(window_ + end_, std::uint64_t(0));
    if (makeTokensUpTo(std::min(end_, plan_.slideAt)))
        return true;
    if (position_ >= plan_.slideAt)
        slide();
    return false;
}

void Matcher::slide()
{
    unsigned const distance = plan_.size - plan_.keep;
    std::memmove(window_, window_ + distance, plan_.keep);
    slideTables(distance);
    position_ -= distance;
    end_ -= distance;
}
