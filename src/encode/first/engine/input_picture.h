#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "encode/framework/allocation_pool.h"
#include "encode/framework/rgb_matrix.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {
class HwSurface;
}

namespace mmd::first {

/// The application's picture on its way to the engine: the surface itself, or a copy if the engine can't read
/// it or it would have to stay unchanged for long. Sequence: `Take`, `AddMap`, `Detach` if it has to wait,
/// `Prepare`, and then its layout and addresses go into packets.
class InputPicture {
public:
    /// Where a session's pictures take copies from, and their size.
    struct Source {
        AllocationPool& copies;
        AllocationPool& protectedCopies;  ///< in protected memory
        AllocationPool& maps;             ///< buffers for quantisers
        uint32_t width, height;
    };
    /// What is done with the picture.
    struct Use {
        PlaneRole view = PlaneRole::Frame;  ///< the frame or the field that the picture is
        bool copies = true;                 ///< copies it at once, even if the engine could read it
        bool isProtected = false;           ///< a copy is in protected memory, even if the surface isn't
        StreamColors colors{};              ///< how a copy is converted from RGB
    };
    /// Where the picture's planes are, in the engine's terms: fields of `engine::Picture`.
    struct Layout {
        uint32_t chromaRow = 0;                   ///< rows from the start of luma to that of chroma
        uint32_t lumaPitch = 0, chromaPitch = 0;  ///< bytes; of RGB, pixels and half of these
        uint8_t layoutClass = 0, tiling = 0;      ///< 0 for linear planes
        uint32_t packed = 0;                      ///< parameters of the tiling
        const HwSurface* luma = nullptr;
        const HwSurface* chroma = nullptr;  ///< null for RGB pictures
    };

    /// Takes the application's surface, which must be as large as the stream's pictures. Copies it if `use`
    /// says so or the engine can't read its format.
    Status Take(const Source& source, VideoSurface& surface, const Use& use);
    /// Takes a new surface instead, which the caller fills.
    Status TakeEmpty(const Source& source);
    Status AddMap(const Source& source, uint32_t kind, std::span<const std::byte> values);

    /// Changes the conversion of an RGB picture. An existing copy is made again.
    Status ChangeColors(const StreamColors& colors);
    Status Detach() noexcept;
    /// Makes everything ready for packets, and copies the quantisers to memory of the engine's. If the
    /// application has destroyed its surface, the engine gets an empty picture.
    Status Prepare();
    /// What the engine reads. Before `Prepare`, null if the application has destroyed its surface.
    VideoSurface* Surface() const { return copy_ ? copy_.Surface() : surface_.Get(); }
    /// Size of the stream's pictures; the surface may be larger.
    uint32_t Width() const { return source_->width; }
    uint32_t Height() const { return source_->height; }
    /// Only after `Prepare`.
    Layout GetLayout() const;
    /// The buffer with quantisers, and their bytes with a header; null without any.
    const HwSurface* MapPlane() const { return mapSurface_ ? mapSurface_.Surface()->MainPlane() : nullptr; }
    uint32_t MapBytes() const {
        return static_cast<uint32_t>(std::max(map_.size(), addedMap_.size())) + kMapHeader;
    }
    static constexpr uint32_t kMapHeader = 64;  ///< bytes

private:
    const Source* source_ = nullptr;
    PlaneRole view_ = PlaneRole::Frame;
    Ref<VideoSurface> surface_;
    AllocationPool* copies_ = nullptr;
    std::optional<StreamColors> colors_;  ///< empty if the picture isn't RGB
    AllocationRef copy_;
    /// A byte for each macroblock: quantisers, and offsets that are added to them. Empty if not given.
    std::vector<std::byte> map_, addedMap_;
    AllocationRef mapSurface_;
};

}  // namespace mmd::first
