#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "gpu/plane_ring.h"
#include "mmd/overlay_records.h"

namespace mmd {

/// What a flip tells of its picture.
struct OverlayPresentation {
    std::optional<std::array<uint32_t, 5>> metadata{};  ///< new metadata of an HDR picture
    bool isInterlaced = false;
};

/// A display plane that the host shows, or else the kernel-mode driver: a ring of surfaces, and where and how
/// they appear. Whoever writes into a surface queues its flip, so that the display knows when the GPU has
/// come so far, and then flips.
class DisplayPlane {
public:
    enum class Answer : uint32_t { Done = 0, Failed = 1, Busy = 5, Waiting = 6 };

    explicit DisplayPlane(GpuDevice& device) : device_(device), plane_(device) {}
    DisplayPlane(const DisplayPlane&) = delete;
    DisplayPlane& operator=(const DisplayPlane&) = delete;
    /// A display that still refuses to hide the plane keeps its memory.
    ~DisplayPlane() {
        if (isLeft_) GiveUp();
        if (isShown_) plane_.LeaveSurfaces();
    }

    /// Each success is one use of the ring, until `Release`. The mode of the first use says who shows the
    /// plane.
    Status Create(const PlaneRequest& request);
    /// With the size and depth of a display; `sourceId` 0xFFFFFFFF stands for the first.
    Status CreateForSource(uint32_t sourceId, PlaneRequest request);
    /// As large as the largest display; the host shows the plane.
    Status CreateForHost(SurfaceFormat format);
    void Release();
    size_t GetBufferCount() const { return plane_.GetSurfaceCount(); }
    VideoSurface* GetBuffer(size_t index, bool second = false) const {
        return plane_.GetSurface(index, second);
    }
    /// Moves on to the next buffer. False while the display still needs all others.
    bool AcquireNext(size_t& buffer) const;

    // What the next call that shows or moves the plane tells of it.
    void SetSourceId(uint32_t sourceId) { state_.displaySource = sourceId; }
    void SetRects(const SurfaceRect& destination);
    void SetDestColorKey(std::optional<HostColorKey> key);
    void SetSourceColorKey(std::optional<HostColorKey> key);

    /// What the graphics stream holds so far is the buffer's picture. Submits it.
    Answer QueueFlip(size_t buffer);

    Answer Show(size_t buffer);
    Answer Flip(size_t buffer, const OverlayPresentation& presentation = {});
    Answer UpdatePosition(size_t buffer);
    /// Who shows the plane may refuse, and then goes on with the surfaces.
    Answer Hide();
    bool IsShown() const { return isShown_; }
    /// Hides the plane and ends a use of the ring. If that is refused, the use lasts until somebody else
    /// wants the plane.
    void GiveUp();
    bool IsFree();
    /// For a display that goes on with them when the device ends.
    void LeaveSurfaces() { plane_.LeaveSurfaces(); }
    /// The host finds the flips' data in the graphics stream, also where the plane moves.
    bool FlipsByStream() const { return IsHostMode() && FlipsCarryState(); }
    /// What the driver told of the last flip.
    uint32_t GetFlipValue() const { return flipValue_; }

    /// How the display names a surface's format.
    static uint32_t GetOverlayFourcc(SurfaceFormat format);

private:
    bool IsHostMode() const { return mode_ == PlaneMode::Host; }
    bool FlipsCarryState() const {
        using enum OverlayAbilitiesRecord::Ability;
        return (abilities_ & (kTakesStates | kTakesRecords)) != 0;
    }
    void Describe(const VideoSurface& surface);
    OverlayDescription MakeDescription(OverlayDescription::Flags flag) const;
    HostOverlayInfo MakeInfo(const VideoSurface& surface, const OverlayDescription& description) const;
    void WriteFlipData(const HwSurface& plane);
    void WriteFlipMarker(const HwSurface& plane);
    Answer FlipByDriver(size_t buffer, const OverlayPresentation& presentation);
    bool Tell(uint32_t code, std::span<const std::byte> request, OverlayFlipAnswer& answer, bool flag = true);

    /// Of the last flip that the driver took.
    struct SentColors {
        uint32_t isHdr = 0;
        uint32_t colors = 0;
        uint32_t format = 0;
        bool operator==(const SentColors&) const = default;
    };

    GpuDevice& device_;
    PlaneRing plane_;
    PlaneMode mode_ = PlaneMode::None;
    bool isHdr_ = false;
    uint32_t uses_ = 0;
    uint32_t abilities_ = 0;
    OverlayState state_;
    bool isShown_ = false;
    bool isLeft_ = false;     ///< shown for nobody
    bool isMoveDue_ = false;  ///< refused when it was asked for
    uint32_t hostOverlay_ = 0;
    std::array<uint32_t, PlaneRing::kMostSurfaces> lastFlips_{};
    SentColors sentColors_;
    uint32_t flipValue_ = 0;
};

}  // namespace mmd
