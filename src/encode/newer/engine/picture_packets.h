#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "encode/newer/engine/packet_builder.h"
#include "gpu/video_surface.h"
#include "services/bytes.h"

namespace mmd {

/// Width and height of a macroblock, in samples.
inline constexpr uint32_t kMacroblock = 16;

/// The size of a stream's pictures, rounded up to whole blocks for the engine. Players crop the rest.
struct FrameSize {
    /// The pitch is a multiple of this, in bytes.
    static constexpr uint32_t kPitchStep = 256;

    uint32_t width = 0, height = 0;            ///< in samples, including the next two
    uint32_t addedColumns = 0, addedRows = 0;  ///< what rounding up has added
    // The rest also goes into the engine's packet with the size. Only the engine knows what three of the
    // properties do: `kAnalysisMode`, `kInitFlag10` (`kInitFlag105` of interface 106) and `kInitFlag106`.
    uint32_t analysis = 0;
    bool initFlag = false;
    bool initFlag106 = false;
    bool usesLastEngine = false;  ///< the last of the three encode engines is used; told for H.264 only
    bool codesHevc = false;

    /// The size rounded up to multiples of both steps.
    static constexpr FrameSize Of(uint32_t width, uint32_t height, uint32_t columnStep, uint32_t rowStep) {
        const auto fullWidth = static_cast<uint32_t>(AlignUp(width, columnStep));
        const auto fullHeight = static_cast<uint32_t>(AlignUp(height, rowStep));
        return {.width = fullWidth,
                .height = fullHeight,
                .addedColumns = fullWidth - width,
                .addedRows = fullHeight - height};
    }
    uint32_t Pitch() const { return static_cast<uint32_t>(AlignUp(width, kPitchStep)); }
};
void WriteFrameSize(PacketBuilder& packets, const FrameSize& size);

/// Whether the engine can read input pictures in that format, if `TuningTable` has told it the format.
bool ReadsFormat(const PacketDialect& dialect, SurfaceFormat format, bool isHevc);
/// Whether the engine can read the surface's memory layout (linear or tiled). `tellsSwizzleMode`: the decode
/// engine is told the swizzle mode of each picture; else it reads only linear ones and decode targets.
bool ReadsLayout(const PacketDialect& dialect, VideoSurface& input, bool isHevc, bool tellsSwizzleMode);

void WriteH264Tuning(PacketBuilder& packets, const std::array<uint32_t, 16>& values);

/// The memory in which an engine keeps the reconstructed pictures, and the offsets of all that lies in it.
struct ReferencePool {
    const HwSurface* memory = nullptr;
    uint32_t pitch = 0;
    uint32_t count = 0;  ///< reconstructed pictures
    // Offsets in bytes; 0 for what a stream doesn't need.
    packet::PoolPlaces pictures{};
    packet::PoolPlaces smaller{};       ///< downscaled copies, for a first motion search
    std::array<uint32_t, 3> extra{};    ///< three further luma planes, for the engine's own use
    uint32_t statistics = 0;            ///< results of pre-encoding
    std::array<uint32_t, 2> streams{};  ///< two areas, each as large as a coded picture can get
};
void WriteReferencePool(PacketBuilder& packets, const ReferencePool& pool);

/// What has to fit into a `ReferencePool`.
struct PoolNeeds {
    FrameSize size;
    uint32_t sampleBytes = 1;      ///< 2: samples of ten bits
    uint32_t pictures = 0;         ///< reconstructed pictures
    bool hasSmaller = false;       ///< with downscaled copies, and the three further luma planes
    uint64_t statisticsBytes = 0;  ///< at the start of the memory
    uint32_t streamBytes = 0;      ///< of each of the two areas for coded pictures; 0: none
};
/// Lays out such a memory. Returns the offsets and the total size in bytes.
std::pair<ReferencePool, uint64_t> LayOutPool(const PoolNeeds& needs);

/// The engines' code for a `PictureKind`, or for 3, a bidirectional picture.
packet::PictureType PictureTypeCode(uint32_t type);

/// What an engine needs to know about a picture besides its pixels.
struct PooledPicture {
    uint32_t type = 0;         ///< a `PictureKind`
    uint32_t outputBytes = 0;  ///< the most that the coded picture may take
    int32_t reference = -1;    ///< index in the pool of the picture that it refers to; -1: none
    uint32_t place = 0;        ///< index in the pool where the reconstructed picture is written
    bool isHevc = false;
};
/// Writes the packet for the picture to encode, or refuses the task if the engine can't read it.
void WriteInputPicture(PacketBuilder& packets, VideoSurface& input, const PooledPicture& picture,
                       bool tellsSwizzleMode = false);

/// Writes that packet for the decode engine's own interface, 106. `picture` has everything but the input.
void WriteInputPicture106(PacketBuilder& packets, VideoSurface& input, packet::Picture106 picture,
                          bool tellsSwizzleMode);

// Packets for optional surfaces of the application. Null: there is none for this picture.

/// The engine writes the reconstructed picture into it, as decoders will show it.
void WriteWrittenPicture(PacketBuilder& packets, VideoSurface* surface);
/// A second picture that the engine reads.
void WriteReadPicture(PacketBuilder& packets, VideoSurface* surface);
/// Data that the engine reads.
void WriteReadBuffer(PacketBuilder& packets, VideoSurface* surface);
/// A QP for each block. `mode`: how the engine uses it; 0: not at all.
void WriteQpMap(PacketBuilder& packets, uint32_t mode, VideoSurface* surface);
/// Data that the engine writes.
void WriteWrittenBuffer(PacketBuilder& packets, bool isOn, VideoSurface* surface);

}  // namespace mmd
