#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "encode/newer/engine/packet_builder.h"
#include "gpu/video_surface.h"
#include "services/bytes.h"

namespace mmd {

/// The side of an H.264 block, in which engines count.
inline constexpr uint32_t kMacroblock = 16;

/// The size of a stream's pictures. The engine codes whole blocks.
struct FrameSize {
    /// Rows lie a multiple of so many bytes apart.
    static constexpr uint32_t kPitchStep = 256;

    uint32_t width = 0, height = 0;  ///< with what was added
    uint32_t addedColumns = 0, addedRows = 0;
    uint32_t analysis = 0;
    bool flag = false;
    /// H.264: the engine's second instance codes. The decode engine's own interface: one more flag.
    bool isSecondInstance = false;
    bool codesHevc = false;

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

/// Whether the engine takes pictures of that format as they are, once it knows what it gets.
bool ReadsFormat(const PacketDialect& dialect, SurfaceFormat format, bool isHevc);
/// The same for the way in which its samples lie. `tellsSwizzleMode`: so the decode engine wants it.
bool ReadsLayout(const PacketDialect& dialect, VideoSurface& input, bool isHevc, bool tellsSwizzleMode);

/// How hard an H.264 engine searches, value by value.
void WriteH264Tuning(PacketBuilder& packets, const std::array<uint32_t, 16>& values);

/// The memory in which an engine keeps the pictures that it has coded.
struct ReferencePool {
    const HwSurface* memory = nullptr;
    uint32_t pitch = 0;
    uint32_t count = 0;
    packet::PoolPlaces pictures{};
    packet::PoolPlaces smaller{};     ///< the same pictures for the first search
    std::array<uint32_t, 3> extra{};  ///< three more pictures without chroma
    uint32_t statistics = 0;
    std::array<uint32_t, 2> streams{};  ///< two areas as large as a coded picture
};
void WriteReferencePool(PacketBuilder& packets, const ReferencePool& pool);

/// What decides how large such a memory is.
struct PoolNeeds {
    FrameSize size;
    uint32_t sampleBytes = 1;
    uint32_t pictures = 0;
    bool hasSmaller = false;       ///< pictures have smaller copies for a first search
    uint64_t statisticsBytes = 0;  ///< in front of all pictures
    uint32_t streamBytes = 0;      ///< of each of the two areas for coded pictures
};
/// A pool with everything in its place, and how many bytes that takes.
std::pair<ReferencePool, uint64_t> LayOutPool(const PoolNeeds& needs);

/// How engines know a type of picture: 0 intra, 1 and 2 predicted, 3 from both sides.
packet::PictureType PictureTypeCode(uint32_t type);

/// A picture to be coded, with the places of its reference and of itself in the pool.
struct PooledPicture {
    uint32_t type = 0;
    uint32_t outputBytes = 0;  ///< the most it may take
    int32_t reference = -1;
    uint32_t place = 0;
    bool isHevc = false;
};
/// Refuses formats and layouts that the engine can't read.
void WriteInputPicture(PacketBuilder& packets, VideoSurface& input, const PooledPicture& picture,
                       bool tellsSwizzleMode = false);

/// The same for the decode engine's own interface: adds the input to what is known of the picture.
void WriteInputPicture106(PacketBuilder& packets, VideoSurface& input, packet::Picture106 picture,
                          bool tellsSwizzleMode);

// Further surfaces of the application. Null: the picture goes without.

void WriteWrittenPicture(PacketBuilder& packets, VideoSurface* surface);
void WriteReadPicture(PacketBuilder& packets, VideoSurface* surface);
void WriteReadBuffer(PacketBuilder& packets, VideoSurface* surface);
void WriteQpMap(PacketBuilder& packets, uint32_t mode, VideoSurface* surface);
void WriteWrittenBuffer(PacketBuilder& packets, bool isOn, VideoSurface* surface);

}  // namespace mmd
