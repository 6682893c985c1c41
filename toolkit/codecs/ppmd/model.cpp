// How the model learns. When only a shorter context knew a symbol, all longer ones get it now, with a first frequency
// that is derived from what the shorter one has seen. Most strings never come again, so a symbol leads to no context at
// first, but to its place in the text of what was coded. Only when coding gets there a second time, contexts are made,
// each with the symbol that followed in the text. All these rules are part of the format: a decoder that learned
// otherwise would soon read something else.

#include "codecs/ppmd/model.h"

#include <algorithm>
#include <array>

namespace {

using State = PPM_CONTEXT::STATE;

// Above these, a suffix no longer learns from what its longer contexts have seen.
constexpr unsigned mostByInheritance = 115;
constexpr unsigned mostBinaryByInheritance = 32;
constexpr unsigned mostBinaryByCreation = 24;

// A symbol as frequent as this in its context says nothing new to the suffix.
constexpr unsigned frequentSymbol = ppmdMaxFrequency / 4;

constexpr std::uint16_t initialBinaryEscapes[] = {0x3CDD, 0x1F3F, 0x59BF, 0x48F3, 0x64A1, 0x5ABC, 0x6632, 0x6051};

// A state and one for each lower order.
class StateChain {
public:
    void add(State* state) { states_[size_++] = state; }
    bool isEmpty() const { return size_ == 0; }
    State* takeLast() { return states_[--size_]; }

private:
    std::array<State*, ppmdMaxOrder + 1> states_;
    unsigned size_ = 0;
};

// The context holds the symbol: whatever a longer context has seen, its suffixes have seen too.
State* findState(PPM_DATA const& model, PPM_CONTEXT const& context, unsigned symbol)
{
    State* state = model.statesOf(context);
    while (state->symbol != symbol)
        ++state;
    return state;
}

void raise(PPM_CONTEXT& context, State& state, unsigned growth)
{
    if (state.frequency >= mostByInheritance)
        return;
    state.frequency += growth;
    context.several.totalFrequency += growth;
}

// Counts the symbol in a suffix of the context in which it was coded.
State* inherit(PPM_DATA const& model, PPM_CONTEXT& suffix, unsigned symbol)
{
    if (suffix.isBinary()) {
        suffix.only.frequency += suffix.only.frequency < mostBinaryByInheritance;
        return &suffix.only;
    }
    State* const state = findState(model, suffix, symbol);
    raise(suffix, *state, 2);
    return state;
}

// As above for the next suffix, where the symbol also moves up among its equals.
State* inheritSorted(PPM_DATA const& model, PPM_CONTEXT& suffix, unsigned symbol)
{
    if (suffix.isBinary())
        return inherit(model, suffix, symbol);
    State* state = findState(model, suffix, symbol);
    if (state != model.statesOf(suffix) && state[0].frequency >= state[-1].frequency) {
        std::swap(state[0], state[-1]);
        --state;
    }
    raise(suffix, *state, 2);
    return state;
}

State* inheritByCreation(PPM_DATA const& model, PPM_CONTEXT& suffix, unsigned symbol)
{
    if (suffix.isBinary()) {
        suffix.only.frequency += suffix.only.frequency < mostBinaryByCreation && model.suffixOf(suffix)->isBinary();
        return &suffix.only;
    }
    State* const state = findState(model, suffix, symbol);
    raise(suffix, *state, 1);
    return state;
}

// Information inheritance: what a new context may expect of its first symbol, judged by its suffix.
unsigned inheritedFrequency(PPM_DATA const& model, PPM_CONTEXT const& suffix, unsigned symbol)
{
    if (suffix.isBinary())
        return suffix.only.frequency;
    unsigned const seen = findState(model, suffix, symbol)->frequency - 1;
    unsigned const others = suffix.several.totalFrequency - suffix.symbolCount - seen;
    if (2 * seen <= others)
        return 1 + (5 * seen > others);
    return 1 + (seen + 2 * others - 3) / others;
}

// The found symbol leads nowhere yet: its successor is looked for in ever shorter contexts. Those without one remember
// the place in the text, from which contexts are made when the place is met again.
PPM_CONTEXT* reduceOrder(PPM_DATA& model, State* state, PPM_CONTEXT* context)
{
    MEM_CTX& memory = *model.memory;
    PPM_CONTEXT* const start = context;
    State* const found = model.found;
    std::uint32_t const text = memory.offsetOf(memory.text);

    StateChain chain;
    chain.add(found);
    found->successor = text;
    ++model.orderFall;
    for (;; state = nullptr) {
        if (!context->suffix) {
            state = nullptr;
            break;
        }
        context = model.suffixOf(*context);
        if (!state)
            state = inherit(model, *context, found->symbol);
        if (state->successor)
            break;
        chain.add(state);
        state->successor = text;
        ++model.orderFall;
    }

    if (model.isFrozen()) {
        if (state)
            context = model.contextAt(state->successor);
        while (!chain.isEmpty())
            chain.takeLast()->successor = memory.offsetOf(context);
        memory.text = memory.heapStart + 1;
        model.orderFall = 1;
        return context;
    }
    if (!state)
        return context;
    if (state->successor <= text) {
        model.found = state;
        PPM_CONTEXT* const created = CreateSuccessors(model, false, nullptr, context);
        model.found = found;
        state->successor = created ? memory.offsetOf(created) : 0;
    }
    if (model.orderFall == 1 && start == model.highest) {
        found->successor = state->successor;
        --memory.text;
    }
    return state->successor ? model.contextAt(state->successor) : nullptr;
}

// Makes room for one more state; false without memory.
bool addRoom(PPM_DATA& model, PPM_CONTEXT& context, unsigned symbolsBelow)
{
    MEM_CTX& memory = *model.memory;
    unsigned const count = context.symbolCount;
    if (count == 0) {
        auto* const states = static_cast<State*>(AllocUnits(memory, 1));
        if (!states)
            return false;
        *states = context.only;
        unsigned const frequency =
            states->frequency < frequentSymbol - 1 ? 2 * states->frequency : ppmdMaxFrequency - 4;
        states->frequency = frequency;
        context.several.states = memory.offsetOf(states);
        context.several.totalFrequency = frequency + model.initialEscape + (symbolsBelow > 2);
        return true;
    }
    // Two states fill a unit, so every second one needs another.
    if (count % 2 == 1) {
        void* const states = ExpandUnits(memory, model.statesOf(context), context.units());
        if (!states)
            return false;
        context.several.states = memory.offsetOf(states);
    }
    context.several.totalFrequency += 3 * count + 1 < symbolsBelow;
    return true;
}

// The symbol's share in the context that held it, as a first frequency in one that didn't.
unsigned firstFrequency(PPM_CONTEXT& context, unsigned frequency, unsigned others)
{
    unsigned const share = 2 * frequency * (context.several.totalFrequency + 6u);
    unsigned const total = others + context.several.totalFrequency;
    if (share < 6 * total) {
        context.several.totalFrequency += 4;
        return 1 + (share > total) + (share >= 4 * total);
    }
    unsigned const first = 4 + (share > 9 * total) + (share > 12 * total) + (share > 15 * total);
    context.several.totalFrequency += first;
    return first;
}

} // namespace

void PPM_CONTEXT::becomeBinary(STATE state)
{
    symbolCount = 0;
    flags = (flags & followsHighSymbol) + highSymbolFlag(state.symbol);
    only = state;
}

void PPM_DATA::initialize(void* subAllocator)
{
    memory = static_cast<MEM_CTX*>(subAllocator);
    memory->makeTables();
    for (unsigned count = 0; count < std::size(binaryIndex); ++count)
        binaryIndex[count] = count < 2 ? 2 * count : count < 11 ? 4 : 6;
    // The numbers up to 4 stand for themselves; from then on each value covers one number more than the last.
    for (unsigned i = 0, value = 0, left = 1; i < std::size(quantiser); ++i) {
        quantiser[i] = value;
        if (--left == 0)
            left = ++value < 5 ? 1 : value - 4;
    }
    dummySee = {0, SeeContext::mostShift, 0};
}

void StartModelRare(PPM_DATA& model, std::int32_t order, MR_METHOD restoration)
{
    MEM_CTX& memory = *model.memory;
    ClearMask(model);
    model.order = model.orderFall = order;
    model.restoration = restoration;
    model.runLength = model.initialRunLength = -std::min(order, 12) - 1;
    model.previousSuccess = 0;

    memory.layOutHeap();
    model.highest = static_cast<PPM_CONTEXT*>(AllocContext(memory));
    auto* const states = static_cast<State*>(AllocUnits(memory, 256 / 2));
    for (unsigned symbol = 0; symbol < 256; ++symbol)
        states[symbol] = {static_cast<std::uint8_t>(symbol), 1, 0};
    *model.highest = {.symbolCount = 255, .flags = 0, .several = {257, memory.offsetOf(states)}, .suffix = 0};

    for (unsigned row = 0, i = 0; row < std::size(model.binarySee); ++row) {
        while (model.quantiser[i] == row)
            ++i;
        for (unsigned column = 0; column < 64; ++column)
            model.binarySee[row][column] = (1 << ppmdBinaryBits) - initialBinaryEscapes[column % 8] / (i + 1);
    }
    for (unsigned row = 0, i = 0; row < std::size(model.see); ++row) {
        while (model.quantiser[i + 3] == row + 3)
            ++i;
        std::ranges::fill(model.see[row], SeeContext{static_cast<std::uint16_t>((2 * i + 5) << 3), 3, 7});
    }
}

void ClearMask(PPM_DATA& model, PPMDStream*, PPMDStream*)
{
    std::ranges::fill(model.masks, 0xFF);
}

PPM_CONTEXT* CreateSuccessors(PPM_DATA& model, std::int32_t skip, State* state, PPM_CONTEXT* context)
{
    MEM_CTX& memory = *model.memory;
    unsigned const symbol = model.found->symbol;
    std::uint32_t const text = model.found->successor;

    StateChain chain;
    if (!skip)
        chain.add(model.found);
    for (; context->suffix; state = nullptr) {
        context = model.suffixOf(*context);
        if (!state)
            state = inheritByCreation(model, *context, symbol);
        if (state->successor != text) {
            context = model.contextAt(state->successor);
            break;
        }
        chain.add(state);
    }
    if (chain.isEmpty())
        return context;

    std::uint8_t const next = *memory.at<std::uint8_t>(text);
    PPM_CONTEXT created;
    created.symbolCount = 0;
    created.flags = (symbol >= 0x40 ? PPM_CONTEXT::followsHighSymbol : 0) + PPM_CONTEXT::highSymbolFlag(next);
    created.only = {next, static_cast<std::uint8_t>(inheritedFrequency(model, *context, next)), text + 1};
    while (!chain.isEmpty()) {
        created.suffix = memory.offsetOf(context);
        context = static_cast<PPM_CONTEXT*>(AllocContext(memory));
        if (!context)
            return nullptr;
        *context = created;
        chain.takeLast()->successor = memory.offsetOf(context);
    }
    return context;
}

void UpdateModel(PPM_DATA& model, PPM_CONTEXT* context)
{
    MEM_CTX& memory = *model.memory;
    State& found = *model.found;
    auto const [symbol, frequency, oldSuccessor] = found;
    PPM_CONTEXT* learning = model.highest;

    State* below = nullptr;
    if (frequency < frequentSymbol && context->suffix)
        below = inheritSorted(model, *model.suffixOf(*context), symbol);
    if (model.orderFall == 0 && oldSuccessor) {
        PPM_CONTEXT* const created = CreateSuccessors(model, true, below, context);
        found.successor = created ? memory.offsetOf(created) : 0;
        if (!created)
            return restoreModel(model, learning, context, oldSuccessor);
        model.highest = created;
        return;
    }

    *memory.text++ = symbol;
    if (memory.text >= memory.unitsStart)
        return restoreModel(model, learning, context, oldSuccessor);
    std::uint32_t newSuccessor = memory.offsetOf(memory.text);
    PPM_CONTEXT* next = model.contextAt(oldSuccessor);
    if (!oldSuccessor)
        next = reduceOrder(model, below, context);
    else if (!memory.isUnit(oldSuccessor))
        next = CreateSuccessors(model, false, below, context);
    if (!next)
        return restoreModel(model, learning, context, 0);
    std::uint32_t const nextLink = memory.offsetOf(next);

    if (--model.orderFall == 0) {
        newSuccessor = nextLink;
        memory.text -= model.highest != context;
    } else if (model.isFrozen()) {
        newSuccessor = nextLink;
        memory.text = memory.heapStart;
        model.orderFall = 0;
    }

    unsigned const symbolsBelow = context->symbolCount;
    unsigned const others = context->several.totalFrequency - symbolsBelow - frequency;
    for (; learning != context; learning = model.suffixOf(*learning)) {
        if (!addRoom(model, *learning, symbolsBelow))
            return restoreModel(model, learning, context, nextLink);
        std::uint8_t const first = firstFrequency(*learning, frequency, others);
        model.statesOf(*learning)[++learning->symbolCount] = {symbol, first, newSuccessor};
        learning->flags |= PPM_CONTEXT::highSymbolFlag(symbol);
    }
    model.highest = next;
}
