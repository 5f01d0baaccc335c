#include "gpu/plane_ring.h"

#include <utility>

#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "gpu/plane_registers.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/trace.h"

namespace mmd {
namespace {

// Bits of the register `updateLock`: the display is taking over changes; the plane's registers are locked.
constexpr uint32_t kUpdatePending = 1 << 1, kLocked = 1 << 16;
constexpr uint32_t kUnlocked = 1 << 4;  // bit of the register `unlockNotice`

// Colour keys have a range for each component, with the highest value in the upper half.
constexpr uint32_t kAllValues = 1023 << 16;
uint32_t OnlyValue(uint32_t value) { return value << 16 | value; }

/// Splits a packed colour into red, green and blue. The arguments say how many bits each has.
std::array<uint32_t, 3> Split(uint32_t color, int red, int green, int blue) {
    const auto part = [&](int shift, int bits) { return color >> shift & ((1u << bits) - 1); };
    return {part(green + blue, red), part(blue, green), part(0, blue)};
}

/// How the ring's surfaces are made for pictures of some format.
struct RingSurface {
    SurfaceFormat format;
    uint32_t flags;  ///< of `SurfaceRequest`
    uint32_t black;  ///< the value that fills a surface with black
};

/// Says how to make surfaces for a request. Returns nothing for a format that planes can't show.
std::optional<RingSurface> RingSurfaceFor(const PlaneRequest& request, bool isEarly) {
    constexpr uint32_t kHostFlags = 0x42, kHostRgbFlag = 0x4;  // only the host knows what these say
    constexpr uint32_t kFlags = SurfaceRequest::kUseHeapType | kHostFlags;
    constexpr uint32_t kTiledFlags = kFlags | SurfaceRequest::kDefaultSwizzle;
    constexpr uint32_t kYuvBlack = 0x8080, kTenBitYuvBlack = 0x80200;
    constexpr RingSurface kRgb{SurfaceFormat::XRGB8888, kTiledFlags | kHostRgbFlag, /*black=*/0};
    switch (request.format) {
        case SurfaceFormat::XRGB8888:
        case SurfaceFormat::ARGB8888: return kRgb;
        case SurfaceFormat::RGB565:
        case SurfaceFormat::ARGB1555: return RingSurface{request.format, kFlags, /*black=*/0};
        case SurfaceFormat::NV12:
        case SurfaceFormat::YV12:
        case SurfaceFormat::YUY2:
        case SurfaceFormat::UYVY:
            // Early displays show such pictures as packed YUV, later ones as RGB.
            return isEarly ? RingSurface{SurfaceFormat::AYUV8888, kTiledFlags, kYuvBlack} : kRgb;
        case SurfaceFormat::AYUV8888:
            return RingSurface{SurfaceFormat::AYUV8888, kTiledFlags,
                               request.tenBits ? kTenBitYuvBlack : kYuvBlack};
        default: return {};
    }
}

/// Returns what the display reads. Null, and logged, for a stacked decode target: its fields are separate.
const HwSurface* ShownPlane(const VideoSurface& surface) {
    const HwSurface* const plane = surface.MainPlane();
    if (!plane) TraceFailure(TraceCategory::DisplayPlanes);
    return plane;
}

}  // namespace

PlaneRing::PlaneRing(GpuDevice& device)
    : PlaneRing(device, PlaneRegisters::Of(InfoOf(device).GetFamilyId())) {}

// The ring.

/// Creates the ring, or keeps the existing one if it fits the request. Fails if the existing one has another
/// format or mode, or if the display doesn't have the mode.
Status PlaneRing::Create(const PlaneRequest& request) {
    const bool hasOtherFormat = format_ != SurfaceFormat::Invalid && format_ != request.format;
    const bool hasOtherMode = mode_ != PlaneMode::None && mode_ != request.mode;
    const PlaneMode lastMode = registers_.isEarly ? PlaneMode::NoSurfaces : PlaneMode::FieldPairs;
    if (hasOtherFormat || hasOtherMode || request.mode > lastMode) return Status::Failed;
    // This is only logged: such a desktop can't be compared with a colour key, but the video can be shown.
    if (!registers_.isEarly && (request.desktopBits < 8 || request.desktopBits > 32))
        TraceFailure(TraceCategory::DisplayPlanes);
    tenBits_ = request.tenBits;
    const bool fits = request.isShown || HasRoomFor(request);  // shown surfaces must not be replaced
    if (count_ != 0 && fits) return Status::Ok;
    ReleaseSurfaces();
    current_ = 0;
    if (request.mode == PlaneMode::NoSurfaces) {
        count_ = 1;
    } else if (const Status status = CreateSurfaces(request); status != Status::Ok) {
        ReleaseSurfaces();
        return status;
    }
    format_ = request.format;
    mode_ = request.mode;
    pipes_ = request.pipes;
    desktopBytes_ = request.desktopBits / 8;
    hasTenBitDesktop_ = request.hasTenBitDesktop;
    return Status::Ok;
}

/// Whether the existing surfaces are large enough: the display may have got larger, or have been rotated.
bool PlaneRing::HasRoomFor(const PlaneRequest& request) const {
    const VideoSurface* const first = surfaces_[0].get();
    return !first || (first->GetWidth() >= request.width && first->GetHeight() >= request.height);
}

/// Creates up to `kMostSurfaces` black surfaces. Fails if there is memory for fewer than the request needs.
Status PlaneRing::CreateSurfaces(const PlaneRequest& request) {
    const auto kind = RingSurfaceFor(request, registers_.isEarly);
    if (!kind) return Status::Failed;
    changes_ = 0;  // settings from before the ring was created aren't written
    const auto create = [&](OwnedSurface& surface) {
        const Status status = CreateSurface(device_, surface, request.width, request.height, kind->format,
                                            {.heapType = HeapType::Video, .flags = kind->flags});
        if (status == Status::Ok) FillSurface(*surface, kind->black);
        return status;
    };
    Status status = Status::Ok;
    for (count_ = 0; count_ < kMostSurfaces; ++count_) {
        status = create(surfaces_[count_]);
        if (status == Status::Ok && request.mode == PlaneMode::FieldPairs) status = create(seconds_[count_]);
        if (status != Status::Ok) break;
    }
    return count_ != 0 && count_ >= request.fewestSurfaces ? Status::Ok : status;
}

void PlaneRing::ReleaseSurfaces() {
    for (OwnedSurface& surface : surfaces_) surface.reset();
    for (OwnedSurface& surface : seconds_) surface.reset();
    count_ = 0;
}

void PlaneRing::AbandonSurfaces() {
    for (auto* const ring : {&surfaces_, &seconds_})
        for (OwnedSurface& surface : *ring) delete surface.release();
    Release();
}

void PlaneRing::Release() {
    ReleaseSurfaces();
    pipes_ = 0;
    current_ = 0;
    format_ = SurfaceFormat::Invalid;
    mode_ = PlaneMode::None;
}

VideoSurface* PlaneRing::GetSurface(size_t index, bool second) const {
    if (index >= kMostSurfaces) return nullptr;
    const bool wantsSecond = second && !registers_.isEarly;  // early displays have no pairs of surfaces
    return (wantsSecond ? seconds_ : surfaces_)[index].get();
}

// Settings.

void PlaneRing::SetDestination(const SurfaceRect& rect) {
    destination_ = rect;
    changes_ |= kDestination;
}

void PlaneRing::SetGraphicsKey(std::optional<uint32_t> color) {
    graphicsKey_ = color;
    changes_ |= kGraphicsKey;
}

void PlaneRing::SetOverlayKey(std::optional<uint32_t> color) {
    overlayKey_ = color;
    changes_ |= kOverlayKey;
}

/// Whether the GPU flips, in the order of its graphics commands, and not the CPU.
bool PlaneRing::FlipsInStream() const {
    return mode_ != PlaneMode::Immediate && mode_ <= PlaneMode::Underlay;
}

/// Shows a surface of the ring.
void PlaneRing::CommitIndex(size_t index) {
    const VideoSurface* const surface = GetSurface(index);
    if (!surface) return TraceFailure(TraceCategory::DisplayPlanes);
    // In this mode, the ring continues after the caller's index. In others, each flip just adds 1 to its own.
    if (mode_ == PlaneMode::Immediate) current_ = index;
    Commit(*surface);
}

/// Writes the changed settings and shows the surface. If nothing has changed, the flip is queued in the
/// graphics stream, where the mode allows that.
void PlaneRing::Commit(const VideoSurface& surface) {
    const HwSurface* const plane = ShownPlane(surface);
    if (!plane || count_ == 0) return;
    const uint32_t changes = std::exchange(changes_, 0);
    ApplyKeys(changes);
    if (changes == 0 && FlipsInStream()) return QueueFlip(plane->GetGpuAddress());
    // Pairs are only flipped together with changed settings.
    if (changes == 0 && mode_ == PlaneMode::FieldPairs) return;

    constexpr uint32_t kFlipsOn = 1;
    if (FlipsInStream())
        ForEachPipe([&](uint32_t pipe) { ChangeBits(registers_.flipControl + pipe, /*clear=*/0, kFlipsOn); });
    // What is written between lock and unlock takes effect at the same time.
    LockUpdates();
    if (changes & kSurface) ShowSurface(*plane);
    if (changes & kDestination) WriteDestination();
    WriteAddress(plane->GetGpuAddress());
    UnlockUpdates();
}

/// Whether the display can't take a further flip. In the mode `Immediate`, this is so while it's busy with
/// one. In others, flips are queued until all surfaces wait but two: the one on the display, and the one for
/// the next picture.
bool PlaneRing::IsFlipPending() const {
    constexpr uint32_t kBusy = 1, kCountMask = 15;
    bool isPending = false;
    ForEachPipe([&](uint32_t pipe) {
        if (isPending) return;
        if (mode_ == PlaneMode::Immediate) {
            const uint32_t busy = registers_.busy != 0 ? Read(registers_.busy + pipe) : 0;
            isPending = (Read(registers_.updateLock + pipe) | busy) & kBusy;
        } else if (count_ > 1) {  // a single surface never waits
            const uint32_t queued = Read(registers_.flipControl + 1 + pipe) & kCountMask;
            isPending = queued + 2 >= count_;
        }
    });
    return isPending;
}

// Registers.

template <typename Action>
void PlaneRing::ForEachPipe(Action action) const {
    if (pipes_ & 1) action(0u);
    if (pipes_ & 2) action(registers_.secondPipe);
}

uint32_t PlaneRing::Read(uint32_t number) const { return device_.ReadRegister(number); }
void PlaneRing::Write(uint32_t number, uint32_t value) const { device_.WriteRegister(number, value); }
void PlaneRing::ChangeBits(uint32_t number, uint32_t clear, uint32_t set) const {
    Write(number, (Read(number) & ~clear) | set);
}

void PlaneRing::Enable() {
    ForEachPipe([&](uint32_t pipe) { Write(registers_.enable + pipe, 1); });
}

/// Hides the plane: clears its rectangle, whose end is in the register after `start`, and switches it off.
void PlaneRing::Disable() {
    ForEachPipe([&](uint32_t pipe) {
        Write(registers_.start + pipe, 0);
        Write(registers_.start + 1 + pipe, 0);
        Write(registers_.enable + pipe, 0);
    });
}

/// Locks the plane's registers on each pipe, so that the display doesn't take over changes yet. Except on
/// early displays, first waits until the display has taken over the last ones. If the display doesn't answer,
/// the changes are written without the lock.
void PlaneRing::LockUpdates() const {
    constexpr int kMostReads = 100;
    ForEachPipe([&](uint32_t pipe) {
        const uint32_t number = registers_.updateLock + pipe;
        const auto readUntil = [&](uint32_t mask, uint32_t wanted) {
            uint32_t value = Read(number);
            for (int i = 0; i < kMostReads && (value & mask) != wanted; ++i) {
                platform::Sleep(platform::ms{0});
                value = Read(number);
            }
            return value;
        };
        const uint32_t value = registers_.isEarly ? Read(number) : readUntil(kUpdatePending, 0);
        Write(number, value | kLocked);
        readUntil(kLocked, kLocked);
    });
}

/// Lets the display take over all changes since the lock.
void PlaneRing::UnlockUpdates() const {
    ForEachPipe([&](uint32_t pipe) {
        ChangeBits(registers_.updateLock + pipe, /*clear=*/kLocked, /*set=*/0);
        ChangeBits(registers_.unlockNotice + pipe, /*clear=*/0, /*set=*/kUnlocked);
    });
}

/// Has the display show the surface at this address, and advances the ring.
void PlaneRing::WriteAddress(uint64_t address) {
    ForEachPipe([&](uint32_t pipe) {
        if (registers_.addressHigh != 0)
            Write(registers_.addressHigh + pipe, static_cast<uint32_t>(address >> 32));
        Write(registers_.address + pipe, static_cast<uint32_t>(address));
    });
    Advance();
}

/// Has the GPU write the surface's address into the registers, in the order of its graphics commands.
void PlaneRing::QueueFlip(uint64_t address) {
    constexpr uint32_t kBudget = 32;            // dwords, more than two pipes need
    constexpr uint32_t kStartFlip = 1;          // bit 0 of the address register
    const uint32_t flips = count_ > 3 ? 2 : 1;  // the display expects this
    const auto writer = device_.MainWriter();
    const auto write = [&](uint32_t number, uint32_t value) {
        writer->WriteRegisterPair(static_cast<uint16_t>(number), value);
    };
    writer->BeginCommands(kBudget, /*wantPreamble=*/true);
    ForEachPipe([&](uint32_t pipe) {
        write(registers_.flipControl + pipe, flips << 4);
        if (registers_.addressHigh != 0)
            write(registers_.addressHigh + pipe, static_cast<uint32_t>(address >> 32));
        write(registers_.address + pipe, static_cast<uint32_t>(address) | kStartFlip);
    });
    writer->EndCommands();
    writer->SubmitCommitted();
    Advance();
}

/// Writes the rectangle that the plane covers, in whole pixels.
void PlaneRing::WriteDestination() const {
    const uint32_t startMask = registers_.startMask;
    const uint32_t endMask = startMask << 1 | 1;  // one bit more
    const auto corner = [](float x, float y, uint32_t mask) {
        return (static_cast<uint32_t>(static_cast<int32_t>(x)) & mask) << 16 |
               (static_cast<uint32_t>(static_cast<int32_t>(y)) & mask);
    };
    ForEachPipe([&](uint32_t pipe) {
        Write(registers_.start + pipe, corner(destination_.left, destination_.top, startMask));
        Write(registers_.start + 1 + pipe, corner(destination_.right, destination_.bottom, endMask));
    });
}

/// Writes format, layout and pitch of a surface to the registers, and switches the plane on.
void PlaneRing::ShowSurface(const HwSurface& plane) {
    // Bits of `control` for ten-bit components: one is set and, except on early displays, two are cleared.
    constexpr uint32_t kTenBits = 0x100, kNotTenBits = 0x600;
    constexpr uint32_t kFormatBits = 0x3F0, kYuvBits = 0x3E0;  // bits of `formatBits`
    uint32_t control = ControlWord(plane);
    if (tenBits_) control = (registers_.isEarly ? control : control & ~kNotTenBits) | kTenBits;
    ForEachPipe([&](uint32_t pipe) {
        Write(registers_.control + pipe, control);
        Write(registers_.control + 1 + pipe, 0);
        if (registers_.formatBits != 0)
            ChangeBits(registers_.formatBits + pipe, kFormatBits,
                       format_ == SurfaceFormat::AYUV8888 ? kYuvBits : 0);
        Write(registers_.enable + pipe, 1);
        Write(registers_.pitch + pipe, plane.pitch);
    });
}

/// Returns the value of the control register: a code for the format, one for the tile mode and, except on
/// early displays, the fields of `HwSurface::layoutWordA`, which lie at other bits in the register.
uint32_t PlaneRing::ControlWord(const HwSurface& plane) const {
    constexpr uint32_t kLinear = 1;  // the display's code
    constexpr uint32_t k16Bits = 0x1, k32Bits = 0x2, kGreenOf6Bits = 0x100, kYuv = 0x1000000;
    constexpr uint32_t kBankCount = 0x3, kBankWidth = 0x18, kAspectRatio = 0x600, kSplitSize = 0x7000;
    const uint32_t mode = plane.GetHostTileMode();
    const uint32_t tiling = (mode < registers_.tilings.size() ? registers_.tilings[mode] : kLinear) << 20;
    uint32_t bits = 0;
    if (IsPlainRgb(format_)) bits = k32Bits;
    if (format_ == SurfaceFormat::RGB565) bits = k16Bits | kGreenOf6Bits;
    if (format_ == SurfaceFormat::ARGB1555) bits = k16Bits;
    if (IsYuv(format_)) bits = k32Bits | kYuv;
    if (registers_.isEarly) return bits & k32Bits ? bits | tiling : bits;
    const uint32_t layout = plane.layoutWordA;
    return bits | tiling | (layout & kBankCount) << 2 | (layout & kBankWidth) << 3 |
           (layout & registers_.layoutMask) << 5 | (layout & kAspectRatio) << 9 | (layout & kSplitSize) << 1;
}

// Colour keys.

/// Switches the colour keys that have changed on or off, and writes their colours. Later displays have the
/// same registers for both keys: in the mode `NoSurfaces` these are for the overlay key, else for the
/// graphics key. Early displays don't switch the overlay key in the modes `InStream` and `Host`.
void PlaneRing::ApplyKeys(uint32_t changes) {
    const auto change = [&](uint32_t clear, uint32_t set) {
        ForEachPipe([&](uint32_t pipe) { ChangeBits(registers_.keyControl + pipe, clear, set); });
    };
    const bool hasNoSurfaces = mode_ == PlaneMode::NoSurfaces;
    if (changes & kGraphicsKey) {
        if (registers_.isEarly) {
            graphicsKey_ ? change(/*clear=*/1, /*set=*/2) : change(/*clear=*/2, /*set=*/1);
        } else if (!hasNoSurfaces) {
            change(/*clear=*/7, /*set=*/graphicsKey_ ? 4 : 2);
        }
        if (graphicsKey_) WriteGraphicsKey();
    }
    if (changes & kOverlayKey) {
        if (!registers_.isEarly) {
            if (hasNoSurfaces) overlayKey_ ? change(/*clear=*/0, /*set=*/7) : change(/*clear=*/1, /*set=*/0);
        } else if (hasNoSurfaces) {
            overlayKey_ ? change(/*clear=*/0x10003, /*set=*/0x300) : change(/*clear=*/0x300, /*set=*/0);
        } else if (mode_ != PlaneMode::InStream && mode_ != PlaneMode::Host) {
            overlayKey_ ? change(/*clear=*/0, /*set=*/0x10300) : change(/*clear=*/0x10300, /*set=*/0);
        }
        if (overlayKey_) WriteOverlayKey();
    }
}

/// Writes the colour that the desktop is compared with. On a desktop with ten bits, 255 becomes 1023.
void PlaneRing::WriteGraphicsKey() const {
    constexpr uint32_t kAllBits = 0xFFFF0000;  // the upper half of `keyMask` selects the bits to compare
    const uint32_t color = *graphicsKey_;
    Components components{};
    if (desktopBytes_ == 1) components = {color & 0xFF, color & 0xFF, color & 0xFF};
    if (desktopBytes_ == 2) components = Split(color, 5, 6, 5);
    if (desktopBytes_ == 3 || desktopBytes_ == 4) {
        components = Split(color, 8, 8, 8);
        if (!registers_.isEarly && hasTenBitDesktop_)
            for (uint32_t& value : components) value = value * 1023 / 255;
    }
    ForEachPipe([&](uint32_t pipe) {
        Write(registers_.keyMask + pipe, kAllBits);
        for (uint32_t i = 0; i < components.size(); ++i)
            Write(registers_.graphicsKey + i + pipe, OnlyValue(components[i]));
    });
}

/// Writes the colour that the plane is compared with, as ranges. Of YUV, only luma is compared.
void PlaneRing::WriteOverlayKey() const {
    const uint32_t color = *overlayKey_;
    Components ranges{};
    const auto exactly = [&](const Components& components) {
        for (size_t i = 0; i < ranges.size(); ++i) ranges[i] = OnlyValue(components[i]);
    };
    switch (format_) {
        case SurfaceFormat::XRGB8888:
        case SurfaceFormat::ARGB8888: exactly(Split(color, 8, 8, 8)); break;
        case SurfaceFormat::RGB565: exactly(Split(color, 5, 6, 5)); break;
        case SurfaceFormat::ARGB1555: exactly(Split(color, 5, 5, 5)); break;
        case SurfaceFormat::NV12:
        case SurfaceFormat::YV12:
        case SurfaceFormat::YUY2: ranges = {OnlyValue(color & 0xFF), kAllValues, kAllValues}; break;
        case SurfaceFormat::UYVY:  // luma is the second byte of this format
            ranges = {OnlyValue(color >> 8 & 0xFF), kAllValues, kAllValues};
            break;
        default: break;
    }
    ForEachPipe([&](uint32_t pipe) {
        for (uint32_t i = 0; i < ranges.size(); ++i) Write(registers_.overlayKey + i + pipe, ranges[i]);
    });
}

}  // namespace mmd
