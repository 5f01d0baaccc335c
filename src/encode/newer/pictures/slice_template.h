#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// How a picture is coded. Engines can predict pictures in two ways; only they know the difference.
struct PictureKind {
    enum : uint32_t { Intra = 0, Predicted = 1, OtherPredicted = 2 };
};

/// A step of the engine while it writes a slice header from a `SliceTemplate`: it copies bits of the
/// template, or inserts a value that only the engine knows.
enum class SliceStep : uint8_t {
    End,
    Copy,  ///< copies bits of the template, from the start of its next word on
    // Values of H.264.
    FirstMacroblock,    ///< first_mb_in_slice
    MacroblockQpDelta,  ///< slice_qp_delta
    // Values of HEVC.
    FirstSegment,    ///< first_slice_segment_in_pic_flag
    SegmentAddress,  ///< dependent_slice_segment_flag and slice_segment_address
    SliceBegin,      ///< writes nothing; what follows is only there in independent slice segments
    SliceQpDelta,    ///< slice_qp_delta
    SaoFlags,        ///< slice_sao_luma_flag and slice_sao_chroma_flag
    LoopFilterFlag,  ///< slice_loop_filter_across_slices_enabled_flag, where the slice has it
};

/// The header that all slices of a picture share: bits with gaps that the engine fills, up to `End`.
struct SliceTemplate {
    struct Step {
        SliceStep what{};
        uint32_t bits = 0;  ///< how many to copy; for `Copy` only
    };

    std::array<uint32_t, 16> words{};  ///< the first bit of each is the highest
    std::array<Step, 16> steps{};
};

}  // namespace mmd
