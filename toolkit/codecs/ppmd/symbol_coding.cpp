// Codes each byte in the longest context that knows it. A symbol gets a share of the range coder's interval by its
// frequency in the context. The rest is for the escape, which says that the symbol isn't there; then the next shorter
// context is asked, where all symbols that are ruled out by now don't count any more. One context alone has seen too
// little to tell how likely an escape is, so contexts of the same kind learn that together. Encoder and decoder go
// through the same steps and change the model alike; only how they find the symbol differs.

#include "codecs/ppmd/range_coder.h"

#include <algorithm>

namespace {

using State = PPM_CONTEXT::STATE;

constexpr unsigned foundIncrement = 4;
constexpr unsigned mostBinaryFrequency = 196;

// Binary estimators move by the 128th part of their distance.
constexpr unsigned periodBits = 7;
constexpr unsigned binaryStep = 1 << periodBits;

// Rounds up from a remainder of 96. Below 96 the mean is 0, so an estimator that falls from above
// comes to rest at 95, and the symbol keeps a share however often the escape comes. A rising one
// rests at 16352, where the mean reaches 128.
constexpr unsigned meanOf(unsigned estimator)
{
    return (estimator + 32) >> periodBits;
}

// Contexts of one kind share an estimator: the row comes from the symbol's frequency, the column
// from the next shorter context's size and recent success. The answer is a reference, so the
// callers' changes teach the whole kind. Needs a suffix and a frequency of at least 1.
std::uint16_t& binaryEstimator(PPM_DATA& model, PPM_CONTEXT const& context)
{
    // Set until good predictions have made up for the negative start.
    unsigned const shortRun = model.runLength >> 26 & 0x20;
    unsigned const column =
        model.binaryIndex[model.suffixOf(context)->symbolCount] + model.previousSuccess + context.flags + shortRun;
    return model.binarySee[model.quantiser[context.only.frequency - 1]][column];
}

void foundInBinary(PPM_DATA& model, PPM_CONTEXT& context, std::uint16_t& estimator)
{
    // The interval must take the estimator before it learns, since the decoder compares the code
    // with the old value. An estimator of 8192 then gains 128 - 64 and becomes 8256.
    model.interval = {0, estimator, 1 << ppmdBinaryBits};
    estimator += binaryStep - meanOf(estimator);
    context.only.frequency += context.only.frequency < mostBinaryFrequency;
    model.found = &context.only;
    model.previousSuccess = 1;
    ++model.runLength;
}

// The counterpart of foundInBinary: the escape gets what lies above the estimator, and 8192 falls
// by 64 to 8128. A maskedCount of 0 stands for one excluded symbol, as symbolCount too is one less
// than the number of symbols. A null found sends codeSymbol on to a shorter context.
void escapedFromBinary(PPM_DATA& model, PPM_CONTEXT& context, std::uint16_t& estimator)
{
    model.interval = {estimator, 1 << ppmdBinaryBits, 1 << ppmdBinaryBits};
    estimator -= meanOf(estimator);
    model.initialEscape = ExpEscape[estimator >> 10];
    model.masks[context.only.symbol] = 0;
    model.maskedCount = model.previousSuccess = 0;
    model.found = nullptr;
}

void foundFirst(PPM_DATA& model, PPM_CONTEXT& context, State* first)
{
    model.interval.low = 0;
    model.interval.high = first->frequency;
    model.previousSuccess = 2 * first->frequency >= context.several.totalFrequency;
    model.runLength += model.previousSuccess;
    model.found = first;
    first->frequency += foundIncrement;
    context.several.totalFrequency += foundIncrement;
    if (first->frequency > ppmdMaxFrequency)
        context.rescale(model);
}

void foundLater(PPM_DATA& model, PPM_CONTEXT& context, State* state, std::uint32_t low)
{
    model.interval.low = low;
    model.interval.high = low + state->frequency;
    model.previousSuccess = 0;
    context.update1(model, state);
}

// Excludes the context's symbols from all that follows in shorter ones.
void escaped(PPM_DATA& model, PPM_CONTEXT const& context, std::uint32_t low)
{
    model.interval.low = low;
    model.interval.high = model.interval.total;
    State const* const states = model.statesOf(context);
    for (unsigned i = 0; i <= context.symbolCount; ++i)
        model.masks[states[i].symbol] = 0;
    model.maskedCount = context.symbolCount;
    model.found = nullptr;
}

void escapedFromSeveral(PPM_DATA& model, PPM_CONTEXT const& context, std::uint32_t low)
{
    model.previousSuccess = 0;
    escaped(model, context, low);
}

void escapedAgain(PPM_DATA& model, PPM_CONTEXT const& context, std::uint32_t low, SeeContext& estimator)
{
    estimator.sum += model.interval.total;
    escaped(model, context, low);
}

void foundMasked(PPM_DATA& model, PPM_CONTEXT& context, State* state, std::uint32_t low, SeeContext& estimator)
{
    model.interval.low = low;
    model.interval.high = low + state->frequency;
    estimator.adapt();
    context.update2(model, state);
}

// Most of the time goes into adding up long contexts without the excluded symbols. Which ones these are can't be
// predicted, so nothing here may branch on it.
std::uint32_t maskedFrequency(PPM_DATA const& model, State const& state)
{
    return state.frequency & model.masks[state.symbol];
}

std::uint32_t sumOfMasked(PPM_DATA const& model, State const* state, State const* end)
{
    std::uint32_t sum = 0;
    for (; state != end; ++state)
        sum += maskedFrequency(model, *state);
    return sum;
}

// Writes symbols: what the coding loop below needs of a direction.
class Encoder {
public:
    Encoder(PPM_DATA& model, PPMDStream& output) : model_(model), output_(output) {}

    void setSymbol(std::int32_t symbol) { symbol_ = symbol; }

    // encodeBinSymbol finds its side without the range, so the range is divided here.
    // decodeBinSymbol needs the divided range to find the symbol, so Decoder must not divide a
    // second time.
    void codeBinary(PPM_CONTEXT& context)
    {
        context.encodeBinSymbol(model_, symbol_);
        model_.range >>= ppmdBinaryBits;
        RangeCoder::narrow(model_);
    }
    void codeFirst(PPM_CONTEXT& context)
    {
        context.encodeSymbol1(model_, symbol_);
        narrow();
    }
    void codeMasked(PPM_CONTEXT& context)
    {
        context.encodeSymbol2(model_, symbol_);
        narrow();
    }
    void normalise()
    {
        RangeCoder::normalise(model_, [this](std::uint32_t byte) { output_.put(byte); });
    }

private:
    void narrow()
    {
        RangeCoder::divide(model_);
        RangeCoder::narrow(model_);
    }

    PPM_DATA& model_;
    PPMDStream& output_;
    std::int32_t symbol_ = 0;
};

class Decoder {
public:
    Decoder(PPM_DATA& model, PPMDStream& input) : model_(model), input_(input) {}

    void codeBinary(PPM_CONTEXT& context)
    {
        context.decodeBinSymbol(model_);
        RangeCoder::narrow(model_);
    }
    void codeFirst(PPM_CONTEXT& context)
    {
        context.decodeSymbol1(model_);
        RangeCoder::narrow(model_);
    }
    void codeMasked(PPM_CONTEXT& context)
    {
        context.decodeSymbol2(model_);
        RangeCoder::narrow(model_);
    }
    // The byte that leaves low is settled in the code as well, so it is dropped, and a new byte of
    // input comes in below. Code and low thus stay aligned, which the distance code - low relies
    // on.
    void normalise()
    {
        RangeCoder::normalise(model_, [this](std::uint32_t) { shiftIn(); });
    }
    // Behind the end of the data the code fills up with ones, which soon stand for nothing but escapes.
    void shiftIn() { model_.code = model_.code << 8 | static_cast<std::uint32_t>(input_.get()); }

private:
    PPM_DATA& model_;
    PPMDStream& input_;
};

// Codes one symbol, in the highest context that knows it. Answers that context, or null when none does: an escape out
// of the lowest context, which knows all bytes, ends the data.
template <class Direction>
PPM_CONTEXT* codeSymbol(PPM_DATA& model, Direction& direction)
{
    // The highest context is coded without exclusions, a shorter one without the symbols marked so
    // far. The range is normalised here after an escape, but after a symbol that was found this is
    // left to the caller.
    PPM_CONTEXT* context = model.highest;
    if (context->isBinary())
        direction.codeBinary(*context);
    else
        direction.codeFirst(*context);
    while (!model.found) {
        direction.normalise();
        do {
            ++model.orderFall;
            if (!context->suffix)
                return nullptr;
            context = model.suffixOf(*context);
            // A context that has only the excluded symbols is passed over.
        } while (context->symbolCount == model.maskedCount);
        direction.codeMasked(*context);
    }
    return context;
}

// Without a fall and with a successor that is a context already, coding just goes on from there;
// otherwise UpdateModel has to work on the model. Needs a symbol in found, so it mustn't follow a
// null from codeSymbol.
void learn(PPM_DATA& model, PPM_CONTEXT* context)
{
    std::uint32_t const successor = model.found->successor;
    if (model.orderFall == 0 && model.memory->isUnit(successor))
        model.highest = model.contextAt(successor);
    else
        UpdateModel(model, context);
}

} // namespace

std::uint8_t const ExpEscape[16] = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};

void startCoding(PPM_DATA& model, MEM_CTX* memory, std::int32_t order, MR_METHOD restoration)
{
    model = {};
    model.initialize(memory);
    StartModelRare(model, order, restoration);
    model.range = 0xFFFFFFFF;
}

// The coder's state lies in the model, not in the Encoder, so data may come in pieces of different
// sizes with the same result as in one. Needs startCoding before the first piece and endEncoding
// after the last.
void encodeBytes(PPM_DATA& model, std::span<std::uint8_t const> bytes, PPMDStream& output)
{
    Encoder encoder(model, output);
    for (std::uint8_t const byte : bytes) {
        encoder.setSymbol(byte);
        learn(model, codeSymbol(model, encoder));
        encoder.normalise();
    }
}

void endEncoding(PPM_DATA& model, PPMDStream& output)
{
    constexpr std::int32_t noSymbol = -1;

    Encoder encoder(model, output);
    // No byte equals -1, so each context that is asked answers with an escape, until the lowest
    // has no suffix and codeSymbol returns null. That is where DecodeFile stops.
    encoder.setSymbol(noSymbol);
    codeSymbol(model, encoder);
    // codeSymbol has normalised after the last escape, so low holds the four bytes still open. The
    // decoder reads four bytes ahead and needs these to settle that escape.
    for (int shift = 24; shift >= 0; shift -= 8)
        output.put(model.low >> shift & 0xFF);
}

void EncodeFile(MEM_CTX* memory, PPMDStream* encoded, PPMDStream* decoded, std::int32_t order, MR_METHOD restoration)
{
    PPM_DATA model;
    startCoding(model, memory, order, restoration);
    for (std::int32_t next; (next = decoded->get()) >= 0;) {
        auto const byte = static_cast<std::uint8_t>(next);
        encodeBytes(model, {&byte, 1}, *encoded);
    }
    endEncoding(model, *encoded);
}

void DecodeFile(MEM_CTX* memory, PPMDStream* decoded, PPMDStream* encoded, std::int32_t order, MR_METHOD restoration)
{
    PPM_DATA model;
    startCoding(model, memory, order, restoration);
    Decoder decoder(model, *encoded);
    for (int i = 0; i < 4; ++i)
        decoder.shiftIn();
    while (PPM_CONTEXT* const context = codeSymbol(model, decoder)) {
        decoded->put(model.found->symbol);
        learn(model, context);
        decoder.normalise();
    }
}

void PPM_CONTEXT::encodeBinSymbol(PPM_DATA& model, std::int32_t symbol)
{
    std::uint16_t& estimator = binaryEstimator(model, *this);
    if (only.symbol == symbol)
        foundInBinary(model, *this, estimator);
    else
        escapedFromBinary(model, *this, estimator);
}

void PPM_CONTEXT::decodeBinSymbol(PPM_DATA& model)
{
    std::uint16_t& estimator = binaryEstimator(model, *this);
    model.range >>= ppmdBinaryBits;
    if (model.code - model.low < model.range * estimator)
        foundInBinary(model, *this, estimator);
    else
        escapedFromBinary(model, *this, estimator);
}

void PPM_CONTEXT::encodeSymbol1(PPM_DATA& model, std::int32_t symbol)
{
    State* const states = model.statesOf(*this);
    model.interval.total = several.totalFrequency;
    if (states->symbol == symbol)
        return foundFirst(model, *this, states);
    // With frequencies of 5, 3 and 2 and a total of 12, the third symbol gets 8 to 10. Without a
    // match low ends at 10, and the escape gets 10 to 12.
    std::uint32_t low = states->frequency;
    for (State* state = states + 1; state <= states + symbolCount; low += state++->frequency)
        if (state->symbol == symbol)
            return foundLater(model, *this, state, low);
    escapedFromSeveral(model, *this, low);
}

void PPM_CONTEXT::decodeSymbol1(PPM_DATA& model)
{
    State* const states = model.statesOf(*this);
    model.interval.total = several.totalFrequency;
    RangeCoder::divide(model);
    std::uint32_t const distance = model.code - model.low;
    std::uint32_t low = states->frequency;
    if (distance < low * model.range)
        return foundFirst(model, *this, states);
    std::uint32_t const position = distance / model.range;
    for (State* state = states + 1; state <= states + symbolCount; low += state++->frequency)
        if (position < low + state->frequency)
            return foundLater(model, *this, state, low);
    escapedFromSeveral(model, *this, low);
}

void PPM_CONTEXT::encodeSymbol2(PPM_DATA& model, std::int32_t symbol)
{
    SeeContext& estimator = makeEscFreq2(model);
    State* state = model.statesOf(*this);
    State* const end = state + symbolCount + 1;
    std::uint32_t low = 0;
    for (; state != end && state->symbol != symbol; ++state)
        low += maskedFrequency(model, *state);
    std::uint32_t const sum = low + sumOfMasked(model, state, end);
    model.interval.total += sum;
    if (state == end)
        return escapedAgain(model, *this, sum, estimator);
    foundMasked(model, *this, state, low, estimator);
}

void PPM_CONTEXT::decodeSymbol2(PPM_DATA& model)
{
    SeeContext& estimator = makeEscFreq2(model);
    State* state = model.statesOf(*this);
    std::uint32_t const sum = sumOfMasked(model, state, state + symbolCount + 1);
    model.interval.total += sum;
    RangeCoder::divide(model);
    std::uint32_t const position = (model.code - model.low) / model.range;
    // Besides telling the escape, this keeps the loop below inside the states: with position under
    // sum, some state's upper end must exceed it. An excluded state has high equal to low and is
    // stepped over.
    if (position >= sum)
        return escapedAgain(model, *this, sum, estimator);
    std::uint32_t low = 0;
    for (std::uint32_t high; position >= (high = low + maskedFrequency(model, *state)); ++state)
        low = high;
    foundMasked(model, *this, state, low, estimator);
}

// Makes interval.total the estimated frequency of the escape, to which the callers add the sum of
// the symbols not excluded. fewNew asks whether this context adds fewer symbols to the longer one
// than the next shorter adds to it: with counts of 2, 4 and 10, going from long to short, 8 < 12
// is true.
SeeContext& PPM_CONTEXT::makeEscFreq2(PPM_DATA& model)
{
    // An escape from a context with all 256 bytes can only mean the end of the data, so it gets
    // the least share, 1. dummySee takes the feedback in place of a real estimator.
    if (symbolCount == 0xFF) {
        model.interval.total = 1;
        return model.dummySee;
    }
    // Many symbols here that the longer context didn't have make an escape less likely.
    bool const fewNew = 2u * symbolCount < model.suffixOf(*this)->symbolCount + std::uint32_t{model.maskedCount};
    bool const frequent = several.totalFrequency > 11u * (symbolCount + 1);
    SeeContext& estimator = model.see[model.quantiser[symbolCount + 2] - 3][frequent + 2 * fewNew + flags];
    model.interval.total = estimator.takeMean();
    return estimator;
}

// Needs a state with another before it, which is why the first symbol goes to foundFirst. The
// symbol moves up by one place at most. The early return may skip the limit: a neighbour that is
// within it and at least as frequent keeps this one within it too.
void PPM_CONTEXT::update1(PPM_DATA& model, STATE* state)
{
    state->frequency += foundIncrement;
    several.totalFrequency += foundIncrement;
    model.found = state;
    if (state[0].frequency <= state[-1].frequency)
        return;
    std::swap(state[0], state[-1]);
    model.found = state - 1;
    if (model.found->frequency > ppmdMaxFrequency)
        rescale(model);
}

void PPM_CONTEXT::update2(PPM_DATA& model, STATE* state)
{
    state->frequency += foundIncrement;
    several.totalFrequency += foundIncrement;
    model.found = state;
    if (state->frequency > ppmdMaxFrequency)
        rescale(model);
    // The exclusions held for this symbol alone; left in place they would hide symbols from the
    // next one. The run starts anew because an escape came first.
    ClearMask(model);
    model.runLength = model.initialRunLength;
}

// Moves the found symbol to the front with a further increment, then halves each frequency and
// sorts the states again. Where roundUp is 0, a frequency of 1 falls to 0 and its symbol is
// dropped; the block of states then shrinks or, with one symbol left, gives way to the binary
// form. States may move, so callers must go on from found, not from pointers they held.
void PPM_CONTEXT::rescale(PPM_DATA& model)
{
    constexpr unsigned mostAsOnly = ppmdMaxFrequency / 3;

    State* const states = model.statesOf(*this);
    std::rotate(states, model.found, model.found + 1);
    states->frequency += foundIncrement;
    several.totalFrequency += foundIncrement;

    // Rare symbols may go only where no longer context relies on them.
    unsigned const roundUp = model.orderFall != 0 || model.isFrozen();
    unsigned escape = several.totalFrequency, total = 0;
    for (State* state = states; state <= states + symbolCount; ++state) {
        escape -= state->frequency;
        total += state->frequency = (state->frequency + roundUp) / 2;
        State* place = state;
        while (place != states && state->frequency > place[-1].frequency)
            --place;
        if (place != state)
            std::rotate(place, state, state + 1);
    }

    unsigned lost = 0;
    // The states are sorted by now, so the zeros stand at the end. The first state came in with
    // the found symbol's large frequency and can't be 0, which ends the loop.
    while (states[symbolCount - lost].frequency == 0)
        ++lost;
    model.found = states;
    if (lost > 0) {
        std::uint32_t const oldUnits = units();
        escape += lost;
        symbolCount -= lost;
        if (symbolCount == 0) {
            State left = *states;
            // Twice the frequency over the escape, rounded up: 60 with an escape of 10 gives 129 /
            // 10 = 12, before the cap. escape includes the lost symbols, so it isn't 0. left is a
            // copy because FreeUnits writes over the states.
            left.frequency = std::min((2 * left.frequency + escape - 1) / escape, mostAsOnly);
            FreeUnits(*model.memory, states, oldUnits);
            becomeBinary(left);
            model.found = &only;
            return;
        }
        model.found = static_cast<State*>(ShrinkUnits(*model.memory, states, oldUnits, units()));
        several.states = model.memory->offsetOf(model.found);
        flags &= ~hasHighSymbol;
        for (unsigned i = 0; i <= symbolCount; ++i)
            flags |= highSymbolFlag(model.found[i].symbol);
    }
    // The escape is halved like the frequencies, but rounded up, so 7 becomes 4 and its share of
    // the total stays about the same.
    several.totalFrequency = total + escape - escape / 2;
    flags |= rescaled;
}
