#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

#include "gpu/hw_surface.h"
#include "gpu/surface_format.h"
#include "mmd/host_handle.h"
#include "module/hosted_object.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class UnderlayEventView;
class VideoSurface;
struct HostColorConversion;
struct TargetLayout;

/// What a surface's memory is for. `HeapTypeModule` has a list of the host's heaps for each, the best first.
enum class HeapType : uint32_t {
    HostsChoice = 0,
    System = 1,   ///< system memory
    Visible = 2,  ///< video memory that the CPU can access
    Video = 3,    ///< any video memory
    Upload = 4,   ///< written by the CPU, read by the GPU
    Dynamic = 5,  ///< for memory that both access
    GpuOnly = 6,  ///< never locked
    Cached = 7,   ///< system memory, cached for the CPU
    Staging = 8,  ///< for copies that the CPU reads
};

/// What the CPU does with a surface that the library makes for itself. The host refuses other locks.
enum class CpuUse : uint32_t {
    None = 0,
    Writes = 2,  ///< the CPU writes, and may lock the surface with `kDiscard`
    Reads = 3,   ///< the CPU reads, and may also write
};

/// How a surface that the library makes for itself has to be made.
struct SurfaceRequest {
    /// Bits without a name mean something to the host only.
    enum Flags : uint32_t {
        kUseHeapType = 0x1,        ///< use `heapType`; else the device's default heap
        kUseLayout = 0x10,         ///< `layoutOrAlignment` says how the surface is laid out
        kUseHostWord = 0x80,       ///< the host gets `hostWord`
        kDefaultSwizzle = 0x100,   ///< use the GPU's usual layout
        kFixedHeap = 0x1000,       ///< as `kUseHeapType`, and no setting may choose another heap
        kPhysicalAccess = 0x2000,  ///< the host provides memory with physical access
        kProtected = 0x4000,       ///< only the GPU can read the surface, with work on protected surfaces
    };

    HeapType heapType = HeapType::GpuOnly;
    uint32_t flags = kUseHeapType;
    uint32_t layoutOrAlignment = 0;  ///< a bit for a swizzle mode, or an alignment on GPUs without these
    uint32_t hostWord = 0;           ///< only the host knows what it means
    CpuUse cpuUse = CpuUse::None;
};

/// For pictures that the CPU never accesses. Whatever is made of a protected picture has to be protected,
/// too: commands that read protected surfaces can't write to others, and unprotected work couldn't read the
/// result. Protected surfaces lie in the device's default heap, whatever `heapType` says.
constexpr SurfaceRequest PictureRequest(bool isProtected, HeapType heapType = HeapType::GpuOnly) {
    return {.heapType = heapType,
            .flags = isProtected ? SurfaceRequest::kProtected : SurfaceRequest::kUseHeapType};
}
/// For intermediate results of features. The CPU can access them, too, unless they are protected.
constexpr SurfaceRequest WorkspaceRequest(bool isProtected) {
    return PictureRequest(isProtected, HeapType::Dynamic);
}
/// For tables and constants that the CPU writes.
inline constexpr SurfaceRequest kWrittenByCpu{.heapType = HeapType::Dynamic, .cpuUse = CpuUse::Writes};
/// For results that the CPU reads.
inline constexpr SurfaceRequest kReadByCpu{.heapType = HeapType::Upload, .cpuUse = CpuUse::Reads};
/// For numbers that the GPU measures in a picture. The CPU can read them unless the picture is protected.
constexpr SurfaceRequest CountsRequest(bool isProtected, HeapType heapType = HeapType::Dynamic) {
    if (isProtected) return PictureRequest(true);
    return {.heapType = heapType, .cpuUse = CpuUse::Reads};
}

/// A surface's picture, or the lines of one of its fields, with its planes.
class SurfaceView {
public:
    /// The first plane is luma or all of a packed picture, the second and third one are chroma. Some GPUs
    /// want a second copy of the chroma plane, which is the last one.
    static constexpr size_t kPlanes = 4;
    static constexpr size_t kSecondChroma = 3;

    SurfaceView(VideoSurface& surface, PlaneRole role) : surface_(surface), role_(role) {}
    SurfaceView(const SurfaceView&) = delete;
    SurfaceView& operator=(const SurfaceView&) = delete;
    ~SurfaceView();

    VideoSurface& Surface() const { return surface_; }
    PlaneRole Role() const { return role_; }
    uint32_t GetPlaneWidth() const;
    /// Height of the frame or field.
    uint32_t GetViewHeight() const;
    /// Null if the format has no such plane, or while the surface's memory isn't known yet.
    HwSurface* GetPlaneResource(size_t index) const {
        return index < kPlanes ? planes_[index].get() : nullptr;
    }

private:
    friend class VideoSurface;

    VideoSurface& surface_;
    const PlaneRole role_;
    std::array<std::unique_ptr<HwSurface>, kPlanes> planes_;
};

/// Small records that parts of the library attach to a surface. Each has a fixed index and size; users define
/// the indices, as in picture_flags.h.
class SurfaceBlobSet {
public:
    static constexpr size_t kBlobs = 10;

    /// Copies `data` to the record, as many bytes as it has. False without such a record, or enough `data`.
    bool SetBlob(size_t index, std::span<const std::byte> data);
    /// Returns the record, whose bytes may be changed, or nothing if it was never set.
    std::span<std::byte> Blob(size_t index);

private:
    /// Sizes of the records, and of the largest one, in bytes.
    static constexpr std::array<uint8_t, kBlobs> kSizes{24, 1, 1, 12, 1, 40, 1, 1, 8, 2};
    static constexpr size_t kLargest = 40;

    std::array<std::array<std::byte, kLargest>, kBlobs> data_{};
    std::bitset<kBlobs> isSet_;
};

/// How the host has laid out a surface in GPU memory.
struct AllocationLayout {
    uint32_t pitch = 0;   ///< bytes from one row to the next
    uint32_t height = 0;  ///< rows of that pitch; on Direct3D 9, the rows of all planes together
    uint64_t gpuAddress = 0;
    uint32_t tileSwizzle = 0;   ///< as in `HwSurface`
    uint32_t tileMode = 0;      ///< the host's code for the layout, up to family 135
    uint32_t swizzleMode = 0;   ///< the same on later GPUs
    uint32_t layoutWordA = 0;   ///< codes for the shape of tiles (`HwSurface`)
    uint32_t layoutWordB = 0;   ///< further data, which the library doesn't read
    uint64_t chromaOffset = 0;  ///< in bytes, if there are two planes; 0: right after the rows of luma
    HostHandle allocation = 0;
    bool placesTiledTargets = false;  ///< the host lays out tiled decode targets like NV12

    bool operator==(const AllocationLayout&) const = default;
};

/// Unlocks the surface, releases its copy for the CPU, and then the surface itself.
void ReleaseSurface(VideoSurface* surface);

struct SurfaceRelease {
    void operator()(VideoSurface* surface) const { ReleaseSurface(surface); }
};
/// A surface that the library made for itself. It has to be released before its device.
using OwnedSurface = std::unique_ptr<VideoSurface, SurfaceRelease>;

struct SurfaceUseEnd {
    void operator()(VideoSurface* surface) const;
};
/// Keeps a surface of the host's from ending: `EndSurface` waits until the use is released.
using SurfaceUse = std::unique_ptr<VideoSurface, SurfaceUseEnd>;

/// Chroma siting: how many pixels to the right of the middle of its 2x2 block a chroma sample lies, and how
/// many below it.
struct ChromaSiting {
    float right = 0;
    float below = 0;

    /// The siting after the picture is rotated clockwise.
    constexpr ChromaSiting Turned(uint32_t degrees) const {
        switch (degrees % 360) {
            case 90: return {-below, right};
            case 180: return {-right, -below};
            case 270: return {below, -right};
            default: return *this;
        }
    }
    /// The siting before the picture was rotated clockwise.
    constexpr ChromaSiting TurnedBack(uint32_t degrees) const { return Turned(360 - degrees % 360); }
    constexpr bool operator==(const ChromaSiting&) const = default;

    static const ChromaSiting Middle, Left, TopLeft;
};
inline constexpr ChromaSiting ChromaSiting::Middle{}, ChromaSiting::Left{-0.5f, 0},
    ChromaSiting::TopLeft{-0.5f, -0.5f};

/// What a picture's samples mean beyond their format. A surface that holds a copy of another surface's
/// picture takes over its coding, even if the sizes differ.
struct SampleCoding {
    enum class Matrix : uint8_t { Unspecified, Bt601, Bt709 };

    Matrix matrix{};  ///< from RGB to YUV
    ChromaSiting siting{};
};

/// A copy of a surface's picture that the CPU can read fast.
class CpuPicture {
public:
    CpuPicture() = default;
    CpuPicture(const CpuPicture&) = delete;
    CpuPicture& operator=(const CpuPicture&) = delete;
    virtual ~CpuPicture() = default;

    /// `flags` are `VideoSurface::LockFlags`.
    virtual Status Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) = 0;
    virtual Status Unlock() = 0;
    virtual bool IsLocked() const = 0;
};

/// A surface in GPU memory: a frame, a decode target, or a buffer for commands or data. The host provides the
/// memory, so each front end has a subclass for its hosts. The planes (`HwSurface`) say where and how pixels
/// are stored. Decode targets may have a layout of the decode engine's own: tiled, or stacked, with the
/// fields of each plane one after the other. A surface belongs to one device. Callers on several threads
/// synchronise their calls. The CPU can access it in several ways:
///
///     Lock            the surface itself, for one caller at a time
///     LockShared      the same, for several threads together
///     LockAllocation  a copy, if the CPU can't read the surface's layout
///     LockCopy        what applications get: the decoder's `CpuPicture`, or that copy
class VideoSurface : public HostedObject {
public:
    /// How to lock a surface; 0 reads and writes, and waits for the GPU.
    enum LockFlags : uint32_t {
        kDiscard = 0x1,    ///< the old contents aren't needed, so that the host needn't wait for the GPU
        kDoNotWait = 0x2,  ///< returns `Status::Busy` instead of waiting
        kReadOnly = 0x4,
        kWriteOnly = 0x8,
        kDoNotFlush = 0x20,  ///< don't submit pending graphics commands first
    };

    VideoSurface(GpuDevice& device, uint32_t width, uint32_t height, SurfaceFormat format);
    ~VideoSurface() override;

    GpuDevice& Device() const { return device_; }
    // Size, in pixels, and format.
    uint32_t GetWidth() const { return width_; }
    uint32_t GetHeight() const { return height_; }
    SurfaceFormat GetFormat() const { return format_; }
    HeapType GetHeapType() const { return heapType_; }
    /// Makes the picture smaller than the surface's memory, or larger again, so that the library can reuse a
    /// surface for pictures of several sizes. Returns false, and changes nothing, if the memory is too small.
    bool FitPicture(uint32_t width, uint32_t height);
    /// Size of the largest picture that the memory has space for.
    uint32_t MostWidth() const { return std::max(width_, mostWidth_); }
    uint32_t MostHeight() const { return std::max(height_, mostHeight_); }
    /// The value that fills the surface with black.
    uint32_t GetClearValue() const { return IsRgb(format_) ? 0 : 0x8080; }

    // The planes, and where they are in memory.

    /// Returns the frame or one of its fields. Null for the fields of tiled decode targets, and for the frame
    /// of stacked ones, whose fields lie one after the other in memory.
    SurfaceView* GetPlane(PlaneRole view);
    /// The first plane of the frame. Null for stacked decode targets, and while the memory isn't known.
    HwSurface* MainPlane() const { return views_[0].GetPlaneResource(0); }

    /// Asks the host where the surface's memory is, and creates the planes. Has to be called before their
    /// first use, and after the host has moved the memory.
    virtual Status SetupAllocation() = 0;
    /// The same for a surface that the library has held since an earlier call of the host: on Direct3D 9, the
    /// host doesn't report that it has moved the memory.
    virtual Status RefreshAllocation() { return Status::Ok; }
    /// Whether the library has computed the layout, which the host then doesn't know.
    bool HasOwnLayout() const { return hasOwnLayout_; }
    void DestroyPlanes();
    /// Changes the format of a decode target. Its planes have to be destroyed before; the next
    /// `SetupAllocation` creates new ones.
    void SetFormat(SurfaceFormat format) { format_ = format; }
    /// Whether the host has provided memory for any layout of decode targets: the library may choose one.
    bool AllowsOwnLayout() const { return allowsOwnLayout_; }

    // Access by the CPU, as in the table above.

    /// Locks the surface for the CPU, with `LockFlags`. Its planes have CPU addresses until it is unlocked.
    virtual Status Lock(uint32_t flags) = 0;
    /// `hostFlags` go to the host unchanged.
    virtual Status Unlock(uint32_t hostFlags = 0) = 0;
    bool IsLocked() const { return locked_; }
    /// Lock the surface for several threads at a time: the first `LockShared` locks it, and the last
    /// `UnlockShared` unlocks it. Each `LockShared` waits until the GPU has run all commands so far. The
    /// caller must not have the graphics lock.
    Status LockShared();
    void UnlockShared();
    /// Guards against a `LockShared` while a surface is written.
    platform::Mutex& SharedLockMutex() { return sharedLockMutex_; }
    /// Begins a use. Null if the surface is about to end. The caller has the graphics lock.
    SurfaceUse Use();
    /// Waits until all uses are released, and returns the graphics lock. `Use` returns null from now on.
    std::unique_lock<platform::Mutex> AwaitUses();
    bool IsLockable() const { return lockable_; }
    /// Whether the host made the surface for the GPU only, and refuses all locks.
    virtual bool IsForGpuAlone() const { return false; }

    /// Lock a surface whose layout the CPU can't read: the CPU gets a copy, which is written back with the
    /// last unlock unless all locks were `kReadOnly`. Locks can be nested. If writing back fails, the next
    /// lock or use of the surface tries again.
    Status LockAllocation(uint32_t flags, std::byte*& data, uint32_t& pitch);
    Status UnlockAllocation();
    /// Ends all locks of the copy, and releases the copy.
    Status ReleaseAllocation();
    /// Locks for the host: of the `CpuPicture` if there is one, or else of the copy that `LockAllocation`
    /// makes. Fails if the surface has neither, as the host can then lock it itself.
    Status LockCopy(uint32_t flags, std::byte*& data, uint32_t& pitch);
    Status UnlockCopy();
    bool IsCopyLocked() const { return cpuCopyLocks_ != 0 || (cpuPicture_ && cpuPicture_->IsLocked()); }
    /// Whether the CPU can't read the surface's layout, so that it needs the copy of `LockAllocation`.
    bool NeedsCpuCopy() const { return needsCpuCopy_; }
    void SetNeedsCpuCopy(bool needed) { needsCpuCopy_ = needed; }

    /// Sets or, with null, removes the copy that locks of the host get.
    void SetCpuPicture(std::unique_ptr<CpuPicture> picture) { cpuPicture_ = std::move(picture); }
    CpuPicture* GetCpuPicture() const { return cpuPicture_.get(); }

    // Access by the GPU and the host.

    /// Prepares the surface for use by several engines in turn. The submitters of encoders call it.
    virtual Status PrepareSync() = 0;
    /// Encloses the graphics commands that use the surface. Direct3D 11 hosts then keep it in GPU memory, and
    /// other engines wait. A second begin before the end has no effect.
    virtual void BeginGraphicsUse() {}
    virtual void EndGraphicsUse() {}

    /// Notes that the GPU or the host writes the surface, so that copies for the CPU are outdated.
    void MarkWritten() {
        isCpuCopyCurrent_ = false;
        ++version_;
    }
    /// Changes whenever the GPU or the host writes the surface.
    uint32_t Version() const { return version_; }
    /// Tells the host that the surface has new contents.
    virtual void ReportToHost() { MarkWritten(); }
    /// Tells the host that the surface is going to be read, written, or both. Before a read, what the CPU
    /// wrote to its copy is written back.
    static constexpr uint32_t kReadUse = 1;
    static constexpr uint32_t kWriteUse = 2;
    virtual void AnnounceUse(uint32_t uses);
    /// Sets how the host, if it can, converts the picture to RGB when it copies it. Null: the host decides.
    virtual void SetColorConversion(const HostColorConversion* /*conversion*/) {}

    /// The surface's number in messages to the kernel-mode driver.
    virtual uint32_t AllocationNumber() const { return 0; }

    /// Whether red is in the lowest bits of ten-bit RGB, instead of blue.
    virtual bool TenBitsBeginWithRed() const { return tenBitsBeginWithRed_; }
    void SetTenBitsBeginWithRed(bool does) { tenBitsBeginWithRed_ = does; }

    /// Whether the display can show the surface on an underlay, a plane below the desktop.
    bool IsUnderlayCapable() const { return underlayCapable_; }
    /// From now on, tracks whether the underlay is allowed, if the surface can be shown on one.
    Status EnsureUnderlayEvents();
    /// Tells the kernel-mode driver that state if it has changed, or always if `force` is set.
    void ApplyUnderlayState(bool force);

    // What the library notes about the surface and its picture.

    /// Whether the surface hasn't been used as a decode target yet.
    bool IsNewTarget() const { return isNewTarget_; }
    void NoteTargetUse() { isNewTarget_ = false; }
    /// The number of the stream that the last decoded picture belongs to; 0 without one.
    uint32_t Stream() const { return stream_; }
    void SetStream(uint32_t stream) { stream_ = stream; }
    /// Whether only the GPU can read the surface. Whatever is made of its picture has to be protected, too.
    bool IsProtected() const { return isProtected_; }
    /// Whether the host is asked for memory with physical access (`SurfaceRequest::kPhysicalAccess`).
    bool NeedsPhysicalAccess() const { return needsPhysicalAccess_; }
    /// Further notes, as small records.
    SurfaceBlobSet& Blobs() { return blobs_; }
    /// In packed formats, the chroma of a pair of pixels lies at the left one.
    ChromaSiting GetChromaSiting() const { return IsPacked(format_) ? ChromaSiting::Left : siting_.load(); }
    void SetChromaSiting(ChromaSiting siting) { siting_ = siting; }
    /// The picture's coding. If no matrix was set, it depends on the surface's size.
    SampleCoding Coding() const;
    void SetCoding(const SampleCoding& coding) {
        matrix_ = coding.matrix;
        siting_ = coding.siting;
    }
    /// Removes the matrix before the surface is reused for another picture.
    void ForgetMatrix() { matrix_ = {}; }
    // Programs read samples as numbers up to 1. What they read for full-range white depends on the picture:
    //     8-bit planes                                         1             `HasWhiteAt255`
    //     8-bit picture that programs wrote to 10-bit planes   1             `HasWhiteAt255`
    //     8-bit picture in the upper bits of 10-bit planes     1020 / 1024   `HasWhiteAt1020`
    //     10-bit picture                                       1023 / 1024   neither
    /// Whether white is 255 in units of 8 bits. A picture on 10-bit planes then has values in between, too.
    bool HasWhiteAt255() const { return hasWhiteAt255_ || format_ != SurfaceFormat::P010; }
    /// Whether full-range white is 1020 instead of 1023.
    bool HasWhiteAt1020() const { return hasWhiteAt1020_; }
    void SetWhiteAt1020(bool counts) { hasWhiteAt1020_ = counts; }
    /// Takes over how another surface's picture counts, and the order of its components.
    void TakeRangeAndOrder(const VideoSurface& other) {
        hasWhiteAt255_ = other.HasWhiteAt255();
        hasWhiteAt1020_ = other.hasWhiteAt1020_;
        tenBitsBeginWithRed_ = other.TenBitsBeginWithRed();
    }
    /// Identifies the picture's surface, so that features notice a new picture. A copy that is shown instead
    /// of another surface counts as that one, whatever it held before.
    Ref<VideoSurface> Original() { return original_.GetTicket() != Ticket::None ? original_ : this; }
    void SetOriginal(VideoSurface& surface) { original_ = surface.Original(); }

    /// Sets the bytes that the device's statistics count for the surface.
    void SetAccountedSize(uint64_t size);
    void SetHeapType(HeapType heapType);

protected:
    /// Convert the host's tile mode or swizzle mode to the form that descriptors and registers have. A GPU
    /// has one kind; for the other, the result is `kNoTileMode` or `kNoSwizzleMode`.
    virtual uint32_t GetTileMode(uint32_t hostMode) const = 0;
    uint32_t GetSwizzleMode(uint32_t hostMode) const;

    /// Creates or updates the planes, as the format and the host's layout require.
    Status BuildPlanes(const AllocationLayout& layout);
    /// Sets the planes' CPU addresses, for a surface that begins at `base`.
    void SetPlaneCpuAddresses(std::byte* base);
    void ClearPlaneCpuAddresses() { SetPlaneCpuAddresses(nullptr); }

    GpuDevice& device_;
    uint32_t width_;
    uint32_t height_;
    SurfaceFormat format_;
    HeapType heapType_ = HeapType::HostsChoice;
    bool shared_ = false;   ///< the host made it for an application's resource
    bool decodes_ = false;  ///< a decode target or a buffer for a decoder's input
    bool locked_ = false;   ///< the host has locked it for the CPU
    bool lockable_ = true;
    bool needsCpuCopy_ = false;     ///< see `NeedsCpuCopy`
    bool hasOwnLayout_ = false;     ///< see `HasOwnLayout`
    bool allowsOwnLayout_ = false;  ///< see `AllowsOwnLayout`
    bool tenBitsBeginWithRed_ = false;
    bool needsPhysicalAccess_ = false;  ///< see `NeedsPhysicalAccess`
    bool underlayCapable_ = false;
    bool isNewTarget_ = true;
    bool isProtected_ = false;

private:
    friend class ResourceModule;
    friend SurfaceUseEnd;

    bool UsesUnderlays() const;
    Status CreateCpuCopy();
    Status FillAndLockCpuCopy(uint32_t flags);
    Status CopyBack();
    void SetSizeOf(HwSurface& plane) const;
    HwSurface& EnsurePlane(PlaneRole view, size_t index);
    void BuildFormatPlanes(const AllocationLayout& layout);
    Status BuildTargetPlanes();
    HwSurface& BuildTargetPlane(PlaneRole view, size_t index, const TargetLayout& layout);
    void TakeTiling(HwSurface& plane, const AllocationLayout& layout) const;
    void ApplyAllocationToPlanes(const AllocationLayout& layout);

    std::array<SurfaceView, 3> views_;  ///< in the order of `PlaneRole`
    SurfaceBlobSet blobs_;
    SampleCoding::Matrix matrix_{};
    Ref<VideoSurface> original_;  ///< see `Original`; null if it's the surface itself
    uint32_t mostWidth_ = 0;      ///< size that there is memory for, once the picture is smaller
    uint32_t mostHeight_ = 0;
    bool hasWhiteAt255_ = false;   ///< only counts for P010, see `HasWhiteAt255`
    bool hasWhiteAt1020_ = false;  ///< see `HasWhiteAt1020`
    uint32_t stream_ = 0;          ///< see `Stream`
    uint64_t accountedSize_ = 0;   ///< bytes in the device's statistics
    OwnedSurface cpuCopy_;         ///< the copy that `LockAllocation` locks; null until first needed
    // The next members are atomic, as GPU programs of other threads may read the surface at the same time.
    std::atomic<ChromaSiting> siting_{};
    std::atomic<uint32_t> cpuCopyLocks_ = 0;      ///< how often `cpuCopy_` is locked
    std::atomic<bool> isCpuCopyCurrent_ = false;  ///< the copy has the surface's current picture
    std::atomic<bool> hasCpuChanges_ = false;  ///< the CPU may have changed the copy; the surface lacks that
    std::atomic<uint32_t> version_ = 0;        ///< see `Version`
    platform::Mutex sharedLockMutex_;          ///< guards the two below
    uint32_t sharedLocks_ = 0;                 ///< `LockShared` without `UnlockShared`
    bool isLockedByShared_ = false;            ///< the first `LockShared` has locked the surface
    uint32_t uses_ = 0;                        ///< number of `SurfaceUse`s; the graphics lock guards it
    bool isEnding_ = false;                    ///< `AwaitUses` was called; guarded in the same way
    std::unique_ptr<CpuPicture> cpuPicture_;   ///< the decoder's copy for the CPU; null without one
    std::unique_ptr<UnderlayEventView> underlayEvents_;  ///< null unless underlays are used
};

/// Creates a surface for the library's own use. On failure, `surface` is empty.
Status CreateSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request);

/// Creates four surfaces from bitmap files of 24 or 32 bits, which follow each other in `data`.
Status LoadBitmapSurfaces(GpuDevice& device, std::span<OwnedSurface, 4> surfaces,
                          std::span<const std::byte> data);

}  // namespace mmd
