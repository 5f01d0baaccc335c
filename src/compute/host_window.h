#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "compute/mem_object.h"

namespace mmd::compute {

/// A part of an object: `size` bytes of a buffer from `offset` on, or a region of an image if `size` is 0.
struct ObjectPart {
    uint64_t offset = 0;
    uint64_t size = 0;
    std::array<PlaneRect, 3> rects{};  ///< by plane, in bytes and rows, as the image's format may change
};
/// The part of an image with these elements of its present format.
ObjectPart PartOf(const MemObject& image, const uint64_t* origin, const uint64_t* region);

/// Gives the CPU access to a memory object: to its surface itself or, where that isn't possible, to a copy.
/// Each transfer or map has a window of its own: threads that open one wait for the GPU, not for each other.
/// Callers keep the object's surface from ending (`MemObject::Use`).
class HostWindow {
public:
    /// Where the rows of a plane lie for the CPU.
    struct Plane {
        std::byte* data = nullptr;
        uint64_t pitch = 0;  ///< bytes
    };

    explicit HostWindow(MemObject& object) : object_(object) {}
    HostWindow(const HostWindow&) = delete;
    HostWindow& operator=(const HostWindow&) = delete;
    ~HostWindow() { Close(); }

    MemObject& Object() const { return object_; }

    /// Makes the contents accessible. Returns false without memory.
    bool Open();
    /// For maps that wait for their turn: finds the address now, and Fetch brings the contents.
    bool OpenEmpty();
    bool Fetch();
    /// Ends the access. Writes the part `written` back, if there is one, and returns false if that fails.
    /// `hasSurface`: false if the object's surface has ended, and with it the memory that was locked.
    bool Close(const ObjectPart* written = nullptr, bool hasSurface = true);

    // While the window is open.

    Plane PlaneOf(const ImagePlane& plane) const;
    /// Bytes of a buffer, maybe under `size`: a tiled surface's linear copy can be shorter than its tiles.
    std::span<std::byte> Bytes(uint64_t offset, uint64_t size) const;

private:
    /// A copy of the object's surface.
    struct Copy {
        OwnedSurface surface{};
        uint32_t version = 0;  ///< VideoSurface::Version of its contents
    };

    bool Take(Copy& copy) const;
    bool TakeFilled(Copy& copy) const;
    bool WriteBack(const ObjectPart& part);
    bool CopyPart(VideoSurface& to, VideoSurface& from, const ObjectPart& part) const;

    MemObject& object_;
    bool isDirect_ = false;   ///< the CPU works on the surface itself
    bool isFetched_ = false;  ///< the contents are there
    Copy copy_;               ///< empty if the window is direct
};

/// A row of a part of an image, within one of its planes.
struct PartRow {
    const ImagePlane& plane;
    uint64_t index = 0;  ///< counted from the first row of the part
    uint64_t y = 0;
    uint64_t x = 0;  ///< in bytes
    uint64_t bytes = 0;

    /// Its address, if the plane lies at `place`.
    std::byte* In(const HostWindow::Plane& place) const { return place.data + place.pitch * y + x; }
};
/// Calls `visit(PartRow)` for all rows of the part, plane by plane.
template <typename Visit>
void ForEachRow(const MemObject& image, const ObjectPart& part, Visit visit) {
    for (auto rect = part.rects.begin(); const ImagePlane& plane : image.Planes()) {
        for (uint64_t i = 0; i < rect->region[1]; ++i)
            visit(PartRow{plane, i, rect->origin[1] + i, rect->origin[0], rect->region[0]});
        ++rect;
    }
}

}  // namespace mmd::compute
