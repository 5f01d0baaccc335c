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

/// How a plane gets its surfaces shown. Flips are queued in the graphics stream, except in the last three
/// modes and in `Immediate`.
enum class PlaneMode : uint32_t {
    InStream = 0,
    Immediate = 1,   ///< flips are written to the registers at once
    Host = 2,        ///< the host shows the plane
    Unknown = 3,     ///< only the host knows what this mode is for
    Underlay = 4,    ///< the plane lies below the desktop
    NoSurfaces = 5,  ///< another owner's surfaces are shown, at once
    FieldPairs = 6,  ///< each surface has a second one for the other field
    None = 7,        ///< the plane hasn't been created
};

/// What a plane has to be made for.
struct PlaneRequest {
    SurfaceFormat format{};
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t desktopBits = 32;      ///< of a pixel of the desktop
    bool hasTenBitDesktop = false;  ///< the desktop has ten bits for each component
    uint32_t pipes = 0;             ///< a bit for each of the two display pipes that show the plane
    uint32_t fewestSurfaces = 1;    ///< creation fails if there is no memory for so many
    PlaneMode mode = PlaneMode::None;
    bool tenBits = false;  ///< the plane has ten bits for each component
    bool isShown = false;  ///< existing surfaces are on the display, and must not be replaced
};

/// A plane of the display hardware, which shows video over or under the desktop: a ring of up to four
/// surfaces that are shown in turn, and the registers of the display that show them. A flip changes to
/// another surface. Settings take effect with the next `Commit`.
class PlaneRing {
public:
    static constexpr size_t kMostSurfaces = 4;

    explicit PlaneRing(GpuDevice& device);
    /// Uses `registers` instead of those of the device's GPU.
    PlaneRing(GpuDevice& device, const PlaneRegisters& registers) : device_(device), registers_(registers) {}

    /// Creates the surfaces, as many as there is memory for. If there are some already, format and mode have
    /// to be the same; they are replaced only if they are too small and not shown.
    Status Create(const PlaneRequest& request);
    void Release();
    /// Gives up the surfaces without releasing them, for a display that continues to show them. The host
    /// releases their memory when it ends the device.
    void AbandonSurfaces();

    size_t GetSurfaceCount() const { return count_; }
    /// Index of the surface that is to be shown next. Each flip advances it by one.
    size_t GetCurrentIndex() const { return current_; }
    /// Null if there is none. `second` asks for the surface of the other field.
    VideoSurface* GetSurface(size_t index, bool second = false) const;
    SurfaceFormat GetFormat() const { return format_; }

    void SetPipes(uint32_t pipes) { pipes_ = pipes; }
    void SetDestination(const SurfaceRect& rect);
    /// Sets the colour of the desktop where the plane shows through.
    void SetGraphicsKey(std::optional<uint32_t> color);
    /// Sets the colour of the plane where the desktop shows through.
    void SetOverlayKey(std::optional<uint32_t> color);
    /// Has the next `Commit` write the surface's memory layout, too.
    void RequestSurfaceUpdate() { changes_ |= kSurface; }

    /// Writes the settings that have changed since the last call, and shows the surface.
    void Commit(const VideoSurface& surface);
    /// Writes the changed settings, and shows a surface of the ring.
    void CommitIndex(size_t index);
    /// Whether the display is still so busy with earlier flips that no further one may be queued.
    bool IsFlipPending() const;

    void Enable();
    void Disable();

private:
    /// What the next `Commit` has to write.
    enum Change : uint32_t { kSurface = 0x1, kGraphicsKey = 0x4, kOverlayKey = 0x8, kDestination = 0x10 };
    using Components = std::array<uint32_t, 3>;

    bool HasRoomFor(const PlaneRequest& request) const;
    Status CreateSurfaces(const PlaneRequest& request);
    void ReleaseSurfaces();
    bool FlipsInStream() const;
    void Advance() { current_ = (current_ + 1) % count_; }

    /// Calls `action` for each pipe that shows the plane, with the distance of its registers.
    template <typename Action>
    void ForEachPipe(Action action) const;
    /// Read and write a register of the display.
    uint32_t Read(uint32_t number) const;
    void Write(uint32_t number, uint32_t value) const;
    void ChangeBits(uint32_t number, uint32_t clear, uint32_t set) const;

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
    std::array<OwnedSurface, kMostSurfaces> seconds_;  ///< for the other field
    size_t count_ = 0;                                 ///< surfaces in the ring
    size_t current_ = 0;                               ///< index of the one that is shown next
    SurfaceFormat format_{};                           ///< of the pictures; the surfaces may have another one
    PlaneMode mode_ = PlaneMode::None;
    uint32_t pipes_ = 0;                   ///< a bit for each display pipe that shows the plane
    uint32_t desktopBytes_ = 0;            ///< of a pixel of the desktop
    bool hasTenBitDesktop_ = false;        ///< the desktop has ten bits for each component
    bool tenBits_ = false;                 ///< the plane has ten bits for each component
    SurfaceRect destination_;              ///< position on the display
    std::optional<uint32_t> graphicsKey_;  ///< see `SetGraphicsKey`
    std::optional<uint32_t> overlayKey_;   ///< see `SetOverlayKey`
    uint32_t changes_ = 0;                 ///< bits of `Change`
};

}  // namespace mmd
