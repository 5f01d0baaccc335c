#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

class VideoSurface;

/// What the buffers of a submission are for: indices of `DecodeSubmission::buffers`. No buffer has the
/// index 2. The submitter translates them to the engine's own numbers (`programs::decode_buffers::Use`).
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

/// What a decoder gives the submitter for the engine: a message, and the buffers that go with it. The
/// submitter doesn't keep the pointers.
struct DecodeSubmission {
    VideoSurface*& operator[](DecodeBuffer buffer) { return buffers[static_cast<size_t>(buffer)]; }
    VideoSurface* operator[](DecodeBuffer buffer) const { return buffers[static_cast<size_t>(buffer)]; }

    std::array<VideoSurface*, kDecodeBufferCount> buffers{};  ///< null: the message has no such buffer
    /// How many bytes of each buffer dumps contain: 0 except for the bitstream and the codec's buffers.
    std::array<uint32_t, kDecodeBufferCount> capacities{};
    uint32_t bitstreamBytes = 0;   ///< for statistics only: the engine reads the size in the message
    uint32_t bitstreamOffset = 0;  ///< where the bitstream begins in its buffer, in bytes
    uint32_t externalOffset = 0;   ///< from where on the engine may use the external buffer, in bytes
    /// Surfaces of `InternalTargets`, if used: for the picture, then its references. Null ends the list.
    std::array<VideoSurface*, 17> internalTargets{};
    /// An option for the engine, from some applications, and for fields of Motion JPEG. Submitters ignore it.
    bool engineOption = false;
    bool hasFields = false;  ///< the picture is a field, or a frame that may be interlaced
};

}  // namespace mmd
