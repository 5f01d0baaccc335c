#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "gpu/decode_stream_info.h"
#include "gpu/surface_rect.h"

namespace mmd {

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
    /// Pictures of the main video, also its earlier and later ones, then other streams: as many as fit.
    std::array<PictureDescription, kDescribedStreams> streams{};
    bool isInternetVideo = false;  ///< no host sets this today
    bool isBypassed = false;       ///< the main surface is to be shown without any improvement
    bool isDecoded = false;        ///< the GPU has decoded the main surface
    bool isShown = true;     ///< false if the caller only wants to know what would run: requests no clocks
    uint32_t processor = 0;  ///< the number of the video processor
};

/// What a Direct3D 11 blit shows. `streams` has them in the order of the blit.
struct Dx11StreamDescriptor {
    struct Stream {
        bool isEnabled = false;
        SurfaceRect source;
        SurfaceFormat format = SurfaceFormat::Invalid;
        uint32_t deinterlaceMode = 0;  ///< as above
        bool isInterlaced = false;
        bool isAutomatic = false;  ///< the application allows automatic processing
        bool isBt2020 = false;

        bool operator==(const Stream&) const = default;
    };
    const Stream& Main() const { return streams[std::min<size_t>(mainStream, kDescribedStreams - 1)]; }

    uint32_t enabledCount = 0;  ///< streams that are shown
    uint32_t streamTotal = 0;   ///< with those that aren't
    uint32_t mainStream = 0;    ///< the index of the video for which features are chosen
    std::array<Stream, kDescribedStreams> streams{};
    // As in `StreamDescriptor`.
    OutputKind outputKind = OutputKind::Yuv;
    bool isInternetVideo = false;
    bool isBypassed = false;
    bool isDecoded = false;
    bool restrictsLevels = false;  ///< a surface of the blit only allows basic features
    uint32_t processor = 0;
};

/// A frame that is composed of several streams.
struct ComposingReport {
    bool usesPcom = false;  ///< kernels compose it, and not shaders
    bool isStereo = false;
    bool isInterlaced = false;
    // The pixels that are read of the main stream and of all others, and those that they cover on the target.
    float mainArea = 0;
    float substreamArea = 0;
    float mainTarget = 0;
    float substreamTarget = 0;
    uint32_t frameRateConversion = 0;  ///< 2460: from 24 to 60 frames per second; 3060: from 30; 0: none
    std::optional<StreamDescriptor> videos{};  ///< empty: those of the last description
    uint32_t processor = 0;                    ///< the number of the video processor

    bool IsShown() const { return mainArea > 0 || substreamArea > 0; }
};

/// What an engine knows about the streams that are shown, whatever front end has described them.
struct DecisionInputs {
    PictureDescription main;
    bool isDecoded = false;  ///< by the GPU
    /// With Direct3D 9 the number of videos, by which a `BandwidthEngine` decides. With Direct3D 11 the
    /// number of other streams, which only shows that something has changed.
    uint32_t streamField = 0;
    std::array<PictureDescription, kDescribedStreams> others{};
    bool isInterlaced = false;
    uint32_t deinterlaceMode = 0;  ///< the mode that the application wants
    bool usesPcom = false;         ///< this and the next four are as in `ComposingReport`
    float mainArea = 0;
    float substreamArea = 0;
    float mainTarget = 0;
    float substreamTarget = 0;
    bool isExclusive = false;        ///< the application has the whole screen
    uint32_t internetVideoMode = 0;  ///< 0: isn't from the internet; else its `OutputKind`
    bool isStereo = false;
    uint32_t frameRateConversion = 0;  ///< as in `ComposingReport`
    uint32_t cadenceRate = 0;          ///< of the decoded video, in frames per second

    /// The area of the other streams in percent of the main one.
    float Coverage() const;

    bool operator==(const DecisionInputs&) const = default;
};

/// Convert the description of a blit that composes nothing.
DecisionInputs InputsOf(const StreamDescriptor& streams);
DecisionInputs InputsOf(const Dx11StreamDescriptor& streams);
void AddLoad(DecisionInputs& inputs, const ComposingReport& info);

}  // namespace mmd
