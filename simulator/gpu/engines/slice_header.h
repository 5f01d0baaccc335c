#pragma once

#include <cstdint>
#include <span>

#include "simulator/bitstream/bits.h"

namespace sim {

/// A template for slice headers, as the driver sends it: bits to copy, and gaps that the engine fills for
/// each slice, such as the first macroblock.
class SliceHeaderPacket {
public:
    /// Fields that the engine fills in.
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
    /// Copies the header's bits, and calls `fill` for each gap.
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

/// What is needed to read an HEVC slice header up to the merge candidates.
struct HevcSliceFormat {
    uint32_t orderBits = 4, referenceSets = 1;
    bool hasSampleOffsets = false;
};
/// Returns MaxNumMergeCand of a slice header; 0 if it can't be read. `slice` starts with slice_type.
uint32_t ReadMergeCandidates(ByteView slice, size_t bits, const HevcSliceFormat& format);
/// Finds the length of slice_pic_order_cnt_lsb in a stream whose parameter sets are unknown. `slice` is the
/// header of the first picture after an IDR picture, whose order count is 1, 2, 4 or 8. Returns 0 if none
/// fits.
uint32_t FindOrderBits(ByteView slice, size_t bits, HevcSliceFormat format);

}  // namespace sim
