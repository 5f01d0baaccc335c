#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <memory>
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

/// What a surface's memory is for. Each value stands for a list of the host's heaps.
enum class HeapType : uint32_t {
    HostsChoice = 0,
    System = 1,
    Visible = 2,  ///< video memory that the CPU sees
    Video = 3,
    Upload = 4,  ///< written by the CPU, read by the GPU
    Dynamic = 5,
    GpuOnly = 6,  ///< never locked
    Cached = 7,
    Staging = 8,
};

/// What the CPU does with a surface of the library's own. Hosts make it fit for that, and refuse the rest.
enum class CpuUse : uint32_t {
    None = 0,
    Writes = 2,  ///< only these may be locked with `kDiscard`
    Reads = 3,   ///< and perhaps writes
};

/// How a surface is to be made that the library wants for itself.
struct SurfaceRequest {
    /// Bits without a name here are the host's business.
    enum Flags : uint32_t {
        kUseHeapType = 0x1,  ///< else the surface goes into the device's default heap
        kSwizzle = 0x10,     ///< `alignment` says how the surface is laid out
        kExtra = 0x80,       ///< the host gets `extra`
        kDefaultSwizzle = 0x100,
        kFixedHeap = 0x1000,  ///< as `kUseHeapType`, and no setting moves the surface to another heap
        kPhysicalAccess = 0x2000,
        kProtected = 0x4000,
    };

    HeapType heapType = HeapType::GpuOnly;
    uint32_t flags = kUseHeapType;
    uint32_t alignment = 0;  ///< a bit for a swizzle mode; an alignment on GPUs without such modes
    uint32_t extra = 0;
    CpuUse cpuUse = CpuUse::None;
};

/// Pictures that the CPU never touches. All that is made of a protected
/// picture has to be protected: work on it writes nowhere else, and others can't read it then.
constexpr SurfaceRequest PictureRequest(bool isProtected, HeapType heapType = HeapType::GpuOnly) {
    return {.heapType = heapType,
            .flags = isProtected ? SurfaceRequest::kProtected : SurfaceRequest::kUseHeapType};
}
/// What features work out beside their pictures, in memory that the CPU sees, too, unless it's protected.
constexpr SurfaceRequest WorkspaceRequest(bool isProtected) {
    return PictureRequest(isProtected, HeapType::Dynamic);
}
/// Tables and constants.
inline constexpr SurfaceRequest kWrittenByCpu{.heapType = HeapType::Dynamic, .cpuUse = CpuUse::Writes};
inline constexpr SurfaceRequest kReadByCpu{.heapType = HeapType::Upload, .cpuUse = CpuUse::Reads};
/// What the GPU counts and measures in a picture. The CPU reads it unless that is protected.
constexpr SurfaceRequest CountsRequest(bool isProtected, HeapType heapType = HeapType::Dynamic) {
    if (isProtected) return PictureRequest(true);
    return {.heapType = heapType, .cpuUse = CpuUse::Reads};
}

/// The picture of a surface as a whole, or every second line of it, with its planes.
class SurfaceView {
public:
    /// The main plane, the second and third one, and another copy of the chroma plane that some GPUs want.
    static constexpr size_t kPlanes = 4;
    static constexpr size_t kSecondChroma = 3;

    SurfaceView(VideoSurface& surface, PlaneRole role) : surface_(surface), role_(role) {}
    SurfaceView(const SurfaceView&) = delete;
    SurfaceView& operator=(const SurfaceView&) = delete;
    ~SurfaceView();

    VideoSurface& Surface() const { return surface_; }
    PlaneRole Role() const { return role_; }
    uint32_t GetPlaneWidth() const;
    /// That of a field is half of the surface's.
    uint32_t GetViewHeight() const;
    /// Null where the format has no such plane, and until the surface's memory is known.
    HwSurface* GetPlaneResource(size_t index) const {
        return index < kPlanes ? planes_[index].get() : nullptr;
    }

private:
    friend class VideoSurface;

    VideoSurface& surface_;
    const PlaneRole role_;
    std::array<std::unique_ptr<HwSurface>, kPlanes> planes_;
};

/// Small records that other parts of the library keep with a surface. Each has a place and a size of its own.
class SurfaceBlobSet {
public:
    static constexpr size_t kBlobs = 10;

    /// Copies as many bytes as the blob has. False when there is no such blob or the data are too short.
    bool SetBlob(size_t index, std::span<const std::byte> data);
    /// Empty until the blob was set. The bytes may be changed in place.
    std::span<std::byte> Blob(size_t index);

private:
    static constexpr std::array<uint8_t, kBlobs> kSizes{24, 1, 1, 12, 1, 40, 1, 1, 8, 2};

    std::array<std::array<std::byte, 40>, kBlobs> data_{};
    std::bitset<kBlobs> isSet_;
};

/// How the host has laid a surface out in GPU memory.
struct AllocationLayout {
    uint32_t pitch = 0;   ///< bytes
    uint32_t height = 0;  ///< rows of that pitch; on Direct3D 9 all rows, chroma included
    uint64_t gpuAddress = 0;
    uint32_t tileSwizzle = 0;
    uint32_t tileMode = 0;
    uint32_t swizzleMode = 0;
    uint32_t layoutWordA = 0;
    uint32_t layoutWordB = 0;
    uint64_t chromaOffset = 0;  ///< of formats with two planes; 0: right behind the visible luma rows
    HostHandle allocation = 0;
    bool placesTiledTargets = false;  ///< the host has laid out tiled decode targets like NV12
};

/// Unlocks the surface, gives its copy for the CPU back and then the surface itself.
void ReleaseSurface(VideoSurface* surface);

struct SurfaceRelease {
    void operator()(VideoSurface* surface) const { ReleaseSurface(surface); }
};
/// A surface that the library wanted for itself. It must go before its device does.
using OwnedSurface = std::unique_ptr<VideoSurface, SurfaceRelease>;

/// Where the chroma of four pixels lies: so many pixels to the right of their middle, and below it.
struct ChromaSiting {
    float right = 0;
    float below = 0;

    /// The same place once the picture is turned clockwise.
    constexpr ChromaSiting Turned(uint32_t degrees) const {
        switch (degrees % 360) {
            case 90:
                return {-below, right};
            case 180:
                return {-right, -below};
            case 270:
                return {below, -right};
            default:
                return *this;
        }
    }
    /// Before the picture was turned.
    constexpr ChromaSiting TurnedBack(uint32_t degrees) const { return Turned(360 - degrees % 360); }
    constexpr bool operator==(const ChromaSiting&) const = default;

    static const ChromaSiting Middle, Left, TopLeft;
};
inline constexpr ChromaSiting ChromaSiting::Middle{}, ChromaSiting::Left{-0.5f, 0},
    ChromaSiting::TopLeft{-0.5f, -0.5f};

/// How a picture's samples are to be read, beyond their format. An intermediate surface has the coding of the
/// surface that it stands in for, whatever its own size.
struct SampleCoding {
    enum class Matrix : uint8_t { Unspecified, Bt601, Bt709 };

    Matrix matrix{};  ///< from RGB to YUV
    ChromaSiting siting{};
};

/// A copy of a surface's picture where the CPU reads it fast.
class CpuPicture {
public:
    CpuPicture() = default;
    CpuPicture(const CpuPicture&) = delete;
    CpuPicture& operator=(const CpuPicture&) = delete;
    virtual ~CpuPicture() = default;

    /// `flags` as in `VideoSurface::Lock`.
    virtual Status Lock(uint32_t flags, std::byte*& data, uint32_t& pitch) = 0;
    virtual Status Unlock() = 0;
    virtual bool IsLocked() const = 0;
};

/// A surface in GPU memory: a frame, a decode target, a buffer for commands or data. Its planes tell where
/// and how it lies there. A surface belongs to one device, whose callers take turns.
class VideoSurface : public HostedObject {
public:
    enum LockFlags : uint32_t {
        kDiscard = 0x1,    ///< the old contents may go, so that nobody has to wait for the GPU
        kDoNotWait = 0x2,  ///< answers `Status::Busy` instead
        kReadOnly = 0x4,
        kWriteOnly = 0x8,
        kDoNotFlush = 0x20,  ///< doesn't submit pending graphics commands
    };

    VideoSurface(GpuDevice& device, uint32_t width, uint32_t height, SurfaceFormat format);
    ~VideoSurface() override;

    GpuDevice& Device() const { return device_; }
    uint32_t GetWidth() const { return width_; }
    uint32_t GetHeight() const { return height_; }
    SurfaceFormat GetFormat() const { return format_; }
    HeapType GetHeapType() const { return heapType_; }
    /// Lets the picture end before its memory does, so that pictures of many sizes take turns in one of the
    /// library's own surfaces. False if there is too little memory; the surface then stays as it is.
    bool FitPicture(uint32_t width, uint32_t height);
    /// The largest picture that there is memory for.
    uint32_t MostWidth() const { return std::max(width_, mostWidth_); }
    uint32_t MostHeight() const { return std::max(height_, mostHeight_); }
    /// The fill value that makes the surface black.
    uint32_t GetClearValue() const { return IsRgb(format_) ? 0 : 0x8080; }

    /// The frame or one of its fields; null for the fields of tiled decode targets and the frame of stacked
    /// ones.
    SurfaceView* GetPlane(PlaneRole view);
    /// The first plane of the frame; null as `GetPlaneResource`.
    HwSurface* MainPlane() const { return views_[0].GetPlaneResource(0); }

    /// Learns from the host where the surface lies, and makes its planes. Needed before their first use, and
    /// after the host has moved the surface.
    virtual Status SetupAllocation() = 0;
    /// The same for a surface that was kept since an earlier call. Only on Direct3D 9 the host doesn't tell
    /// that it has moved it.
    virtual Status RefreshAllocation() { return Status::Ok; }
    /// The planes follow a layout that the library computed.
    bool HasPlaneDescriptors() const { return planesBuilt_; }
    void DestroyPlaneDescriptors();
    /// For decode targets that change their layout: their planes go before, and come back with the next
    /// set-up.
    void SetFormat(SurfaceFormat format) { format_ = format; }
    /// The host has taken memory for any layout of decode targets, so that the library may change theirs.
    bool HasRoom() const { return hasRoom_; }

    /// Gives the planes their CPU addresses until the surface is unlocked.
    virtual Status Lock(uint32_t flags) = 0;
    /// The host gets `hostFlags` as they are.
    virtual Status Unlock(uint32_t hostFlags = 0) = 0;
    bool IsLocked() const { return locked_; }
    /// Locks of several threads, which count together: the first one lets the CPU at the surface, the last
    /// one ends that. Each waits until the GPU has done what it was told before. Not for the holder of the
    /// graphics lock.
    Status Hold();
    void LetGo();
    /// For those who hold or write the surface by turns.
    platform::Mutex& HoldLock() { return holdLock_; }
    bool IsLockable() const { return lockable_; }
    /// Whether the host was asked for a surface that the CPU never touches, and refuses each lock.
    virtual bool IsForGpuAlone() const { return false; }

    /// The CPU's way to a surface whose layout it can't read: a copy in another surface, which goes back with
    /// the last unlock unless all was only read. Locks nest. What can't go back waits for the next lock or
    /// use.
    Status LockAllocation(uint32_t flags, std::byte*& data, uint32_t& pitch);
    Status UnlockAllocation();
    /// Ends a use of the copy and gives the copy's memory back.
    Status ReleaseAllocation();
    /// The host's locks go to the picture for the CPU, or else that way. They fail where neither is needed.
    Status LockCopy(uint32_t flags, std::byte*& data, uint32_t& pitch);
    Status UnlockCopy();
    bool IsCopyLocked() const { return backingUses_ != 0 || (cpuPicture_ && cpuPicture_->IsLocked()); }
    /// Whether the CPU has to go that way.
    bool IsGpuAccessible() const { return gpuAccessible_; }
    void SetGpuAccessible(bool accessible) { gpuAccessible_ = accessible; }

    /// The host's locks go there if there is such a copy. Null takes it away.
    void SetCpuPicture(std::unique_ptr<CpuPicture> picture) { cpuPicture_ = std::move(picture); }
    CpuPicture* GetCpuPicture() const { return cpuPicture_.get(); }

    /// From now on engines take turns at the surface. For those that encode, the submitter asks for it.
    virtual Status PrepareSync() = 0;
    /// Graphics works with the surface in between, so that the host of Direct3D 11 keeps it in GPU memory and
    /// other engines off. Another begin before the end changes nothing.
    virtual void BeginGraphicsUse() {}
    virtual void EndGraphicsUse() {}

    /// The GPU or the host writes the surface, which makes copies for the CPU outdated.
    void MarkWritten() {
        isBackingFresh_ = false;
        ++version_;
    }
    /// Changes with each of these writes.
    uint32_t Version() const { return version_; }
    /// Tells the host that the contents are new.
    virtual void ReportToHost() { MarkWritten(); }
    /// Tells the host about a use to come. A write marks the surface as written.
    static constexpr uint32_t kReadUse = 1;
    static constexpr uint32_t kWriteUse = 2;
    virtual void AnnounceUse(uint32_t uses);
    /// How the host turns the picture into RGB when it copies it; null leaves that to the host. Some have no
    /// use for it.
    virtual void SetColorConversion(const HostColorConversion* /*conversion*/) {}

    /// Names the surface in messages to the kernel-mode driver.
    virtual uint32_t AllocationNumber() const { return 0; }

    /// In RGB of ten bits, which either colour may begin.
    virtual bool BeginsWithRed() const { return beginsWithRed_; }
    void SetBeginsWithRed(bool does) { beginsWithRed_ = does; }

    /// Whether the display may show the surface on an underlay.
    bool IsUnderlayCapable() const { return underlayCapable_; }
    /// Follows the underlay state from now on, if the surface can have one.
    Status EnsureUnderlayEvents();
    /// Tells the kernel-mode driver when that state has changed, or always if `force`.
    void ApplyUnderlayState(bool force);

    /// Set until the surface is first used as a decode target.
    bool IsNewTarget() const { return isNewTarget_; }
    void NoteTargetUse() { isNewTarget_ = false; }
    /// The number of the stream that the last decoded picture is from; 0 without one.
    uint32_t Stream() const { return stream_; }
    void SetStream(uint32_t stream) { stream_ = stream; }
    /// As the host made the surface or the library asked for it. What is made of its picture is protected,
    /// too.
    bool IsProtected() const { return isProtected_; }
    bool IsVideoFormatSurface() const { return videoFormat_; }
    SurfaceBlobSet& Blobs() { return blobs_; }
    /// Packed pixels share that of the left one.
    ChromaSiting GetChromaSiting() const { return IsPacked(format_) ? ChromaSiting::Left : coding_.siting; }
    void SetChromaSiting(ChromaSiting siting) { coding_.siting = siting; }
    /// If no matrix was set, it follows from the surface's size.
    SampleCoding Coding() const;
    void SetCoding(const SampleCoding& coding) { coding_ = coding; }
    /// Lets the matrix follow from the surface's size again, before the surface is reused for another
    /// picture.
    void ForgetMatrix() { coding_.matrix = {}; }
    /// Also on planes of ten bits, for a picture of eight that was filtered there and keeps what lies between
    /// its steps.
    bool CountsTo255() const { return countsTo255_ || format_ != SurfaceFormat::P010; }
    /// Ten-bit planes with the eight bits of a picture on top: full-range white is 1020, not 1023.
    bool CountsTo1020() const { return countsTo1020_; }
    void SetCountsTo1020(bool counts) { countsTo1020_ = counts; }
    void CountLike(const VideoSurface& other) {
        countsTo255_ = other.CountsTo255();
        countsTo1020_ = other.countsTo1020_;
        beginsWithRed_ = other.BeginsWithRed();
    }
    /// What tells a picture from the one before it. Copies that are shown in the place of another surface
    /// count as that one, whichever picture they held before.
    Ref<VideoSurface> Original() { return original_.GetTicket() != Ticket::None ? original_ : this; }
    void SetOriginal(VideoSurface& surface) { original_ = surface.Original(); }

    /// The bytes that count as the surface's in the device's statistics.
    void SetAccountedSize(uint64_t size);
    void SetHeapType(HeapType heapType);

protected:
    /// How descriptors and registers name the host's modes; `kNoTileMode` and `kNoSwizzleMode` on GPUs that
    /// have the other kind.
    virtual uint32_t GetTileMode(uint32_t hostMode) const = 0;
    virtual uint32_t GetSwizzleMode(uint32_t hostMode) const = 0;

    Status BuildPlaneDescriptors(const AllocationLayout& layout);
    void SetPlaneCpuAddresses(std::byte* base);
    void ClearPlaneCpuAddresses() { SetPlaneCpuAddresses(nullptr); }

    GpuDevice& device_;
    uint32_t width_;
    uint32_t height_;
    SurfaceFormat format_;
    HeapType heapType_ = HeapType::HostsChoice;
    bool shared_ = false;
    bool decodes_ = false;
    bool locked_ = false;
    bool lockable_ = true;
    bool gpuAccessible_ = false;
    bool planesBuilt_ = false;
    bool hasRoom_ = false;
    bool beginsWithRed_ = false;
    bool videoFormat_ = false;
    bool underlayCapable_ = false;
    bool isNewTarget_ = true;
    bool isProtected_ = false;

private:
    friend class ResourceModule;

    bool UsesUnderlays() const;
    Status CopyBack();
    void SetSizeOf(HwSurface& plane) const;
    HwSurface& EnsurePlane(PlaneRole view, size_t index);
    void BuildFormatPlanes(const AllocationLayout& layout);
    Status BuildTargetPlanes();
    void ApplyAllocationToPlanes(const AllocationLayout& layout);

    std::array<SurfaceView, 3> views_;  ///< in the order of `PlaneRole`
    SurfaceBlobSet blobs_;
    SampleCoding coding_;
    Ref<VideoSurface> original_;  ///< unless it's the surface itself
    uint32_t mostWidth_ = 0;      ///< once the picture became smaller, as the next
    uint32_t mostHeight_ = 0;
    bool countsTo255_ = false;
    bool countsTo1020_ = false;
    uint32_t stream_ = 0;
    uint64_t accountedSize_ = 0;
    OwnedSurface backing_;
    // Kernels of other threads may read the surface meanwhile.
    std::atomic<uint32_t> backingUses_ = 0;
    std::atomic<bool> isBackingFresh_ = false;  ///< nothing else has written the surface since
    std::atomic<bool> isBackingAhead_ = false;  ///< the CPU may have written what the surface lacks
    std::atomic<uint32_t> version_ = 0;
    platform::Mutex holdLock_;  ///< guards the two below
    uint32_t holds_ = 0;
    bool isHeldByLock_ = false;  ///< else somebody has locked it who isn't counted
    std::unique_ptr<CpuPicture> cpuPicture_;
    std::unique_ptr<UnderlayEventView> underlayEvents_;
};

/// Asks the device's allocator for a surface; a failure leaves `surface` empty.
Status CreateSurface(GpuDevice& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format, const SurfaceRequest& request);

/// Surfaces from four pictures that follow each other in `data`, each a bitmap file of 24 or 32 bits.
Status LoadBitmapSurfaces(GpuDevice& device, std::span<OwnedSurface, 4> surfaces,
                          std::span<const std::byte> data);

}  // namespace mmd
