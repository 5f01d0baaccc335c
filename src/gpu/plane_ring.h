#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
struct PlaneRegisters;

/// How a plane shows its surfaces. Modes without a name are the host's business.
enum class PlaneMode : uint32_t {
    InStream = 0,   ///< flips travel with the graphics commands, as in modes 2 to 4
    Immediate = 1,  ///< flips go into the registers at once
    Host = 2,       ///< the host shows the plane
    Underlay = 4,
    NoSurfaces = 5,  ///< what is shown belongs to others; immediate
    FieldPairs = 6,  ///< each surface has a second one for the other field
    None = 7,
};

/// What a plane is created for.
struct PlaneRequest {
    SurfaceFormat format{};
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t desktopBits = 32;    ///< per pixel
    uint32_t componentDepth = 1;  ///< 2: the desktop's components have ten bits
    uint32_t pipes = 0;           ///< a bit for each of the two display pipes
    uint32_t fewestSurfaces = 1;
    PlaneMode mode = PlaneMode::None;
    bool tenBits = false;
    bool isShown = false;  ///< the surfaces that there are have to stay
};

/// A plane of the display that shows video beside the desktop's picture: a ring of up to four surfaces, and
/// the registers that show them. Settings wait for the next commit.
class PlaneRing {
public:
    static constexpr size_t kMostSurfaces = 4;

    explicit PlaneRing(GpuDevice& device);
    /// With other registers than those of the device's GPU.
    PlaneRing(GpuDevice& device, const PlaneRegisters& registers) : device_(device), registers_(registers) {}

    /// Makes the surfaces. Again with the same format and mode, it does so only if they are too small by now
    /// and aren't shown.
    Status Create(const PlaneRequest& request);
    void Release();
    /// For a display that doesn't let go of the surfaces: their memory stays until the host ends the device.
    void LeaveSurfaces();

    size_t GetSurfaceCount() const { return count_; }
    /// The one shown last.
    size_t GetCurrentIndex() const { return current_; }
    /// Null where there is none. `second`: of a pair.
    VideoSurface* GetSurface(size_t index, bool second = false) const;
    SurfaceFormat GetFormat() const { return format_; }

    void SetPipes(uint32_t pipes) { pipes_ = pipes; }
    void SetDestination(const SurfaceRect& rect);
    /// The desktop's colour that lets the plane through.
    void SetGraphicsKey(std::optional<uint32_t> color);
    /// The plane's colour that lets the desktop through.
    void SetOverlayKey(std::optional<uint32_t> color);
    /// The next commit also tells how the surface lies in memory.
    void RequestSurfaceUpdate() { changes_ |= kSurface; }

    /// Applies the settings that changed and shows the surface.
    void Commit(const VideoSurface& surface);
    /// Of the ring.
    void CommitIndex(size_t index);
    /// No further flip may be queued.
    bool IsFlipPending() const;

    void Enable();
    void Disable();

private:
    enum Change : uint32_t { kSurface = 0x1, kGraphicsKey = 0x4, kOverlayKey = 0x8, kDestination = 0x10 };
    using Components = std::array<uint32_t, 3>;

    bool HasRoomFor(const PlaneRequest& request) const;
    Status CreateSurfaces(const PlaneRequest& request);
    void ReleaseSurfaces();
    bool FlipsInStream() const;
    void Advance() { current_ = (current_ + 1) % count_; }

    template <typename Action>
    void ForEachPipe(Action action) const;
    uint32_t Read(uint32_t number) const;
    void Write(uint32_t number, uint32_t value) const;
    void Change(uint32_t number, uint32_t clear, uint32_t set) const;

    void ApplyKeys(uint32_t changes);
    void ShowSurface(const HwSurface& plane);
    void WriteGraphicsKey() const;
    void WriteOverlayKey() const;
    void WriteDestination() const;
    void WriteAddress(uint64_t address);
    void QueueFlip(uint64_t address);
    void LockUpdates() const;
    void UnlockUpdates() const;
    uint32_t ControlWord(const HwSurface& plane) const;

    GpuDevice& device_;
    const PlaneRegisters& registers_;
    std::array<OwnedSurface, kMostSurfaces> surfaces_;
    std::array<OwnedSurface, kMostSurfaces> seconds_;
    size_t count_ = 0;
    size_t current_ = 0;
    SurfaceFormat format_{};
    PlaneMode mode_ = PlaneMode::None;
    uint32_t pipes_ = 0;
    uint32_t desktopBytes_ = 0;
    uint32_t componentDepth_ = 1;
    bool tenBits_ = false;
    SurfaceRect destination_;
    std::optional<uint32_t> graphicsKey_;
    std::optional<uint32_t> overlayKey_;
    uint32_t changes_ = 0;
};

}  // namespace mmd
