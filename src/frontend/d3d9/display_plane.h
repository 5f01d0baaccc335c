#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "gpu/plane_ring.h"
#include "mmd/overlay_records.h"

namespace mmd {

/// What the display has to know about a picture on a plane.
struct OverlayPresentation {
    /// New HDR metadata (`CompositionOutput::lightData`) that the display understands; empty: as before.
    std::optional<std::array<uint32_t, 5>> metadata{};
    bool isInterlaced = false;
};

/// A plane of the display that shows video, above the desktop (overlay) or below it (underlay). It has a ring
/// of surfaces (`PlaneRing`).
/// To show a picture, the caller moves on to a free surface (`AcquireNext`), writes commands that draw it,
/// queues a flip after them (`QueueFlip`), so that the display notices when the GPU has finished the picture,
/// and flips to the surface (`Flip`).
/// With `PlaneMode::Host` the host shows the plane, through its callbacks. In all other modes the kernel-mode
/// driver does, through escapes. The mode of the ring's first use counts.
/// Users end with `Hide` and then `Release`, as a display that refuses to hide the plane still reads the
/// surfaces. `GiveUp` does both, and if the display refuses, `IsFree` tries again.
class DisplayPlane {
public:
    /// The display's answer. Busy: earlier flips are pending; Waiting: the GPU hasn't finished the picture.
    enum class Answer : uint32_t { Done = 0, Failed = 1, Busy = 5, Waiting = 6 };

    explicit DisplayPlane(GpuDevice& device) : device_(device), plane_(device) {}
    DisplayPlane(const DisplayPlane&) = delete;
    DisplayPlane& operator=(const DisplayPlane&) = delete;
    /// Users have hidden the plane before. If the display has refused that, the surfaces stay in memory.
    ~DisplayPlane() {
        if (isHideDue_) GiveUp();
        if (isShown_) plane_.AbandonSurfaces();
    }

    /// Begins a use of the ring, which is made for the first one. Each success needs a `Release`.
    Status Create(const PlaneRequest& request);
    /// As `Create`, with the size and colour depth of a display; `sourceId` 0xFFFFFFFF is the first one.
    Status CreateForSource(uint32_t sourceId, PlaneRequest request);
    /// As `Create`, for a plane that the host shows. It is as large as the largest display.
    Status CreateForHost(SurfaceFormat format);
    void Release();
    size_t GetBufferCount() const { return plane_.GetSurfaceCount(); }
    /// A surface of the ring; `second`: that for the other eye. Null if there is none.
    VideoSurface* GetBuffer(size_t index, bool second = false) const {
        return plane_.GetSurface(index, second);
    }
    /// Moves `buffer` to the next surface. Returns false while the display still needs all others.
    bool AcquireNext(size_t& buffer) const;

    // State of the plane, which takes effect when it is next shown, moved or flipped.

    void SetSourceId(uint32_t sourceId) { state_.displaySource = sourceId; }
    void SetRects(const SurfaceRect& destination);
    /// The plane is visible where the desktop has these colours; empty: everywhere.
    void SetDestColorKey(std::optional<HostColorKey> key);
    /// Pixels with these colours are transparent; empty: none.
    void SetSourceColorKey(std::optional<HostColorKey> key);

    /// Marks the end of the picture that was drawn on `buffer` in the graphics commands, and submits them.
    Answer QueueFlip(size_t buffer);

    /// Shows the plane with this surface.
    Answer Show(size_t buffer);
    /// Shows another surface on the plane that is shown.
    Answer Flip(size_t buffer, const OverlayPresentation& presentation = {});
    /// Moves the plane to the rectangle that was set.
    Answer UpdatePosition(size_t buffer);
    /// Hides the plane. The display may refuse, and then keeps using the surfaces.
    Answer Hide();
    bool IsShown() const { return isShown_; }
    void GiveUp();
    /// Whether nothing shows the plane. First tries again to hide one that was given up.
    bool IsFree();
    /// Keeps the surfaces in memory when the device ends, for a display that still uses them.
    void AbandonSurfaces() { plane_.AbandonSurfaces(); }
    /// Whether the host finds position and flips in the data of `QueueFlip`, so that no callback is needed.
    bool FlipsWithoutCallback() const { return IsHostMode() && FlipsCarryState(); }
    /// What the driver has returned for the last flip; only applications know its meaning.
    uint32_t GetFlipValue() const { return flipValue_; }

    /// The display's number for a surface format: its four-character code, if it has one.
    static uint32_t GetOverlayFourcc(SurfaceFormat format);

private:
    bool IsHostMode() const { return mode_ == PlaneMode::Host; }
    bool FlipsCarryState() const {
        using Abilities = OverlayAbilitiesRecord;
        return (abilities_ & (Abilities::kTakesStates | Abilities::kTakesRecords)) != 0;
    }
    void Describe(const VideoSurface& surface);
    OverlayDescription MakeDescription(OverlayDescription::Flags flag) const;
    HostOverlayInfo MakeInfo(const VideoSurface& surface, const OverlayDescription& description) const;
    void WriteFlipData(const HwSurface& plane);
    void WriteFlipMarker(const HwSurface& plane);
    Answer FlipByDriver(size_t buffer, const OverlayPresentation& presentation);

    /// Colours of the last flip that the driver has accepted; it needs a flag when they change.
    struct SentColors {
        enum ColorSpace : uint32_t { kSdr = 0, kHdr = 2 };

        uint32_t isHdr = 0;      ///< always agrees with `colors`: the driver's record has both
        uint32_t colors = kSdr;  ///< a `ColorSpace`
        uint32_t format = 0;
        bool operator==(const SentColors&) const = default;
    };

    GpuDevice& device_;
    PlaneRing plane_;
    PlaneMode mode_ = PlaneMode::None;
    bool isHdr_ = false;  ///< surfaces have ten bits for each component; the driver is told that they are HDR
    uint32_t uses_ = 0;   ///< `Create`s without a `Release`
    uint32_t abilities_ = 0;  ///< bits of `OverlayAbilitiesRecord::Ability`
    OverlayState state_;      ///< place, keys, format and size, and which of them the last flip hadn't yet
    bool isShown_ = false;
    bool isHideDue_ = false;    ///< given up, but the display has refused to hide it
    bool isMoveDue_ = false;    ///< the display has refused the last move, which is repeated with each flip
    uint32_t hostOverlay_ = 0;  ///< the host's number for the overlay
    /// Number of the flip that was last queued for each surface.
    std::array<uint32_t, PlaneRing::kMostSurfaces> lastFlips_{};
    SentColors sentColors_;
    uint32_t flipValue_ = 0;
};

}  // namespace mmd
