/*
 * Interprets the codes in slice header templates, and recovers two stream parameters from finished
 * HEVC headers. The latter works by trial: a header is parsed under an assumption, which counts
 * only if the fields end exactly at the header's known length. `FindOrderBits` tries lengths of
 * the order count this way, and `ReadMergeCandidates` needs the right length in its format.
 */
#include "simulator/gpu/engines/slice_header.h"

namespace sim {
namespace {

// The code for copying depends on the engine: 1 copies for encode engines, but is `Gap::Begin` for
// the decode engine.
constexpr uint32_t kEncodeCopies = 1, kDecodeCopies = 2;
constexpr uint32_t kISlice = 2;

/// Skips the fields about order count and reference picture sets.
bool SkipOrders(BitReader& in, size_t bits, const HevcSliceFormat& format, bool hasLongTerm) {
    const auto& [orderBits, referenceSets, hasSampleOffsets] = format;
    bool hasReference = in.Unsigned() == kISlice;  // or needs none
    in.Skip(orderBits);
    if (in.Flag()) {
        in.Skip(WidthFor(referenceSets));
        hasReference = true;
    } else if (in.Flag() || in.Unsigned() != 0 || in.Unsigned() != 0) {
        return false;
    }
    if (hasLongTerm) {
        // The position is checked because a wrong assumption can yield a huge count.
        for (uint32_t left = in.Unsigned(); left > 0 && in.Position() < bits; --left) {
            in.Skip(orderBits);
            hasReference |= in.Flag();
            if (in.Flag()) in.Unsigned();
        }
    }
    if (hasSampleOffsets) in.Skip(2);
    return hasReference;
}

// Takes the reader by value, so the caller's position stays. The header stores five minus the
// count: 3 means 2 candidates, and 5 or more is rejected as 0 means failure.
uint32_t ReadCandidates(BitReader in, size_t bits, const HevcSliceFormat& format, bool hasLongTerm) {
    if (!SkipOrders(in, bits, format, hasLongTerm)) return 0;
    const bool hasOwnCount = in.Flag();
    in.Skip(1);
    const uint32_t fewer = in.Unsigned();
    return !hasOwnCount && fewer < 5 && in.Position() == bits ? 5 - fewer : 0;
}

bool Fits(BitReader in, size_t bits, const HevcSliceFormat& format, bool hasLongTerm) {
    if (BitReader(in).Unsigned() != kISlice) return ReadCandidates(in, bits, format, hasLongTerm) != 0;
    return SkipOrders(in, bits, format, hasLongTerm) && in.Position() == bits;
}

}  // namespace

// The payload isn't copied: its words must outlive this object, and there must be `kWords` of
// them.
SliceHeaderPacket::SliceHeaderPacket(std::span<const uint32_t> payload, bool usesDecodeCodes)
    : payload_(payload), copies_(usesDecodeCodes ? kDecodeCopies : kEncodeCopies) {}

SliceHeaderPacket::Gap SliceHeaderPacket::GapOf(uint32_t code) const {
    struct Known {
        uint32_t encode, decode;
        Gap gap;
    };
    constexpr uint32_t kNone = UINT32_MAX;
    constexpr Known kKnown[] = {{kFirstMacroblock, kNone, Gap::FirstMacroblock},
                                {0x20001, kNone, Gap::MacroblockQuantizer},
                                {0x10000, 1, Gap::Begin},
                                {0x10001, 3, Gap::FirstSegment},
                                {0x10002, 4, Gap::Address},
                                {0x10003, 5, Gap::Quantizer},
                                {0x10004, kNone, Gap::SampleOffsets},
                                {0x10005, kNone, Gap::LoopFilter}};
    for (const auto& [encode, decode, gap] : kKnown) {
        if (code == (copies_ == kDecodeCopies ? decode : encode)) return gap;
    }
    return Gap::Unknown;
}

uint32_t ReadMergeCandidates(ByteView slice, size_t bits, const HevcSliceFormat& format) {
    // The engine doesn't know whether the stream has long-term references. Only one of both ways results in
    // the header's length.
    const uint32_t plain = ReadCandidates(BitReader(slice), bits, format, false);
    return plain != 0 ? plain : ReadCandidates(BitReader(slice), bits, format, true);
}

uint32_t FindOrderBits(ByteView slice, size_t bits, HevcSliceFormat format) {
    constexpr uint32_t kMostBits = 16, kLastOrder = 8;
    for (format.orderBits = 4; format.orderBits <= kMostBits; ++format.orderBits) {
        BitReader in(slice);
        in.Unsigned();
        const uint32_t order = in.Bits(format.orderBits);
        // A wrong length can pass this test: order 8 in eight bits is 00001000, whose first five
        // bits read as 1. `Fits` has to rule that out.
        if (!std::has_single_bit(order) || order > kLastOrder) continue;
        for (const bool hasLongTerm : {false, true}) {
            if (Fits(BitReader(slice), bits, format, hasLongTerm)) return format.orderBits;
        }
    }
    return 0;
}

}  // namespace sim
