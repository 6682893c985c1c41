// What PPMd expects to come next. For each context, which is the bytes that came last, the model keeps the symbols that
// followed it, with their frequencies. A context's suffix is the context without its oldest byte; a symbol's successor
// is the context that the symbol leads to. A symbol new to a context is coded as an escape to the suffix.
//
// A context that has seen one symbol only is called binary, and keeps its state within itself.

#pragma once

#include "codecs/ppmd/unit_allocator.h"

#include <span>

constexpr unsigned ppmdMaxOrder = 16;

// The frequency from which a context is rescaled.
constexpr unsigned ppmdMaxFrequency = 124;

// Binary estimators are probabilities out of this.
constexpr unsigned ppmdBinaryBits = 14;

// The escape's frequency in a context that grows out of a binary one, by what that one's estimator was.
extern "C" BRIMCORE_API std::uint8_t const ExpEscape[16];

struct PPM_DATA;

struct PPM_CONTEXT {
    // Kept at even places: two of them fill a unit.
    struct [[gnu::packed, gnu::aligned(2)]] STATE
    {
        std::uint8_t symbol;
        std::uint8_t frequency;
        std::uint32_t successor;
    };
    struct [[gnu::packed, gnu::aligned(2)]] Several
    {
        // The frequencies of the states and of the escape.
        std::uint16_t totalFrequency;
        std::uint32_t states;
    };

    // The symbols are this and one more.
    std::uint8_t symbolCount;
    std::uint8_t flags;
    union {
        Several several;
        STATE only;
    };
    std::uint32_t suffix;

    static constexpr unsigned rescaled = 0x04, hasHighSymbol = 0x08, followsHighSymbol = 0x10;
    static constexpr unsigned highSymbolFlag(unsigned symbol) { return symbol >= 0x40 ? hasHighSymbol : 0; }

    bool isBinary() const { return symbolCount == 0; }
    // The units that the states take in a context that isn't binary.
    std::uint32_t units() const { return (symbolCount + 2u) / 2; }
    void becomeBinary(STATE state);

    BRIMCORE_API void encodeBinSymbol(PPM_DATA& model, std::int32_t symbol);
    BRIMCORE_API void encodeSymbol1(PPM_DATA& model, std::int32_t symbol);
    BRIMCORE_API void encodeSymbol2(PPM_DATA& model, std::int32_t symbol);
    BRIMCORE_API void decodeBinSymbol(PPM_DATA& model);
    BRIMCORE_API void decodeSymbol1(PPM_DATA& model);
    BRIMCORE_API void decodeSymbol2(PPM_DATA& model);
    BRIMCORE_API struct SeeContext& makeEscFreq2(PPM_DATA& model);

    BRIMCORE_API void update1(PPM_DATA& model, STATE* state);
    BRIMCORE_API void update2(PPM_DATA& model, STATE* state);
    BRIMCORE_API void rescale(PPM_DATA& model);
    BRIMCORE_API void refresh(PPM_DATA& model, std::int32_t oldUnits, std::int32_t scale);
    // Both answer the link to what is left of the context.
    BRIMCORE_API std::uint32_t cutOff(PPM_DATA& model, std::int32_t order);
    BRIMCORE_API std::uint32_t removeBinConts(PPM_DATA& model, std::int32_t order);
};
static_assert(sizeof(PPM_CONTEXT::STATE) * 2 == ppmdUnitSize && sizeof(PPM_CONTEXT) == ppmdUnitSize);

// Secondary escape estimation: how often contexts of one kind have escaped, as a running mean.
struct SeeContext {
    std::uint16_t sum;
    std::uint8_t shift;
    std::uint8_t count;

    static constexpr unsigned mostShift = 7;

    unsigned takeMean()
    {
        unsigned const mean = sum >> shift;
        sum -= mean;
        return mean + (mean == 0);
    }
    // The longer the estimator has been in use, the slower it moves.
    void adapt()
    {
        if (shift < mostShift && --count == 0) {
            sum *= 2;
            count = 3 << shift++;
        }
    }
};

struct CodingInterval {
    std::uint32_t low, high, total;
};

struct PPM_DATA {
    CodingInterval interval;
    std::uint32_t low, code, range;
    MEM_CTX* memory;
    SeeContext see[24][32];
    // For contexts that hold all symbols, whose escape needs no estimate.
    SeeContext dummySee;
    PPM_CONTEXT* highest;
    std::uint8_t binaryIndex[256];
    std::uint8_t quantiser[260];
    // Null after an escape.
    PPM_CONTEXT::STATE* found;
    std::int32_t initialEscape;
    // How far the current context lies below the model's order.
    std::int32_t orderFall;
    std::int32_t runLength, initialRunLength;
    std::int32_t order;
    // What counts of a symbol's frequency: all bits, or none once a longer context has excluded it.
    std::uint8_t masks[256];
    std::uint8_t maskedCount;
    std::uint8_t previousSuccess;
    std::uint16_t binarySee[25][64];
    std::int32_t restoration;

    BRIMCORE_API void initialize(void* subAllocator);

    PPM_CONTEXT* contextAt(std::uint32_t link) const { return memory->at<PPM_CONTEXT>(link); }
    PPM_CONTEXT* suffixOf(PPM_CONTEXT const& context) const { return contextAt(context.suffix); }
    PPM_CONTEXT::STATE* statesOf(PPM_CONTEXT const& context) const
    {
        return memory->at<PPM_CONTEXT::STATE>(context.several.states);
    }
    // No further context will be made: each successor is one, or none.
    bool isFrozen() const { return restoration > MR_FREEZE; }
};

BRIMCORE_API void StartModelRare(PPM_DATA& model, std::int32_t order, MR_METHOD restoration);
// Learns the found symbol, which the context held and those above it didn't.
BRIMCORE_API void UpdateModel(PPM_DATA& model, PPM_CONTEXT* context);
// Makes the found symbol's place in the text into contexts, for each suffix that leads there too. Answers the highest,
// or null without memory. With skip the found state itself is the caller's; state is the first suffix's, if known.
BRIMCORE_API PPM_CONTEXT* CreateSuccessors(PPM_DATA& model, std::int32_t skip, PPM_CONTEXT::STATE* state,
                                           PPM_CONTEXT* context);
// Lets all symbols count again.
BRIMCORE_API void ClearMask(PPM_DATA& model, PPMDStream* encoded = nullptr, PPMDStream* decoded = nullptr);

// Makes room after an update that found none. It had come from the highest context down to reached, on its way to the
// context that held the symbol.
void restoreModel(PPM_DATA& model, PPM_CONTEXT* reached, PPM_CONTEXT* context, std::uint32_t successor);

// Encoding in steps: EncodeFile without the stream that it pulls from. The end needs no symbol of its own.
void startCoding(PPM_DATA& model, MEM_CTX* memory, std::int32_t order, MR_METHOD restoration);
void encodeBytes(PPM_DATA& model, std::span<std::uint8_t const> bytes, PPMDStream& output);
void endEncoding(PPM_DATA& model, PPMDStream& output);
