#include "compute/dispatch/dispatcher.h"

#include <algorithm>
#include <atomic>
#include <future>
#include <thread>

#include "compute/compute_bed.h"
#include "compute/container.h"
#include "compute/info_query.h"
#include "compute/queue.h"
#include "frontend/d3d11/dxx_device.h"
#include "mmd/compute_records.h"
#include "support/compute_call.h"
#include "support/failing_heap.h"

namespace mmd::compute::dispatcher_test {
namespace {

// Status codes of the public interface.
enum : int32_t { kSuccess = 0, kBadValue = -30, kBadOperation = -59 };
constexpr int32_t kOutOfResources = -5, kBadFormat = -10, kNotCompiled = -15, kBadPlatform = -32,
                  kBadDevice = -33, kBadContext = -34, kBadQueue = -36, kBadMemory = -38, kBadImageSize = -40,
                  kBadSampler = -41, kBadProgram = -44, kBadKernel = -48, kBadArgument = -49, kBadEvent = -58;

// Numbers of questions about objects, and of settings for samplers.
constexpr uint32_t kPlatformVersion = 0x901, kDeviceThreads = 0x1004, kMemorySize = 0x1102,
                   kImageWidth = 0x1114, kImageHeight = 0x1115, kClampToEdge = 0x1131, kLinear = 0x1141,
                   kSamplerFilter = 0x1154, kProgramKernels = 0x1167, kKernelArguments = 0x1191,
                   kArgumentMemory = 0x1196, kGroupThreads = 0x11B0, kEventProgress = 0x11D3,
                   kStartTime = 0x1282, kEndTime = 0x1283;
constexpr uint32_t kTraceBuffers = 0;  // how many buffers a trace needs

constexpr int32_t kDone = 0;  // progress of an event that is complete

/// An application that sends commands to the compute runtime by their public numbers. The parameters of a
/// command are the fields of its record (compute_records.h), without the status and what the command creates.
/// Queries, for example, have the object, the number of the question, the size of the answer in bytes, its
/// address, and an address for its real size.
struct Application : ComputeBed {
    using ComputeBed::ComputeBed;

    template <typename Block>
    bool Send(uint32_t command, Block& block) {
        return Dispatch(&device, command, &block);
    }
    /// Runs a command that returns a status.
    template <typename... Parameters>
    int32_t Call(uint32_t command, Parameters... parameters) {
        ComputeCall call(/*answerBytes=*/4, parameters...);
        EXPECT_TRUE(Dispatch(&device, command, call.Block())) << std::hex << command;
        return call.Answer<int32_t>();
    }
    /// Runs a command that creates an object. The status goes to `status`.
    template <typename... Parameters>
    void* Make(uint32_t command, Parameters... parameters) {
        status = 1;  // is no status code, so the command must change it
        ComputeCall call(/*answerBytes=*/8, parameters..., &status);
        EXPECT_TRUE(Dispatch(&device, command, call.Block())) << std::hex << command;
        return call.Answer<void*>();
    }

    int32_t status = 0;
};

constexpr uint64_t kNone = 0;  // a null pointer

/// Commands of a queue end with the number of events that they wait for, a list of these, and an address for
/// their own event. Most need no events, so they end with `kNoEvents, kNone, kNone`.
constexpr uint32_t kNoEvents = 0;
using Size = std::array<uint64_t, 3>;

TEST(ComputeDispatcher, RunsKnownCommandsAndIgnoresOthers) {
    // Answers go to the start of the block. The dispatcher leaves it alone for the list of devices, which the
    // library answers elsewhere, and for numbers that aren't commands.
    Application app;
    std::array<uint64_t, 4> block{7, 7, 7, 7};
    for (const uint32_t command : {0x20000u, 0x13880007u, 0x7FFFFFFFu})
        EXPECT_FALSE(app.Send(command, block));
    EXPECT_FALSE(Dispatch(nullptr, 0x110000, &block)) << "without a device";
    EXPECT_EQ(block[0], 7u);
    constexpr uint32_t kFixedAnswer = 0;  // this command always has the answer 0x60001
    EXPECT_TRUE(app.Send(kFixedAnswer, block));
    EXPECT_EQ(block[0], 0x60001u);
    // Known commands that the runtime doesn't support: dividing a device and a buffer.
    constexpr uint32_t kDivideDevice = 0x30000, kDivideBuffer = 0x60001;
    EXPECT_EQ(app.Call(kDivideDevice), kBadOperation);
    EXPECT_EQ(app.Make(kDivideBuffer), nullptr);
}

/// Commands that return the same status if they get null handles.
struct NullCase {
    int32_t status;
    std::vector<uint32_t> commands;
};

/// The commands get no parameters, so all their handles are null. The status depends on the kind of object
/// that a command needs first. The upper half of a command's number says what it is about: 1 is for
/// platforms, 2 and 3 for devices, 4 for contexts, 5 for queues, 6 for buffers and images, 7 for samplers, 8
/// for programs, 9 for kernels, 0xA and 0xB for events, 0xC to 0xE for what a queue does, and 0x1388 for the
/// runtime's own extensions.
TEST(ComputeDispatcher, RefusesNullHandles) {
    const NullCase kStatuses[] = {
        {kSuccess, {0x110000, 0xA0000}},
        {kBadValue,
         {0x10000, 0x20001, 0x13880009, 0x1388000A, 0x1388000B, 0x1388000C, 0x1388000D, 0x1388000E}},
        {kBadPlatform, {0x10001}},
        {kBadDevice, {0x30001, 0x30002}},
        {kBadContext, {0x40002, 0x40003, 0x60005}},
        {kBadQueue, {0x50001, 0x50002, 0xC0000, 0xC0001, 0xD0005, 0xD0006, 0xD000A, 0xD000B, 0xD000C}},
        {kBadMemory,
         {0x60003, 0x60004, 0x60006, 0x60007, 0xD0000, 0xD0002, 0xD0004, 0xD0007, 0xD0008, 0xD0009, 0xD000F,
          0x13880005}},
        {kBadSampler, {0x70001, 0x70002, 0x70003}},
        {kBadProgram, {0x80003, 0x80004, 0x80005, 0x80006, 0x80009, 0x90001}},
        {kBadKernel, {0x90002, 0x90003, 0x90004, 0x90005, 0x90006, 0x90007, 0xE0000}},
        {kBadEvent, {0xA0001, 0xA0003, 0xA0004, 0xA0005, 0xA0006, 0xB0000}},
        {kBadOperation,  // unsupported commands
         {0x30000, 0x40004, 0x50003, 0x60008, 0x80008, 0x8000A, 0xD0001, 0xD0003, 0xD0010, 0xE0001, 0xE0002,
          0xF0000, 0xF0001, 0x100000}},
    };
    Application app;
    for (const NullCase& c : kStatuses)
        for (const uint32_t command : c.commands)
            EXPECT_EQ(app.Call(command), c.status) << std::hex << command;
    // These commands return an object, and the call has no address for the status.
    for (const uint32_t command :
         {0x40000, 0x40001,    0x50000,    0x60000,    0x60001,    0x60002,   0x70000,
          0x80000, 0x80001,    0x80002,    0x80007,    0x90000,    0xA0002,   0xD000D,
          0xD000E, 0x13880002, 0x13880003, 0x13880004, 0x13880006, 0x13880008}) {
        std::array<uint64_t, 20> block{1};
        EXPECT_TRUE(app.Send(uint32_t(command), block));
        EXPECT_EQ(block[0], 0u) << std::hex << command;
    }
}

/// Goes through all steps of an application, from the list of platforms to the release of its objects.
TEST(ComputeDispatcher, BuildsAndRunsAnApplicationsKernel) {
    // Asks for the number of platforms, for the only one, and for its version.
    Application app;
    uint64_t platform = 0;
    uint32_t count = 0;
    EXPECT_EQ(app.Call(ComputePlatforms::kCommand, /*entries=*/uint32_t{0}, kNone, &count), kSuccess);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(app.Call(ComputePlatforms::kCommand, count, &platform, kNone), kSuccess);
    EXPECT_EQ(platform, 1u) << "the handle of the only platform";
    std::array<char, 26> version{};
    EXPECT_EQ(app.Call(ComputePlatformInfo::kCommand, platform, kPlatformVersion, /*bytes=*/uint64_t{26},
                       version.data(), kNone),
              kSuccess);
    EXPECT_STREQ(version.data(), "OpenCL 1.2 Vyr-Zup(1.6.0)");
    EXPECT_EQ(app.Call(ComputePlatformInfo::kCommand, uint64_t{2}, kPlatformVersion, /*bytes=*/uint64_t{26},
                       version.data(), kNone),
              kBadPlatform);

    // Asks how many threads a group can have on this GPU.
    const auto owner = Ref<Device>::Adopt(new Device(app.device));
    Device* const gpu = owner.Get();
    uint64_t threads = 0;
    EXPECT_EQ(
        app.Call(ComputeDeviceInfo::kCommand, gpu, kDeviceThreads, /*bytes=*/uint64_t{8}, &threads, kNone),
        kSuccess);
    EXPECT_EQ(threads, 256u);
    constexpr uint32_t kUnknownQuestion = 0x1006;
    EXPECT_EQ(
        app.Call(ComputeDeviceInfo::kCommand, gpu, kUnknownQuestion, /*bytes=*/uint64_t{8}, &threads, kNone),
        kBadValue);

    // Creates two buffers, of which one gets data.
    void* const context = app.Make(ComputeCreateContext::kCommand, /*properties=*/kNone,
                                   /*devices=*/uint32_t{1}, &gpu, kNone, kNone);
    ASSERT_TRUE(context);
    void* const queue = app.Make(ComputeCreateQueue::kCommand, context, gpu, /*properties=*/uint64_t{0});
    std::vector<uint32_t> data(1000);
    for (size_t i = 0; i < data.size(); ++i) data[i] = uint32_t(i * i);
    constexpr uint64_t kReadWriteCopy = 0x21;  // the buffer begins with a copy of the data
    void* const source =
        app.Make(ComputeCreateBuffer::kCommand, context, kReadWriteCopy, uint64_t{4000}, data.data());
    void* const target = app.Make(ComputeCreateBuffer::kCommand, context, /*flags=*/uint64_t{0},
                                  /*size=*/uint64_t{4000}, /*data=*/kNone);
    ASSERT_TRUE(queue && source && target);

    // Builds a program with the code of the kernel `copyBuffer`, number 2. That code expects its arguments in
    // these slots and at these offsets.
    TestContainer container(2);
    container.arguments = {{.name = "source", .memory = kGlobal, .buffer = 12},
                           {.name = "target", .memory = kGlobal, .buffer = 13, .offset = 16},
                           {.name = "from", .offset = 32},
                           {.name = "to", .offset = 48},
                           {.name = "count", .offset = 64}};
    const std::vector<std::byte> bytes = container.Pack();
    const std::byte* const binary = bytes.data();
    const uint64_t length = bytes.size();
    void* const program = app.Make(ComputeCreateProgram::kCommand, context, /*devices=*/uint32_t{1}, &gpu,
                                   &length, &binary, kNone);
    ASSERT_EQ(app.Call(ComputeBuildProgram::kCommand, program), kSuccess);
    void* const kernel = app.Make(ComputeCreateKernel::kCommand, program, "kernel");
    ASSERT_TRUE(kernel);
    uint32_t qualifier = 0;
    EXPECT_EQ(app.Call(ComputeArgumentInfo::kCommand, kernel, /*index=*/uint32_t{0}, kArgumentMemory,
                       /*bytes=*/uint64_t{4}, &qualifier, kNone),
              kSuccess);
    constexpr uint32_t kGlobalMemory = 0x119B;
    EXPECT_EQ(qualifier, kGlobalMemory);

    // Sets the arguments: two buffers, from, to and count. A repeated call allocates no memory.
    EXPECT_EQ(
        app.Call(ComputeSetArgument::kCommand, kernel, /*index=*/uint32_t{0}, /*bytes=*/uint64_t{8}, &source),
        kSuccess);
    EXPECT_EQ(
        app.Call(ComputeSetArgument::kCommand, kernel, /*index=*/uint32_t{1}, /*bytes=*/uint64_t{8}, &target),
        kSuccess);
    const std::array<uint32_t, 3> numbers{0, 0, 1000};
    for (uint32_t i = 0; i < 3; ++i)
        EXPECT_EQ(app.Call(ComputeSetArgument::kCommand, kernel, /*index=*/2 + i, /*bytes=*/uint64_t{4},
                           &numbers[i]),
                  kSuccess);
    const auto setCount = [&] {
        app.Call(ComputeSetArgument::kCommand, kernel, /*index=*/uint32_t{4}, /*bytes=*/uint64_t{4},
                 &numbers[2]);
    };
    EXPECT_EQ(CountAllocationsAfterWarmUp(setCount), 0u);
    EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, source), kSuccess) << "the kernel keeps a reference";

    // Runs the kernel, waits for its event, and asks when it ran.
    const uint64_t items = 1000;
    void* event = nullptr;
    ASSERT_EQ(app.Call(ComputeRunKernel::kCommand, queue, kernel, /*dimensions=*/uint32_t{1},
                       /*offset=*/kNone, &items, /*groupSize=*/kNone, kNoEvents, kNone, &event),
              kSuccess);
    ASSERT_TRUE(event);
    EXPECT_EQ(app.Call(ComputeWaitForEvents::kCommand, /*count=*/uint32_t{1}, &event), kSuccess);
    int32_t progress = -1;
    EXPECT_EQ(
        app.Call(ComputeEventInfo::kCommand, event, kEventProgress, /*bytes=*/uint64_t{4}, &progress, kNone),
        kSuccess);
    EXPECT_EQ(progress, kDone);
    uint64_t start = 0, end = 0;
    EXPECT_EQ(app.Call(ComputeEventTimes::kCommand, event, kStartTime, /*bytes=*/uint64_t{8}, &start, kNone),
              kSuccess);
    EXPECT_EQ(app.Call(ComputeEventTimes::kCommand, event, kEndTime, /*bytes=*/uint64_t{8}, &end, kNone),
              kSuccess);
    EXPECT_LT(start, end);

    // Reads the result, and releases all objects.
    constexpr uint32_t kReleaseDevice = 0x30002;
    std::vector<uint32_t> result(1000);
    EXPECT_EQ(
        app.Call(ComputeReadBuffer::kCommand, queue, target, /*blocking=*/uint32_t{1}, /*offset=*/uint64_t{0},
                 /*size=*/uint64_t{4000}, result.data(), kNoEvents, kNone, kNone),
        kSuccess);
    EXPECT_EQ(result, data);
    for (const auto& [command, object] : {std::pair<uint32_t, void*>{ComputeUse::kReleaseEvent, event},
                                          {ComputeUse::kReleaseKernel, kernel},
                                          {ComputeUse::kReleaseProgram, program},
                                          {ComputeUse::kReleaseMemory, target},
                                          {ComputeUse::kReleaseQueue, queue},
                                          {ComputeUse::kReleaseContext, context},
                                          {kReleaseDevice, static_cast<void*>(gpu)}})
        EXPECT_EQ(app.Call(command, object), kSuccess);
}

struct CreateCase {
    uint64_t flags;  // of `ComputeMemory`
    ImageFormat format;
    uint32_t type;   // 0x10F1: two-dimensional, 0x10F2: three-dimensional, 0x10F4: one-dimensional
    int32_t status;  // expected
};

TEST(ComputeDispatcher, CreatesOnlyValidImagesAndBuffers) {
    using Order = ChannelOrder;
    using Type = ChannelType;
    constexpr ImageFormat kRgba{Order::RGBA, Type::UnormInt8};
    // Flags that exclude each other, or that need memory of the application.
    constexpr uint64_t kTwoAccesses = 3, kTwoHostAccesses = 0x180, kUseMemory = 8, kCopyMemory = 0x20;
    constexpr uint32_t k2d = 0x10F1, k3d = 0x10F2, k1d = 0x10F4;
    Application app;
    for (const CreateCase& c :
         {CreateCase{0, kRgba, k2d, kSuccess}, CreateCase{kTwoAccesses, kRgba, k2d, kBadValue},
          CreateCase{kTwoHostAccesses, kRgba, k2d, kBadValue}, CreateCase{kUseMemory, kRgba, k2d, kBadValue},
          CreateCase{kCopyMemory, kRgba, k2d, kBadValue}, CreateCase{0, kRgba, k3d, kBadImageSize},
          CreateCase{0, {Order::RGB, Type::UnormInt8}, k2d, kBadFormat},
          CreateCase{0, kRgba, k1d, kSuccess}}) {
        const ImageDesc desc{.type = c.type, .width = 64, .height = 32};
        void* const image =
            app.Make(ComputeCreateImage::kCommand, &app.context, c.flags, &c.format, &desc, kNone);
        EXPECT_EQ(app.status, c.status) << "flags " << c.flags << ", type " << std::hex << c.type;
        ASSERT_EQ(image != nullptr, c.status == kSuccess);
        if (!image) continue;
        uint64_t height = 0;
        EXPECT_EQ(
            app.Call(ComputeImageInfo::kCommand, image, kImageHeight, /*bytes=*/uint64_t{8}, &height, kNone),
            kSuccess);
        EXPECT_EQ(height, c.type == k2d ? 32u : 1u);  // one-dimensional images have one row
        EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, image), kSuccess);
    }
    // Buffers have at least one byte, and less than 4 GiB. `made`: whether the library creates one of that
    // size.
    for (const auto& [size, made] : {std::pair{uint64_t{1}, true},
                                     {3'000'000, true},
                                     {0, false},
                                     {uint64_t{1} << 32, false},
                                     {~uint64_t{0}, false}}) {
        void* const buffer =
            app.Make(ComputeCreateBuffer::kCommand, &app.context, /*flags=*/uint64_t{0}, size, kNone);
        EXPECT_EQ(buffer != nullptr, made) << size;
        EXPECT_EQ(app.status, made ? kSuccess : kOutOfResources);
        if (!buffer) continue;
        uint64_t bytes = 0;
        EXPECT_EQ(
            app.Call(ComputeMemoryInfo::kCommand, buffer, kMemorySize, /*bytes=*/uint64_t{8}, &bytes, kNone),
            kSuccess);
        EXPECT_EQ(bytes, size);
        EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, buffer), kSuccess);
    }
    // The list of all formats may be longer than the application's memory for it.
    std::array<ImageFormat, 10> formats{};
    uint32_t count = 0;
    EXPECT_EQ(app.Call(ComputeImageFormats::kCommand, &app.context, /*flags=*/uint64_t{0},
                       /*type=*/uint32_t{0}, /*entries=*/uint32_t{10}, formats.data(), &count),
              kSuccess);
    EXPECT_EQ(count, 104u) << "of all formats";
    EXPECT_EQ(formats[9].order, Order::R);
}

/// Pictures are written and read in an application's layout, with the planes one after the other.
TEST(ComputeDispatcher, WritesAndReadsImagesOfEachVideoFormat) {
    struct Format {
        ImageFormat format;
        uint64_t width;  // in elements; one of YUY2 has two pixels
        size_t bytes;    // of a picture of 64 x 32
    };
    Application app;
    for (const Format& f : {Format{{ChannelOrder::Nv12, ChannelType::UnormInt8}, 64, 3072},
                            Format{{ChannelOrder::P010, ChannelType::UnormInt16}, 64, 6144},
                            Format{{ChannelOrder::Yuy2, ChannelType::UnormInt8}, 32, 4096}}) {
        SCOPED_TRACE(static_cast<uint32_t>(f.format.order));
        std::vector<uint8_t> picture(f.bytes), copy(f.bytes);
        for (size_t i = 0; i < f.bytes; ++i) picture[i] = uint8_t(i * 7 + i / 64);
        const ImageDesc desc{.width = 64, .height = 32};
        constexpr uint64_t kReadWriteCopy = 0x21;  // the image begins with a copy of the picture
        void* const image = app.Make(ComputeCreateImage::kCommand, &app.context, kReadWriteCopy, &f.format,
                                     &desc, picture.data());
        ASSERT_TRUE(image);
        const Size origin{}, region{f.width, 32, 1}, outside{f.width, 33, 1};
        const auto read = [&](const Size& size) {
            return app.Call(ComputeReadImage::kCommand, &app.queue, image, /*blocking=*/uint32_t{1}, &origin,
                            &size, /*rowPitch=*/uint64_t{0}, /*slicePitch=*/uint64_t{0}, copy.data(),
                            kNoEvents, kNone, kNone);
        };
        EXPECT_EQ(read(region), kSuccess);
        EXPECT_EQ(copy, picture);
        EXPECT_EQ(read(outside), kBadValue);
        EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, image), kSuccess);
    }
}

TEST(ComputeDispatcher, MapsAnImageForTheCpuAndWritesItBack) {
    Application app;
    const ImageFormat format{ChannelOrder::RGBA, ChannelType::UnormInt8};
    // A red image, of which the CPU gets a region of 4 x 4 pixels.
    const ImageDesc desc{.width = 64, .height = 32};
    void* const image =
        app.Make(ComputeCreateImage::kCommand, &app.context, /*flags=*/uint64_t{0}, &format, &desc, kNone);
    const Size origin{3, 2, 0}, region{4, 4, 1}, all{64, 32, 1}, start{};
    const std::array<uint32_t, 4> color{0x3F800000, 0, 0, 0x3F800000};  // opaque red; 1.0 as a float
    EXPECT_EQ(app.Call(ComputeFillImage::kCommand, &app.queue, image, &color, &start, &all, kNoEvents, kNone,
                       kNone),
              kSuccess);
    uint64_t pitch = 0, slice = 1;
    const auto map = [&](uint64_t flags) {
        return static_cast<uint32_t*>(app.Make(ComputeMapImage::kCommand, &app.queue, image,
                                               /*blocking=*/uint32_t{1}, flags, &origin, &region, &pitch,
                                               &slice, kNoEvents, kNone, kNone));
    };
    // The image is mapped twice, for reading and for writing, at the same address. A single map can't do
    // both.
    constexpr uint64_t kRead = 1, kWrite = 2;
    EXPECT_EQ(map(kRead | kWrite), nullptr);
    EXPECT_EQ(app.status, kBadOperation);
    uint32_t* const first = map(kRead);
    uint32_t* const second = map(kWrite);
    ASSERT_TRUE(first && first == second);
    EXPECT_EQ(*first, 0xFF0000FFu) << "the opaque red that the GPU wrote before";
    EXPECT_EQ(slice, 0u);
    // The CPU changes the first pixel of the second row, and ends both maps. There is no third one to end.
    first[pitch / 4] = 0x12345678;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(app.Call(ComputeUnmap::kCommand, &app.queue, image, first, kNoEvents, kNone, kNone),
                  kSuccess);
    EXPECT_EQ(app.Call(ComputeUnmap::kCommand, &app.queue, image, first, kNoEvents, kNone, kNone), kBadValue);
    uint32_t pixel = 0;
    const Size below{3, 3, 0}, one{1, 1, 1};
    EXPECT_EQ(app.Call(ComputeReadImage::kCommand, &app.queue, image, /*blocking=*/uint32_t{1}, &below, &one,
                       /*rowPitch=*/uint64_t{0}, /*slicePitch=*/uint64_t{0}, &pixel, kNoEvents, kNone, kNone),
              kSuccess);
    EXPECT_EQ(pixel, 0x12345678u);

    // The same memory as an image of single bytes is four times as wide.
    void* const view = app.Make(ComputeCreateFormatView::kCommand, &app.context, image,
                                std::array{ImageFormat{ChannelOrder::R, ChannelType::UnormInt8}}.data());
    ASSERT_EQ(app.status, kSuccess);
    uint64_t width = 0;
    EXPECT_EQ(app.Call(ComputeImageInfo::kCommand, view, kImageWidth, /*bytes=*/uint64_t{8}, &width, kNone),
              kSuccess);
    EXPECT_EQ(width, 256u);
    EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, image), kSuccess);
    EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, view), kSuccess);
}

/// Copies bytes through two buffers, a part of a third one, and two images.
TEST(ComputeDispatcher, CopiesBetweenBuffersAndImages) {
    constexpr uint64_t kWidth = 16, kHeight = 8, kRow = 4 * kWidth, kBytes = kRow * kHeight;
    // Regions and origins of images are in pixels. Those of buffers are in bytes and rows.
    constexpr Size kStart{}, kAll{kWidth, kHeight, 1}, kRows{kRow, kHeight, 1}, kThirdRow{0, 2, 0};
    Application app;
    std::vector<void*> objects;
    for (int i = 0; i < 3; ++i)  // each buffer has space for two images
        objects.push_back(
            app.Make(ComputeCreateBuffer::kCommand, &app.context, /*flags=*/uint64_t{0}, 2 * kBytes, kNone));
    const ImageFormat format{ChannelOrder::RGBA, ChannelType::UnormInt8};
    const ImageDesc desc{.width = kWidth, .height = kHeight};
    for (int i = 0; i < 2; ++i)
        objects.push_back(app.Make(ComputeCreateLaidOutImage::kCommand, &app.context, /*flags=*/uint64_t{0},
                                   &format, &desc, /*options=*/uint32_t{0}, kNone));
    for (void* const object : objects) ASSERT_TRUE(object);
    std::vector<uint8_t> data(kBytes);
    for (size_t i = 0; i < kBytes; ++i) data[i] = uint8_t(i * 7 + i / 64);

    // Runs a command of the queue, which waits for no events.
    const auto send = [&](uint32_t command, const auto&... parameters) {
        EXPECT_EQ(app.Call(command, &app.queue, parameters..., kNoEvents, kNone, kNone), kSuccess)
            << std::hex << command;
    };
    // The data goes from each object to the next one, and in the end to the second half of the first buffer.
    // It begins at byte 64 of the first buffer, and in the third row of the second one.
    send(ComputeWriteBuffer::kCommand, objects[0], /*blocking=*/uint32_t{1}, /*offset=*/uint64_t{64}, kBytes,
         data.data());
    send(ComputeCopyBuffer::kCommand, objects[0], objects[1], /*sourceOffset=*/uint64_t{64},
         /*targetOffset=*/2 * kRow, kBytes);
    send(ComputeCopyRect::kCommand, objects[1], objects[2], &kThirdRow, &kStart, &kRows,
         /*sourceRowPitch=*/kRow, /*sourceSlicePitch=*/kNone, /*targetRowPitch=*/kRow,
         /*targetSlicePitch=*/kNone);
    send(ComputeCopyToImage::kCommand, objects[2], objects[3], /*sourceOffset=*/uint64_t{0}, &kStart, &kAll);
    send(ComputeCopyImage::kCommand, objects[3], objects[4], &kStart, &kStart, &kAll);
    send(ComputeCopyToBuffer::kCommand, objects[4], objects[0], &kStart, &kAll,
         /*targetOffset=*/uint64_t{kBytes});
    void* const mapped = app.Make(ComputeMapBuffer::kCommand, &app.queue, objects[0],
                                  /*blocking=*/uint32_t{1}, ComputeMapBuffer::kRead, /*offset=*/kBytes,
                                  /*size=*/kBytes, kNoEvents, kNone, kNone);
    ASSERT_TRUE(mapped);
    EXPECT_EQ(std::memcmp(mapped, data.data(), kBytes), 0);
    send(ComputeUnmap::kCommand, objects[0], mapped);

    // Writes and reads an image directly.
    std::ranges::reverse(data);
    std::vector<uint8_t> read(kBytes);
    send(ComputeWriteImage::kCommand, objects[3], /*blocking=*/uint32_t{1}, &kStart, &kAll,
         /*rowPitch=*/kNone, /*slicePitch=*/kNone, data.data());
    send(ComputeReadImage::kCommand, objects[3], /*blocking=*/uint32_t{1}, &kStart, &kAll, /*rowPitch=*/kNone,
         /*slicePitch=*/kNone, read.data());
    EXPECT_EQ(read, data);
    for (void* const object : objects) EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, object), kSuccess);
}

TEST(ComputeDispatcher, AnswersQueriesAboutEachKindOfObject) {
    Application app;
    uint64_t answer = 0;
    // Returns the answer to a question about an object, of `size` bytes.
    const auto ask = [&](uint32_t command, void* object, uint32_t question, uint64_t size) {
        answer = 0;
        EXPECT_EQ(app.Call(command, object, question, size, &answer, kNone), kSuccess) << std::hex << command;
        return answer;
    };
    void* const sampler = app.Make(ComputeCreateSampler::kCommand, &app.context, /*normalized=*/uint32_t{1},
                                   kClampToEdge, kLinear);
    EXPECT_EQ(ask(ComputeSamplerInfo::kCommand, sampler, kSamplerFilter, 4), kLinear);

    // An NV12 image, its chroma plane, and a buffer over both planes.
    const ImageFormat format{ChannelOrder::Nv12, ChannelType::UnormInt8},
        bytes{ChannelOrder::R, ChannelType::UnsignedInt8};
    const ImageDesc desc{.width = 64, .height = 32};
    void* const image =
        app.Make(ComputeCreateImage::kCommand, &app.context, /*flags=*/uint64_t{0}, &format, &desc, kNone);
    void* const chroma = app.Make(ComputeCreatePlane::kCommand, &app.context, image, /*plane=*/uint32_t{1});
    EXPECT_EQ(ask(ComputeImageInfo::kCommand, chroma, kImageWidth, 8), 32u) << "pairs of U and V";
    EXPECT_EQ(app.Call(ComputeChangeFormat::kCommand, chroma, &bytes), kSuccess);
    EXPECT_EQ(ask(ComputeImageInfo::kCommand, chroma, kImageWidth, 8), 64u);
    void* const buffer = app.Make(ComputeCreateBufferView::kCommand, &app.context, image);
    EXPECT_GE(ask(ComputeMemoryInfo::kCommand, buffer, kMemorySize, 8), 64u * 48);

    // Programs and kernels.
    constexpr uint32_t kCreateFromSource = 0x80000;
    const char* const text = "kernel";
    void* const source = app.Make(kCreateFromSource, &app.context, uint32_t{1}, &text, kNone);
    EXPECT_EQ(app.Call(ComputeBuildProgram::kCommand, source), kNotCompiled) << "source code isn't supported";
    const std::vector<std::byte> container = TestContainer(2).Pack();
    const std::byte* const binary = container.data();
    const uint64_t length = container.size();
    void* const program = app.Make(ComputeCreateProgram::kCommand, &app.context, /*devices=*/uint32_t{1},
                                   kNone, &length, &binary, kNone);
    EXPECT_EQ(app.Call(ComputeBuildProgram::kCommand, program), kSuccess);
    EXPECT_EQ(ask(ComputeProgramInfo::kCommand, program, kProgramKernels, 8), 1u);
    void* kernel = nullptr;
    EXPECT_EQ(app.Call(ComputeCreateKernels::kCommand, program, /*entries=*/uint32_t{1}, &kernel, kNone),
              kSuccess);
    EXPECT_EQ(ask(ComputeKernelInfo::kCommand, kernel, kKernelArguments, 4), 0u);
    EXPECT_EQ(app.Call(ComputeGroupInfo::kCommand, kernel, kNone, kGroupThreads, /*bytes=*/uint64_t{8},
                       &answer, kNone),
              kSuccess);
    EXPECT_EQ(answer, 256u);

    // An event of the application, which calls it back.
    void* const event = app.Make(ComputeCreateEvent::kCommand, &app.context);
    std::atomic<int32_t> told = 0;
    const auto notify = [](void*, int32_t status, void* data) {
        *static_cast<std::atomic<int32_t>*>(data) = 7 + status;  // the status is 0 for a complete event
    };
    EXPECT_EQ(app.Call(ComputeSetNotice::kCommand, event, /*progress=*/kDone,
                       static_cast<void (*)(void*, int32_t, void*)>(notify), &told, kNone),
              kSuccess);
    EXPECT_EQ(app.Call(ComputeSetEvent::kCommand, event, /*progress=*/kDone), kSuccess);
    while (told == 0) std::this_thread::yield();  // the library's own thread may call back
    EXPECT_EQ(told, 7);

    // The kernel has no arguments, and a sampler isn't memory.
    EXPECT_EQ(app.Call(ComputeSetArgument::kCommand, kernel, /*index=*/uint32_t{0}, /*bytes=*/uint64_t{8},
                       &sampler),
              kBadArgument);
    EXPECT_EQ(
        app.Call(ComputeMemoryInfo::kCommand, sampler, kMemorySize, /*bytes=*/uint64_t{8}, &answer, kNone),
        kBadMemory);
    for (const auto& [command, object] : {std::pair<uint32_t, void*>{ComputeUse::kReleaseSampler, sampler},
                                          {ComputeUse::kReleaseMemory, image},
                                          {ComputeUse::kReleaseMemory, chroma},
                                          {ComputeUse::kReleaseMemory, buffer},
                                          {ComputeUse::kReleaseProgram, source},
                                          {ComputeUse::kReleaseProgram, program},
                                          {ComputeUse::kReleaseKernel, kernel},
                                          {ComputeUse::kReleaseEvent, event}})
        EXPECT_EQ(app.Call(command, object), kSuccess);
}

/// The objects would be released with their own device, while this one still uses them.
TEST(ComputeDispatcher, RefusesObjectsOfAnotherDevice) {
    constexpr uint32_t kImage = 19, kSampler = 22;  // types of arguments
    constexpr uint32_t kRead = 2;                   // access of an image
    Application app;                                // uses a Direct3D 9 device
    // The library's own context and queue on a Direct3D 11 device.
    KernelLibrary& library = *app.bed.OpenDx11().Library()->Get<KernelLibrary>().operator->();
    Context* const context = library.GetContext();
    const ImageFormat format{ChannelOrder::R, ChannelType::UnormInt8};
    const ImageDesc desc{.width = 16, .height = 16};
    void* const own = app.Make(ComputeCreateBuffer::kCommand, &app.context, /*flags=*/uint64_t{0},
                               /*size=*/uint64_t{64}, /*data=*/kNone);
    // A buffer, an image and a sampler of the Direct3D 11 device.
    void* const strangers[] = {
        app.Make(ComputeCreateBuffer::kCommand, context, /*flags=*/uint64_t{0}, /*size=*/uint64_t{64},
                 /*data=*/kNone),
        app.Make(ComputeCreateImage::kCommand, context, /*flags=*/uint64_t{0}, &format, &desc, kNone),
        app.Make(ComputeCreateSampler::kCommand, context, /*normalized=*/uint32_t{1}, kClampToEdge, kLinear)};

    // None of them can be an argument of a kernel of the Direct3D 9 device. That kernel can't run in the
    // other device's queue, either.
    TestContainer container;
    container.arguments = {{.name = "buffer", .memory = kGlobal},
                           {.name = "image", .type = kImage, .offset = 32, .access = kRead},
                           {.name = "sampler", .type = kSampler, .offset = 64}};
    const auto program = Ref<Program>::Adopt(new Program(app.context, container.Pack()));
    ASSERT_EQ(program->Build(), CallStatus::Success);
    const auto kernel = program->CreateKernel(container.name).object;
    for (uint32_t i = 0; i < std::size(strangers); ++i)
        EXPECT_EQ(app.Call(ComputeSetArgument::kCommand, kernel.Get(), /*index=*/i, /*bytes=*/uint64_t{8},
                           &strangers[i]),
                  kBadContext)
            << i;
    const uint64_t items = 64;
    EXPECT_EQ(app.Call(ComputeRunKernel::kCommand, library.GetCommandQueue(), kernel.Get(),
                       /*dimensions=*/uint32_t{1},
                       /*offset=*/kNone, &items, /*groupSize=*/kNone, kNoEvents, kNone, kNone),
              kBadContext);

    // Reads, copies and maps a buffer of the other device.
    uint32_t word = 0;
    EXPECT_EQ(app.Call(ComputeReadBuffer::kCommand, &app.queue, strangers[0], /*blocking=*/uint32_t{1},
                       /*offset=*/kNone,
                       /*size=*/uint64_t{4}, &word, kNoEvents, kNone, kNone),
              kBadContext);
    EXPECT_EQ(app.Call(ComputeCopyBuffer::kCommand, &app.queue, own, strangers[0], kNone, kNone, uint64_t{4},
                       kNoEvents, kNone, kNone),
              kBadContext);
    EXPECT_EQ(app.Make(ComputeMapBuffer::kCommand, &app.queue, strangers[0], /*blocking=*/uint32_t{1},
                       ComputeMapBuffer::kRead, kNone, uint64_t{4}, kNoEvents, kNone, kNone),
              nullptr);
    EXPECT_EQ(app.status, kBadContext);

    // A trace records what the GPU does. It refuses buffers and queues of the other device.
    const auto gpu = Ref<Device>::Adopt(new Device(app.device));
    void* const trace = app.Make(ComputeCreateTrace::kCommand, gpu.Get());
    ASSERT_TRUE(trace);
    uint32_t engines = 0;  // of the GPU's shaders; each needs a buffer
    EXPECT_EQ(
        app.Call(ComputeTraceInfo::kCommand, trace, kTraceBuffers, /*bytes=*/uint64_t{4}, &engines, kNone),
        kSuccess);
    const std::vector<void*> buffers(engines, strangers[0]);
    EXPECT_EQ(
        app.Call(ComputeSetTraceBuffers::kCommand, trace, engines, buffers.data(), /*bytes=*/uint32_t{64}),
        kBadContext);
    EXPECT_EQ(app.Call(ComputeTraceAction::kCommand, library.GetCommandQueue(), trace,
                       uint32_t{ComputeTraceAction::kBegin}, kNoEvents, kNone, kNone),
              kBadContext);

    EXPECT_EQ(app.Call(ComputeUse::kReleaseTrace, trace), kSuccess);
    for (void* const memory : {own, strangers[0], strangers[1]})
        EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, memory), kSuccess);
    EXPECT_EQ(app.Call(ComputeUse::kReleaseSampler, strangers[2]), kSuccess);
}

/// Each allocation fails once. Some calls then fail, but no memory leaks, and later calls succeed.
TEST(ComputeDispatcher, WorksAgainAfterAnyFailedAllocation) {
    Application app;
    const auto owner = Ref<Device>::Adopt(new Device(app.device));
    Device* const gpu = owner.Get();
    const ImageFormat format{ChannelOrder::R, ChannelType::UnsignedInt32};
    const ImageDesc desc{.width = 16, .height = 16};
    const Size start{}, all{16, 16, 1};
    const std::array<uint32_t, 4> color{7, 7, 7, 7};
    // Creates all objects, fills an image, copies it to a buffer, maps the image, and returns whether the
    // buffer has the color. Most calls get no objects if an earlier one has failed, and must fail, too.
    const auto paintAndRead = [&](uint64_t properties) {
        uint64_t pitch = 0;
        std::array<uint32_t, 256> pixels{};
        void *event = nullptr, *other = nullptr;
        void* const context = app.Make(ComputeCreateContext::kCommand, /*properties=*/kNone,
                                       /*devices=*/uint32_t{1}, &gpu, kNone, kNone);
        void* const queue = app.Make(ComputeCreateQueue::kCommand, context, gpu, properties);
        void* const image =
            app.Make(ComputeCreateImage::kCommand, context, /*flags=*/uint64_t{0}, &format, &desc, kNone);
        void* const buffer = app.Make(ComputeCreateBuffer::kCommand, context, /*flags=*/uint64_t{0},
                                      /*size=*/uint64_t{1024}, /*data=*/kNone);
        app.Call(ComputeFillImage::kCommand, queue, image, &color, &start, &all, kNoEvents, kNone, &event);
        if (event)
            app.Call(ComputeCopyToBuffer::kCommand, queue, image, buffer, &start, &all, uint64_t{0},
                     uint32_t{1}, &event, &other);
        const void* const mapped =
            app.Make(ComputeMapImage::kCommand, queue, image, /*blocking=*/uint32_t{0},
                     ComputeMapBuffer::kRead, &start, &all, &pitch, kNone, kNoEvents, kNone, kNone);
        if (mapped) app.Call(ComputeUnmap::kCommand, queue, image, mapped, kNoEvents, kNone, kNone);
        app.Call(ComputeReadBuffer::kCommand, queue, buffer, /*blocking=*/uint32_t{1}, /*offset=*/uint64_t{0},
                 /*size=*/uint64_t{1024}, pixels.data(), kNoEvents, kNone, kNone);
        for (const auto& [command, object] : {std::pair<uint32_t, void*>{ComputeUse::kReleaseEvent, event},
                                              {ComputeUse::kReleaseEvent, other},
                                              {ComputeUse::kReleaseMemory, buffer},
                                              {ComputeUse::kReleaseMemory, image},
                                              {ComputeUse::kReleaseQueue, queue},
                                              {ComputeUse::kReleaseContext, context}})
            if (object) app.Call(command, object);
        return mapped && std::ranges::count(pixels, 7u) == 256;
    };
    for (const uint64_t properties : {uint64_t{0}, CommandQueue::kImmediate}) {
        ASSERT_TRUE(paintAndRead(properties));
        // Until all allocations of such a run have failed once.
        bool isMissing = true;
        for (size_t nth = 1; isMissing; ++nth) {
            {
                const FailingHeap heap(nth);
                paintAndRead(properties);
                isMissing = heap.HasFailed();
            }
            ASSERT_TRUE(paintAndRead(properties)) << "after allocation " << nth;
        }
    }
}

/// Destroys a queue whose commands wait for the application's signal, and then the device with all remaining
/// objects. All allocations of these calls fail.
TEST(ComputeDispatcher, ReleasesWaitingQueuesWithoutAllocatingMemory) {
    Application app;
    Device* const gpu = &app.device.Get<HostGpu>().Gpu();
    void* const context = app.Make(ComputeCreateContext::kCommand, /*properties=*/kNone,
                                   /*devices=*/uint32_t{1}, &gpu, kNone, kNone);
    void* const queue = app.Make(ComputeCreateQueue::kCommand, context, gpu, /*properties=*/uint64_t{0});
    void* const buffer = app.Make(ComputeCreateBuffer::kCommand, context, /*flags=*/uint64_t{0},
                                  /*size=*/uint64_t{1024}, /*data=*/kNone);
    void* const signal = app.Make(ComputeCreateEvent::kCommand, context);
    const uint32_t value = 7;
    ASSERT_EQ(app.Call(ComputeFillBuffer::kCommand, queue, buffer, &value, /*patternSize=*/uint64_t{4},
                       /*offset=*/uint64_t{0},
                       /*size=*/uint64_t{1024}, uint32_t{1}, &signal, kNone),
              kSuccess);
    {
        const FailingHeap heap(/*nth=*/1);
        EXPECT_EQ(app.Call(ComputeUse::kReleaseQueue, queue), kSuccess);
    }
    const FailingHeap heap(/*nth=*/1);
    app.dx9.CloseLibrary();
}

/// Flushing, waiting for an earlier event, and an asynchronous map must return before the application signals
/// the event of a later command, as it may do so on the same thread.
TEST(ComputeDispatcher, DoesntBlockWhileCommandsWaitForTheApplicationsSignal) {
    Application app;
    const OwnedSurface visible = app.SurfaceBed::Make(8, 1, SurfaceFormat::X8),
                       hidden = app.MakeHidden(8, 1, SurfaceFormat::X8);
    for (VideoSurface* const surface : {visible.get(), hidden.get()}) {
        const auto buffer = ShowPlaneAsBuffer(app.context, *surface, /*plane=*/0);
        void* const queue =
            app.Make(ComputeCreateQueue::kCommand, &app.context, kNone, /*properties=*/uint64_t{0});
        void* const signal = app.Make(ComputeCreateEvent::kCommand, &app.context);
        void *filled = nullptr, *fetched = nullptr;
        const std::array<uint32_t, 2> values{7, 8};
        // Fills one of the buffer's two numbers, once `count` events are complete.
        const auto fill = [&](uint64_t place, uint32_t count, auto events, auto event) {
            EXPECT_EQ(app.Call(ComputeFillBuffer::kCommand, queue, buffer.Get(), &values[place], uint64_t{4},
                               4 * place, uint64_t{4}, count, events, event),
                      kSuccess);
        };
        fill(0, 0, kNone, &filled);
        fill(1, 1, &signal, kNone);
        // These calls come before the signal. The map is only complete after it, with its event `fetched`.
        const void* mapped = nullptr;
        auto before = std::async(std::launch::async, [&] {
            EXPECT_EQ(app.Call(ComputeFlush::kCommand, queue), kSuccess);
            EXPECT_EQ(app.Call(ComputeWaitForEvents::kCommand, /*count=*/uint32_t{1}, &filled), kSuccess);
            mapped = app.Make(ComputeMapBuffer::kCommand, queue, buffer.Get(), /*blocking=*/uint32_t{0},
                              ComputeMapBuffer::kRead, uint64_t{0}, uint64_t{8}, kNoEvents, kNone, &fetched);
        });
        EXPECT_EQ(before.wait_for(std::chrono::seconds(10)), std::future_status::ready);
        EXPECT_EQ(app.Call(ComputeSetEvent::kCommand, signal, /*progress=*/kDone), kSuccess);
        before.wait();
        ASSERT_TRUE(mapped);
        EXPECT_EQ(app.Call(ComputeWaitForEvents::kCommand, /*count=*/uint32_t{1}, &fetched), kSuccess);
        EXPECT_EQ(std::memcmp(mapped, values.data(), sizeof(values)), 0);
        EXPECT_EQ(app.Call(ComputeUnmap::kCommand, queue, buffer.Get(), mapped, kNoEvents, kNone, kNone),
                  kSuccess);
        for (void* const event : {signal, filled, fetched})
            EXPECT_EQ(app.Call(ComputeUse::kReleaseEvent, event), kSuccess);
        EXPECT_EQ(app.Call(ComputeUse::kReleaseQueue, queue), kSuccess);
    }
}

/// Several threads share a context and its built-in kernels, each with a queue of its own.
TEST(ComputeDispatcher, RunsCommandsOfSeveralThreads) {
    constexpr uint32_t kThreads = 4, kRounds = 200;
    Application app;
    void* const buffer = app.Make(ComputeCreateBuffer::kCommand, &app.context, /*flags=*/uint64_t{0},
                                  uint64_t{4 * kThreads * kRounds}, kNone);
    const auto work = [&](uint32_t thread) {
        const auto queue =
            CommandQueue::Create(app.context, thread % 2 ? 0 : CommandQueue::kImmediate).object;
        for (uint32_t i = 0; i < kRounds; ++i) {
            const uint32_t value = thread * kRounds + i;  // also the index at which it is written
            EXPECT_EQ(app.Call(ComputeFillBuffer::kCommand, queue.Get(), buffer, &value, uint64_t{4},
                               uint64_t{4} * value, uint64_t{4}, kNoEvents, kNone, kNone),
                      kSuccess);
        }
        EXPECT_EQ(app.Call(ComputeFinish::kCommand, queue.Get()), kSuccess);
    };
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
    std::vector<uint32_t> result(kThreads * kRounds);
    EXPECT_EQ(app.Call(ComputeReadBuffer::kCommand, &app.queue, buffer, /*blocking=*/uint32_t{1},
                       /*offset=*/uint64_t{0},
                       /*size=*/uint64_t{4 * result.size()}, result.data(), kNoEvents, kNone, kNone),
              kSuccess);
    for (uint32_t i = 0; i < result.size(); ++i) ASSERT_EQ(result[i], i);
    EXPECT_EQ(app.Call(ComputeUse::kReleaseMemory, buffer), kSuccess);
}

}  // namespace
}  // namespace mmd::compute::dispatcher_test
