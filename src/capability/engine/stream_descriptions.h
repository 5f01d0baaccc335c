#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "gpu/decode_stream_info.h"
#include "gpu/surface_rect.h"

namespace mmd {

class ActivityList;
class GpuDevice;

// Descriptions of what a blit shows. The capability engine chooses video-quality modes by them.

/// Further streams of a blit aren't described.
inline constexpr size_t kDescribedStreams = 16;

/// The distance between two coordinates in whole pixels; 0 if one isn't a number, as the host may send any.
uint32_t WholePixels(float from, float to);

/// The colour format of a blit's target.
enum class OutputKind : uint32_t { Yuv = 1, Rgb = 2 };

/// What a Direct3D 9 blit shows. It has no pointers, since a worker thread may read it after the blit.
struct StreamDescriptor {
    uint32_t deinterlaceMode = 0;  ///< a mode of `VqFeature::Deinterlace`; 0 for progressive videos
    PictureDescription main;
    OutputKind outputKind = OutputKind::Yuv;
    uint32_t streamCount = 0;  ///< the number of entries in `streams`
    /// The pictures that the blit reads, as many as fit. A blit lists the main video's, with earlier and
    /// later ones, and then those of other streams; a composed frame one for each video.
    std::array<PictureDescription, kDescribedStreams> streams{};
    bool isInternetVideo = false;  ///< no host sets this today
    bool isBypassed = false;       ///< the main surface is to be shown without any improvement
    bool isDecoded = false;        ///< the GPU has decoded the main surface
    bool isShown = true;     ///< false if the caller only wants to know what would run, which needs no clocks
    uint32_t processor = 0;  ///< the number of the video processor
};

/// What a Direct3D 11 blit shows. `streams` has them in the order of the blit.
struct Dx11StreamDescriptor {
    struct Stream {
        bool isEnabled = false;
        SurfaceRect source;
        SurfaceFormat format = SurfaceFormat::Invalid;
        uint32_t deinterlaceMode = 0;  ///< as in `StreamDescriptor`
        bool isInterlaced = false;
        bool isAutomatic = false;  ///< the application allows automatic processing
        bool isBt2020 = false;
        bool fades = false;  ///< it fades into the main stream, or out of it

        bool operator==(const Stream&) const = default;
    };
    const Stream& Main() const { return streams[std::min<size_t>(mainStream, kDescribedStreams - 1)]; }

    uint32_t enabledCount = 0;  ///< the number of streams that are shown
    uint32_t streamTotal = 0;   ///< the number of all streams
    uint32_t mainStream = 0;    ///< the index of the video for which features are chosen
    std::array<Stream, kDescribedStreams> streams{};
    // As in `StreamDescriptor`.
    OutputKind outputKind = OutputKind::Yuv;
    bool isInternetVideo = false;
    bool isBypassed = false;
    bool isDecoded = false;
    bool restrictsLevels = false;  ///< the main surface is protected, which only allows basic features
    uint32_t processor = 0;
};

/// A frame that is composed of several streams.
struct ComposingReport {
    bool usesPcom = false;  ///< kernels compose it, and not shaders
    bool isStereo = false;
    bool isInterlaced = false;
    float mainArea = 0;                ///< pixels that are read of the main stream
    float substreamArea = 0;           ///< pixels that are read of all other streams
    float mainTarget = 0;              ///< pixels that the main stream covers on the target
    float substreamTarget = 0;         ///< pixels that the others cover there
    uint32_t frameRateConversion = 0;  ///< 2460: from 24 to 60 frames per second; 3060: from 30; 0: none
    std::optional<StreamDescriptor> videos{};  ///< empty: those of the last description
    uint32_t processor = 0;                    ///< the number of the video processor

    bool IsShown() const { return mainArea > 0 || substreamArea > 0; }
};

/// What an engine knows about the streams that are shown, whatever front end has described them.
struct DecisionInputs {
    PictureDescription main;
    bool isDecoded = false;  ///< by the GPU
    /// Direct3D 9: `StreamDescriptor::streamCount`. Direct3D 11: the number of streams besides the main one.
    uint32_t streamCount = 0;
    std::array<PictureDescription, kDescribedStreams> others{};  ///< with Direct3D 9 also the main one
    bool hasOtherVideos = false;  ///< Direct3D 11: besides the main one and what fades into that
    float fadingArea = 0;  ///< Direct3D 11: pixels of what fades into the main one and can be stabilised
    bool isInterlaced = false;
    uint32_t deinterlaceMode = 0;  ///< the mode that the application wants
    bool usesPcom = false;         ///< this and the next four are as in `ComposingReport`
    float mainArea = 0;
    float substreamArea = 0;
    float mainTarget = 0;
    float substreamTarget = 0;
    bool isExclusive = false;        ///< the application has the whole screen
    uint32_t internetVideoMode = 0;  ///< of a video from the internet: the `OutputKind`; 0 for other videos
    bool isStereo = false;
    uint32_t frameRateConversion = 0;  ///< as in `ComposingReport`
    uint32_t cadenceRate = 0;          ///< of the decoded video, in frames per second

    /// The area of the other streams in percent of the main one.
    float Coverage() const;

    bool operator==(const DecisionInputs&) const = default;
};

/// Convert the description of a blit that doesn't compose a frame of several streams.
DecisionInputs InputsOf(const StreamDescriptor& streams);
DecisionInputs InputsOf(const Dx11StreamDescriptor& streams);
/// Fills in how a frame is composed: whether by kernels, and how large its streams are.
void AddLoad(DecisionInputs& inputs, const ComposingReport& info);
/// Fills in what blits don't describe: the state of the device and of its displays.
void DescribeDevice(DecisionInputs& inputs, const ActivityList& streams, GpuDevice& device);

/// The frame rate of the video that the device decodes: 30 or 60, or what a setting says.
uint32_t CadenceRateOf(GpuDevice& device);
/// Whether a stream or the display is stereoscopic.
bool IsStereo(const ActivityList& streams, GpuDevice& device);

}  // namespace mmd
