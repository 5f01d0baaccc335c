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

/// The application's picture on its way to the engine: the surface itself, or a copy where the engine can't
/// read that or the surface would have to stay as it is for long.
class InputPicture {
public:
    /// What the surfaces of a session have in common.
    struct Source {
        AllocationPool& copies;
        AllocationPool& protectedCopies;  ///< of protected surfaces
        AllocationPool& maps;
        uint32_t width, height;
    };
    struct Use {
        PlaneRole view = PlaneRole::Frame;  ///< the frame or the field that the picture is
        bool copies = true;                 ///< at once
        bool isProtected = false;           ///< a copy is, whatever the surface is
        StreamColors colors{};              ///< of a copy that is made of RGB
    };
    /// The words of a picture's packet that tell where its planes lie.
    struct Layout {
        uint32_t chromaRow = 0;
        uint32_t lumaPitch = 0, chromaPitch = 0;
        uint8_t layoutClass = 0, tiling = 0;
        uint32_t packed = 0;
        const HwSurface* luma = nullptr;
        const HwSurface* chroma = nullptr;  ///< null for RGB pictures
    };

    Status Take(const Source& source, VideoSurface& surface, const Use& use);
    /// A picture without a surface of the application's.
    Status TakeEmpty(const Source& source);
    Status AddMap(const Source& source, uint32_t kind, std::span<const std::byte> values);

    /// How RGB gets its colours; for other pictures nothing changes. A copy that has others is made anew.
    Status ChangeColors(const StreamColors& colors);
    /// From now on the application may do with its surface what it likes.
    Status Detach() noexcept;
    /// Copies the map to where the engine reads it. A surface that has gone leaves an empty picture.
    Status Prepare();
    /// Null before `Prepare` when the surface has gone.
    VideoSurface* Surface() const { return copy_ ? copy_.Surface() : surface_.Get(); }
    /// Of the picture; its surface may be larger.
    uint32_t Width() const { return source_->width; }
    uint32_t Height() const { return source_->height; }
    /// Of a picture that was prepared.
    Layout GetLayout() const;
    const HwSurface* MapPlane() const { return mapSurface_ ? mapSurface_.Surface()->MainPlane() : nullptr; }
    uint32_t MapBytes() const {
        return static_cast<uint32_t>(std::max(map_.size(), addedMap_.size())) + kMapHeader;
    }
    static constexpr uint32_t kMapHeader = 64;

private:
    const Source* source_ = nullptr;
    PlaneRole view_ = PlaneRole::Frame;
    Ref<VideoSurface> surface_;
    AllocationPool* copies_ = nullptr;
    std::optional<StreamColors> colors_;  ///< null unless the picture is RGB
    AllocationRef copy_;
    /// Numbers for each macroblock that the application wants the engine to mind, and what comes on top.
    std::vector<std::byte> map_, addedMap_;
    AllocationRef mapSurface_;
};

}  // namespace mmd::first
