#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "simulator/gpu/engines/cabac_encoder.h"

namespace sim {

/// The residual of a square block: transform, quantisation, and how HEVC writes the coefficients.
class HevcResidual {
public:
    struct Format {
        uint32_t log2Size;  ///< 3 to 5
        int bitDepth;
        int quantizer;  ///< QP, including the offset for the bit depth
        bool isChroma;
    };

    explicit HevcResidual(const Format& format) : format_(format) {}

    /// Transforms the differences between samples and prediction, and quantises them. `coarseness`: levels
    /// are rounded to multiples of it.
    void Code(std::span<const int16_t> differences, int32_t coarseness);
    static constexpr int32_t kCoarsest = 64;  ///< then only the lowest frequencies remain
    bool IsEmpty() const { return last_ < 0; }
    /// What a decoder adds to the prediction.
    void Decode(std::span<int16_t> differences) const;

    /// CABAC contexts of the residual's syntax elements.
    struct Contexts {
        Contexts() = default;
        /// `set`: initType of the slice: 0 for intra slices, else 1 or 2, depending on cabac_init_flag.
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
    int32_t last_ = -1;  // index of the last 4 x 4 group that isn't empty; -1: none
};

}  // namespace sim
