#pragma once

#include <cstdint>
#include <span>

#include "simulator/bitstream/bits.h"

namespace sim {

/// A slice's header as drivers send it: bits, with steps that say what comes next.
class SliceHeaderPacket {
public:
    enum class Gap : uint8_t {
        FirstMacroblock,
        MacroblockQuantizer,
        FirstSegment,
        Address,
        Begin,
        Quantizer,
        SampleOffsets,
        LoopFilter,
        Unknown,
    };

    SliceHeaderPacket(std::span<const uint32_t> payload, bool usesDecodeCodes);

    bool IsH264() const { return payload_[kBitWords + 2] == kFirstMacroblock; }

    bool Has(Gap gap) const {
        for (size_t step = kBitWords; step < kWords && payload_[step] != 0; step += 2) {
            if (GapOf(payload_[step]) == gap) return true;
        }
        return false;
    }
    /// Copies the header's bits and calls `fill` for each gap.
    template <typename Fill>
    void Write(BitWriter& out, const Fill& fill) const {
        size_t word = 0;
        for (size_t step = kBitWords; step + 1 < kWords; step += 2) {
            const uint32_t code = payload_[step], bits = payload_[step + 1];
            if (code == 0) return;
            if (code != copies_) {
                fill(GapOf(code));
                continue;
            }
            for (uint32_t left = bits; left > 0 && word < kBitWords; ++word) {
                const uint32_t taken = left < 32 ? left : 32;
                out.Bits(payload_[word] >> (32 - taken), taken);
                left -= taken;
            }
        }
    }

private:
    static constexpr size_t kBitWords = 16, kWords = 48;
    static constexpr uint32_t kFirstMacroblock = 0x20000;

    Gap GapOf(uint32_t code) const;

    const std::span<const uint32_t> payload_;
    const uint32_t copies_;
};

/// What the engine must know to read the part of an HEVC slice's header that only the first slice has.
struct HevcSliceFormat {
    uint32_t orderBits = 4, referenceSets = 1;
    bool hasSampleOffsets = false;
};
/// How many vectors the slices of a picture offer to choose from; 0 when the header can't be read. `slice`
/// begins with the slice's type.
uint32_t ReadMergeCandidates(ByteView slice, size_t bits, const HevcSliceFormat& format);
/// How many bits a picture's order takes, where nobody tells: the first one behind an IDR picture has the
/// order 1, 2, 4 or 8. 0 when the header can't be read.
uint32_t FindOrderBits(ByteView slice, size_t bits, HevcSliceFormat format);

}  // namespace sim
