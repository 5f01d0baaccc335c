#pragma once

#include <cstddef>
#include <cstdint>

// How applications compute on the GPU with kernels of their own, beside or upon its video surfaces.
//
// An application makes a device of `private_device::kCompute` (private_devices.h) and sends it commands, each
// of which has a record below:
//
//   Direct3D 9    `HostExtensionBlit.data` is a `ComputeEnvelope` with the record's `kCommand` and address
//   Direct3D 11   `DxxDecoderExtension`: `function` is the record's `kCommand`, `output` the record
//
// With Direct3D 9, `HostExtensionRequest.video.width` and `HostExtensionBlit.function` stay 0, and
// `ComputeEnvelope.argumentSize` is the record's size.
//
// The host's entry answers 0 if there is such a command. How it went stands in the record's `status`, or
// where that points to, and what it has made in the record's first field.
//
// The order of things: `ComputeDeviceList` tells the GPU, `ComputeCreateContext` begins, `ComputeCreateQueue`
// makes a queue for all that follows. There are buffers, images and, by `ComputeSurfaceImage`, the host's
// surfaces. `ComputeCreateProgram` takes a container of kernels (compute_container.h), `ComputeBuildProgram`
// reads it, `ComputeCreateKernel` takes one out by its name. `ComputeSetArgument` and `ComputeRunKernel` are
// sent again and again, `ComputeFinish` waits for the GPU: what hasn't begun may be lost when the device
// ends. In the end each object is released (`ComputeUse`); who has made it has one use of it. The end of the
// runtime's device releases none, and each context keeps half a MiB of GPU memory.
//
// Any thread may send commands, but one at a time sets a kernel's arguments and runs it. A queue keeps the
// order of its commands, which may begin after their call has returned; what they read of the application's
// memory must stay until then, unless they wait (`blocks`). Handles of objects that have ended are recognised
// and refused, and so are objects of different contexts in one command (`InvalidContext`).

namespace mmd {

/// An object of the runtime's, or the address of one that a command makes.
using ComputeHandle = void*;

enum class ComputeStatus : int32_t {
    Success = 0,
    OutOfResources = -5,
    OutOfHostMemory = -6,
    MemCopyOverlap = -8,
    ImageFormatMismatch = -9,
    ImageFormatNotSupported = -10,
    BuildProgramFailure = -11,
    CompileProgramFailure = -15,
    InvalidValue = -30,
    InvalidDeviceType = -31,
    InvalidPlatform = -32,
    InvalidDevice = -33,
    InvalidContext = -34,
    InvalidCommandQueue = -36,
    InvalidMemObject = -38,
    InvalidImageFormatDescriptor = -39,
    InvalidImageSize = -40,
    InvalidSampler = -41,
    InvalidProgram = -44,
    InvalidKernelName = -46,
    InvalidKernel = -48,
    InvalidArgIndex = -49,
    InvalidArgValue = -50,
    InvalidArgSize = -51,
    InvalidKernelArgs = -52,
    InvalidWorkDimension = -53,
    InvalidWorkGroupSize = -54,
    InvalidEventWaitList = -57,
    InvalidEvent = -58,
    InvalidOperation = -59,
    InvalidGlobalWorkSize = -63,
    InvalidD3d11Resource = -1007,
    InvalidDx9Surface = -1011,
};

struct ComputeEnvelope {
    uint32_t size = sizeof(ComputeEnvelope);
    uint32_t version = 1;
    uint32_t command = 0;
    uint32_t reserved12 = 0;
    void* arguments = nullptr;
    uint32_t argumentSize = 0;
    uint32_t reserved28 = 0;
};
static_assert(sizeof(ComputeEnvelope) == 32 && offsetof(ComputeEnvelope, arguments) == 16);

/// All GPUs belong to this platform.
inline constexpr uint64_t kComputePlatform = 1;

/// The GPU of the host's device. Either output may be null, but not both.
struct ComputeDeviceList {
    static constexpr uint32_t kCommand = 0x20000;
    enum Type : uint32_t { kDefault = 1, kGpu = 4, kAll = 0xFFFFFFFF };

    int32_t status = 0;
    uint64_t platform = kComputePlatform;
    uint32_t type = kDefault;
    uint32_t reserved20 = 0;
    uint32_t entries = 0;  ///< room in `devices`
    uint64_t reserved32 = 0;
    ComputeHandle* devices = nullptr;
    uint32_t* count = nullptr;
};

static_assert(sizeof(ComputeDeviceList) == 56 && offsetof(ComputeDeviceList, entries) == 24 &&
              offsetof(ComputeDeviceList, devices) == 40);

/// The same for applications that come from a media adapter.
struct ComputeAdapterDeviceList {
    static constexpr uint32_t kCommand = 0x3E80014;
    static constexpr uint32_t kDx11Command = 0x3E80000;

    int32_t status = 0;
    uint64_t platform = kComputePlatform;
    uint64_t adapter = 0;
    uint32_t entries = 0;
    ComputeHandle* devices = nullptr;
    uint32_t* count = nullptr;
};
static_assert(sizeof(ComputeAdapterDeviceList) == 48 && offsetof(ComputeAdapterDeviceList, devices) == 32);

/// Makes an image of a surface of the host's, which the application then neither draws on nor ends while
/// kernels use it. With Direct3D 9 that is the first sample's, and the image shows one plane of it; with
/// Direct3D 11 it is the only resource, `plane` its slice, and the image shows all planes
/// (`ComputeCreatePlane`). Protected surfaces read as zeros, and what is written there is lost.
struct ComputeSurfaceImage {
    static constexpr uint32_t kCommand = 0x3E80015;
    static constexpr uint32_t kDx11Command = 0x3E80003;

    ComputeHandle image = nullptr;
    ComputeHandle context = nullptr;
    uint64_t reserved16 = 0;
    uint64_t flags = 1;  ///< of `ComputeMemory`; not 0
    uint32_t plane = 0;
    ComputeStatus* status = nullptr;
};
static_assert(sizeof(ComputeSurfaceImage) == 48 && offsetof(ComputeSurfaceImage, status) == 40);

// Parts of the records.

/// Which events a command waits for, and where it puts one of its own that tells when it is done.
struct ComputeWait {
    uint32_t count = 0;
    const ComputeHandle* events = nullptr;
    ComputeHandle* event = nullptr;  ///< may be null
};

/// A question about an object. A size tells how much room there is for the answer; with a null value the
/// command tells how much it needs. About samplers and events it does so only if the size is right.
struct ComputeQuestion {
    uint32_t parameter = 0;
    uint64_t size = 0;
    void* value = nullptr;
    uint64_t* answerSize = nullptr;  ///< may be null
};

/// Flags of new buffers and images. One of the first three says what kernels do with it.
struct ComputeMemory {
    enum Flag : uint64_t {
        kReadWrite = 0x1,
        kWriteOnly = 0x2,
        kReadOnly = 0x4,
        kUseHostPointer = 0x8,        ///< refused,
        kAllocateHostPointer = 0x10,  ///< as this is: the memory is the GPU's
        kCopyHostPointer = 0x20,      ///< it begins with the contents at `data`
        kCpuVisible = 0x40,           ///< for memory that the application reads often
        kHostWriteOnly = 0x80,
        kHostReadOnly = 0x100,
        kHostNoAccess = 0x200,
    };
};

enum class ComputeChannelOrder : uint32_t {
    R = 0x10B0,
    A = 0x10B1,
    RG = 0x10B2,
    RA = 0x10B3,
    RGB = 0x10B4,
    RGBA = 0x10B5,
    BGRA = 0x10B6,
    ARGB = 0x10B7,
    Intensity = 0x10B8,
    Luminance = 0x10B9,
    Rx = 0x10BA,
    RGx = 0x10BB,
    RGBx = 0x10BC,
    Nv12 = 0x20001,  ///< whole video surfaces, from here on
    Yuy2 = 0x20002,
    P010 = 0x20003,
};

enum class ComputeChannelType : uint32_t {
    SnormInt8 = 0x10D0,
    SnormInt16 = 0x10D1,
    UnormInt8 = 0x10D2,
    UnormInt16 = 0x10D3,
    UnormShort565 = 0x10D4,
    UnormShort555 = 0x10D5,
    UnormInt101010 = 0x10D6,
    SignedInt8 = 0x10D7,
    SignedInt16 = 0x10D8,
    SignedInt32 = 0x10D9,
    UnsignedInt8 = 0x10DA,
    UnsignedInt16 = 0x10DB,
    UnsignedInt32 = 0x10DC,
    HalfFloat = 0x10DD,
    Float = 0x10DE,
};

/// One element of an image. `ComputeImageFormats` lists those that images of the application's may have.
struct ComputeImageFormat {
    ComputeChannelOrder order{};
    ComputeChannelType type{};

    bool operator==(const ComputeImageFormat&) const = default;
};
static_assert(sizeof(ComputeImageFormat) == 8);

struct ComputeImageShape {
    static constexpr uint32_t k2D = 0x10F1;
    static constexpr uint32_t k1D = 0x10F4;

    uint32_t type = k2D;
    uint64_t width = 0;  ///< elements
    uint64_t height = 0;
    uint64_t depth = 0;
    uint64_t arraySize = 0;
    uint64_t rowPitch = 0;  ///< bytes, of the contents that it begins with; 0: rows follow each other
    uint64_t slicePitch = 0;
    uint32_t mipLevels = 0;
    uint32_t samples = 0;
    uint64_t buffer = 0;
};
static_assert(sizeof(ComputeImageShape) == 72 && offsetof(ComputeImageShape, mipLevels) == 56);

// Objects.

/// Adds a use of an object, or gives one back; the last one ends the object. What a queue holds goes to
/// the GPU before.
struct ComputeUse {
    /// The commands.
    enum Command : uint32_t {
        kRetainContext = 0x40002,
        kReleaseContext = 0x40003,
        kRetainQueue = 0x50001,
        kReleaseQueue = 0x50002,
        kRetainMemory = 0x60003,  ///< a buffer or an image
        kReleaseMemory = 0x60004,
        kRetainSampler = 0x70001,
        kReleaseSampler = 0x70002,
        kRetainProgram = 0x80003,
        kReleaseProgram = 0x80004,
        kRetainKernel = 0x90002,
        kReleaseKernel = 0x90003,
        kRetainEvent = 0xA0003,
        kReleaseEvent = 0xA0004,
        kRetainTrace = 0x13880009,
        kReleaseTrace = 0x1388000A,
    };

    ComputeStatus status{};
    ComputeHandle object = nullptr;
};

struct ComputePlatforms {
    static constexpr uint32_t kCommand = 0x10000;

    ComputeStatus status{};
    uint32_t entries = 0;
    uint64_t* platforms = nullptr;
    uint32_t* count = nullptr;
};

struct ComputePlatformInfo {
    static constexpr uint32_t kCommand = 0x10001;
    enum Parameter : uint32_t { kProfile = 0x900, kVersion, kName, kVendor, kExtensions };  ///< texts

    ComputeStatus status{};
    uint64_t platform = kComputePlatform;
    ComputeQuestion question{};
};

struct ComputeDeviceInfo {
    static constexpr uint32_t kCommand = 0x20001;
    enum Parameter : uint32_t {
        kType = 0x1000,      ///< 64 bits
        kVendorId = 0x1001,  ///< 32 bits, as all that say nothing else
        kComputeUnits = 0x1002,
        kDimensions = 0x1003,
        kMostThreads = 0x1004,      ///< 64 bits: in a group
        kMostThreadsEach = 0x1005,  ///< three times 64 bits: in each dimension of it
        kAddressBits = 0x100D,
        kLargestBuffer = 0x1010,  ///< 64 bits
        kImageWidth = 0x1011,     ///< 64 bits
        kImageHeight = 0x1012,    ///< 64 bits
        kArgumentBytes = 0x1017,  ///< 64 bits
        kMemory = 0x101F,         ///< 64 bits
        kLocalMemory = 0x1023,    ///< 64 bits
        kVendor = 0x102C,         ///< a text
        kProfile = 0x102E,        ///< a text
        kVersion = 0x102F,        ///< a text
        kExtensions = 0x1030,     ///< a text
        kGeneration = 0x21001,    ///< for which container
    };

    ComputeStatus status{};
    ComputeHandle device = nullptr;
    ComputeQuestion question{};
};

/// Everything that works together. Of the devices only the first one counts, and nobody reads the
/// properties.
struct ComputeCreateContext {
    static constexpr uint32_t kCommand = 0x40000;

    ComputeHandle context = nullptr;
    const void* properties = nullptr;
    uint32_t count = 1;
    const ComputeHandle* devices = nullptr;
    const void* callback = nullptr;
    const void* callbackData = nullptr;
    ComputeStatus* status = nullptr;
};

struct ComputeCreateQueue {
    static constexpr uint32_t kCommand = 0x50000;
    /// Commands go to the GPU one by one, not together. One that waits for events returns only when they are
    /// done; an event of your own must be set by another thread.
    static constexpr uint64_t kImmediate = 0x10000;

    ComputeHandle queue = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle device = nullptr;
    uint64_t properties = 0;
    ComputeStatus* status = nullptr;
};

/// Sends what the queue holds to the GPU.
struct ComputeFlush {
    static constexpr uint32_t kCommand = 0xC0000;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
};

/// The same, and waits until the GPU has done it.
struct ComputeFinish {
    static constexpr uint32_t kCommand = 0xC0001;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
};

/// How kernels read between the elements of an image.
struct ComputeCreateSampler {
    static constexpr uint32_t kCommand = 0x70000;
    enum Mode : uint32_t { kClampToEdge = 0x1131, kNearest = 0x1140, kLinear = 0x1141 };

    ComputeHandle sampler = nullptr;
    ComputeHandle context = nullptr;
    uint32_t countsFromOne = 0;  ///< the image's size is 1
    uint32_t addressing = kClampToEdge;
    uint32_t filter = kNearest;
    ComputeStatus* status = nullptr;
};

struct ComputeSamplerInfo {
    static constexpr uint32_t kCommand = 0x70003;
    enum Parameter : uint32_t { kContext = 0x1151, kCountsFromOne, kAddressing, kFilter };

    ComputeStatus status{};
    ComputeHandle sampler = nullptr;
    ComputeQuestion question{};
};

// Buffers and images.

struct ComputeCreateBuffer {
    static constexpr uint32_t kCommand = 0x60000;

    ComputeHandle buffer = nullptr;
    ComputeHandle context = nullptr;
    uint64_t flags = ComputeMemory::kReadWrite;  ///< of `ComputeMemory`
    uint64_t size = 0;                           ///< bytes
    const void* data = nullptr;
    ComputeStatus* status = nullptr;
};

struct ComputeCreateImage {
    static constexpr uint32_t kCommand = 0x60002;

    ComputeHandle image = nullptr;
    ComputeHandle context = nullptr;
    uint64_t flags = ComputeMemory::kReadWrite;  ///< of `ComputeMemory`
    const ComputeImageFormat* format = nullptr;
    const ComputeImageShape* shape = nullptr;
    const void* data = nullptr;
    ComputeStatus* status = nullptr;
};

/// The same, in a layout that suits the GPU if the application wants it so.
struct ComputeCreateLaidOutImage {
    static constexpr uint32_t kCommand = 0x13880006;
    static constexpr uint32_t kForGpu = 1;

    ComputeHandle image = nullptr;
    ComputeHandle context = nullptr;
    uint64_t flags = ComputeMemory::kReadWrite;  ///< of `ComputeMemory`
    const ComputeImageFormat* format = nullptr;
    const ComputeImageShape* shape = nullptr;
    uint32_t options = kForGpu;
    const void* data = nullptr;
    ComputeStatus* status = nullptr;
};

struct ComputeImageFormats {
    static constexpr uint32_t kCommand = 0x60005;

    ComputeStatus status{};
    ComputeHandle context = nullptr;
    uint64_t flags = 0;
    uint32_t type = 0;
    uint32_t entries = 0;  ///< room in `formats`
    ComputeImageFormat* formats = nullptr;
    uint32_t* count = nullptr;
};

struct ComputeMemoryInfo {
    static constexpr uint32_t kCommand = 0x60006;
    enum Parameter : uint32_t {
        kFlags = 0x1101,  ///< 64 bits
        kSize = 0x1102,   ///< 64 bits
        kMaps = 0x1104,   ///< 32 bits: how often it is mapped
        kUses = 0x1105,   ///< 32 bits
        kContext = 0x1106,
        kDx9Surface = 0x2029,
        kDx11Resource = 0x401E,
    };

    ComputeStatus status{};
    ComputeHandle object = nullptr;
    ComputeQuestion question{};
};

struct ComputeImageInfo {
    static constexpr uint32_t kCommand = 0x60007;
    enum Parameter : uint32_t {
        kFormat = 0x1110,
        kElementSize,  ///< 64 bits, as all that follow
        kRowPitch,
        kSlicePitch,
        kWidth,
        kHeight,
        kTiling = 0x22001,  ///< 32 bits: 0 for rows that lie one after the other
    };

    ComputeStatus status{};
    ComputeHandle image = nullptr;
    ComputeQuestion question{};
};

/// Views show an object in another way: one plane of a video surface, as an image,
struct ComputeCreatePlane {
    static constexpr uint32_t kCommand = 0x13880002;

    ComputeHandle view = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle image = nullptr;
    uint32_t plane = 0;
    ComputeStatus* status = nullptr;
};

/// the same elements in another format,
struct ComputeCreateFormatView {
    static constexpr uint32_t kCommand = 0x13880003;

    ComputeHandle view = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle image = nullptr;
    const ComputeImageFormat* format = nullptr;
    ComputeStatus* status = nullptr;
};

/// or an image as plain memory.
struct ComputeCreateBufferView {
    static constexpr uint32_t kCommand = 0x13880004;

    ComputeHandle view = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle image = nullptr;
    ComputeStatus* status = nullptr;
};

/// The image itself has another format from now on.
struct ComputeChangeFormat {
    static constexpr uint32_t kCommand = 0x13880005;

    ComputeStatus status{};
    ComputeHandle image = nullptr;
    const ComputeImageFormat* format = nullptr;
};

// What a queue does with them. Origins and regions are three numbers each: elements, rows and 0, or 1 for a
// region; of buffers the first one counts bytes. The GPU families from 143 on bring no kernels for copies and
// fills, which are refused there with `OutOfResources`: applications have their own.

struct ComputeReadBuffer {
    static constexpr uint32_t kCommand = 0xD0000;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    uint32_t blocks = 1;  ///< 1: the call returns when it is done
    uint64_t offset = 0;
    uint64_t size = 0;
    void* data = nullptr;
    ComputeWait wait{};
};

struct ComputeWriteBuffer {
    static constexpr uint32_t kCommand = 0xD0002;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    uint32_t blocks = 1;
    uint64_t offset = 0;
    uint64_t size = 0;
    const void* data = nullptr;
    ComputeWait wait{};
};

/// Sizes of patterns are powers of two up to 128; offset and size are multiples of them.
struct ComputeFillBuffer {
    static constexpr uint32_t kCommand = 0xD0004;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    const void* pattern = nullptr;
    uint64_t patternSize = 0;
    uint64_t offset = 0;
    uint64_t size = 0;
    ComputeWait wait{};
};

/// In whole groups of four bytes. Within one buffer, the two ranges mustn't even touch.
struct ComputeCopyBuffer {
    static constexpr uint32_t kCommand = 0xD0005;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle source = nullptr;
    ComputeHandle target = nullptr;
    uint64_t sourceOffset = 0;
    uint64_t targetOffset = 0;
    uint64_t size = 0;
    ComputeWait wait{};
};

/// Parts of rows, in whole groups of four bytes as well. A pitch of 0 follows from the region.
struct ComputeCopyRect {
    static constexpr uint32_t kCommand = 0xD0006;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle source = nullptr;
    ComputeHandle target = nullptr;
    const uint64_t* sourceOrigin = nullptr;
    const uint64_t* targetOrigin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t sourceRowPitch = 0;
    uint64_t sourceSlicePitch = 0;
    uint64_t targetRowPitch = 0;
    uint64_t targetSlicePitch = 0;
    ComputeWait wait{};
};

/// Of an NV12 or P010 image that is all planes one after the other: half as much room again as for luma.
struct ComputeReadImage {
    static constexpr uint32_t kCommand = 0xD0007;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    uint32_t blocks = 1;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t rowPitch = 0;    ///< of the data; 0: rows follow each other
    uint64_t slicePitch = 0;  ///< from plane to plane
    void* data = nullptr;
    ComputeWait wait{};
};

struct ComputeWriteImage {
    static constexpr uint32_t kCommand = 0xD0008;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    uint32_t blocks = 1;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t rowPitch = 0;
    uint64_t slicePitch = 0;
    const void* data = nullptr;
    ComputeWait wait{};
};

/// The colour is four numbers of 32 bits: `float`, or whole ones for images of such.
struct ComputeFillImage {
    static constexpr uint32_t kCommand = 0xD0009;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    const void* color = nullptr;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    ComputeWait wait{};
};

/// Between images of one format. Within one image, the two regions mustn't even touch.
struct ComputeCopyImage {
    static constexpr uint32_t kCommand = 0xD000A;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle source = nullptr;
    ComputeHandle target = nullptr;
    const uint64_t* sourceOrigin = nullptr;
    const uint64_t* targetOrigin = nullptr;
    const uint64_t* region = nullptr;
    ComputeWait wait{};
};

/// The offset, the left edge and the rows, both the region's and the image's, are whole groups of four bytes.
struct ComputeCopyToBuffer {
    static constexpr uint32_t kCommand = 0xD000B;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    ComputeHandle buffer = nullptr;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t offset = 0;  ///< in the buffer
    ComputeWait wait{};
};

/// The same the other way round.
struct ComputeCopyToImage {
    static constexpr uint32_t kCommand = 0xD000C;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    ComputeHandle image = nullptr;
    uint64_t offset = 0;  ///< in the buffer
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    ComputeWait wait{};
};

/// Gives the application an address for the contents until `ComputeUnmap`.
struct ComputeMapBuffer {
    static constexpr uint32_t kCommand = 0xD000D;
    enum Access : uint64_t { kRead = 1, kWrite = 2, kOverwrite = 4 };  ///< one of them

    void* address = nullptr;
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    uint32_t blocks = 1;
    uint64_t access = kRead;
    uint64_t offset = 0;
    uint64_t size = 0;
    ComputeWait wait{};
    ComputeStatus* status = nullptr;
};

struct ComputeMapImage {
    static constexpr uint32_t kCommand = 0xD000E;

    void* address = nullptr;
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    uint32_t blocks = 1;
    uint64_t access = ComputeMapBuffer::kRead;  ///< of `ComputeMapBuffer`
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t* rowPitch = nullptr;    ///< gets it
    uint64_t* slicePitch = nullptr;  ///< may be null
    ComputeWait wait{};
    ComputeStatus* status = nullptr;
};

/// With a null address it ends the newest map.
struct ComputeUnmap {
    static constexpr uint32_t kCommand = 0xD000F;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle object = nullptr;
    const void* address = nullptr;
    ComputeWait wait{};
};

// Programs and kernels.

/// Of the containers only the first one counts.
struct ComputeCreateProgram {
    static constexpr uint32_t kCommand = 0x80001;

    ComputeHandle program = nullptr;
    ComputeHandle context = nullptr;
    uint32_t count = 1;
    const ComputeHandle* devices = nullptr;
    const uint64_t* sizes = nullptr;
    const std::byte* const* containers = nullptr;
    int32_t* containerStatus = nullptr;  ///< nobody writes it
    ComputeStatus* status = nullptr;
};

struct ComputeBuildProgram {
    static constexpr uint32_t kCommand = 0x80005;

    ComputeStatus status{};
    ComputeHandle program = nullptr;
};

struct ComputeProgramInfo {
    static constexpr uint32_t kCommand = 0x80009;
    enum Parameter : uint32_t {
        kUses = 0x1160,  ///< 32 bits
        kContext = 0x1161,
        kContainerSize = 0x1165,  ///< 64 bits
        kKernelCount = 0x1167,    ///< 64 bits
        kKernelNames = 0x1168,    ///< a text, with semicolons between them
    };

    ComputeStatus status{};
    ComputeHandle program = nullptr;
    ComputeQuestion question{};
};

struct ComputeCreateKernel {
    static constexpr uint32_t kCommand = 0x90000;

    ComputeHandle kernel = nullptr;
    ComputeHandle program = nullptr;
    const char* name = nullptr;
    ComputeStatus* status = nullptr;
};

/// All of a program.
struct ComputeCreateKernels {
    static constexpr uint32_t kCommand = 0x90001;

    ComputeStatus status{};
    ComputeHandle program = nullptr;
    uint32_t entries = 0;  ///< room in `kernels`
    ComputeHandle* kernels = nullptr;
    uint32_t* count = nullptr;
};

/// A value, or the handle of a buffer, an image or a sampler. Of local memory there is only a size.
struct ComputeSetArgument {
    static constexpr uint32_t kCommand = 0x90004;

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    uint32_t index = 0;
    uint64_t size = 0;            ///< of the value or handle
    const void* value = nullptr;  ///< points to it
};

struct ComputeKernelInfo {
    static constexpr uint32_t kCommand = 0x90005;
    static constexpr uint32_t kArguments = 0x1191;  ///< 32 bits: how many there are

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    ComputeQuestion question{};
};

struct ComputeArgumentInfo {
    static constexpr uint32_t kCommand = 0x90006;
    enum Parameter : uint32_t {
        kMemory = 0x1196,  ///< 32 bits: 0x119B for global memory, then local, constant and none
        kType = 0x1198,    ///< a text
    };

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    uint32_t index = 0;
    uint32_t parameter = 0;
    uint64_t size = 0;  ///< of the room at `value`
    void* value = nullptr;
    uint64_t* answerSize = nullptr;  ///< may be null
};

struct ComputeGroupInfo {
    static constexpr uint32_t kCommand = 0x90007;
    enum Parameter : uint32_t {
        kMostThreads = 0x11B0,   ///< 64 bits
        kRequiredSize = 0x11B1,  ///< three times 64 bits; 0: any
    };

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    ComputeHandle device = nullptr;
    ComputeQuestion question{};
};

/// For each item of a range of up to three dimensions.
struct ComputeRunKernel {
    static constexpr uint32_t kCommand = 0xE0000;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle kernel = nullptr;
    uint32_t dimensions = 1;
    const uint64_t* offset = nullptr;     ///< a number for each dimension; null: 0
    const uint64_t* items = nullptr;      ///< in whole groups
    const uint64_t* groupSize = nullptr;  ///< null: the runtime chooses
    ComputeWait wait{};
};

// Events tell how far a command is.

struct ComputeWaitForEvents {
    static constexpr uint32_t kCommand = 0xA0000;

    ComputeStatus status{};
    uint32_t count = 0;
    const ComputeHandle* events = nullptr;
};

struct ComputeEventInfo {
    static constexpr uint32_t kCommand = 0xA0001;
    static constexpr uint32_t kProgress = 0x11D3;  ///< 32 bits
    enum Progress : int32_t { kDone = 0, kRunning = 1, kAtGpu = 2, kQueued = 3 };

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    ComputeQuestion question{};
};

/// One that the application completes itself, with `ComputeSetEvent`.
struct ComputeCreateEvent {
    static constexpr uint32_t kCommand = 0xA0002;

    ComputeHandle event = nullptr;
    ComputeHandle context = nullptr;
    ComputeStatus* status = nullptr;
};

/// From 0 to 3: such an event can't fail.
struct ComputeSetEvent {
    static constexpr uint32_t kCommand = 0xA0005;

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    int32_t progress = ComputeEventInfo::kDone;
};

/// Calls back once, when the event has come so far. A negative number says that it never will.
struct ComputeSetNotice {
    static constexpr uint32_t kCommand = 0xA0006;
    using Callback = void (*)(void* object, int32_t progress, void* data);

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    int32_t progress = ComputeEventInfo::kDone;
    Callback callback = nullptr;
    void* data = nullptr;
    void* object = nullptr;  ///< null: the event
};

/// When the GPU began and ended the command, in nanoseconds of its clock. What the CPU does, as it reads and
/// writes buffers, has the times of the GPU's last work before; an event of the application's own has 0.
struct ComputeEventTimes {
    static constexpr uint32_t kCommand = 0xB0000;
    enum Parameter : uint32_t { kStart = 0x1282, kEnd = 0x1283 };  ///< 64 bits

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    ComputeQuestion question{};
};

// Traces record what the GPU's shader engines do, as the setting `EnableThreadTracing` has it done
// (trace_file.h).

struct ComputeCreateTrace {
    static constexpr uint32_t kCommand = 0x13880008;

    ComputeHandle trace = nullptr;
    ComputeHandle device = nullptr;
    ComputeStatus* status = nullptr;
};

struct ComputeSetTraceParameter {
    static constexpr uint32_t kCommand = 0x1388000B;

    ComputeStatus status{};
    ComputeHandle trace = nullptr;
    uint32_t parameter = 0;
    uint32_t value = 0;
};

struct ComputeTraceInfo {
    static constexpr uint32_t kCommand = 0x1388000C;

    ComputeStatus status{};
    ComputeHandle trace = nullptr;
    ComputeQuestion question{};
};

/// One for each engine.
struct ComputeSetTraceBuffers {
    static constexpr uint32_t kCommand = 0x1388000D;

    ComputeStatus status{};
    ComputeHandle trace = nullptr;
    uint32_t count = 0;
    const ComputeHandle* buffers = nullptr;
    uint32_t bytes = 0;  ///< of each
};

struct ComputeTraceAction {
    static constexpr uint32_t kCommand = 0x1388000E;
    enum Action : uint32_t { kBegin, kEnd, kPause, kResume };

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle trace = nullptr;
    uint32_t action = kBegin;
    uint32_t eventCount = 0;
    const ComputeHandle* events = nullptr;
    ComputeHandle* event = nullptr;  ///< may be null
};

}  // namespace mmd
