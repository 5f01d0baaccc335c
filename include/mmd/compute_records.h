#pragma once

#include <cstddef>
#include <cstdint>

// How applications run kernels of their own on the GPU, also on its video surfaces. The runtime works like
// OpenCL: where nothing else is said, objects, rules and status codes are those of the OpenCL call with the
// same name.
//
// An application makes a device of `private_device::kCompute` (private_devices.h) and sends it commands. Each
// command has a record below, whose `kCommand` is its number:
//
//   Direct3D 9    `HostExtensionBlit.data` is a `ComputeEnvelope` with the record's `kCommand` and address
//   Direct3D 11   `DxxDecoderExtension`: `function` is the record's `kCommand`, `output` the record
//
// On Direct3D 9, `HostExtensionRequest.video.width` and `HostExtensionBlit.function` stay 0, and
// `ComputeEnvelope.argumentSize` is the record's size.
//
// The host's entry returns 0 if there is such a command. Its outcome is in the record's `status`, or at the
// address that is there. What a command creates is in the record's first field.
//
// In order: `ComputeDeviceList` returns the GPU, `ComputeCreateContext` a context on it, and
// `ComputeCreateQueue` a queue for all that follows. Kernels work on buffers, images, and the host's surfaces
// (`ComputeSurfaceImage`). `ComputeCreateProgram` takes a container of kernels (compute_container.h),
// `ComputeBuildProgram` reads it, and `ComputeCreateKernel` returns a kernel by its name.
// `ComputeSetArgument` and `ComputeRunKernel` are repeated as often as needed; `ComputeFinish` waits for the
// GPU. Without it, commands that haven't begun may be lost when the device ends. Finally each object is
// released (`ComputeUse`); whoever creates one has one reference to it. The end of this device releases none,
// only that of the host's device does, and each context occupies at least half a MiB of GPU memory.
//
// Any thread may send commands, but only one at a time may set a kernel's arguments and run it. A queue runs
// its commands in order, perhaps after their call has returned. Memory of the application that they read must
// stay valid until then, unless the call waits (`blocks`). Handles of objects that have ended are refused,
// and so are objects of different contexts in one command (`InvalidContext`).

namespace mmd {

using ComputeHandle = void*;  ///< handle of an object of the runtime

/// The outcome of a command: OpenCL's codes.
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

/// How a command is sent on Direct3D 9.
struct ComputeEnvelope {
    uint32_t size = sizeof(ComputeEnvelope);
    uint32_t version = 1;
    uint32_t command = 0;  ///< the record's `kCommand`
    uint32_t reserved12 = 0;
    void* arguments = nullptr;  ///< address of the record
    uint32_t argumentSize = 0;  ///< size of the record
    uint32_t reserved28 = 0;
};
static_assert(sizeof(ComputeEnvelope) == 32 && offsetof(ComputeEnvelope, arguments) == 16);

inline constexpr uint64_t kComputePlatform = 1;  ///< the only platform

/// Returns the GPU of the host's device. Either `devices` or `count` may be null, but not both.
struct ComputeDeviceList {
    static constexpr uint32_t kCommand = 0x20000;
    enum Type : uint32_t { kDefault = 1, kGpu = 4, kAll = 0xFFFFFFFF };

    int32_t status = 0;
    uint64_t platform = kComputePlatform;
    uint32_t type = kDefault;  ///< a `Type`
    uint32_t reserved20 = 0;
    uint32_t entries = 0;  ///< handles that fit into `devices`
    uint64_t reserved32 = 0;
    ComputeHandle* devices = nullptr;
    uint32_t* count = nullptr;  ///< gets the number of devices: 1
};

static_assert(sizeof(ComputeDeviceList) == 56 && offsetof(ComputeDeviceList, entries) == 24 &&
              offsetof(ComputeDeviceList, devices) == 40);

/// The same for applications that begin with a media adapter.
struct ComputeAdapterDeviceList {
    static constexpr uint32_t kCommand = 0x3E80014;
    static constexpr uint32_t kDx11Command = 0x3E80000;  ///< number on Direct3D 11

    int32_t status = 0;
    uint64_t platform = kComputePlatform;
    uint64_t adapter = 0;  ///< ignored
    uint32_t entries = 0;
    ComputeHandle* devices = nullptr;
    uint32_t* count = nullptr;
};
static_assert(sizeof(ComputeAdapterDeviceList) == 48 && offsetof(ComputeAdapterDeviceList, devices) == 32);

/// Makes an image of a surface of the host's. While kernels use it, the application must neither draw on the
/// surface nor destroy it. On Direct3D 9 it is the surface of the first sample, and the image is one of its
/// planes. On Direct3D 11 it is the only resource, `plane` is its slice, and the image has all planes
/// (`ComputeCreatePlane`). Protected surfaces read as zeros, and writes to them are lost. Once the surface is
/// destroyed, the image is refused, commands that haven't begun are lost, and addresses of maps are invalid.
struct ComputeSurfaceImage {
    static constexpr uint32_t kCommand = 0x3E80015;
    static constexpr uint32_t kDx11Command = 0x3E80003;  ///< number on Direct3D 11

    ComputeHandle image = nullptr;
    ComputeHandle context = nullptr;
    uint64_t reserved16 = 0;
    uint64_t flags = 1;  ///< of `ComputeMemory`; not 0
    uint32_t plane = 0;
    ComputeStatus* status = nullptr;
};
static_assert(sizeof(ComputeSurfaceImage) == 48 && offsetof(ComputeSurfaceImage, status) == 40);

// Records that several commands contain.

/// Events that a command waits for, and an event for the command itself.
struct ComputeWait {
    uint32_t count = 0;  ///< number of `events`
    const ComputeHandle* events = nullptr;
    /// Gets a new event, which the application releases; null: it wants none.
    ComputeHandle* event = nullptr;
};

/// A query about an object. With a null `value`, the command only returns how many bytes the answer needs;
/// about samplers and events it does so only if `size` is right.
struct ComputeQuestion {
    uint32_t parameter = 0;  ///< a `Parameter` of the record that contains this
    uint64_t size = 0;       ///< bytes at `value`
    void* value = nullptr;
    uint64_t* answerSize = nullptr;  ///< gets the bytes of the answer; may be null
};

/// Flags of new buffers and images. One of the first three says what kernels do with the memory; without any
/// it is `kReadWrite`.
struct ComputeMemory {
    enum Flag : uint64_t {
        kReadWrite = 0x1,
        kWriteOnly = 0x2,
        kReadOnly = 0x4,
        kUseHostPointer = 0x8,        ///< refused, as the next one: the memory is always the GPU's
        kAllocateHostPointer = 0x10,  ///< refused
        kCopyHostPointer = 0x20,      ///< the first contents are copied from `data`
        kCpuVisible = 0x40,           ///< for memory that the application reads often
        kHostWriteOnly = 0x80,        ///< what the application does with the memory, as the next two
        kHostReadOnly = 0x100,
        kHostNoAccess = 0x200,
    };
};

/// Channels of an image's element, as in OpenCL.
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
    Nv12 = 0x20001,  ///< this and the next two: video surfaces with all planes
    Yuy2 = 0x20002,
    P010 = 0x20003,
};

/// Type of an image's channels, as in OpenCL.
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

/// Format of an image. `ComputeImageFormats` lists those that an application can create.
struct ComputeImageFormat {
    ComputeChannelOrder order{};
    ComputeChannelType type{};

    bool operator==(const ComputeImageFormat&) const = default;
};
static_assert(sizeof(ComputeImageFormat) == 8);

/// Size of an image. Fields without a comment stay 0.
struct ComputeImageShape {
    static constexpr uint32_t k2D = 0x10F1;
    static constexpr uint32_t k1D = 0x10F4;

    uint32_t type = k2D;  ///< `k2D` or `k1D`
    uint64_t width = 0;   ///< elements
    uint64_t height = 0;  ///< rows
    uint64_t depth = 0;
    uint64_t arraySize = 0;
    uint64_t rowPitch = 0;  ///< of the first contents: bytes from row to row; 0: without gaps
    uint64_t slicePitch = 0;
    uint32_t mipLevels = 0;
    uint32_t samples = 0;
    uint64_t buffer = 0;
};
static_assert(sizeof(ComputeImageShape) == 72 && offsetof(ComputeImageShape, mipLevels) == 56);

// Platforms, devices, contexts, queues and samplers.

/// Adds a reference to an object, or releases one. Releasing the last one ends the object, after all that its
/// queue contains was submitted.
struct ComputeUse {
    /// The numbers of the commands.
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

/// Lists the platforms: `kComputePlatform`. Either output may be null, but not both.
struct ComputePlatforms {
    static constexpr uint32_t kCommand = 0x10000;

    ComputeStatus status{};
    uint32_t entries = 0;  ///< platforms that fit
    uint64_t* platforms = nullptr;
    uint32_t* count = nullptr;
};

/// Describes the platform.
struct ComputePlatformInfo {
    static constexpr uint32_t kCommand = 0x10001;
    /// All answers are strings.
    enum Parameter : uint32_t { kProfile = 0x900, kVersion, kName, kVendor, kExtensions };

    ComputeStatus status{};
    uint64_t platform = kComputePlatform;
    ComputeQuestion question{};
};

/// Describes the GPU.
struct ComputeDeviceInfo {
    static constexpr uint32_t kCommand = 0x20001;
    enum Parameter : uint32_t {
        kType = 0x1000,      ///< 64 bits
        kVendorId = 0x1001,  ///< 32 bits, as all without a comment
        kComputeUnits = 0x1002,
        kDimensions = 0x1003,
        kMostThreads = 0x1004,      ///< 64 bits: threads of a group
        kMostThreadsEach = 0x1005,  ///< three times 64 bits: threads of a group in each dimension
        kAddressBits = 0x100D,
        kLargestBuffer = 0x1010,  ///< 64 bits: bytes
        kImageWidth = 0x1011,     ///< 64 bits: elements of the largest image
        kImageHeight = 0x1012,    ///< 64 bits
        kArgumentBytes = 0x1017,  ///< 64 bits: all arguments of a kernel together
        kMemory = 0x101F,         ///< 64 bits: bytes of GPU memory
        kLocalMemory = 0x1023,    ///< 64 bits: bytes that the threads of a group share
        kVendor = 0x102C,         ///< string
        kProfile = 0x102E,        ///< string
        kVersion = 0x102F,        ///< string
        kExtensions = 0x1030,     ///< string
        kGeneration = 0x21001,    ///< generation of GPUs for which containers must be compiled
    };

    ComputeStatus status{};
    ComputeHandle device = nullptr;
    ComputeQuestion question{};
};

/// Creates a context: objects can only be used together if they have the same one. Only the first device is
/// used, and `properties` is ignored.
struct ComputeCreateContext {
    static constexpr uint32_t kCommand = 0x40000;

    ComputeHandle context = nullptr;
    const void* properties = nullptr;
    uint32_t count = 1;
    const ComputeHandle* devices = nullptr;
    const void* callback = nullptr;  ///< never called
    const void* callbackData = nullptr;
    ComputeStatus* status = nullptr;
};

/// Creates a queue, which runs commands in order.
struct ComputeCreateQueue {
    static constexpr uint32_t kCommand = 0x50000;
    /// In `properties`: commands are prepared for the GPU as they come, not at the next flush. A command that
    /// waits for events returns only when these are complete, so an event of the application's own must be
    /// completed by another thread.
    static constexpr uint64_t kImmediate = 0x10000;

    ComputeHandle queue = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle device = nullptr;
    uint64_t properties = 0;
    ComputeStatus* status = nullptr;
};

/// Submits the commands of a queue to the GPU. If one waits for an event of the application's own, it and
/// those after it follow when the event is complete.
struct ComputeFlush {
    static constexpr uint32_t kCommand = 0xC0000;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
};

/// Submits all commands of a queue, and waits until the GPU has finished them. After a failure, some may stay
/// in the queue and run with a later flush: the application's memory that they use must stay valid.
struct ComputeFinish {
    static constexpr uint32_t kCommand = 0xC0001;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
};

/// Creates a sampler: how kernels read an image between its elements and beyond its edges.
struct ComputeCreateSampler {
    static constexpr uint32_t kCommand = 0x70000;
    enum Mode : uint32_t { kClampToEdge = 0x1131, kNearest = 0x1140, kLinear = 0x1141 };

    ComputeHandle sampler = nullptr;
    ComputeHandle context = nullptr;
    uint32_t countsFromOne = 0;  ///< 1: coordinates are normalised: the image's size is 1
    uint32_t addressing = kClampToEdge;
    uint32_t filter = kNearest;
    ComputeStatus* status = nullptr;
};

/// Describes a sampler.
struct ComputeSamplerInfo {
    static constexpr uint32_t kCommand = 0x70003;
    enum Parameter : uint32_t { kContext = 0x1151, kCountsFromOne, kAddressing, kFilter };

    ComputeStatus status{};
    ComputeHandle sampler = nullptr;
    ComputeQuestion question{};
};

// Buffers and images.

/// Creates a buffer.
struct ComputeCreateBuffer {
    static constexpr uint32_t kCommand = 0x60000;

    ComputeHandle buffer = nullptr;
    ComputeHandle context = nullptr;
    uint64_t flags = ComputeMemory::kReadWrite;  ///< of `ComputeMemory`
    uint64_t size = 0;                           ///< bytes
    const void* data = nullptr;                  ///< first contents, with `kCopyHostPointer`; else null
    ComputeStatus* status = nullptr;
};

/// Creates an image.
struct ComputeCreateImage {
    static constexpr uint32_t kCommand = 0x60002;

    ComputeHandle image = nullptr;
    ComputeHandle context = nullptr;
    uint64_t flags = ComputeMemory::kReadWrite;  ///< of `ComputeMemory`
    const ComputeImageFormat* format = nullptr;
    const ComputeImageShape* shape = nullptr;
    const void* data = nullptr;  ///< first contents, with `kCopyHostPointer`; else null
    ComputeStatus* status = nullptr;
};

/// Creates an image, and chooses its memory layout.
struct ComputeCreateLaidOutImage {
    static constexpr uint32_t kCommand = 0x13880006;
    static constexpr uint32_t kForGpu = 1;

    ComputeHandle image = nullptr;
    ComputeHandle context = nullptr;
    uint64_t flags = ComputeMemory::kReadWrite;  ///< of `ComputeMemory`
    const ComputeImageFormat* format = nullptr;
    const ComputeImageShape* shape = nullptr;
    uint32_t options = kForGpu;  ///< `kForGpu`: a layout that is fast for the GPU; 0: linear
    const void* data = nullptr;
    ComputeStatus* status = nullptr;
};

/// Lists the formats in which images can be created. Either output may be null.
struct ComputeImageFormats {
    static constexpr uint32_t kCommand = 0x60005;

    ComputeStatus status{};
    ComputeHandle context = nullptr;
    uint64_t flags = 0;
    uint32_t type = 0;
    uint32_t entries = 0;  ///< formats that fit
    ComputeImageFormat* formats = nullptr;
    uint32_t* count = nullptr;
};

/// Describes a buffer or an image.
struct ComputeMemoryInfo {
    static constexpr uint32_t kCommand = 0x60006;
    enum Parameter : uint32_t {
        kFlags = 0x1101,         ///< 64 bits
        kSize = 0x1102,          ///< 64 bits
        kMaps = 0x1104,          ///< 32 bits: how often it is mapped at the moment
        kUses = 0x1105,          ///< 32 bits: references
        kContext = 0x1106,       ///< handle
        kDx9Surface = 0x2029,    ///< handle of the host's resource, of images from `ComputeSurfaceImage`
        kDx11Resource = 0x401E,  ///< the same on Direct3D 11
    };

    ComputeStatus status{};
    ComputeHandle object = nullptr;
    ComputeQuestion question{};
};

/// Describes an image.
struct ComputeImageInfo {
    static constexpr uint32_t kCommand = 0x60007;
    enum Parameter : uint32_t {
        kFormat = 0x1110,  ///< `ComputeImageFormat`
        kElementSize,      ///< 64 bits, as all after it; bytes
        kRowPitch,
        kSlicePitch,
        kWidth,
        kHeight,
        kTiling = 0x22001,  ///< 32 bits: memory layout; 0: linear
    };

    ComputeStatus status{};
    ComputeHandle image = nullptr;
    ComputeQuestion question{};
};

/// Makes an image of one plane of a video surface. This and the next two are views: they share the memory of
/// the object that they show.
struct ComputeCreatePlane {
    static constexpr uint32_t kCommand = 0x13880002;

    ComputeHandle view = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle image = nullptr;
    uint32_t plane = 0;
    ComputeStatus* status = nullptr;
};

/// Makes an image that reads the memory of another one in another format. Elements of another size change the
/// width; tiled images refuse them.
struct ComputeCreateFormatView {
    static constexpr uint32_t kCommand = 0x13880003;

    ComputeHandle view = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle image = nullptr;
    const ComputeImageFormat* format = nullptr;
    ComputeStatus* status = nullptr;
};

/// Makes a buffer of an image's memory.
struct ComputeCreateBufferView {
    static constexpr uint32_t kCommand = 0x13880004;

    ComputeHandle view = nullptr;
    ComputeHandle context = nullptr;
    ComputeHandle image = nullptr;
    ComputeStatus* status = nullptr;
};

/// Changes the format of an image itself.
struct ComputeChangeFormat {
    static constexpr uint32_t kCommand = 0x13880005;

    ComputeStatus status{};
    ComputeHandle image = nullptr;
    const ComputeImageFormat* format = nullptr;
};

// Commands of a queue for buffers and images. Origins and regions have three values: column, row and 0;
// width, height and 1. Columns and widths are elements of an image, or bytes of a buffer. On GPU families
// from 143 on there are no kernels for copies and fills, which return `OutOfResources`: applications bring
// their own.

/// Copies from a buffer to the application's memory.
struct ComputeReadBuffer {
    static constexpr uint32_t kCommand = 0xD0000;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    uint32_t blocks = 1;  ///< 1: the call returns when the copy is done
    uint64_t offset = 0;  ///< bytes
    uint64_t size = 0;    ///< bytes
    void* data = nullptr;
    ComputeWait wait{};
};

/// Copies from the application's memory to a buffer. Fields mean the same as in `ComputeReadBuffer`.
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

/// Repeats a pattern. Its size is a power of two up to 128; `offset` and `size` are multiples of it.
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

/// Copies between buffers. Offsets and size are multiples of four bytes. Within one buffer, the two ranges
/// mustn't overlap, and not even adjoin.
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

/// Copies a rectangle between buffers. Its left edges, width and pitches are multiples of four bytes. A pitch
/// of 0 follows from the region.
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

/// Copies from an image to the application's memory. Of whole NV12 and P010 images, it gets all planes one
/// after the other: one and a half times the size of luma.
struct ComputeReadImage {
    static constexpr uint32_t kCommand = 0xD0007;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    uint32_t blocks = 1;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t rowPitch = 0;    ///< of the application's memory, in bytes; 0: without gaps
    uint64_t slicePitch = 0;  ///< bytes from plane to plane
    void* data = nullptr;
    ComputeWait wait{};
};

/// Copies from the application's memory to an image. Fields mean the same as in `ComputeReadImage`.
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

/// Fills a part of an image. The colour is four `float`s, or four 32-bit integers for images of integers.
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

/// Copies between images of the same format. Within one image, the two regions mustn't overlap, and not even
/// adjoin.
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

/// Copies from an image to a buffer. The offset, the left edge, and the rows of region and image are
/// multiples of four bytes.
struct ComputeCopyToBuffer {
    static constexpr uint32_t kCommand = 0xD000B;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    ComputeHandle buffer = nullptr;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t offset = 0;  ///< in the buffer, in bytes
    ComputeWait wait{};
};

/// Copies from a buffer to an image, with the same rules.
struct ComputeCopyToImage {
    static constexpr uint32_t kCommand = 0xD000C;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle buffer = nullptr;
    ComputeHandle image = nullptr;
    uint64_t offset = 0;  ///< in the buffer, in bytes
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    ComputeWait wait{};
};

/// Returns an address at which the application can access a part of a buffer until `ComputeUnmap`.
struct ComputeMapBuffer {
    static constexpr uint32_t kCommand = 0xD000D;
    /// What the application does: one of these. `kOverwrite` has the same effect as `kWrite`.
    enum Access : uint64_t { kRead = 1, kWrite = 2, kOverwrite = 4 };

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

/// The same for a part of an image.
struct ComputeMapImage {
    static constexpr uint32_t kCommand = 0xD000E;

    void* address = nullptr;
    ComputeHandle queue = nullptr;
    ComputeHandle image = nullptr;
    uint32_t blocks = 1;
    uint64_t access = ComputeMapBuffer::kRead;  ///< a `ComputeMapBuffer::Access`
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t* rowPitch = nullptr;    ///< gets the bytes from row to row
    uint64_t* slicePitch = nullptr;  ///< gets 0; may be null
    ComputeWait wait{};
    ComputeStatus* status = nullptr;
};

/// Ends a map, and writes back what the application has changed, unless it was for `kRead`. A null `address`
/// ends the newest map.
struct ComputeUnmap {
    static constexpr uint32_t kCommand = 0xD000F;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle object = nullptr;
    const void* address = nullptr;
    ComputeWait wait{};
};

// Programs and kernels.

/// Creates a program from containers, of which only the first one is used.
struct ComputeCreateProgram {
    static constexpr uint32_t kCommand = 0x80001;

    ComputeHandle program = nullptr;
    ComputeHandle context = nullptr;
    uint32_t count = 1;
    const ComputeHandle* devices = nullptr;
    const uint64_t* sizes = nullptr;  ///< bytes of each container
    const std::byte* const* containers = nullptr;
    int32_t* containerStatus = nullptr;  ///< never written
    ComputeStatus* status = nullptr;
};

/// Reads the container, after which kernels can be created.
struct ComputeBuildProgram {
    static constexpr uint32_t kCommand = 0x80005;

    ComputeStatus status{};
    ComputeHandle program = nullptr;
};

/// Describes a program.
struct ComputeProgramInfo {
    static constexpr uint32_t kCommand = 0x80009;
    enum Parameter : uint32_t {
        kUses = 0x1160,           ///< 32 bits: references
        kContext = 0x1161,        ///< handle
        kContainerSize = 0x1165,  ///< 64 bits
        kKernelCount = 0x1167,    ///< 64 bits
        kKernelNames = 0x1168,    ///< string: the names, separated by semicolons
    };

    ComputeStatus status{};
    ComputeHandle program = nullptr;
    ComputeQuestion question{};
};

/// Creates a kernel of a program by its name.
struct ComputeCreateKernel {
    static constexpr uint32_t kCommand = 0x90000;

    ComputeHandle kernel = nullptr;
    ComputeHandle program = nullptr;
    const char* name = nullptr;
    ComputeStatus* status = nullptr;
};

/// Creates all kernels of a program. Either output may be null.
struct ComputeCreateKernels {
    static constexpr uint32_t kCommand = 0x90001;

    ComputeStatus status{};
    ComputeHandle program = nullptr;
    uint32_t entries = 0;  ///< kernels that fit
    ComputeHandle* kernels = nullptr;
    uint32_t* count = nullptr;
};

/// Sets an argument of a kernel: a value, or the handle of a buffer, an image or a sampler. Of memory that a
/// group shares, only the size is given.
struct ComputeSetArgument {
    static constexpr uint32_t kCommand = 0x90004;

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    uint32_t index = 0;
    uint64_t size = 0;            ///< bytes at `value`
    const void* value = nullptr;  ///< address of the value or handle; null for shared memory
};

/// Describes a kernel.
struct ComputeKernelInfo {
    static constexpr uint32_t kCommand = 0x90005;
    static constexpr uint32_t kArguments = 0x1191;  ///< 32 bits: number of arguments

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    ComputeQuestion question{};
};

/// Describes an argument of a kernel.
struct ComputeArgumentInfo {
    static constexpr uint32_t kCommand = 0x90006;
    enum Parameter : uint32_t {
        kMemory = 0x1196,  ///< 32 bits: 0x119B global, 0x119C local, 0x119D constant, 0x119E none
        kType = 0x1198,    ///< string
    };

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    uint32_t index = 0;
    uint32_t parameter = 0;
    uint64_t size = 0;  ///< bytes at `value`
    void* value = nullptr;
    uint64_t* answerSize = nullptr;  ///< may be null
};

/// Describes the groups of threads of a kernel.
struct ComputeGroupInfo {
    static constexpr uint32_t kCommand = 0x90007;
    enum Parameter : uint32_t {
        kMostThreads = 0x11B0,   ///< 64 bits: threads of a group
        kRequiredSize = 0x11B1,  ///< three times 64 bits: threads in each dimension; 0: any
    };

    ComputeStatus status{};
    ComputeHandle kernel = nullptr;
    ComputeHandle device = nullptr;
    ComputeQuestion question{};
};

/// Runs a kernel once for each item of a range with up to three dimensions.
struct ComputeRunKernel {
    static constexpr uint32_t kCommand = 0xE0000;

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle kernel = nullptr;
    uint32_t dimensions = 1;
    const uint64_t* offset = nullptr;  ///< first item in each dimension; null: 0
    const uint64_t* items = nullptr;   ///< items in each dimension: a multiple of the group's size
    /// Threads of a group in each dimension; null: the runtime chooses.
    const uint64_t* groupSize = nullptr;
    ComputeWait wait{};
};

// Events tell how far a command is.

/// Waits until all events are complete.
struct ComputeWaitForEvents {
    static constexpr uint32_t kCommand = 0xA0000;

    ComputeStatus status{};
    uint32_t count = 0;
    const ComputeHandle* events = nullptr;
};

/// Describes an event.
struct ComputeEventInfo {
    static constexpr uint32_t kCommand = 0xA0001;
    static constexpr uint32_t kProgress = 0x11D3;  ///< 32 bits: a `Progress`
    enum Progress : int32_t {
        kDone = 0,
        kRunning = 1,
        kAtGpu = 2,  ///< submitted to the GPU
        kQueued = 3
    };

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    ComputeQuestion question{};
};

/// Creates an event that the application completes itself, with `ComputeSetEvent`.
struct ComputeCreateEvent {
    static constexpr uint32_t kCommand = 0xA0002;

    ComputeHandle event = nullptr;
    ComputeHandle context = nullptr;
    ComputeStatus* status = nullptr;
};

/// Sets the progress of such an event. Errors are refused: such an event can't fail.
struct ComputeSetEvent {
    static constexpr uint32_t kCommand = 0xA0005;

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    int32_t progress = ComputeEventInfo::kDone;
};

/// Has a function called once, when an event has reached `progress`. A negative number tells the function
/// that the command has failed.
struct ComputeSetNotice {
    static constexpr uint32_t kCommand = 0xA0006;
    /// `object` and `data` are those of the record.
    using Callback = void (*)(void* object, int32_t progress, void* data);

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    int32_t progress = ComputeEventInfo::kDone;
    Callback callback = nullptr;
    void* data = nullptr;
    void* object = nullptr;  ///< passed to the function; null: the event
};

/// Returns when the GPU has begun and ended a command, in nanoseconds of its clock. Commands that the CPU
/// does, such as reading a buffer, have the times of the GPU's work before them; events of the application's
/// own have 0.
struct ComputeEventTimes {
    static constexpr uint32_t kCommand = 0xB0000;
    enum Parameter : uint32_t { kStart = 0x1282, kEnd = 0x1283 };  ///< 64 bits

    ComputeStatus status{};
    ComputeHandle event = nullptr;
    ComputeQuestion question{};
};

// Thread traces record what the GPU's shader engines do while commands run, like those of the setting
// `EnableThreadTracing` (trace_file.h).

/// Creates a thread trace.
struct ComputeCreateTrace {
    static constexpr uint32_t kCommand = 0x13880008;

    ComputeHandle trace = nullptr;
    ComputeHandle device = nullptr;
    ComputeStatus* status = nullptr;
};

/// Sets a parameter of the trace, by the hardware's numbers.
struct ComputeSetTraceParameter {
    static constexpr uint32_t kCommand = 0x1388000B;

    ComputeStatus status{};
    ComputeHandle trace = nullptr;
    uint32_t parameter = 0;
    uint32_t value = 0;
};

/// Describes a trace.
struct ComputeTraceInfo {
    static constexpr uint32_t kCommand = 0x1388000C;

    ComputeStatus status{};
    ComputeHandle trace = nullptr;
    ComputeQuestion question{};
};

/// Sets the buffers that the data are written to, one for each shader engine.
struct ComputeSetTraceBuffers {
    static constexpr uint32_t kCommand = 0x1388000D;

    ComputeStatus status{};
    ComputeHandle trace = nullptr;
    uint32_t count = 0;
    const ComputeHandle* buffers = nullptr;
    uint32_t bytes = 0;  ///< size of each
};

/// Begins, pauses, resumes or ends a trace, in order with the queue's commands.
struct ComputeTraceAction {
    static constexpr uint32_t kCommand = 0x1388000E;
    enum Action : uint32_t { kBegin, kEnd, kPause, kResume };

    ComputeStatus status{};
    ComputeHandle queue = nullptr;
    ComputeHandle trace = nullptr;
    uint32_t action = kBegin;
    uint32_t eventCount = 0;
    const ComputeHandle* events = nullptr;
    ComputeHandle* event = nullptr;  ///< gets an event for the action; null: the application wants none
};

}  // namespace mmd
