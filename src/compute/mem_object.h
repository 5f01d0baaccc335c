#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "compute/context.h"
#include "compute/image_format.h"
#include "gpu/video_surface.h"
#include "module/hosted_object.h"
#include "services/pooled_memory.h"

namespace mmd {
class HwSurface;
}

namespace mmd::compute {

class HostMap;

/// What an application tells and learns about an image.
using ImageDesc = ComputeImageShape;

/// One plane of a surface, as a memory object shows it.
struct ImagePlane {
    HwSurface* plane = nullptr;
    ImageDesc desc{};
    ImageFormat format{};
    uint32_t planeIndex = 0;  ///< within the surface
};

/// Part of a plane, in its own elements and rows.
struct PlaneRect {
    std::array<uint64_t, 2> origin{};
    std::array<uint64_t, 2> region{};
};

/// Null when the surface has no such plane.
HwSurface* FindSurfacePlane(VideoSurface& surface, uint32_t index);
/// From the plane to the end of its surface's memory.
uint64_t CountBytesFrom(const HwSurface& plane);
/// Bytes of a plane that lie in its surface's memory.
uint64_t CountPlaneBytes(const HwSurface& plane);

/// The description of a plane of this size: it begins with the plane's first element.
ImageDesc DescribePlane(const HwSurface& plane, uint64_t width, uint64_t height);

/// What kernels read and write: up to three planes of a surface. Views show the planes of another object, or
/// some of them in another format; the first one, their root, has the surfaces and the locks.
class MemObject : public Object, public PooledMemory {
public:
    using enum ComputeMemory::Flag;

    /// The surface must outlive the object, unless the object gets it.
    MemObject(Context& context, VideoSurface& surface);
    MemObject(Context& context, OwnedSurface surface);
    /// Works on a copy of a surface that kernels can't use as it lies in memory. Applications get views of
    /// it.
    MemObject(Context& context, OwnedSurface copy, VideoSurface& shared);
    /// A view that shows what `source` shows.
    explicit MemObject(MemObject& source);

    /// False when the host's application has ended the surface that it shared, or it is laid out anew.
    bool IsUsable() const override;

    /// Shows all planes of the surface. Descriptions and formats are the caller's to set.
    CallStatus AttachSurfacePlanes();
    /// Shows this plane only.
    void SetPlane(const ImagePlane& plane);

    Context& GetContext() const { return context_; }
    MemObject& Root() const { return root_; }
    VideoSurface& Surface() const { return *surface_; }
    /// The one that the host's applications see, if the object is shared with them.
    VideoSurface& SharedSurface() const { return root_.shared_ ? *root_.shared_ : *surface_; }
    /// Before each use of it, with uses as in `VideoSurface::AnnounceUse`.
    Status PrepareShared(uint32_t uses) const {
        SharedSurface().AnnounceUse(uses);
        return SharedSurface().RefreshAllocation();
    }
    std::span<ImagePlane> Planes() { return std::span(planes_).first(planeCount_); }
    std::span<const ImagePlane> Planes() const { return std::span(planes_).first(planeCount_); }

    /// A part of the object, as one of its planes has it.
    PlaneRect ScaleRectToPlane(const ImagePlane& plane, const uint64_t* origin, const uint64_t* region) const;

    /// Bytes: all planes of a buffer, or one slice of an image.
    uint64_t GetSize() const { return isBuffer ? byteSize : desc.slicePitch; }
    /// Makes a buffer of the object, as long as its planes are.
    void BecomeBuffer();

    // The CPU's ways to the contents, for `HostWindow`. Any thread may take them.

    /// Locks the surface itself, where the CPU reads it as it lies. `VideoSurface::LetGo` ends that.
    bool HoldForHost();
    /// A surface for a copy that the CPU reads; null without memory. One of them stays for the next time.
    OwnedSurface TakeHostCopy();
    void KeepHostCopy(OwnedSurface copy);
    Status CopyToHost(VideoSurface& copy) const;
    Status CopyFromHost(VideoSurface& copy) const;

    void AddMap(std::shared_ptr<HostMap> map);
    /// The map with this address. Not all applications tell it: for null that is the newest one. Null when
    /// there is none.
    std::shared_ptr<HostMap> TakeMap(const void* address);
    uint32_t CountMaps() const;

    // Objects that work on a copy keep it in step with the shared surface; others have nothing to do.

    bool IsCopyOf(const VideoSurface& surface) const;
    /// Before anybody reads the object, or writes a part of it.
    Status CopyFromSharedSurface() const;
    /// Copies that others have of the contents are outdated. Video processors show the picture as it is.
    void NoteWritten() const;
    Status CopyToSharedSurface() const;

    /// Whether the elements may be taken for others: in tiled planes only for some of the same size.
    bool CanReinterpretFormat(const ImageFormat& newFormat) const;

    /// Whether the host's own applications see the surface, too.
    bool IsShared() const { return hostResource != 0 || hostSurfaceInfo != 0; }

    ImageDesc desc;      ///< of the whole object
    ImageFormat format;  ///< the same
    uint64_t flags = 0;
    uint64_t byteSize = 0;  ///< of a buffer
    bool isBuffer = false;
    uint64_t hostResource = 0;     ///< the host's name for a shared Direct3D 11 resource
    uint64_t hostSurfaceInfo = 0;  ///< the same for a Direct3D 9 surface

protected:
    ~MemObject() override;

private:
    Status CopySurface(VideoSurface& to, VideoSurface& from) const;

    Context& context_;
    MemObject& root_;
    OwnedSurface owned_;
    VideoSurface* const surface_;
    VideoSurface* const shared_ = nullptr;  ///< of the root, if `surface_` is a copy
    const mmd::Ref<VideoSurface> foreign_;  ///< of the root: the surface that isn't its own
    bool isCopyAhead_ = false;              ///< of the root
    std::array<ImagePlane, 3> planes_;
    uint32_t planeCount_ = 0;
    std::atomic<bool> isHidden_ = false;  ///< of the root: the CPU can't lock the surface
    mutable platform::Mutex hostLock_;    ///< guards the two below
    OwnedSurface hostCopy_;               ///< of the root
    std::vector<std::shared_ptr<HostMap>> maps_;
};

/// Whether `size` bytes or elements from `offset` on lie in front of `end`, whatever an application asks for.
constexpr bool Fits(uint64_t offset, uint64_t size, uint64_t end) {
    return offset <= end && size <= end - offset;
}

/// The plane keeps its bytes, and takes its width and format from the new elements.
void RescalePlaneWidth(ImagePlane& plane, const ImageFormat& format);

/// Both wrap one plane of a surface that stays the caller's; null when it has no such plane. The second one
/// shows it as an image whose elements have this format.
Ref<MemObject> CreateImageFromSurfacePlane(Context& context, VideoSurface& surface, uint32_t index);
Ref<MemObject> CreateImageFromSurfacePlaneAs(Context& context, VideoSurface& surface, uint32_t index,
                                             const ImageFormat& format);

}  // namespace mmd::compute
