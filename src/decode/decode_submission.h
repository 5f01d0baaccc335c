#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

class VideoSurface;

/// The buffers that go to the engine with a message. It knows them by other numbers, which the submitter has.
enum class DecodeBuffer : uint8_t {
    Message = 0,
    Bitstream = 1,
    Aux = 3,
    Feedback = 4,
    Reference = 5,  ///< the engine's memory for reference pictures
    PictureParameters = 6,
    Residual = 7,
    MacroblockControl = 8,
    Deblocking = 9,
    Matrices = 10,  ///< scaling lists
    Work = 11,
    Target = 12,
    ScaledTarget = 13,
    Probabilities = 14,  ///< VP9; AV1: segmentation, film grain and scaling tables
    ScalerCoefficients = 15,
    External = 16,
};
inline constexpr size_t kDecodeBufferCount = 17;

/// One message with everything that the engine needs for it, on its way from the decoder to the submitter.
/// Nothing here is owned, and nothing is kept after the submission.
struct DecodeSubmission {
    VideoSurface*& operator[](DecodeBuffer buffer) { return buffers[static_cast<size_t>(buffer)]; }
    VideoSurface* operator[](DecodeBuffer buffer) const { return buffers[static_cast<size_t>(buffer)]; }

    std::array<VideoSurface*, kDecodeBufferCount> buffers{};  ///< null: the message has no such buffer
    /// What the bitstream buffer and the codec's buffers can hold, in bytes.
    std::array<uint32_t, kDecodeBufferCount> capacities{};
    uint32_t bitstreamBytes = 0;
    uint32_t bitstreamOffset = 0;
    uint32_t externalOffset = 0;
    /// When the decoder keeps its reference pictures in surfaces of its own: that of the current picture,
    /// then the others. The first null ends the list.
    std::array<VideoSurface*, 17> internalTargets{};
    bool engineOption = false;  ///< told by the codec; no submitter needs it
    bool hasFields = false;     ///< may be interlaced: fields have their own chroma
};

}  // namespace mmd
