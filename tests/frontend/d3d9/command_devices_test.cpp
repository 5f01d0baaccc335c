#include "frontend/d3d9/command_devices.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "capability/quality_manager.h"
#include "frontend/d3d9/composition_command.h"
#include "frontend/d3d9/compute_command.h"
#include "frontend/host_result.h"
#include "mmd/encode_support.h"
#include "mmd/overlay_records.h"
#include "mmd/system_description.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "power/computer_state.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"
#include "support/composing_application.h"
#include "support/failing_heap.h"

namespace mmd::command_devices_test {
namespace {

using namespace host_result;
using enum DeviceEntry;

// `FailingHeap(nth)` has allocation number `nth` fail, once; `HasFailed` is false if there were fewer.
// Surfaces are NV12 unless a format is given.

/// An application that sends commands to one of the library's private devices.
struct Application {
    explicit Application(const Guid& guid, const sim::Chip& chip = sim::kChip130,
                         decltype(sim::HostDescription::settings) settings = {})
        : bed({.chip = chip, .settings = std::move(settings)}) {
        HostExtensionRequest request;
        request.guid = &guid;
        EXPECT_EQ(dx9.Call<CreateExtensionDevice>(request), kOk);
        blit.extension = request.extension;
    }

    /// A uniform surface of 32 x 16 pixels: luma or RGB is `value`, chroma 128.
    sim::SurfaceHandle Surface(uint32_t format, std::byte value) {
        const sim::SurfaceHandle surface = dx9.CreateSurface({.width = 32, .height = 16, .format = format});
        for (size_t plane = 0; plane < (format == sim::kNv12 ? 2 : 1); ++plane)
            for (uint32_t row = 0; row < 16 / (plane + 1); ++row)
                std::ranges::fill(dx9.View(surface).Row(plane, row), plane == 0 ? value : std::byte{128});
        return surface;
    }
    /// Sends a command's record, with the surfaces that it is about, and returns the host's status code.
    uint32_t Send(void* data, std::initializer_list<sim::SurfaceHandle> surfaces = {}) {
        std::vector<HostVideoSample> samples;
        for (const sim::SurfaceHandle& surface : surfaces) {
            samples.emplace_back().resource = surface.resource;
            samples.back().subresource = surface.subresource;
        }
        blit.data = data;
        blit.samples = samples.data();
        blit.sampleCount = uint32_t(samples.size());
        return dx9.Call<ExtensionExecute>(blit);
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    HostExtensionBlit blit;
};

/// An application that has videos and graphics composed into frames. For each frame it sends `SetOutput`,
/// `SetStreams` and `Blt`. `surface = 1` in a record says that the surface comes with the command, and
/// `views[0][0]` is the first stream, of the only view of frames that aren't stereo.
struct CompositionApplication : Application {
    explicit CompositionApplication(const sim::Chip& chip) : Application(CompositionCommand::kGuid, chip) {}

    /// Sends a command with its record, and returns the library's result.
    template <typename Record>
    CompositionResult Run(CompositionFunction function, const Record& record,
                          std::initializer_list<sim::SurfaceHandle> surfaces = {}) {
        call.function = function;
        std::memcpy(call.record.data(), &record, sizeof(record));
        EXPECT_EQ(Send(&call, surfaces), kOk);
        return call.result;
    }

    CompositionCall call;
};

/// Commands of the compute runtime, and its status codes, which are OpenCL's.
constexpr uint32_t kReleaseDevice = 0x30002, kCreateContext = 0x40000, kReleaseContext = 0x40003,
                   kReleaseMemory = 0x60004;
constexpr int32_t kSuccess = 0, kOutOfResources = -5, kOutOfHostMemory = -6, kInvalidValue = -30,
                  kInvalidDeviceType = -31, kInvalidPlatform = -32, kInvalidContext = -34,
                  kInvalidSurface = -1011;
/// Its only platform, and types of devices.
constexpr uint64_t kPlatform = 1;
constexpr uint32_t kCpu = 2, kGpu = 4;
/// Flag of an image that kernels read and write.
constexpr uint64_t kReadWrite = 1;

/// An application that runs kernels of its own on the GPU.
struct ComputeApplication : Application {
    ComputeApplication() : Application(ComputeCommand::kGuid) {}

    /// Sends a command with its arguments, to which the library also writes the results.
    template <typename Arguments>
    uint32_t Run(uint32_t command, Arguments& arguments,
                 std::initializer_list<sim::SurfaceHandle> surfaces = {}) {
        ComputeEnvelope envelope{
            .command = command, .arguments = &arguments, .argumentSize = sizeof(arguments)};
        return Send(&envelope, surfaces);
    }
    /// Returns the GPU's handle.
    void* GetGpu() {
        void* gpu = nullptr;
        ComputeDeviceList list{.platform = kPlatform, .type = kGpu, .entries = 1, .devices = &gpu};
        EXPECT_EQ(Run(list.kCommand, list), kOk);
        EXPECT_EQ(list.status, 0);
        return gpu;
    }
    /// Releases an object with the command for its type, which must succeed.
    void Release(uint32_t command, void* object) {
        struct {
            int32_t status = 1;
            void* object = nullptr;
        } arguments;
        arguments.object = object;
        EXPECT_EQ(Run(command, arguments), kOk);
        EXPECT_EQ(arguments.status, 0);
    }
    /// Creates a context for the GPU. The arguments are those of `clCreateContext`, after its result.
    void* MakeContext() {
        void* gpu = GetGpu();
        struct {
            void* context = nullptr;
            const void* properties = nullptr;
            uint32_t count = 1;
            void** devices = nullptr;
            void* callback = nullptr;
            void* userData = nullptr;
            int32_t* status = nullptr;
        } arguments;
        int32_t status = 1;
        arguments.devices = &gpu;
        arguments.status = &status;
        EXPECT_EQ(Run(kCreateContext, arguments), kOk);
        EXPECT_EQ(status, 0);
        return arguments.context;
    }
};

TEST(ComputeRuntime, ReturnsTheGpuAsItsOnlyDevice) {
    ComputeApplication app;
    void* const gpu = app.GetGpu();
    EXPECT_NE(gpu, nullptr);
    for (int i = 0; i < 3; ++i) app.Release(kReleaseDevice, gpu);  // the GPU stays usable
    EXPECT_EQ(app.GetGpu(), gpu);

    // Queries that make no sense.
    struct Case {
        ComputeDeviceList list;  ///< the query
        int32_t status;          ///< expected
    };
    void* found = nullptr;
    uint32_t count = 0;
    constexpr uint64_t kUnknownPlatform = 2;
    for (Case c :
         {Case{{.platform = kUnknownPlatform, .type = kGpu, .count = &count}, kInvalidPlatform},
          {{.platform = kPlatform, .type = kCpu, .count = &count}, kInvalidDeviceType},
          {{.platform = kPlatform, .type = kGpu}, kInvalidValue},  // nothing to write to
          {{.platform = kPlatform, .type = kGpu, .devices = &found}, kInvalidValue}}) {  // room for 0 devices
        EXPECT_EQ(app.Run(c.list.kCommand, c.list), kOk);
        EXPECT_EQ(c.list.status, c.status);
    }

    // Applications that begin with a media adapter have a command of their own for this query.
    ComputeAdapterDeviceList list{.platform = kPlatform, .count = &count};
    EXPECT_EQ(app.Run(list.kCommand, list), kOk);
    EXPECT_EQ(count, 1u);
}

TEST(ComputeRuntime, MakesImagesOfEachPlaneOfAVideoSurface) {
    ComputeApplication app;
    void* const context = app.MakeContext();
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, std::byte{50});
    struct Case {
        void* context;
        uint64_t flags;  ///< what kernels do with the image; must not be 0
        uint32_t plane;  ///< NV12 has the planes 0 and 1
        int32_t status;  ///< expected
    };
    for (const auto& [given, flags, plane, wanted] : {Case{context, kReadWrite, 0, kSuccess},
                                                      {context, kReadWrite, 1, kSuccess},
                                                      {context, kReadWrite, 2, kInvalidValue},
                                                      {context, 0, 0, kInvalidSurface},
                                                      {nullptr, kReadWrite, 0, kInvalidContext}}) {
        ComputeStatus status{1};
        ComputeSurfaceImage request{.context = given, .flags = flags, .plane = plane, .status = &status};
        EXPECT_EQ(app.Run(request.kCommand, request, {video}), kOk);
        EXPECT_EQ(static_cast<int32_t>(status), wanted);
        EXPECT_EQ(request.image != nullptr, wanted == kSuccess);
        if (request.image) app.Release(kReleaseMemory, request.image);
    }
    app.Release(kReleaseContext, context);
}

TEST(ComputeRuntime, ReportsEachFailedAllocation) {
    ComputeApplication app;
    void* gpu = nullptr;
    uint32_t count = 1;
    ComputeDeviceList list{
        .platform = kPlatform, .type = kGpu, .entries = 1, .devices = &gpu, .count = &count};
    // The first allocation of this query fails.
    {
        const sim::HostScope application;
        const FailingHeap heap(1);
        EXPECT_EQ(app.Run(list.kCommand, list), kOk);
    }
    EXPECT_EQ(list.status, kOutOfHostMemory);
    EXPECT_EQ(count, 0u);

    void* const context = app.MakeContext();
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, std::byte{50});
    ComputeStatus status{};
    ComputeSurfaceImage request{.context = context, .flags = kReadWrite, .status = &status};
    EXPECT_EQ(app.Run(request.kCommand, request, {video}), kOk);  // the library knows the surface now
    app.Release(kReleaseMemory, request.image);
    // Creates an image until no allocation fails. In each round, a later one does.
    for (size_t nth = 1;; ++nth) {
        const sim::HostScope application;
        const FailingHeap heap(nth);
        EXPECT_EQ(app.Run(request.kCommand, request, {video}), kOk);
        if (!heap.HasFailed()) break;
        EXPECT_EQ(static_cast<int32_t>(status), kOutOfResources) << "allocation " << nth << " failed";
        EXPECT_EQ(request.image, nullptr);
    }
    app.Release(kReleaseMemory, request.image);
    app.Release(kReleaseContext, context);
}

TEST(ComputeRuntime, FailsForCommandsOfWrongSizeOrWithoutArguments) {
    ComputeApplication app;
    constexpr uint32_t kTooShort = 28;  // bytes; the envelope has 32
    constexpr uint32_t kIgnoredCommand =
        0x3E80016;  // applications send it without arguments; it does nothing
    ComputeEnvelope envelope{.size = kTooShort, .command = ComputeDeviceList::kCommand};
    EXPECT_EQ(app.Send(nullptr), kFailed);
    EXPECT_EQ(app.Send(&envelope), kFailed);
    envelope.size = sizeof(envelope);
    EXPECT_EQ(app.Send(&envelope), kFailed);  // no arguments
    envelope.command = kIgnoredCommand;
    EXPECT_EQ(app.Send(&envelope), kOk);
}

TEST(FrameComposition, DrawsAVideoOntoTheApplicationsSurface) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        CompositionApplication app(chip);
        const sim::SurfaceHandle target = app.Surface(sim::kXrgb8888, std::byte{0}),
                                 video = app.Surface(sim::kNv12, std::byte{235});
        using enum CompositionFunction;
        // Opens a session, sets the output, and puts a white video on its left half.
        const CompositionOpening opening{.flags = CompositionOpening::kDrawsToHostSurfaces};
        struct {
            CompositionOpening opening;
            CompositionOpened opened;
        } open{opening, {}};
        EXPECT_EQ(app.Run(Open, open), CompositionResult::Ok);
        EXPECT_EQ(app.Run(SetOutput, CompositionOutput{.target = {0, 0, 32, 16}, .surface = 1}, {target}),
                  CompositionResult::Ok);
        CompositionStreams streams;
        streams.count = 1;
        streams.views[0][0].surface = 1;
        streams.views[0][0].source = {0, 0, 32, 16};
        streams.views[0][0].destination = {0, 0, 16, 16};
        EXPECT_EQ(app.Run(SetStreams, streams), CompositionResult::Invalid) << "without the sample";
        EXPECT_EQ(app.Run(SetStreams, streams, {video}), CompositionResult::Ok);
        EXPECT_EQ(app.Run(Blt, CompositionRequest{}), CompositionResult::Ok);
        // Compares the columns 8 and 24. Pixels have four bytes.
        const auto row = app.dx9.View(target).Row(0, 8);
        EXPECT_EQ(row[4 * 8], std::byte{255});
        EXPECT_EQ(row[4 * 24], std::byte{0});

        // Commands that don't exist, or have a record of another size.
        constexpr CompositionFunction kUnknown{99};
        constexpr uint32_t kTooShort = 20;
        EXPECT_EQ(app.Run(kUnknown, CompositionRequest{}), CompositionResult::Invalid);
        app.call.size = kTooShort;
        app.call.result = CompositionResult::NotSupported;
        EXPECT_EQ(app.Send(&app.call), kOk);
        EXPECT_EQ(app.call.result, CompositionResult::NotSupported) << "calls of another size are ignored";
    }
}

/// The video is magenta to the left of the source rectangle, and grey in it. The rectangle ends with the
/// video, where compute kernels read the surface itself, not a copy of the rectangle.
TEST(FrameComposition, BleedsNoChromaFromOutsideTheSourceRectangle) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        CompositionApplication app(chip);
        const std::pair opening{CompositionOpening{.flags = CompositionOpening::kDrawsToHostSurfaces},
                                CompositionOpened{}};
        ASSERT_EQ(app.Run(CompositionFunction::Open, opening), CompositionResult::Ok);
        const sim::SurfaceHandle target = app.Surface(sim::kXrgb8888, std::byte{0}),
                                 video = app.dx9.CreateSurface({.width = 64, .height = 16});
        const sim::SurfaceView view = app.dx9.View(video);
        std::ranges::fill(view.bytes, std::byte{128});
        for (uint32_t y = 0; y < 8; ++y) std::ranges::fill(view.Row(1, y).first(32), std::byte{240});
        // Shows the right half of the video, unscaled.
        CompositionStreams streams;
        streams.count = 1;
        streams.views[0][0].surface = 1;
        streams.views[0][0].source = {32, 0, 64, 16};
        streams.views[0][0].destination = {0, 0, 32, 16};
        ASSERT_EQ(app.Run(CompositionFunction::SetOutput,
                          CompositionOutput{.target = {0, 0, 32, 16}, .surface = 1}, {target}),
                  CompositionResult::Ok);
        ASSERT_EQ(app.Run(CompositionFunction::SetStreams, streams, {video}), CompositionResult::Ok);
        ASSERT_EQ(app.Run(CompositionFunction::Blt, CompositionRequest{}), CompositionResult::Ok);
        // Compares the blue of the leftmost pixel, which is its first byte. Magenta would raise it.
        constexpr std::byte kGrey{130};  // (128 - 16) * 255 / 219
        EXPECT_EQ(app.dx9.View(target).Row(0, 8)[0], kGrey) << "blue on " << chip.family;
    }
}

/// On YUY2 targets, two pixels share chroma, so a video that begins at an odd pixel shares a sample with the
/// background. RGB videos are subsampled on the way, also at the left edge of the source rectangle.
TEST(VideoProcessing, BleedsNoChromaFromOutsideTheSourceOnYuy2Targets) {
    constexpr uint32_t kA2b10g10r10 = 31;  // Direct3D 9's number of the format
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142})
        for (const auto& [format, left] :
             {std::pair{sim::kNv12, 32}, {sim::kXrgb8888, 33}, {kA2b10g10r10, 33}}) {
            Application app(CompositionCommand::kGuid, chip);
            const auto make = [&](uint32_t made) {
                return app.dx9.CreateSurface({.width = 64, .height = 16, .format = made});
            };
            const sim::SurfaceHandle video = make(format), target = make(sim::kYuy2);
            const sim::SurfaceView view = app.dx9.View(video);
            // Grey or white in the source rectangle, and strongly coloured to the left of it. NV12 has its
            // colours in a second plane with half the lines, and a byte for each pixel of a line.
            const bool isNv12 = format == sim::kNv12;
            const size_t plane = isNv12 ? 1 : 0;
            const uint32_t lines = isNv12 ? 8 : 16;
            const int bytesBeside = isNv12 ? left : 4 * left;  // those of a line to the left of the rectangle
            std::ranges::fill(view.bytes, std::byte(isNv12 ? 128 : 255));
            for (uint32_t y = 0; y < lines; ++y)
                for (int i = 0; i < bytesBeside; ++i)
                    view.Row(plane, y)[size_t(i)] = std::byte(i % 4 < 2 ? 240 : 16);
            // Shows the source rectangle from pixel 1 on, next to a black background (V, U, Y and alpha).
            sim::VideoBlitter blitter(app.dx9, target);
            const HostVideoSample sample{.endTime = 1,
                                         .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                         .resource = video.resource,
                                         .subresource = video.subresource,
                                         .source = {left, 0, 64, 16},
                                         .destination = {1, 0, 65 - left, 16}};
            ASSERT_EQ(blitter.Blit({sample}, {.target = {0, 0, 64, 16},
                                              .background = {0x8080, 0x8080, 0x1010, 0xFFFF}}),
                      0u);
            constexpr int kNeutralChroma = 128;
            constexpr size_t kU = 1;  // of the first pair of pixels: the bytes are Y, U, Y and V
            EXPECT_NEAR(std::to_integer<int>(app.dx9.View(target).Row(0, 8)[kU]), kNeutralChroma, 1)
                << chip.family << ", format " << format;
        }
}

/// One line of the video is stretched to a million lines, of which the window shows 16. They correspond to a
/// tiny fraction of the line, which the GPU's floating-point coordinates can't represent.
TEST(FrameComposition, StretchesASingleLineOverTheWholeWindow) {
    CompositionApplication app(sim::ChipFor(135, 1));
    const std::pair opening{CompositionOpening{.flags = CompositionOpening::kDrawsToHostSurfaces},
                            CompositionOpened{}};
    ASSERT_EQ(app.Run(CompositionFunction::Open, opening), CompositionResult::Ok);
    const sim::SurfaceHandle target = app.Surface(sim::kXrgb8888, std::byte{0}),
                             video = app.dx9.CreateSurface({.width = 16, .height = 8192});
    std::ranges::fill(app.dx9.View(video).bytes, std::byte{128});
    CompositionStreams streams;
    streams.count = 1;
    streams.views[0][0].surface = 1;
    streams.views[0][0].source = {0, 6187, 1, 6188};  // far down, where coordinates are the least exact
    streams.views[0][0].destination = {0, -1'000'000, 32, 16};
    ASSERT_EQ(app.Run(CompositionFunction::SetOutput,
                      CompositionOutput{.target = {0, 0, 32, 16}, .surface = 1}, {target}),
              CompositionResult::Ok);
    ASSERT_EQ(app.Run(CompositionFunction::SetStreams, streams, {video}), CompositionResult::Ok);
    EXPECT_EQ(app.Run(CompositionFunction::Blt, CompositionRequest{}), CompositionResult::Ok);
    EXPECT_EQ(app.dx9.View(target).Row(0, 8)[4 * 8], std::byte{130});  // (128 - 16) * 255 / 219
}

TEST(FrameComposition, ReportsItsLimitsAndFormats) {
    Application app(CompositionCommand::kGuid);
    CompositionCall call{.function = CompositionFunction::QueryCaps};
    constexpr uint32_t kQuery = 16;  // the only valid value of the record's first field
    struct {
        std::array<uint32_t, 4> query{kQuery};
        CompositionCaps caps;
    } record;
    const auto ask = [&] {
        std::memcpy(call.record.data(), &record, sizeof(record));
        EXPECT_EQ(app.Send(&call), kOk);
        return call.result;
    };
    EXPECT_EQ(ask(), CompositionResult::Ok);
    std::memcpy(&record, call.record.data(), sizeof(record));
    EXPECT_GE(record.caps.mostPixels, 1920u * 1080u);
    EXPECT_GE(record.caps.mostFrames, 30u) << "frames per second";
    EXPECT_EQ(record.caps.videoFormats.count, 2u) << "NV12 and YUY2";
    EXPECT_EQ(record.caps.stereoModes.count, 6u)
        << "rows, columns, a checkerboard, coloured glasses, and two modes with a picture for each eye";
    // Records of another kind or size are refused.
    record.query[0] = kQuery - 1;
    EXPECT_EQ(ask(), CompositionResult::Invalid);
    record.query[0] = kQuery;
    record.caps.size = 1800;  // a field too short
    EXPECT_EQ(ask(), CompositionResult::Invalid);
}

/// On this GPU, only deinterlacing counts as an improvement.
TEST(FrameComposition, ReportsWhetherFeaturesImproveVideos) {
    const struct {
        decltype(sim::HostDescription::settings) settings;
        uint32_t flag;  ///< that the GPU reports
    } cases[]{{{}, CompositionCaps::kImproves},
              {{{"CmStrategyDecision", "2"}}, CompositionCaps::kImproves},  // a worker selects the features
              {{{"CmMode_Deinterlace", "1"}}, CompositionCaps::kOnlyComposes}};  // only bob deinterlacing
    for (const auto& [settings, flag] : cases) {
        Application app(CompositionCommand::kGuid, sim::kChip142, settings);
        CompositionCall call{.function = CompositionFunction::QueryCaps};
        CompositionQuery query;
        std::memcpy(call.record.data(), &query, sizeof(query));
        EXPECT_EQ(app.Send(&call), kOk);
        std::memcpy(&query, call.record.data(), sizeof(query));
        EXPECT_EQ(query.caps.flags & (CompositionCaps::kImproves | CompositionCaps::kOnlyComposes), flag);
    }
}

/// Each round makes a later allocation fail, until a frame needs no more of them.
TEST(FrameComposition, ReportsEachFailedAllocationAndStartsTheNextFrame) {
    using enum CompositionFunction;
    CompositionApplication app(sim::kChip130);
    const struct {
        CompositionOpening opening{.flags = CompositionOpening::kDrawsToHostSurfaces};
        CompositionOpened opened{};
    } open;
    ASSERT_EQ(app.Run(Open, open), CompositionResult::Ok);
    const sim::SurfaceHandle target = app.Surface(sim::kXrgb8888, std::byte{1});
    const CompositionOutput output{.target = {0, 0, 32, 16}, .surface = 1};
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, std::byte{2});
    const HostVideoSample sample{.resource = video.resource};
    CompositionStreams streams;
    streams.count = 1;
    streams.views[0][0].surface = 1;
    streams.views[0][0].source = streams.views[0][0].destination = {0, 0, 32, 16};
    size_t failed = 0;  // number of rounds so far
    for (bool hasFailed = true; hasFailed;) {
        // A new frame must begin, although the last one has failed.
        ASSERT_EQ(app.Run(SetOutput, output, {target}), CompositionResult::Ok) << failed;
        // Sends `SetStreams` without `Run`, which itself allocates memory.
        app.call.function = SetStreams;
        std::memcpy(app.call.record.data(), &streams, sizeof(streams));
        app.blit.samples = &sample;
        app.blit.sampleCount = 1;
        app.call.result = CompositionResult::Ok;
        const FailingHeap heap(failed + 1);
        const uint32_t status = app.dx9.Call<ExtensionExecute>(app.blit);
        hasFailed = heap.HasFailed();
        failed += hasFailed;
        EXPECT_EQ(app.call.result == CompositionResult::Ok, !hasFailed) << failed;
        EXPECT_TRUE(status == kOk || app.call.result == CompositionResult::NoRoom) << failed;
    }
    EXPECT_GT(failed, 0u);
}

/// Players drop a frame that fails. If the library still waited for the rest of its calls, no other frame
/// could begin.
TEST(FrameComposition, ShowsTheNextFrameAfterTheHostFailsToFindTheDevice) {
    for (const int callsBefore : {0, 1, 2}) {
        sim::Testbed bed;
        sim::Dx9Device& dx9 = bed.OpenDx9();
        ComposingApplication app(dx9);
        ASSERT_TRUE(app.Open());
        const sim::SurfaceHandle window =
            dx9.CreateSurface({.width = 32, .height = 16, .format = sim::kXrgb8888});
        CompositionStreams streams;
        streams.count = 1;
        streams.views[0][0] = {.kind = CompositionStream::kPlane,
                               .flags = CompositionStream::kIsColor,
                               .destination = {0, 0, 32, 16}};
        // Each frame takes three calls, of which one fails in the first frame.
        const auto show = [&] { return app.Show(window, {0, 0, 32, 16}, streams, {sim::SurfaceHandle{}}); };
        bed.faults.Fail(sim::Callback::DeviceFromHandle, /*times=*/1, /*after=*/callsBefore);
        show();
        bed.faults = {};
        EXPECT_TRUE(show()) << "call " << callsBefore + 1 << " of the frame before had failed";
    }
}

TEST(FrameComposition, QueuesFramesForTheOverlayAndShowsAllOfThem) {
    using enum CompositionFunction;
    CompositionApplication app(sim::kChip130);
    // Frames that still wait for the display, by the answer to `Present`.
    const auto queuedFrames = [&] {
        CompositionPresentation answer;
        std::memcpy(&answer, app.call.record.data(), sizeof(answer));
        return answer.queuedFrames;
    };
    struct {
        CompositionOpening opening{.flags = CompositionOpening::kDrawsToOverlay};
        CompositionOpened opened{};
    } open;
    // Without an open session nothing can be presented.
    EXPECT_EQ(app.Run(Present, CompositionPresentation{}), CompositionResult::Refused);
    EXPECT_EQ(app.Run(Open, open), CompositionResult::Ok);
    std::memcpy(&open, app.call.record.data(), sizeof(open));
    ASSERT_GE(open.opened.queuedFrames, 1u);
    // Outputs on the overlay have no surface of the application's.
    const CompositionOutput output{.target = {10, 20, 330, 200}};
    EXPECT_EQ(app.Run(SetOutput, CompositionOutput{.target = output.target, .surface = 1}),
              CompositionResult::Invalid);
    CompositionStreams streams;
    streams.count = 1;
    streams.views[0][0] = {.kind = CompositionStream::kPlane,
                           .surface = 1,
                           .source = {0, 0, 32, 16},
                           .destination = output.target};
    const sim::SurfaceHandle plane = app.Surface(sim::kXrgb8888, std::byte{200});
    // Fills the queue, presents one frame, and then all others, several times.
    constexpr int kRounds = 4;
    for (int round = 0; round < kRounds; ++round) {
        for (uint32_t i = 0; i < open.opened.queuedFrames; ++i) {
            EXPECT_EQ(app.Run(SetOutput, output), CompositionResult::Ok);
            EXPECT_EQ(app.Run(SetStreams, streams, {plane}), CompositionResult::Ok);
            EXPECT_EQ(app.Run(Blt, CompositionRequest{}), CompositionResult::Ok);
        }
        EXPECT_EQ(app.Run(SetOutput, output), CompositionResult::NoFreeSurface);
        EXPECT_EQ(app.Run(Present, CompositionPresentation{}), CompositionResult::Ok);
        EXPECT_EQ(queuedFrames(), open.opened.queuedFrames - 1);
        EXPECT_EQ(app.Run(WaitIdle, CompositionRequest{}), CompositionResult::Ok);
        EXPECT_EQ(app.Run(Present, CompositionPresentation{}), CompositionResult::Refused)
            << "all frames were shown";
    }
    // The driver was told the overlay's place, and got a flip for each frame.
    OverlayShowEscape shown;
    const sim::EscapeCall* const show = app.bed.journal.Last(shown.kCode);
    ASSERT_TRUE(show);
    std::memcpy(&shown, show->input.data(), sizeof(shown));
    EXPECT_EQ(shown.destination.right, 330);
    EXPECT_EQ(std::ranges::count(app.bed.journal.escapes, OverlayFlipEscape::kCode, &sim::EscapeCall::code),
              ptrdiff_t{kRounds * open.opened.queuedFrames});
}

/// While a video plays, the host's events are queued, and applied with the next command of video processing.
/// Here the event is that protected content is shown.
TEST(PrivateDevices, ApplyHostEventsBeforeTheirNextCommand) {
    for (const Guid& guid : {ShaderTestCommand::kGuid, StabilizationCommand::kGuid}) {
        Application app(guid);
        AdapterCore& adapter = app.dx9.Library()->Adapter();
        adapter.Quality().AddVideoProcessor();
        constexpr uint32_t kStateEvent = 6;
        constexpr std::array<uint32_t, 16> kProtected{0, 1};  // the second value is the state
        app.bed.Entries().PostEvent(app.dx9.Library(), kStateEvent, kProtected.data());
        EXPECT_FALSE(adapter.Computer().IsProtected()) << "the event is still queued";
        app.Send(nullptr);
        EXPECT_TRUE(adapter.Computer().IsProtected());
        adapter.Quality().RemoveVideoProcessor();
    }
}

TEST(TranscodingSupport, ListsVideosThatTheGpuDecodes) {
    using enum EncodeSupport;
    Application app(EncodeSupportCommand::kGuid);
    /// A capability provider, which the library asks what the GPU can do.
    struct Gpu {
        uint32_t composes;                ///< 1: it composes frames
        std::array<uint32_t, 2> classes;  ///< of streams that it decodes: of a first one, and of a second one
        uint32_t asked = 0;               ///< number of queries for classes so far

        static uint32_t Answer(void* context, uint32_t feature, uint32_t, uint8_t, uint8_t) {
            constexpr uint32_t kComposition = 12;
            Gpu& gpu = *static_cast<Gpu*>(context);
            return feature == kComposition ? gpu.composes : gpu.classes[gpu.asked++];
        }
    };
    struct Case {
        Gpu gpu;
        /// Status; then whether the GPU decodes a progressive and an interlaced HD video, one of these beside
        /// an SD video, two progressive HD videos, and two interlaced ones.
        std::array<EncodeSupport, 6> wanted;
    };
    // Classes of streams in standard and high definition. Each has a bit for H.264, VC-1 and MPEG-2, and the
    // answer is "yes" only if the GPU decodes all three. If it can't compose frames, the other fields of the
    // answer stay as they are, which is `Yes`.
    constexpr uint32_t kSdProgressive = 0x7, kSdInterlaced = 0x38, kSd = kSdProgressive | kSdInterlaced;
    constexpr uint32_t kHdProgressive = 0x1C0, kHdInterlaced = 0xE00, kHd = kHdProgressive | kHdInterlaced;
    constexpr uint32_t kMpeg2HdProgressive = 0x100;
    for (Case c : {Case{{1, {kHdProgressive, kSdProgressive}}, {Yes, Yes, No, OnlyProgressive, No, No}},
                   {{1, {kHd, kSd}}, {Yes, Yes, Yes, Yes, No, No}},
                   {{1, {kHd, kHd}}, {Yes, Yes, Yes, No, Yes, Yes}},
                   {{1, {kHd & ~kMpeg2HdProgressive, kSd | kHd}}, {Yes, No, Yes, Yes, No, Yes}},
                   {{0, {kSd | kHd, kSd | kHd}}, {NotAvailable, Yes, Yes, Yes, Yes, Yes}}}) {
        CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
        provider.Register({.type = ProviderType::Callback, .context = &c.gpu, .callback = Gpu::Answer});
        EncodeStreamSupport answer;
        EXPECT_EQ(app.Send(&answer), kOk);
        provider.Register({});
        EXPECT_EQ((std::array{answer.status, answer.progressive, answer.interlaced, answer.withSmaller,
                              answer.twoProgressive, answer.twoInterlaced}),
                  c.wanted)
            << std::hex << c.gpu.classes[0];
    }
    constexpr uint32_t kUnknownQuestion = 2;
    app.blit.function = kUnknownQuestion;
    EXPECT_EQ(app.Send(&app), kFailed) << "whatever record comes with it";
}

TEST(TranscodingSupport, ListsFormatsOfCpuReadableCopies) {
    constexpr uint32_t kCopiesQuestion = 1;
    // `isOff`: "1" if a setting turns the copies off.
    const auto ask = [](const sim::Chip& chip, const char* isOff) {
        Application app(EncodeSupportCommand::kGuid, chip, {{"ADT_Disable", isOff}});
        app.blit.function = kCopiesQuestion;
        constexpr uint32_t kOld = 0x1000;  // must be overwritten
        EncodeCopySupport answer{.abilities = kOld, .formats = kOld};
        EXPECT_EQ(app.Send(&answer), kOk);
        return answer;
    };
    constexpr uint32_t kNv12 = 1, kYv12 = 2, kYuy2 = 4;     // formats, as bits
    constexpr uint32_t kCopies = 3, kScaledCopies = 0x400;  // abilities, as bits
    // Newer GPUs can't write YV12. NV12 is reported even if there are no copies.
    const std::pair<sim::Chip, uint32_t> cases[] = {{sim::kChip130, kNv12 | kYv12 | kYuy2},
                                                    {sim::kChip143, kNv12 | kYuy2},
                                                    {sim::kChip146, kNv12 | kYuy2}};
    for (const auto& [chip, formats] : cases) {
        const EncodeCopySupport answer = ask(chip, "0");
        EXPECT_EQ(answer.status, EncodeSupport::Yes);
        EXPECT_EQ(answer.abilities & kCopies, kCopies);
        EXPECT_EQ(answer.formats, formats) << chip.family;
    }
    EXPECT_EQ(ask(sim::kChip130, "0").abilities, kCopies | kScaledCopies);
    const EncodeCopySupport none = ask(sim::kChip130, "1");
    EXPECT_EQ(none.status, EncodeSupport::NotAvailable);
    EXPECT_EQ(none.abilities, 0u);
    EXPECT_EQ(none.formats, kNv12);
}

/// The user's choices in the description of a computer, as bits: noise reduction; the best method of
/// deinterlacing, up to which the library chooses one; that all features also run on battery.
constexpr uint32_t kNoiseReduction = 1 << 1, kEdgeAdaptive = 4 << 6, kAutomaticMethod = 1 << 14,
                   kAllOnBattery = 2 << 29;
/// The generation of the operating system in `SystemDescription::platform`.
constexpr uint32_t kSystemGeneration6 = 6 << 4;

/// The description of another computer, about which a program asks which features would run there. The family
/// of its GPU and the number of its units are missing. Clocks are in units of 10 kHz.
constexpr SystemDescription kOtherComputer{
    .choices = kNoiseReduction | kEdgeAdaptive | kAutomaticMethod | kAllOnBattery,
    .memoryKind = {'G', 'D', 'D', 'R', '5'},
    .engineClock = 100000,
    .memoryClock = 125000,
    .desktopWidth = 1920,
    .desktopHeight = 1080,
    .platform = kSystemGeneration6,
    .memorySize = 2ull << 30,
    .memoryWidth = 256,
    .shownBottom = 1080,
    .shownRight = 1920,
    .isInterlaced = 1};

TEST(DescribedComputer, GetsTheFeaturesThatItsGpuIsFastEnoughFor) {
    constexpr uint32_t kDenoise = 1 << 8, kDeinterlacers = 0xFF;  // features, as bits of the report
    for (const sim::Chip& chip : {sim::ChipFor(135, 1), sim::kChip146}) {
        Application app(CapsReportCommand::kGuid, chip);
        QualityManager& manager = app.dx9.Library()->Adapter().Quality();
        const uint32_t before = manager.QueryAvailable(VqFeature::Deinterlace);  // on this computer
        // Describes a GPU that decodes a 1920 x 1080 video, and has the capability class of its family.
        constexpr uint32_t kH264 = 2, kClass = 50;
        SystemDescription system = kOtherComputer;
        system.videoClock = system.decodeClock = 80000;  // 800 MHz
        system.activeDecoders = 1;
        system.family = 120;
        system.revision = 20;
        system.renderBackends = 8;
        system.computeUnits = 20;
        system.processorCores = 4;
        system.codecs = {kH264};
        system.widths = {1920};
        system.heights = {1080};
        system.capabilityClass = kClass;
        SystemReport report;
        SystemReportRequest request{&system, &report};
        const auto run = [&] { return app.Send(&request, {app.Surface(sim::kNv12, std::byte{50})}); };
        // The command returns 1 if features were predicted, else 0.
        EXPECT_EQ(run(), 1u);
        EXPECT_EQ(report.isRefused, 0u);
        EXPECT_NE(report.supported & kDeinterlacers, 0u);
        EXPECT_NE(report.running & kDeinterlacers, 0u);
        // On older GPUs, features run if the described GPU is fast enough for them.
        if (!QualityManager::UsesBandwidthEngine(app.dx9.Library()->Adapter())) {
            EXPECT_NE(report.running & kDenoise, 0u);
            SystemDescription weak = system;
            weak.engineClock = 1000;  // 10 MHz
            SystemReport poor;
            SystemReportRequest question{&weak, &poor};
            EXPECT_EQ(app.Send(&question), 1u);
            EXPECT_EQ(poor.running & kDenoise, 0u) << "the described GPU is too slow";

            // The user now also wants all further features, such as super resolution, which is reported as
            // enhancement of details. GPUs of this class have it only for composed frames.
            constexpr uint32_t kDetail = 1 << 11;  // in the report, as `kDenoise`
            constexpr uint32_t kAllFeatures = ~0u;
            constexpr uint32_t kComposesFrames = 1 << 3, kStereoDisplay = 1 << 12;  // in `platform`
            const auto runningWith = [&](uint32_t platform) {
                SystemDescription other = system;
                other.furtherChoices = kAllFeatures;
                other.platform |= platform;
                SystemReport there;
                SystemReportRequest another{&other, &there};
                EXPECT_EQ(app.Send(&another), 1u);
                return there.running & (kDenoise | kDetail);
            };
            EXPECT_EQ(runningWith(0), kDenoise);
            EXPECT_EQ(runningWith(kComposesFrames), kDenoise | kDetail) << "frames are composed";
            EXPECT_EQ(runningWith(kStereoDisplay), 0u) << "a stereo display takes all that the GPU has";
        }
        EXPECT_EQ(report.system.capabilityClass, kClass) << "the report repeats the description";

        // A user who wants no features, and progressive video.
        system.choices = 0;
        system.isInterlaced = 0;
        EXPECT_EQ(run(), 1u);
        EXPECT_EQ(report.running & (kDenoise | kDeinterlacers), 0u);
        EXPECT_EQ(manager.QueryAvailable(VqFeature::Deinterlace), before)
            << "the description changes nothing on this computer";

        // A description that ends after its header is refused.
        constexpr uint32_t kVersion = 1, kWrongSize = 8;
        const std::array<uint32_t, 2> tooShort{kVersion, kWrongSize};  // all else is missing
        request.system = tooShort.data();
        EXPECT_EQ(run(), 0u);
        EXPECT_EQ(report.isRefused, 1u);
        EXPECT_EQ(report.supported, 0u);
    }
}

/// Packed pictures (YUY2) need more of the GPU's time than NV12, so fewer features run at some sizes. The
/// library must find out the format also of pictures in system memory.
TEST(DescribedComputer, GetsTheSameFeaturesForYuy2InSystemAndVideoMemory) {
    Application app(CapsReportCommand::kGuid, sim::kChip146);
    const auto make = [&](uint32_t format, uint32_t pool) {
        return app.dx9.CreateSurface({.width = 32, .height = 16, .format = format, .pool = pool});
    };
    constexpr uint32_t kSystemMemory = 1, kVideoMemory = 2;
    const sim::SurfaceHandle nv12 = make(sim::kNv12, kVideoMemory), yuy2 = make(sim::kYuy2, kVideoMemory),
                             yuy2InSystemMemory = make(sim::kYuy2, kSystemMemory);
    // Tries many sizes of the video. At some of them, NV12 and YUY2 must get different features, or the
    // comparison would show nothing.
    bool differs = false;
    for (uint32_t height = 256; height <= 8192; height += 256) {
        SystemDescription system = kOtherComputer;
        system.family = 146;
        system.computeUnits = 1;
        system.shownBottom = float(height);
        system.shownRight = 8192;
        const auto runningFor = [&](const sim::SurfaceHandle& picture) {
            SystemReport report;
            SystemReportRequest request{&system, &report};
            EXPECT_EQ(app.Send(&request, {picture}), 1u);
            return report.running;
        };
        const uint32_t wanted = runningFor(yuy2);
        EXPECT_EQ(runningFor(yuy2InSystemMemory), wanted) << height;
        differs |= runningFor(nv12) != wanted;
    }
    EXPECT_TRUE(differs);
}

}  // namespace
}  // namespace mmd::command_devices_test
