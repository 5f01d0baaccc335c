#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "simulator/gpu/engines/cabac_encoder.h"

namespace sim {

/// The part of a square block that its prediction lacks, as HEVC codes it.
class HevcResidual {
public:
    struct Format {
        uint32_t log2Size;  ///< 3 to 5
        int bitDepth;
        int quantizer;  ///< with what the bit depth adds
        bool isChroma;
    };

    explicit HevcResidual(const Format& format) : format_(format) {}

    /// Transforms the differences, row by row, and rounds them to levels, or to every so many of them.
    void Code(std::span<const int16_t> differences, int32_t coarseness);
    static constexpr int32_t kCoarsest = 64;  ///< of which only the block's slowest waves are kept
    bool IsEmpty() const { return last_ < 0; }
    /// What a decoder adds to the prediction.
    void Decode(std::span<int16_t> differences) const;

    /// Probabilities of the stream's bits.
    struct Contexts {
        Contexts() = default;
        /// `set`: 0 for intra slices, else one of two.
        explicit Contexts(size_t set, int quantizer);

        std::array<CabacContext, 18> lastX, lastY;
        std::array<CabacContext, 4> groups;
        std::array<CabacContext, 42> significant;
        std::array<CabacContext, 24> aboveOne;
        std::array<CabacContext, 6> aboveTwo;
    };
    void Write(CabacEncoder& out, Contexts& contexts) const;

private:
    int32_t Size() const { return 1 << format_.log2Size; }
    void WriteLast(CabacEncoder& out, Contexts& contexts) const;
    size_t SignificanceContext(uint32_t x, uint32_t y, uint32_t codedAround) const;
    void WriteLevels(CabacEncoder& out, Contexts& contexts, std::span<const int32_t> levels,
                     size_t set) const;

    const Format format_;
    std::array<int32_t, 1024> levels_;
    int32_t last_ = -1;  // group of 16 with the last level, in the order of the stream
};

}  // namespace sim
