// What a model does when its memory is used up.

#include "codecs/ppmd/range_coder.h"

namespace {

using State = PPM_CONTEXT::STATE;

// Binary contexts above this order go when a cut-off leaves their symbol without a successor.
constexpr std::int32_t lastKeptOrder = 9;

// Takes back the symbol that the context was just given.
void forgetLast(PPM_DATA& model, PPM_CONTEXT& context)
{
    // Taken before the count falls, since refresh has to know how many units the states fill now.
    std::uint32_t const units = context.units();
    if (--context.symbolCount > 0)
        return context.refresh(model, units, false);
    // becomeBinary writes over the link to the states, so their place is kept here to free the
    // unit afterwards.
    State* const states = model.statesOf(context);
    context.becomeBinary(*states);
    // Brings the frequency down to the small range of binary contexts, and never to 0: 1 becomes
    // 1, 20 becomes 3, 120 becomes 16.
    context.only.frequency = (context.only.frequency + 11) / 8;
    SpecialFreeUnit(*model.memory, states);
}

void halve(PPM_DATA& model, PPM_CONTEXT& context)
{
    // Rounds up, so 5 becomes 3 and 1 stays 1.
    if (context.isBinary())
        context.only.frequency -= context.only.frequency / 2;
    else if ((context.several.totalFrequency += 4) > 128 + 4 * context.symbolCount)
        context.refresh(model, context.units(), true);
}

PPM_CONTEXT* lowestContext(PPM_DATA const& model)
{
    PPM_CONTEXT* context = model.highest;
    while (context->suffix)
        context = model.suffixOf(*context);
    return context;
}

} // namespace

void restoreModel(PPM_DATA& model, PPM_CONTEXT* reached, PPM_CONTEXT* context, std::uint32_t successor)
{
    MEM_CTX& memory = *model.memory;
    // From here on no place in the text is valid, so successors that are such places have to go or
    // the model has to start anew.
    memory.text = memory.heapStart;
    PPM_CONTEXT* changed = model.highest;
    // These contexts got the symbol before memory ran out. The reached one did not, so it and
    // those below it only age.
    for (; changed != reached; changed = model.suffixOf(*changed))
        forgetLast(model, *changed);
    for (; changed != context; changed = model.suffixOf(*changed))
        halve(model, *changed);

    if (model.isFrozen()) {
        model.highest = model.contextAt(successor);
        memory.glueCount += memory.freeLists[1].count % 2 == 0;
        return;
    }
    if (model.restoration == MR_RESTART ||
        (model.restoration == MR_CUT_OFF && GetUsedMemory(&memory) < memory.heapSize / 2)) {
        StartModelRare(model, model.order, static_cast<MR_METHOD>(model.restoration));
        return;
    }
    // The lowest context leads to all others, so the clean-up starts there at order 0.
    model.highest = lowestContext(model);
    if (model.restoration == MR_FREEZE) {
        model.highest->removeBinConts(model, 0);
        // This is what makes isFrozen true from now on.
        ++model.restoration;
    } else {
        do {
            model.highest->cutOff(model, 0);
            memory.expandText();
        } while (GetUsedMemory(&memory) > memory.heapSize / 4 * 3);
    }
    memory.glueCount = 0;
    // Coding goes on from the lowest context, the whole order below the highest.
    model.orderFall = model.order;
}

void PPM_CONTEXT::refresh(PPM_DATA& model, std::int32_t oldUnits, std::int32_t scale)
{
    // Each failed update of a frozen model adds to the escape, without end.
    if (model.isFrozen() && several.totalFrequency >= RangeCoder::bottom)
        scale = true;
    // The count must already be the new one, as units() gives the size to shrink to. The states
    // may move, so their link is written again below.
    auto* const states = static_cast<State*>(ShrinkUnits(*model.memory, model.statesOf(*this), oldUnits, units()));
    unsigned escape = several.totalFrequency, total = 0;
    flags &= followsHighSymbol + (scale ? rescaled : 0);
    for (unsigned i = 0; i <= symbolCount; ++i) {
        // What the states don't account for is the escape's, including the frequencies of symbols
        // just dropped. With scale 1, a total of 20 with states of 9 and 5 leaves 6, and becomes 5
        // + 3 + 3 = 11.
        escape -= states[i].frequency;
        total += states[i].frequency = (states[i].frequency + scale) >> scale;
        flags |= highSymbolFlag(states[i].symbol);
    }
    several.totalFrequency = total + ((escape + scale) >> scale);
    several.states = model.memory->offsetOf(states);
}

std::uint32_t PPM_CONTEXT::cutOff(PPM_DATA& model, std::int32_t order)
{
    MEM_CTX& memory = *model.memory;
    // A place in the text is lost; at the highest order the successor belongs to other contexts too.
    auto const cutSuccessor = [&](State& state) {
        state.successor = order < model.order ? model.contextAt(state.successor)->cutOff(model, order + 1) : 0;
    };

    if (isBinary()) {
        if (memory.isUnit(only.successor)) {
            cutSuccessor(only);
            // A context that has just lost its successor stays up to order 9 and goes from order
            // 10. One that led only into the text goes at any order.
            if (only.successor || order <= lastKeptOrder)
                return memory.offsetOf(this);
        }
        SpecialFreeUnit(memory, this);
        return 0;
    }

    std::uint32_t const oldUnits = units();
    auto* const states = static_cast<State*>(MoveUnitsUp(memory, model.statesOf(*this), oldUnits));
    several.states = memory.offsetOf(states);
    int last = symbolCount;
    // Going down, lost states are swapped behind the last kept one. If only B of A, B, C is lost,
    // the result is A, C, B with last at 1.
    for (int i = last; i >= 0; --i) {
        if (memory.isUnit(states[i].successor)) {
            cutSuccessor(states[i]);
        } else {
            states[i].successor = 0;
            std::swap(states[i], states[last--]);
        }
    }
    // The lowest context keeps all symbols.
    if (last == symbolCount || order == 0)
        return memory.offsetOf(this);
    if (last < 0) {
        FreeUnits(memory, states, oldUnits);
        SpecialFreeUnit(memory, this);
        return 0;
    }
    symbolCount = last;
    if (last > 0) {
        // With four states left, last is 3, and a total above 48 is halved.
        refresh(model, oldUnits, several.totalFrequency > 16 * last);
    } else {
        becomeBinary(*states);
        only.frequency = (only.frequency + 11) / 8;
        FreeUnits(memory, states, oldUnits);
    }
    return memory.offsetOf(this);
}

std::uint32_t PPM_CONTEXT::removeBinConts(PPM_DATA& model, std::int32_t order)
{
    constexpr std::uint8_t freedFlags = 0xFF;

    MEM_CTX& memory = *model.memory;
    auto const cleanSuccessor = [&](State& state) {
        bool const leadsOn = memory.isUnit(state.successor) && order < model.order;
        // Longer contexts are cleaned first, so a chain of binary ones can vanish from its far end
        // in a single pass.
        state.successor = leadsOn ? model.contextAt(state.successor)->removeBinConts(model, order + 1) : 0;
    };

    if (isBinary()) {
        cleanSuccessor(only);
        PPM_CONTEXT const& shorter = *model.suffixOf(*this);
        // The three flags add up to 0x1C at most, so 0xFF is no value that they can form.
        if (!only.successor && (shorter.isBinary() || shorter.flags == freedFlags)) {
            FreeUnits(memory, this, 1);
            return 0;
        }
    } else {
        for (int i = symbolCount; i >= 0; --i)
            cleanSuccessor(model.statesOf(*this)[i]);
    }
    return memory.offsetOf(this);
}
