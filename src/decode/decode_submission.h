#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

class VideoSurface;

/// Indices of `DecodeSubmission::buffers`. The engine has other numbers (`programs::decode_buffers::Use`).
enum class DecodeBuffer : uint8_t {
    Message = 0,
    Bitstream = 1,
    Aux = 3,        ///< memory for the engine's own use, of the same size for all streams
    Feedback = 4,   ///< where the engine reports on the picture
    Reference = 5,  ///< the engine's memory for reference pictures
    // Only if the application parses the bitstream itself.
    PictureParameters = 6,
    Residual = 7,  ///< transform coefficients
    MacroblockControl = 8,
    Deblocking = 9,
    // Only of some codecs.
    Matrices = 10,  ///< scaling lists
    Work = 11,      ///< memory for the engine's own use, as the stream needs it
    Target = 12,
    ScaledTarget = 13,   ///< instead of `Target` if the engine scales the picture
    Probabilities = 14,  ///< VP9: probabilities and segmentation; AV1: segmentation and film grain
    ScalerCoefficients = 15,
    External = 16,  ///< a buffer that the application has set for the engine
};
inline constexpr size_t kDecodeBufferCount = 17;

/// A message and its buffers, from decoder to submitter. Owns none of them, and the submitter keeps none.
struct DecodeSubmission {
    VideoSurface*& operator[](DecodeBuffer buffer) { return buffers[static_cast<size_t>(buffer)]; }
    VideoSurface* operator[](DecodeBuffer buffer) const { return buffers[static_cast<size_t>(buffer)]; }

    std::array<VideoSurface*, kDecodeBufferCount> buffers{};  ///< null: the message has no such buffer
    /// Sizes of the bitstream buffer and of the codec's buffers, in bytes. Dumps have that much of them.
    std::array<uint32_t, kDecodeBufferCount> capacities{};
    uint32_t bitstreamBytes = 0;   ///< for statistics: the engine reads the size in the message
    uint32_t bitstreamOffset = 0;  ///< where the bitstream begins in its buffer
    uint32_t externalOffset = 0;   ///< where the engine may use the external buffer
    /// Surfaces of `InternalTargets`, if used: for the picture, then its references. Null ends the list.
    std::array<VideoSurface*, 17> internalTargets{};
    bool engineOption = false;  ///< `CodedPicture::engineOption`, for which no submitter has a use
    bool hasFields = false;     ///< a field, or a frame that may be interlaced: fields have their own chroma
};

}  // namespace mmd
