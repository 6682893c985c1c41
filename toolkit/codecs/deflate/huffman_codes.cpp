#include "codecs/deflate/huffman_codes.h"

#include "codecs/used_symbols.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

constexpr unsigned mostSymbols = UsedSymbols::mostSymbols;
constexpr unsigned longestCode = 15;

struct Node {
    std::uint16_t weight;
    std::uint16_t number;
};

// The lightest node is on top. Among equal weights the order decides which symbol gets the shorter code, so it is fixed
// here rather than left to the standard library: the same data always give the same bytes.
class Heap {
public:
    void add(Node node) { nodes_[size_++] = node; }
    unsigned size() const { return size_; }
    Node top() const { return nodes_[0]; }

    void arrange()
    {
        for (unsigned i = size_ / 2; i-- > 0;)
            sink(i);
    }

    void pop()
    {
        nodes_[0] = nodes_[--size_];
        sink(0);
    }

    void replaceTop(Node node)
    {
        nodes_[0] = node;
        sink(0);
    }

private:
    void sink(unsigned at)
    {
        Node const node = nodes_[at];
        for (unsigned child; (child = 2 * at + 1) < size_; at = child) {
            // Without a branch: which child is lighter can't be predicted.
            child += (child + 1 < size_) & (nodes_[child + 1].weight <= nodes_[child].weight);
            if (nodes_[child].weight > node.weight)
                break;
            nodes_[at] = nodes_[child];
        }
        nodes_[at] = node;
    }

    // One more, because sink also looks at the right child of a node that has only a left one.
    std::array<Node, mostSymbols + 1> nodes_;
    unsigned size_ = 0;
};

// Cutting codes off at the longest length leaves more of them than there is room for. Each round lengthens a shorter
// one, which makes room for two.
void makeRoom(std::span<unsigned> counts, unsigned longest)
{
    unsigned const whole = 1u << longest;
    unsigned taken = 0;
    for (unsigned length = 1; length <= longest; ++length)
        taken += counts[length] << (longest - length);
    for (; taken > whole; --taken) {
        unsigned length = longest - 1;
        while (counts[length] == 0)
            --length;
        --counts[length];
        counts[length + 1] += 2;
        --counts[longest];
    }
}

std::uint16_t reversed(unsigned bits, unsigned length)
{
    bits = (bits & 0x5555) << 1 | (bits >> 1 & 0x5555);
    bits = (bits & 0x3333) << 2 | (bits >> 2 & 0x3333);
    bits = (bits & 0x0F0F) << 4 | (bits >> 4 & 0x0F0F);
    bits = (bits & 0x00FF) << 8 | bits >> 8;
    return bits >> (16 - length);
}

} // namespace

void buildHuffmanCodes(std::span<std::uint16_t const> frequencies, unsigned longest, std::span<HuffmanCode> codes)
{
    unsigned const symbolCount = frequencies.size();
    std::memset(codes.data(), 0, codes.size_bytes());
    Heap heap;
    for (std::uint16_t const symbol : UsedSymbols(symbolCount, [&](unsigned i) { return frequencies[i] > 0; }))
        heap.add({frequencies[symbol], symbol});
    if (heap.size() < 2) {
        codes[heap.size() == 0 ? 0 : heap.top().number].length = 1;
        return;
    }
    heap.arrange();

    // Inner nodes are numbered downwards to symbolCount, the root, so each comes behind its parent.
    std::array<std::uint16_t, 2 * mostSymbols> parents;
    std::array<std::uint16_t, mostSymbols> lightestFirst;
    unsigned taken = 0;
    unsigned const lastInner = symbolCount + heap.size() - 2;
    while (heap.size() > 1) {
        Node const first = heap.top();
        heap.pop();
        Node const second = heap.top();
        std::uint16_t const parent = symbolCount + heap.size() - 1;
        for (Node const child : {first, second}) {
            parents[child.number] = parent;
            if (child.number < symbolCount)
                lightestFirst[taken++] = child.number;
        }
        heap.replaceTop({static_cast<std::uint16_t>(first.weight + second.weight), parent});
    }

    std::array<std::uint16_t, 2 * mostSymbols> depths;
    depths[symbolCount] = 0;
    for (unsigned inner = symbolCount + 1; inner <= lastInner; ++inner)
        depths[inner] = depths[parents[inner]] + 1;
    std::array<unsigned, longestCode + 1> counts = {};
    for (unsigned i = 0; i < taken; ++i)
        ++counts[std::min<unsigned>(depths[parents[lightestFirst[i]]] + 1, longest)];
    makeRoom(counts, longest);

    unsigned next = 0;
    for (unsigned length = longest; length > 0; --length)
        for (unsigned i = 0; i < counts[length]; ++i)
            codes[lightestFirst[next++]].length = length;
    assignCodeBits(codes);
}

void assignCodeBits(std::span<HuffmanCode> codes)
{
    UsedSymbols const symbols(codes.size(), [&](unsigned symbol) { return codes[symbol].length > 0; });
    std::array<unsigned, longestCode + 1> counts = {};
    for (unsigned const symbol : symbols)
        ++counts[codes[symbol].length];
    std::array<unsigned, longestCode + 1> next = {};
    for (unsigned length = 1; length <= longestCode; ++length)
        next[length] = (next[length - 1] + counts[length - 1]) << 1;
    for (unsigned const symbol : symbols)
        codes[symbol].bits = reversed(next[codes[symbol].length]++, codes[symbol].length);
}
