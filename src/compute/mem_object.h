#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "compute/context.h"
#include "compute/image_format.h"
#include "gpu/video_surface.h"
#include "module/hosted_object.h"
#include "services/pooled_memory.h"

namespace mmd::compute {

class HostMap;

/// Size and kind of an image, as applications know it.
using ImageDesc = ComputeImageShape;

/// One plane of a surface, as a memory object shows it.
struct ImagePlane {
    HwSurface* plane = nullptr;
    ImageDesc desc{};
    ImageFormat format{};
    uint32_t planeIndex = 0;  ///< within the surface
};

/// A rectangle of a plane, in its own elements and rows.
struct PlaneRect {
    std::array<uint64_t, 2> origin{};
    std::array<uint64_t, 2> region{};
};

/// Null if the surface has no such plane.
HwSurface* FindSurfacePlane(VideoSurface& surface, uint32_t index);
/// Bytes from the start of the plane to the end of its surface's memory.
uint64_t CountBytesFrom(const HwSurface& plane);
/// Bytes of a plane that lie in its surface's memory.
uint64_t CountPlaneBytes(const HwSurface& plane);

/// The description of an image of this size that begins with the plane's first element.
ImageDesc DescribePlane(const HwSurface& plane, uint64_t width, uint64_t height);

/// A memory object, which kernels read and write: a buffer or an image, with up to three planes of a surface.
/// Some show a surface that the host's own applications see, too (shared surface).
///
/// Views show the planes of another object, or one of them in another format. The object that a chain of
/// views begins with is their root; it has the surfaces and the locks.
///
/// There are three kinds of roots:                            owned_     foreign_     copied_
///     of a surface that the object owns                      set        null         null
///     of a surface that others own                           null       set          null
///     of a copy of a shared surface that kernels can't use   the copy   the shared   the shared
/// The copy is updated before kernels read it, and written back after they have written it.
class MemObject : public Object, public PooledMemory {
public:
    using enum ComputeMemory::Flag;

    /// The surface must outlive the object, unless the object owns it.
    MemObject(Context& context, VideoSurface& surface);
    MemObject(Context& context, OwnedSurface surface);
    /// Works on `copy`, as kernels can't use `shared` as it is. Applications get views of this object.
    MemObject(Context& context, OwnedSurface copy, VideoSurface& shared);
    /// Makes a view that shows what `source` shows.
    explicit MemObject(MemObject& source);

    /// False once the host's application has ended the shared surface, or the host has laid it out anew.
    bool IsUsable() const override;
    /// Keeps a shared surface from ending while its planes are read, or the CPU accesses its memory. Null if
    /// the object isn't usable. Don't wait for events with it: the thread that ends the surface may be the
    /// one that completes them.
    SurfaceUse Use() const;

    // The planes that the object shows.

    /// Shows all planes of the surface. The caller sets their descriptions and formats.
    CallStatus AttachSurfacePlanes();
    /// Shows only this plane.
    void SetPlane(const ImagePlane& plane);
    std::span<ImagePlane> Planes() { return std::span(planes_).first(planeCount_); }
    std::span<const ImagePlane> Planes() const { return std::span(planes_).first(planeCount_); }
    /// Turns a rectangle of the object into that of one of its planes.
    PlaneRect ScaleRectToPlane(const ImagePlane& plane, const uint64_t* origin, const uint64_t* region) const;

    // The surface that has the planes.

    Context& GetContext() const { return context_; }
    MemObject& Root() const { return root_; }
    VideoSurface& Surface() const { return *surface_; }
    /// The surface that the host's applications see, if the object is shared with them, else its own.
    VideoSurface& SharedSurface() const { return root_.copied_ ? *root_.copied_ : *surface_; }
    /// Has to be called before each use of a shared surface. `uses`: kReadUse and kWriteUse of VideoSurface.
    Status PrepareShared(uint32_t uses) const {
        SharedSurface().AnnounceUse(uses);
        return SharedSurface().RefreshAllocation();
    }

    /// Bytes of a buffer, or of one slice of an image.
    uint64_t GetSize() const { return isBuffer ? byteSize : desc.slicePitch; }
    /// Makes the object a buffer of all bytes in its planes, as far as its surface has memory for them.
    void BecomeBuffer();

    // How the CPU gets at the contents, for `HostWindow`. Any thread may call these.

    /// Locks the surface itself, if the CPU can read it as it lies in memory. `UnlockShared` unlocks it.
    bool HoldForHost();
    /// A surface for a copy that the CPU reads; null without memory. PoolHostCopy pools one of them.
    OwnedSurface TakeHostCopy();
    void PoolHostCopy(OwnedSurface copy);
    Status CopyToHost(VideoSurface& copy) const;
    Status CopyFromHost(VideoSurface& copy) const;

    /// Maps of the object that haven't ended.
    void AddMap(std::shared_ptr<HostMap> map);
    /// Takes out the map at this address, or for null the newest: not all applications tell it. Null if none.
    std::shared_ptr<HostMap> TakeMap(const void* address);
    uint32_t CountMaps() const;

    // For roots that work on a copy of a shared surface. The others have nothing to do here.

    /// Whether the object works on a copy of `surface` that still has its size.
    bool IsCopyOf(const VideoSurface& surface) const;
    /// Updates the copy before anything reads the object, or writes a part of it.
    Status CopyFromSharedSurface() const;
    /// Has to be called after the object was written: other copies are outdated then, and video processors
    /// have to show the picture as it is.
    void NoteWritten() const;
    /// Writes the copy back if it has been written.
    Status CopyToSharedSurface() const;

    /// Whether elements can be seen as `newFormat`. In tiled planes, they and their channels keep their size.
    bool CanReinterpretFormat(const ImageFormat& newFormat) const;

    /// Whether the host's own applications see the surface, too.
    bool IsShared() const { return hostResource != 0 || hostSurfaceInfo != 0; }

    ImageDesc desc;         ///< of the whole object
    ImageFormat format;     ///< of the whole object
    uint64_t flags = 0;     ///< `ComputeMemory::Flag`s: what kernels and the application do with the object
    uint64_t byteSize = 0;  ///< of a buffer
    bool isBuffer = false;
    uint64_t hostResource = 0;     ///< the host's handle of a shared Direct3D 11 resource
    uint64_t hostSurfaceInfo = 0;  ///< the host's handle of a shared Direct3D 9 surface

protected:
    ~MemObject() override;

private:
    template <typename Copy>
    Status SubmitCopies(const Copy& copy) const;
    Status CopySurface(VideoSurface& to, VideoSurface& from) const;

    Context& context_;
    MemObject& root_;
    OwnedSurface owned_;  ///< null if the surface isn't the object's
    VideoSurface* const surface_;
    VideoSurface* const copied_ = nullptr;  ///< of the root: what `surface_` is a copy of, or null
    const mmd::Ref<VideoSurface> foreign_;  ///< of the root: a surface of others; null once that has ended
    bool isCopyAhead_ = false;  ///< of the root: the copy was written, the shared surface wasn't yet
    std::array<ImagePlane, 3> planes_;
    uint32_t planeCount_ = 0;
    std::atomic<bool> isHidden_ = false;  ///< of the root: the CPU can't lock the surface
    mutable platform::Mutex hostLock_;    ///< guards the two below
    OwnedSurface hostCopy_;               ///< of the root: the pooled copy for the CPU
    std::vector<std::shared_ptr<HostMap>> maps_;
};

/// Whether `size` bytes or elements from `offset` on end before `end`. Safe for any values of applications.
constexpr bool Fits(uint64_t offset, uint64_t size, uint64_t end) {
    return offset <= end && size <= end - offset;
}

/// Shows the plane in another format. Its bytes stay, so its width in elements changes.
void RescalePlaneWidth(ImagePlane& plane, const ImageFormat& format);

/// Shows a plane of the caller's surface: as a buffer, or an image in this format. Null if that can't be.
Ref<MemObject> ShowPlaneAsBuffer(Context& context, VideoSurface& surface, uint32_t index);
Ref<MemObject> ShowPlaneAsImage(Context& context, VideoSurface& surface, uint32_t index,
                                const ImageFormat& format);

}  // namespace mmd::compute
