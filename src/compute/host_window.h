#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "compute/mem_object.h"

namespace mmd::compute {

/// Bytes of a buffer, or elements of an image where there is no size.
struct ObjectPart {
    uint64_t offset = 0;
    uint64_t size = 0;
    std::array<uint64_t, 3> origin{};
    std::array<uint64_t, 3> region{};
};

/// Lets the CPU at a memory object: at its surface itself, or at a copy where that isn't possible. Each
/// transfer and each map has a window of its own. Threads that open one wait for the GPU alone.
class HostWindow {
public:
    struct Plane {
        std::byte* data = nullptr;
        uint64_t pitch = 0;  ///< bytes
    };

    explicit HostWindow(MemObject& object) : object_(object) {}
    HostWindow(const HostWindow&) = delete;
    HostWindow& operator=(const HostWindow&) = delete;
    ~HostWindow() { Close(); }

    MemObject& Object() const { return object_; }

    bool Open();
    /// For maps that wait for their turn: the CPU gets its place now, and `Fetch` brings the contents.
    bool OpenEmpty();
    bool Fetch();
    /// Brings back what was written in a part of the object. False when it doesn't get there.
    bool Close(const ObjectPart* written = nullptr);

    // While it is open.

    Plane PlaneOf(const ImagePlane& plane) const;
    /// Of a buffer. They end early where the copy of tiles ends before the tiles do.
    std::span<std::byte> Bytes(uint64_t offset, uint64_t size) const;

private:
    struct Copy {
        OwnedSurface surface{};
        uint32_t version = 0;  ///< of what it holds
    };

    bool Take(Copy& copy) const;
    /// The object's contents, as soon as the GPU has brought them.
    bool TakeFilled(Copy& copy) const;
    bool WriteBack(const ObjectPart& part);
    bool CopyPart(VideoSurface& to, VideoSurface& from, const ObjectPart& part) const;

    MemObject& object_;
    bool isDirect_ = false;
    bool isFetched_ = false;
    Copy copy_;  ///< unless the window is direct
};

/// A row of a part of an image: where it begins in its plane.
struct PartRow {
    const ImagePlane& plane;
    uint64_t index = 0;  ///< within the part
    uint64_t y = 0;
    uint64_t x = 0;  ///< bytes
    uint64_t bytes = 0;

    std::byte* In(const HostWindow::Plane& place) const { return place.data + place.pitch * y + x; }
};
template <typename Visit>
void ForEachRow(const MemObject& image, const ObjectPart& part, Visit visit) {
    for (const ImagePlane& plane : image.Planes()) {
        const PlaneRect rect = image.ScaleRectToPlane(plane, part.origin.data(), part.region.data());
        const uint64_t element = ImageElementSize(plane.format);
        for (uint64_t i = 0; i < rect.region[1]; ++i)
            visit(PartRow{plane, i, rect.origin[1] + i, rect.origin[0] * element, rect.region[0] * element});
    }
}

}  // namespace mmd::compute
