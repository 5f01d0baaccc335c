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

/// An application with an extension device for one kind of commands.
struct Application {
    explicit Application(const Guid& guid, const sim::Chip& chip = sim::kChip130,
                         decltype(sim::HostDescription::settings) settings = {})
        : bed({.chip = chip, .settings = std::move(settings)}) {
        HostExtensionRequest request;
        request.guid = &guid;
        EXPECT_EQ(dx9.Call<CreateExtensionDevice>(request), kOk);
        blit.extension = request.extension;
    }

    sim::SurfaceHandle Surface(uint32_t format, std::byte value) {
        const sim::SurfaceHandle surface = dx9.CreateSurface({.width = 32, .height = 16, .format = format});
        for (size_t plane = 0; plane < (format == sim::kNv12 ? 2 : 1); ++plane)
            for (uint32_t row = 0; row < 16 / (plane + 1); ++row)
                std::ranges::fill(dx9.View(surface).Row(plane, row), plane == 0 ? value : std::byte{128});
        return surface;
    }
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

struct CompositionApplication : Application {
    explicit CompositionApplication(const sim::Chip& chip) : Application(CompositionCommand::kGuid, chip) {}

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

struct ComputeApplication : Application {
    ComputeApplication() : Application(ComputeCommand::kGuid) {}

    template <typename Arguments>
    uint32_t Run(uint32_t command, Arguments& arguments,
                 std::initializer_list<sim::SurfaceHandle> surfaces = {}) {
        ComputeEnvelope envelope{
            .command = command, .arguments = &arguments, .argumentSize = sizeof(arguments)};
        return Send(&envelope, surfaces);
    }
    void* GetGpu() {
        void* gpu = nullptr;
        ComputeDeviceList list{.platform = 1, .type = 4, .entries = 1, .devices = &gpu};
        EXPECT_EQ(Run(list.kCommand, list), kOk);
        EXPECT_EQ(list.status, 0);
        return gpu;
    }
    void Release(uint32_t command, void* object) {
        struct {
            int32_t status = 1;
            void* object = nullptr;
        } arguments;
        arguments.object = object;
        EXPECT_EQ(Run(command, arguments), kOk);
        EXPECT_EQ(arguments.status, 0);
    }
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
        EXPECT_EQ(Run(0x40000, arguments), kOk);
        EXPECT_EQ(status, 0);
        return arguments.context;
    }
};

TEST(ComputeCommand, ListsTheGpu) {
    ComputeApplication app;
    void* const gpu = app.GetGpu();
    EXPECT_NE(gpu, nullptr);
    for (int i = 0; i < 3; ++i) app.Release(0x30002, gpu);  // one time too often
    EXPECT_EQ(app.GetGpu(), gpu);

    struct Case {
        ComputeDeviceList list;
        int32_t status;
    };
    void* found = nullptr;
    uint32_t count = 0;
    for (Case c : {Case{{.platform = 2, .type = 4, .count = &count}, -32},
                   {{.platform = 1, .type = 2, .count = &count}, -31},
                   {{.platform = 1, .type = 4}, -30},
                   {{.platform = 1, .type = 4, .devices = &found}, -30}}) {
        EXPECT_EQ(app.Run(c.list.kCommand, c.list), kOk);
        EXPECT_EQ(c.list.status, c.status);
    }
    ComputeAdapterDeviceList list{.platform = 1, .count = &count};
    EXPECT_EQ(app.Run(list.kCommand, list), kOk);
    EXPECT_EQ(count, 1u);
}

TEST(ComputeCommand, SharesSurfaces) {
    ComputeApplication app;
    void* const context = app.MakeContext();
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, std::byte{50});
    struct Case {
        void* context;
        uint64_t flags;
        uint32_t plane;
        int32_t status;
    };
    for (const auto& [given, flags, plane, wanted] : {Case{context, 1, 0, 0},
                                                      {context, 1, 1, 0},
                                                      {context, 1, 2, -30},
                                                      {context, 0, 0, -1011},
                                                      {nullptr, 1, 0, -34}}) {
        ComputeStatus status{1};
        ComputeSurfaceImage request{.context = given, .flags = flags, .plane = plane, .status = &status};
        EXPECT_EQ(app.Run(request.kCommand, request, {video}), kOk);
        EXPECT_EQ(static_cast<int32_t>(status), wanted);
        EXPECT_EQ(request.image != nullptr, wanted == 0);
        if (request.image) app.Release(0x60004, request.image);
    }
    app.Release(0x40003, context);
}

TEST(ComputeCommand, SaysWhenThereIsNoMemory) {
    ComputeApplication app;
    void* gpu = nullptr;
    uint32_t count = 1;
    ComputeDeviceList list{.platform = 1, .type = 4, .entries = 1, .devices = &gpu, .count = &count};
    {
        const sim::HostScope application;
        const FailingHeap heap(1);
        EXPECT_EQ(app.Run(list.kCommand, list), kOk);
    }
    EXPECT_EQ(list.status, -6);
    EXPECT_EQ(count, 0u);

    void* const context = app.MakeContext();
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, std::byte{50});
    ComputeStatus status{};
    ComputeSurfaceImage request{.context = context, .flags = 1, .status = &status};
    EXPECT_EQ(app.Run(request.kCommand, request, {video}), kOk);  // the library knows the surface now
    app.Release(0x60004, request.image);
    for (size_t nth = 1;; ++nth) {
        const sim::HostScope application;
        const FailingHeap heap(nth);
        EXPECT_EQ(app.Run(request.kCommand, request, {video}), kOk);
        if (!heap.HasFailed()) break;
        EXPECT_EQ(static_cast<int32_t>(status), -5) << nth;
        EXPECT_EQ(request.image, nullptr);
    }
    app.Release(0x60004, request.image);
    app.Release(0x40003, context);
}

TEST(ComputeCommand, RefusesBrokenEnvelopes) {
    ComputeApplication app;
    ComputeEnvelope envelope{.size = 28, .command = ComputeDeviceList::kCommand};
    EXPECT_EQ(app.Send(nullptr), kFailed);
    EXPECT_EQ(app.Send(&envelope), kFailed);
    envelope.size = sizeof(envelope);
    EXPECT_EQ(app.Send(&envelope), kFailed);  // no arguments
    envelope.command = 0x3E80016;
    EXPECT_EQ(app.Send(&envelope), kOk);
}

TEST(CompositionCommand, ShowsStreams) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip146}) {
        CompositionApplication app(chip);
        const sim::SurfaceHandle target = app.Surface(sim::kXrgb8888, std::byte{0}),
                                 video = app.Surface(sim::kNv12, std::byte{235});
        using enum CompositionFunction;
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
        const auto row = app.dx9.View(target).Row(0, 8);
        EXPECT_EQ(row[4 * 8], std::byte{255});
        EXPECT_EQ(row[4 * 24], std::byte{0});
        EXPECT_EQ(app.Run(CompositionFunction{99}, CompositionRequest{}), CompositionResult::Invalid);
        app.call.size = 20;
        app.call.result = CompositionResult::NotSupported;
        EXPECT_EQ(app.Send(&app.call), kOk);
        EXPECT_EQ(app.call.result, CompositionResult::NotSupported) << "ignored";
    }
}

/// Nothing may bleed in from outside the source rectangle, also where it ends with the video, so that compute
/// kernels need no copy.
TEST(CompositionCommand, ShowsNoColorsFromBesideAPart) {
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
        EXPECT_EQ(app.dx9.View(target).Row(0, 8)[0], std::byte{130}) << chip.family;  // blue
    }
}

/// On YUY2, a window at an odd position shares chroma with other pixels. RGB pictures are converted to shared
/// chroma on the way.
TEST(VideoProcessCommand, ShowsNoColorsFromBesideAPart) {
    constexpr uint32_t kBeginsWithRed = 31;  // in ten bits
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142})
        for (const auto& [format, left] :
             {std::pair{sim::kNv12, 32}, {sim::kXrgb8888, 33}, {kBeginsWithRed, 33}}) {
            Application app(CompositionCommand::kGuid, chip);
            const auto make = [&](uint32_t made) {
                return app.dx9.CreateSurface({.width = 64, .height = 16, .format = made});
            };
            const sim::SurfaceHandle video = make(format), target = make(sim::kYuy2);
            const sim::SurfaceView view = app.dx9.View(video);
            const bool hasPlanes = format == sim::kNv12;
            std::ranges::fill(view.bytes, std::byte(hasPlanes ? 128 : 255));
            for (uint32_t y = 0; y < (hasPlanes ? 8 : 16); ++y)
                for (int i = 0; i < (hasPlanes ? left : 4 * left); ++i)
                    view.Row(hasPlanes, y)[size_t(i)] = std::byte(i % 4 < 2 ? 240 : 16);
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
            EXPECT_NEAR(std::to_integer<int>(app.dx9.View(target).Row(0, 8)[1]), 128, 1)
                << chip.family << ", format " << format;
        }
}

/// The source rectangle is a tiny fraction of a pixel high, less than the GPU's numbers can hold.
TEST(CompositionCommand, ShowsALineThatFillsTheWindow) {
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
    streams.views[0][0].source = {0, 6187, 1, 6188};
    streams.views[0][0].destination = {0, -1'000'000, 32, 16};
    ASSERT_EQ(app.Run(CompositionFunction::SetOutput,
                      CompositionOutput{.target = {0, 0, 32, 16}, .surface = 1}, {target}),
              CompositionResult::Ok);
    ASSERT_EQ(app.Run(CompositionFunction::SetStreams, streams, {video}), CompositionResult::Ok);
    EXPECT_EQ(app.Run(CompositionFunction::Blt, CompositionRequest{}), CompositionResult::Ok);
    EXPECT_EQ(app.dx9.View(target).Row(0, 8)[4 * 8], std::byte{130});  // (128 - 16) * 255 / 219
}

TEST(CompositionCommand, TellsWhatItComposes) {
    Application app(CompositionCommand::kGuid);
    CompositionCall call{.function = CompositionFunction::QueryCaps};
    struct {
        std::array<uint32_t, 4> query{16};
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
    EXPECT_GE(record.caps.mostFrames, 30u);
    EXPECT_EQ(record.caps.videoFormats.count, 2u);
    EXPECT_EQ(record.caps.stereoModes.count, 6u);
    record.query[0] = 15;
    EXPECT_EQ(ask(), CompositionResult::Invalid);
    record.query[0] = 16;
    record.caps.size = 1800;
    EXPECT_EQ(ask(), CompositionResult::Invalid);
}

/// On this GPU, only deinterlacing counts as an improvement.
TEST(CompositionCommand, TellsWhetherItImprovesVideos) {
    const struct {
        decltype(sim::HostDescription::settings) settings;
        uint32_t flag;
    } cases[]{{{}, CompositionCaps::kImproves},
              {{{"CmStrategyDecision", "2"}}, CompositionCaps::kImproves},
              {{{"CmMode_Deinterlace", "1"}}, CompositionCaps::kOnlyComposes}};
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

/// After memory ran out, the host drops the frame and begins the next one.
TEST(CompositionCommand, GoesOnAfterMemoryRanOut) {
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
    size_t failed = 0;
    for (bool hasFailed = true; hasFailed;) {
        ASSERT_EQ(app.Run(SetOutput, output, {target}), CompositionResult::Ok) << failed;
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

/// Players drop a refused frame. If it stayed open, no other frame could begin.
TEST(CompositionCommand, GoesOnAfterTheHostDidNotFindItsDevice) {
    for (const int after : {0, 1, 2}) {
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
        const auto show = [&] { return app.Show(window, {0, 0, 32, 16}, streams, {sim::SurfaceHandle{}}); };
        bed.faults.Fail(sim::Callback::DeviceFromHandle, 1, after);
        show();
        bed.faults = {};
        EXPECT_TRUE(show()) << after;
    }
}

TEST(CompositionCommand, ShowsFramesOnTheDisplay) {
    using enum CompositionFunction;
    CompositionApplication app(sim::kChip130);
    const auto queuedFrames = [&] {
        CompositionPresentation answer;
        std::memcpy(&answer, app.call.record.data(), sizeof(answer));
        return answer.queuedFrames;
    };
    struct {
        CompositionOpening opening{.flags = CompositionOpening::kDrawsToOverlay};
        CompositionOpened opened{};
    } open;
    EXPECT_EQ(app.Run(Present, CompositionPresentation{}), CompositionResult::Refused);
    EXPECT_EQ(app.Run(Open, open), CompositionResult::Ok);
    std::memcpy(&open, app.call.record.data(), sizeof(open));
    ASSERT_GE(open.opened.queuedFrames, 1u);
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
    for (int round = 0; round < 4; ++round) {
        for (uint32_t i = 0; i < open.opened.queuedFrames; ++i) {
            EXPECT_EQ(app.Run(SetOutput, output), CompositionResult::Ok);
            EXPECT_EQ(app.Run(SetStreams, streams, {plane}), CompositionResult::Ok);
            EXPECT_EQ(app.Run(Blt, CompositionRequest{}), CompositionResult::Ok);
        }
        EXPECT_EQ(app.Run(SetOutput, output), CompositionResult::NoFreeSurface);
        EXPECT_EQ(app.Run(Present, CompositionPresentation{}), CompositionResult::Ok);
        EXPECT_EQ(queuedFrames(), open.opened.queuedFrames - 1);
        EXPECT_EQ(app.Run(WaitIdle, CompositionRequest{}), CompositionResult::Ok);
        EXPECT_EQ(app.Run(Present, CompositionPresentation{}), CompositionResult::Refused) << "all are shown";
    }
    OverlayShowEscape shown;
    const sim::EscapeCall* const show = app.bed.journal.Last(shown.kCode);
    ASSERT_TRUE(show);
    std::memcpy(&shown, show->input.data(), sizeof(shown));
    EXPECT_EQ(shown.destination.right, 330);
    EXPECT_EQ(std::ranges::count(app.bed.journal.escapes, OverlayFlipEscape::kCode, &sim::EscapeCall::code),
              ptrdiff_t{4 * open.opened.queuedFrames});
}

/// The host's events during playback are applied with the next step of video processing.
TEST(ToolCommands, KnowWhatTheHostTold) {
    for (const Guid& guid : {ShaderTestCommand::kGuid, StabilizationCommand::kGuid}) {
        Application app(guid);
        AdapterCore& adapter = app.dx9.Library()->Adapter();
        adapter.Quality().AddVideoProcessor();
        constexpr uint32_t kStateEvent = 6;
        constexpr std::array<uint32_t, 16> kOn{0, 1};
        app.bed.Entries().PostEvent(app.dx9.Library(), kStateEvent, kOn.data());
        EXPECT_FALSE(adapter.Computer().IsProtected());
        app.Send(nullptr);
        EXPECT_TRUE(adapter.Computer().IsProtected());
        adapter.Quality().RemoveVideoProcessor();
    }
}

TEST(EncodeSupportCommand, TellsWhichVideosAreDecoded) {
    using enum EncodeSupport;
    Application app(EncodeSupportCommand::kGuid);
    /// A capability provider that reports which classes of streams the GPU decodes as the first and as the
    /// second one.
    struct Gpu {
        uint32_t composes;
        std::array<uint32_t, 2> classes;
        uint32_t asked = 0;

        static uint32_t Answer(void* context, uint32_t feature, uint32_t, uint8_t, uint8_t) {
            constexpr uint32_t kComposition = 12;
            Gpu& gpu = *static_cast<Gpu*>(context);
            return feature == kComposition ? gpu.composes : gpu.classes[gpu.asked++];
        }
    };
    struct Case {
        Gpu gpu;
        std::array<EncodeSupport, 6> wanted;
    };
    for (Case c : {Case{{1, {0x1C0, 0x7}}, {Yes, Yes, No, OnlyProgressive, No, No}},
                   {{1, {0xFC0, 0x3F}}, {Yes, Yes, Yes, Yes, No, No}},
                   {{1, {0xFC0, 0xFC0}}, {Yes, Yes, Yes, No, Yes, Yes}},
                   {{1, {0xEC0, 0xFFF}}, {Yes, No, Yes, Yes, No, Yes}},
                   {{0, {0xFFF, 0xFFF}}, {NotAvailable, Yes, Yes, Yes, Yes, Yes}}}) {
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
    app.blit.function = 2;
    EXPECT_EQ(app.Send(&app), kFailed);
}

TEST(EncodeSupportCommand, TellsWhetherThereAreCopies) {
    const auto ask = [](const sim::Chip& chip, const char* isOff) {
        Application app(EncodeSupportCommand::kGuid, chip, {{"ADT_Disable", isOff}});
        app.blit.function = 1;
        EncodeCopySupport answer{.abilities = 0x1000, .formats = 0x1000};
        EXPECT_EQ(app.Send(&answer), kOk);
        return answer;
    };
    // Bits for NV12, YV12 and YUY2. Not all GPUs write YV12.
    const std::pair<sim::Chip, uint32_t> cases[] = {
        {sim::kChip130, 7}, {sim::kChip143, 5}, {sim::kChip146, 5}};
    for (const auto& [chip, formats] : cases) {
        const EncodeCopySupport answer = ask(chip, "0");
        EXPECT_EQ(answer.status, EncodeSupport::Yes);
        EXPECT_EQ(answer.abilities & 3, 3u);
        EXPECT_EQ(answer.formats, formats) << chip.family;
    }
    EXPECT_EQ(ask(sim::kChip130, "0").abilities, 0x403u);
    const EncodeCopySupport none = ask(sim::kChip130, "1");
    EXPECT_EQ(none.status, EncodeSupport::NotAvailable);
    EXPECT_EQ(none.abilities, 0u);
    EXPECT_EQ(none.formats, 1u);
}

/// Another computer's description, without the family of its GPU and the number of its units.
constexpr SystemDescription kOtherComputer{
    .choices = 0x40004002 | 4 << 6,  // noise reduction, adaptive deinterlacing, also on battery
    .memoryKind = {'G', 'D', 'D', 'R', '5'},
    .engineClock = 100000,
    .memoryClock = 125000,
    .desktopWidth = 1920,
    .desktopHeight = 1080,
    .platform = 6 << 4,
    .memorySize = 2ull << 30,
    .memoryWidth = 256,
    .shownBottom = 1080,
    .shownRight = 1920,
    .isInterlaced = 1};

TEST(CapsReportCommand, TellsWhatRunsOnAnotherComputer) {
    constexpr uint32_t kDenoise = 1 << 8, kMethods = 0xFF;
    for (const sim::Chip& chip : {sim::ChipFor(135, 1), sim::kChip146}) {
        Application app(CapsReportCommand::kGuid, chip);
        QualityManager& manager = app.dx9.Library()->Adapter().Quality();
        const uint32_t before = manager.QueryAvailable(VqFeature::Deinterlace);
        SystemDescription system = kOtherComputer;
        system.videoClock = system.decodeClock = 80000;
        system.activeDecoders = 1;
        system.family = 120;
        system.revision = 20;
        system.renderBackends = 8;
        system.computeUnits = 20;
        system.processorCores = 4;
        system.codecs = {2};
        system.widths = {1920};
        system.heights = {1080};
        system.capabilityClass = 50;
        SystemReport report;
        SystemReportRequest request{&system, &report};
        const auto run = [&] { return app.Send(&request, {app.Surface(sim::kNv12, std::byte{50})}); };
        EXPECT_EQ(run(), 1u);
        EXPECT_EQ(report.isRefused, 0u);
        EXPECT_NE(report.supported & kMethods, 0u);
        EXPECT_NE(report.running & kMethods, 0u);
        if (!QualityManager::UsesBandwidthEngine(app.dx9.Library()->Adapter())) {
            EXPECT_NE(report.running & kDenoise, 0u);
            SystemDescription weak = system;
            weak.engineClock = 1000;
            SystemReport poor;
            SystemReportRequest question{&weak, &poor};
            EXPECT_EQ(app.Send(&question), 1u);
            EXPECT_EQ(poor.running & kDenoise, 0u) << "the described GPU is too slow";

            constexpr uint32_t kDetail = 1 << 11;
            const auto runningWith = [&](uint32_t platform) {
                SystemDescription other = system;
                other.furtherChoices = ~0u;
                other.platform |= platform;
                SystemReport there;
                SystemReportRequest another{&other, &there};
                EXPECT_EQ(app.Send(&another), 1u);
                return there.running & (kDenoise | kDetail);
            };
            EXPECT_EQ(runningWith(0), kDenoise);
            EXPECT_EQ(runningWith(1 << 3), kDenoise | kDetail) << "frames are composed";
            EXPECT_EQ(runningWith(1 << 12), 0u) << "a stereo display takes all that the GPU has";
        }
        EXPECT_EQ(report.system.capabilityClass, 50u);

        system.choices = 0;
        system.isInterlaced = 0;
        EXPECT_EQ(run(), 1u);
        EXPECT_EQ(report.running & (kDenoise | kMethods), 0u);
        EXPECT_EQ(manager.QueryAvailable(VqFeature::Deinterlace), before) << "this computer is as it was";

        const std::array<uint32_t, 2> other{1, 8};
        request.system = other.data();
        EXPECT_EQ(run(), 0u);
        EXPECT_EQ(report.isRefused, 1u);
        EXPECT_EQ(report.supported, 0u);
    }
}

/// Packed pictures need more of the GPU's time, so fewer features run at some sizes.
TEST(CapsReportCommand, KnowsTheFormatOfPicturesInAnyMemory) {
    Application app(CapsReportCommand::kGuid, sim::kChip146);
    const auto make = [&](uint32_t format, uint32_t pool) {
        return app.dx9.CreateSurface({.width = 32, .height = 16, .format = format, .pool = pool});
    };
    const sim::SurfaceHandle planes = make(sim::kNv12, 2), packed = make(sim::kYuy2, 2),
                             inSystemMemory = make(sim::kYuy2, 1);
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
        const uint32_t wanted = runningFor(packed);
        EXPECT_EQ(runningFor(inSystemMemory), wanted) << height;
        differs |= runningFor(planes) != wanted;
    }
    EXPECT_TRUE(differs);
}

}  // namespace
}  // namespace mmd::command_devices_test
