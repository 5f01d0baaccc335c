#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "gpu/decode_stream_info.h"
#include "gpu/surface_rect.h"

namespace mmd {

/// More streams than these are not told to the engine.
inline constexpr size_t kDescribedStreams = 16;

/// The length of a rectangle's side. The host's rectangles may be anything, also not a number.
uint32_t WholePixels(float from, float to);

/// How a blit's output is made of colours.
enum class OutputKind : uint32_t { Yuv = 1, Rgb = 2 };

/// What a Direct3D 9 blit shows. Values only, since the surfaces may be gone when a worker reads them.
struct StreamDescriptor {
    uint32_t deinterlaceMode = 0;  ///< a method of `VqFeature::Deinterlace`; 0: progressive
    PictureDescription main;
    OutputKind outputKind = OutputKind::Yuv;
    uint32_t streamCount = 0;
    std::array<PictureDescription, kDescribedStreams> streams{};
    bool isInternetVideo = false;  ///< for hosts that can tell; none does
    bool isBypassed = false;       ///< the main surface wants to be shown as it is
    bool isDecoded = false;        ///< the GPU decoded it
    /// Clocks are asked for. Not where somebody only wants to know what would run.
    bool isShown = true;
    uint32_t processor = 0;  ///< whose blit it is
};

/// What a Direct3D 11 blit shows. Streams keep the places that they have in the blit.
struct Dx11StreamDescriptor {
    struct Stream {
        bool isEnabled = false;
        SurfaceRect source;
        SurfaceFormat format = SurfaceFormat::Invalid;
        uint32_t deinterlaceMode = 0;  ///< as above
        bool isInterlaced = false;
        bool isAutomatic = false;  ///< the driver may improve it as it likes
        bool isBt2020 = false;

        bool operator==(const Stream&) const = default;
    };
    const Stream& Main() const { return streams[std::min<size_t>(mainStream, kDescribedStreams - 1)]; }

    uint32_t enabledCount = 0;
    uint32_t streamTotal = 0;
    uint32_t mainStream = 0;  ///< for which features are chosen
    std::array<Stream, kDescribedStreams> streams{};
    OutputKind outputKind = OutputKind::Yuv;
    bool isInternetVideo = false;  ///< as above
    bool isBypassed = false;       ///< the main surface wants to be shown as it is
    bool isDecoded = false;        ///< the GPU decoded it
    bool restrictsLevels = false;  ///< some surface allows the basic features only
    uint32_t processor = 0;        ///< whose blit it is
};

/// What kernels are about to compose.
struct ComposingReport {
    bool usesPcom = false;
    bool isStereo = false;
    bool isInterlaced = false;
    // Pixels that are read of the main stream and of the others, and those that they take on the screen.
    float mainArea = 0;
    float substreamArea = 0;
    float mainTarget = 0;
    float substreamTarget = 0;
    uint32_t frameRateConversion = 0;          ///< 0, 2460 or 3060: the rates before and after
    std::optional<StreamDescriptor> videos{};  ///< without them, those of the last description
    uint32_t processor = 0;                    ///< whose frame it is

    bool IsShown() const { return mainArea > 0 || substreamArea > 0; }
};

/// The streams of the last description, as an engine decides by them.
struct DecisionInputs {
    PictureDescription main;
    bool isDecoded = false;    ///< by the GPU
    uint32_t streamField = 0;  ///< how many streams; on Direct3D 11 without the main one
    std::array<PictureDescription, kDescribedStreams> others{};
    bool isInterlaced = false;
    uint32_t deinterlaceMode = 0;  ///< the method that the blit asks for
    bool usesPcom = false;
    float mainArea = 0;
    float substreamArea = 0;
    float mainTarget = 0;
    float substreamTarget = 0;
    bool isExclusive = false;        ///< the device has the whole screen
    uint32_t internetVideoMode = 0;  ///< 0, or the kind of output that shows a video from the internet
    bool isStereo = false;
    uint32_t frameRateConversion = 0;
    uint32_t cadenceRate = 0;  ///< frames per second

    /// How much of the picture further streams cover, in percent.
    float Coverage() const;

    bool operator==(const DecisionInputs&) const = default;
};

/// What a description tells of the streams, which nobody composes.
DecisionInputs InputsOf(const StreamDescriptor& streams);
DecisionInputs InputsOf(const Dx11StreamDescriptor& streams);
/// What is composed of them. The rest of the inputs stays.
void AddLoad(DecisionInputs& inputs, const ComposingReport& info);

}  // namespace mmd
