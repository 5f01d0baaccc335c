#include "frontend/d3d11/dxx_device.h"

#include <algorithm>
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "encode/newer/settings/h264_properties.h"
#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_decoder.h"
#include "frontend/exclusive_work.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "gpu/video_surface.h"
#include "services/trace.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_encoder.h"
#include "support/composing_application.h"
#include "support/failing_heap.h"
#include "support/main_film.h"
#include "support/small_applications.h"

namespace mmd::dxx_device_test {
namespace {

using Records = sim::Dx11Host::Records;
using sim::Testbed;

constexpr uint32_t kFailed = 0x80004005, kInvalidArgument = 0x80070057;
constexpr uint32_t kDxgiNv12 = 103, kDxgiP010 = 104;  // numbers of these formats in Direct3D 11

/// Decodes the first picture of the video.
template <typename Device>
sim::Frame DecodeFirstPicture(Device& device) {
    sim::ClipPlayer player(device, MainClip());
    EXPECT_EQ(player.DecodeNext(), 0u);
    return player.Read(MainClip().pictures[0]);
}

/// Changes the records to those of an older host, whose tables of callbacks and of entries have fewer bytes.
/// The remaining arguments follow right after the shorter list of callbacks.
void MakeOlder(Records& records, uint32_t callbacks, uint32_t table) {
    constexpr size_t kCallbacks = offsetof(DxxDeviceArgs, callbacks);
    constexpr size_t kRest = offsetof(DxxDeviceArgs, recordA);
    auto* const bytes = reinterpret_cast<std::byte*>(&records.args);
    std::memmove(bytes + kCallbacks + callbacks, bytes + kRest, sizeof(records.args) - kRest);
    records.args.size -= static_cast<uint32_t>(sizeof(DxxRuntimeCallbacks)) - callbacks;
    records.args.callbacks.size = callbacks;
    records.table.size = table;
}

TEST(Direct3D11Device, DecodesWithOlderHostsThatPassFewerCallbacks) {
    struct Age {
        sim::Chip chip;
        uint32_t callbacks, table;  // size of the tables of callbacks and entries, in bytes
    };
    // The sizes on hosts of different ages, from the newest to the oldest.
    for (const Age& age : {Age{sim::kChip130, 368, 1064},
                           {sim::kChip130, 328, 1064},
                           {sim::kChip130, 328, 608},
                           {sim::kChip143, 240, 608}}) {
        SCOPED_TRACE(testing::Message() << age.callbacks << " bytes of callbacks");
        Testbed bed({.chip = age.chip});
        sim::Dx11Device& device =
            bed.OpenDx11([&](Records& records) { MakeOlder(records, age.callbacks, age.table); });
        ASSERT_TRUE(device) << std::hex << device.Result();
        EXPECT_EQ(device.Table().size, age.table);
        EXPECT_TRUE(DecodeFirstPicture(device) == DecodeFirstPicture(bed.OpenDx9()));
    }
}

TEST(Direct3D11Device, CreatesDecodersForExactlyTheFormatsItReports) {
    using Table = DxxFunctionTable;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Testbed bed({.chip = chip});
        sim::Dx11Device& device = bed.OpenDx11();
        for (const uint32_t format : {sim::kNv12, sim::kP010, sim::kYuy2, sim::kArgb8888, sim::kXrgb8888}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << format);
            const DxxDecoderArguments arguments{.description = {.profile = MainClip().stream.profile,
                                                                .width = 320,
                                                                .height = 192,
                                                                .format = sim::DxgiFormatOf(format)},
                                                .config = {}};
            uint32_t isOffered = 0;
            device.Call(&Table::CheckDecoderFormat, &arguments.description.profile,
                        arguments.description.format, &isOffered);
            Ticket decoder = Ticket::None;
            EXPECT_EQ(device.Call(&Table::CreateDecoder, &arguments, &decoder) == 0, isOffered != 0);
            if (decoder != Ticket::None) device.Call(&Table::DestroyDecoder, &decoder);
        }
    }
}

/// A place in the library's source: the number of the file (`SourceFileId`), and the line.
using SourcePlace = std::pair<uint32_t, uint32_t>;

/// Runs applications with all groups of the event log switched on. Returns the places that were logged. The
/// user wants no noise reduction, or the log would say that Direct3D 11 applications haven't allowed it.
std::vector<SourcePlace> PlacesLoggedBy(void (*applications)(Testbed& bed),
                                        const sim::Chip& chip = sim::kChip130) {
    std::vector<SourcePlace> places;
    {
        Testbed bed(
            // "DebugLogLevels" has one hexadecimal digit for each group: F logs all of it.
            {.chip = chip, .settings = {{"DebugLogLevels", std::string(44, 'F')}, {"Denoise_ENABLE", "0"}}});
        bed.Machine().onEvent = [&](const platform::LogEvent& event) {
            constexpr size_t kEntryBytes = 16, kFile = 8, kLine = 12;  // size, and offsets in an entry
            for (size_t at = 0; at < event.data.size(); at += kEntryBytes)
                places.emplace_back(sim::ReadU32(event.data, at + kFile),
                                    sim::ReadU32(event.data, at + kLine));
        };
        applications(bed);
    }  // the log is complete once the library has been closed
    return places;
}

/// Plays a video in a window.
template <typename Device>
void PlayVideo(Device& device) {
    sim::ClipPlayer player(device, MainClip());
    const VideoWindow window(device);
    while (player.HasNext()) {
        const sim::SurfaceHandle picture = player.NextTarget();
        EXPECT_EQ(player.DecodeNext(), 0u);
        EXPECT_EQ(window.Show(picture), 0u);
        player.Decoder().TakeReports();
    }
}

constexpr uint32_t kSize = 128;  // width and height of recorded and composed pictures

void RecordWithFirstEngine(Testbed& bed) {
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kSize, .height = kSize});
    sim::VideoEncoder encoder(device, {.width = kSize, .height = kSize});
    for (int i = 0; i < 3; ++i) EXPECT_EQ(encoder.Encode(picture), 0u);
    EXPECT_EQ(encoder.Finish(), 0u);
    EXPECT_FALSE(encoder.Take().empty());
    EXPECT_TRUE(encoder.Take().empty()) << "everything was taken before";
}

void RecordWithNewerEngine(Testbed& bed) {
    using Property = H264Property;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kSize, .height = kSize});
    sim::PropertyEncoder encoder(device, sim::PropertyEncoder::Interface::H264);
    EXPECT_EQ(encoder.Set(Property::kWidth, kSize), 0u);
    EXPECT_EQ(encoder.Set(Property::kHeight, kSize), 0u);
    EXPECT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(encoder.SetSurface(Property::kInputPicture, picture), 0u);
        EXPECT_EQ(encoder.Encode(), 0u);
    }
    // Take all encoded pictures, of which there must be at least one.
    EXPECT_TRUE(encoder.Poll());
    while (encoder.Poll()) {
    }
}

/// Composes a video and a graphics layer.
void ComposeWithDx11(Testbed& bed) {
    sim::Dx11Device& device = bed.OpenDx11();
    const auto create = [&](uint32_t format) {
        return device.CreateSurface({.width = kSize, .height = kSize, .format = format});
    };
    sim::StreamComposer composer(device, {.inputWidth = kSize, .inputHeight = kSize});
    const Ticket* const video = composer.Input(create(sim::kNv12));
    const Ticket* const text = composer.Input(create(sim::kArgb8888));
    EXPECT_EQ(composer.Blit(composer.Output(create(sim::kArgb8888)), {video, text}), 0u);
}

void ComposeWithDx9(Testbed& bed) {
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle video = device.CreateSurface({.width = kSize, .height = kSize}),
                             window = device.CreateSurface(
                                 {.width = kSize, .height = kSize, .format = sim::kXrgb8888});
    constexpr CompositionRect kAll{0, 0, kSize, kSize};
    CompositionStreams streams;
    streams.count = 1;
    streams.views[0][0].surface = 1;  // the first one that comes with the call
    streams.views[0][0].source = streams.views[0][0].destination = kAll;
    ComposingApplication application(device);
    EXPECT_TRUE(application.Open());
    EXPECT_TRUE(application.Show(window, kAll, streams, {video}));
}

/// The event log is for problems only: users who look for one mustn't find lines that mean nothing.
TEST(DriverEventLog, StaysEmptyWhenPlaybackEncodingAndComposingSucceed) {
    struct Case {
        const char* name;
        sim::Chip chip;
        void (*applications)(Testbed& bed);
    };
    const Case cases[] = {
        {"video with Direct3D 9", sim::kChip130, [](Testbed& bed) { PlayVideo(bed.OpenDx9()); }},
        {"video with Direct3D 11", sim::kChip130, [](Testbed& bed) { PlayVideo(bed.OpenDx11()); }},
        {"recording with the first encode engine", sim::kChip130, RecordWithFirstEngine},
        {"recording with a newer encode engine", sim::kChip146, RecordWithNewerEngine},
        {"composed frame with Direct3D 9", sim::kChip130, ComposeWithDx9},
        {"composed frame with Direct3D 11", sim::kChip130, ComposeWithDx11},
    };
    for (const Case& ordinary : cases) {
        SCOPED_TRACE(ordinary.name);
        EXPECT_THAT(PlacesLoggedBy(ordinary.applications, ordinary.chip), testing::IsEmpty());
    }
}

/// Players query whether the video can be decoded, and give up if it can't. Some query many sizes.
TEST(DriverEventLog, GetsOneEntryWhenAVideoIsTooWideToDecode) {
    constexpr uint32_t kTooWide = 20'000;
    const auto dx9 = [](Testbed& bed) {
        EXPECT_FALSE(sim::VideoDecoder(bed.OpenDx9(), MainClip().stream, kTooWide, 64));
    };
    const auto dx11 = [](Testbed& bed) {
        EXPECT_FALSE(sim::VideoDecoder(bed.OpenDx11(), MainClip().stream, kTooWide, 64));
    };
    const auto manySizes = [](Testbed& bed) {
        sim::Dx11Device& device = bed.OpenDx11();
        for (uint32_t width = kTooWide; width < kTooWide + 10; ++width) {
            const DxxDecoderDescription description{.profile = profile::kH264, .width = width, .height = 64};
            uint32_t configs = 1;
            device.Call(&DxxFunctionTable::GetDecoderConfigCount, &description, &configs);
            EXPECT_EQ(configs, 0u);
        }
    };
    EXPECT_THAT(PlacesLoggedBy(dx9), testing::SizeIs(1)) << "Direct3D 9";
    EXPECT_THAT(PlacesLoggedBy(dx11), testing::SizeIs(1)) << "Direct3D 11";
    EXPECT_THAT(PlacesLoggedBy(manySizes), testing::SizeIs(1)) << "Direct3D 11, many sizes";
}

/// Users who look for the cause of a refusal find the source file that refused.
TEST(DriverEventLog, NamesTheSourceFileThatRefusedARequest) {
    using sim::PropertyEncoder;
    // GPUs by family and revision.
    constexpr sim::Chip kUnknown = sim::ChipFor(110, 70), kWithoutEncoder = sim::ChipFor(143, 70);
    struct Case {
        const char* name;
        const char* file;  // that must be logged
        sim::Chip chip;
        void (*refuse)(Testbed& bed);  // makes a request that the library refuses
    };
    const Case cases[] = {
        {"unknown GPU with Direct3D 9", "src/gpu/gpu_variant.cpp", kUnknown,
         [](Testbed& bed) { EXPECT_FALSE(bed.OpenAdapter()); }},
        {"unknown GPU with Direct3D 11", "src/gpu/gpu_variant.cpp", kUnknown,
         [](Testbed& bed) { EXPECT_FALSE(bed.OpenDx11()); }},
        {"decoder for a video that is too wide, with Direct3D 9", "src/frontend/d3d9/dx9_decoder.cpp",
         sim::kChip130,
         [](Testbed& bed) {
             const HostDecodeConfig config;
             HostDecodeDeviceRequest request{
                 .profile = &profile::kH264, .width = 20'000, .height = 64, .config = &config};
             EXPECT_EQ(bed.OpenDx9().Call<DeviceEntry::CreateDecodeDevice>(request), kFailed);
         }},
        {"decoder for a video that is too wide, with Direct3D 11", "src/frontend/d3d11/dxx_decoder.cpp",
         sim::kChip130,
         [](Testbed& bed) {
             const DxxDecoderArguments arguments{
                 .description = {.profile = profile::kH264, .width = 20'000, .height = 64}, .config = {}};
             Ticket decoder = Ticket::None;
             EXPECT_EQ(bed.OpenDx11().Call(&DxxFunctionTable::CreateDecoder, &arguments, &decoder), kFailed);
         }},
        {"frame without a picture, with Direct3D 9", "src/frontend/d3d9/video_process_command.cpp",
         sim::kChip130,
         [](Testbed& bed) { EXPECT_NE(VideoWindow(bed.OpenDx9()).Show(sim::SurfaceHandle()), 0u); }},
        {"frame for a window whose memory the host doesn't describe, with Direct3D 9",
         "src/frontend/d3d9/video_process_command.cpp", sim::kChip130,
         [](Testbed& bed) {
             sim::Dx9Device& device = bed.OpenDx9();
             const VideoWindow window(device);
             const sim::SurfaceHandle picture = device.CreateSurface({.width = kSize, .height = kSize});
             bed.faults.Fail(sim::Callback::QueryAllocationInfo);
             EXPECT_NE(window.Show(picture), 0u);
         }},
        {"unknown encoder with Direct3D 9", "src/frontend/d3d9/command_devices.cpp", sim::kChip130,
         [](Testbed& bed) { EXPECT_FALSE(sim::EncoderChannel(bed.OpenDx9(), /*interfaceId=*/0)); }},
        {"unknown encoder with Direct3D 11", "src/frontend/d3d11/dxx_command.cpp", sim::kChip130,
         [](Testbed& bed) { EXPECT_FALSE(sim::EncoderChannel(bed.OpenDx11(), /*interfaceId=*/0)); }},
        {"encoder that the GPU lacks", "src/encode/newer/commands/codec_handler.cpp", kWithoutEncoder,
         [](Testbed& bed) {
             EXPECT_FALSE(PropertyEncoder(bed.OpenDx11(), PropertyEncoder::Interface::Hevc));
         }},
    };
    for (const Case& refused : cases) {
        SCOPED_TRACE(refused.name);
        EXPECT_THAT(PlacesLoggedBy(refused.refuse, refused.chip),
                    testing::Contains(testing::Key(SourceFileId(refused.file))));
    }
}

TEST(Direct3D11Device, IgnoresTheCallbackTableSizeWhenTheArgumentsHaveFullSize) {
    Testbed bed;
    EXPECT_TRUE(bed.OpenDx11([](Records& records) { records.args.callbacks.size = 0; }));
}

TEST(Direct3D11Device, RefusesCreationArgumentsWithWrongSizesOrMissingRecords) {
    struct Case {
        const char* name;
        void (*spoil)(Records& records);  // changes valid arguments
        uint32_t result;
    };
    // The arguments contain the table of callbacks, and both begin with their size in bytes. The table's size
    // counts only if the arguments differ in size from the library's record of them, so `--r.args.size`.
    const Case cases[] = {
        {"no size of the callbacks", [](Records& r) { r.args.size = 35; }, kInvalidArgument},
        {"shorter than its callbacks", [](Records& r) { r.args.size = 300; }, kInvalidArgument},
        {"callbacks of 4 GiB", [](Records& r) { --r.args.size, r.args.callbacks.size = ~0u; },
         kInvalidArgument},
        {"callbacks without their size", [](Records& r) { --r.args.size, r.args.callbacks.size = 0; },
         kInvalidArgument},
        {"no second record of the GPU", [](Records& r) { r.args.recordB = nullptr; }, kFailed},
    };
    Testbed bed;
    for (const Case& spoiled : cases) {
        sim::Dx11Device& device = bed.OpenDx11(spoiled.spoil);
        EXPECT_FALSE(device);
        EXPECT_EQ(device.Result(), spoiled.result) << spoiled.name;
    }
    EXPECT_EQ(MmdDxxCreateDevice(nullptr, nullptr), kFailed);
}

TEST(Direct3D11Device, RequiresEachOfTheFirstTwentyHostCallbacksButNoOthers) {
    constexpr size_t kFirst = 8, kOptional = 168, kEnd = 368;  // offsets in the table of callbacks
    for (size_t offset = kFirst; offset < kEnd; offset += sizeof(void*)) {
        const auto missing = static_cast<sim::Callback>(sim::kDxxCallbacks + offset);
        SCOPED_TRACE(sim::NameOf(missing));
        Testbed bed({.chip = sim::kChip143, .faults = sim::FaultPlan().Without(missing)});
        sim::Dx11Device& device = bed.OpenDx11();
        if (offset < kOptional) {
            EXPECT_EQ(device.Result(), kInvalidArgument);
        } else {
            sim::ClipPlayer player(device, MainClip());
            EXPECT_EQ(player.DecodeNext(), 0u);
        }
    }
}

TEST(Direct3D11Decoder, WritesOnlyTheChosenSliceOfATextureArray) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        Testbed bed({.chip = chip});
        sim::Dx11Device& device = bed.OpenDx11();
        const sim::Clip::Picture& picture = MainClip().pictures[0];
        const sim::SurfaceHandle targets = device.CreateSurface(
            {.width = picture.width, .height = picture.height, .use = sim::Use::DecodeTarget, .count = 3});
        sim::VideoDecoder decoder(device, MainClip().stream, picture.width, picture.height);
        const auto show = [&](uint32_t slice) {
            return ReadFrame(device.View({targets.resource, slice}), picture.shownWidth, picture.shownHeight);
        };
        const sim::Frame untouched = show(1);
        ASSERT_EQ(decoder.Decode({targets.resource, 2}, picture.buffers), 0u);
        const sim::Frame expected = DecodeFirstPicture(device);
        EXPECT_TRUE(show(2) == expected);
        EXPECT_TRUE(show(1) == untouched);
        EXPECT_EQ(decoder.Begin({targets.resource, 3}), kFailed) << "no such slice";
        ASSERT_EQ(decoder.Decode({targets.resource, 0}, picture.buffers), 0u);
        EXPECT_TRUE(show(0) == expected);
    }
}

/// An underlay is a display plane below the desktop. Direct3D 11 hosts choose the layout of its surfaces, and
/// on GPUs of family 135, the decoder once expected another one: each of their three variants is tested.
TEST(Direct3D11Decoder, DecodesIntoSurfacesForDisplayUnderlays) {
    for (const sim::Chip& chip :
         {sim::kChip130, sim::ChipFor(135, /*revision=*/1), sim::ChipFor(135, /*revision=*/33), sim::kChip135,
          sim::kChip141, sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        Testbed bed({.chip = chip});
        sim::Dx11Device& device = bed.OpenDx11();
        const sim::Clip::Picture& picture = MainClip().pictures[0];
        const sim::SurfaceHandle target = device.CreateSurface({.width = picture.width,
                                                                .height = picture.height,
                                                                .use = sim::Use::DecodeTarget,
                                                                .isForUnderlay = true});
        {
            sim::VideoDecoder decoder(device, MainClip().stream, picture.width, picture.height);
            EXPECT_EQ(decoder.Decode(target, picture.buffers), 0u);
        }
        EXPECT_TRUE(ReadFrame(device.View(target), picture.shownWidth, picture.shownHeight) ==
                    DecodeFirstPicture(device));
        device.DestroySurface(target);
    }
}

TEST(Direct3D11Decoder, FillsTheTargetWithBlackWhenAPictureHasNoSliceData) {
    Testbed bed;
    sim::ClipPlayer player(bed.OpenDx11(), MainClip());
    const sim::SurfaceHandle target = player.NextTarget();
    const sim::PictureBuffers parameters{player.Next().buffers[0]};  // without the slices' buffers
    EXPECT_EQ(player.Decoder().Decode(target, parameters), 0u);
    const sim::Frame shown = player.Read(MainClip().pictures[0]);
    const auto isFilled = [](const auto& plane, uint16_t value) {
        return !plane.empty() && std::ranges::count(plane, value) == std::ssize(plane);
    };
    // Black: a luma of 0, and neutral chroma.
    EXPECT_TRUE(isFilled(shown.planes[0], 0));
    EXPECT_TRUE(isFilled(shown.planes[1], 128) && isFilled(shown.planes[2], 128));
}

/// Direct3D 11 hosts get reports for all codecs, while Direct3D 9 hosts ask for fewer.
TEST(Direct3D11Decoder, ReportsTheStatusOfDecodedMpeg4Pictures) {
    Testbed bed;
    sim::Clip clip = sim::OpenClip("mpeg4_main.m4v");
    clip.stream.report = {.bytes = 12, .surface = 2, .status = 8};  // size of a report, and offsets in it
    sim::ClipPlayer player(bed.OpenDx11(), clip);
    const uint32_t number = player.NextNumber();
    ASSERT_EQ(player.DecodeNext(), 0u);
    const std::vector<sim::PictureReport> reports = player.Decoder().TakeReports();
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0], (sim::PictureReport{.number = number}));
}

TEST(GpuBuffer, IsWrittenAtItsNewAddressAfterADiscardingLock) {
    Testbed bed;
    GpuDevice& device = *bed.OpenDx11().Library();
    OwnedSurface buffer;
    ASSERT_EQ(CreateSurface(device, buffer, 256, 1, SurfaceFormat::X8, kWrittenByCpu), Status::Ok);
    const auto writeByGpu = [&](uint32_t value) {
        const auto writer = device.MainWriter();
        const HwSurface& plane = *buffer->MainPlane();
        writer->BeginCommands(/*dwords=*/500, /*wantPreamble=*/false);
        writer->WriteWriteData(plane.allocation, plane.GetGpuAddress(), std::array{value});
        writer->EndCommands();
        writer->SubmitCommitted();
    };
    // While the GPU is held, the first value isn't written yet. So a lock that discards the contents gets
    // other memory.
    bed.gpu.Hold();
    writeByGpu(1);
    const uint64_t before = buffer->MainPlane()->GetGpuAddress();
    ASSERT_EQ(buffer->Lock(VideoSurface::kDiscard), Status::Ok) << "without waiting";
    EXPECT_NE(buffer->MainPlane()->GetGpuAddress(), before);
    // The old value must not arrive in the new memory, but the next one must.
    std::memset(buffer->MainPlane()->cpuAddress, 0, 256);
    buffer->Unlock();
    writeByGpu(2);
    ASSERT_EQ(buffer->Lock(0), Status::Ok);
    uint32_t value = 0;
    std::memcpy(&value, buffer->MainPlane()->cpuAddress, sizeof(value));
    EXPECT_EQ(value, 2u);
    buffer->Unlock();
}

TEST(Direct3D11Device, DecodesCorrectlyWhileOtherThreadsOpenAndCloseDevices) {
    Testbed bed({.chip = sim::kChip143});
    const sim::Frame expected = DecodeFirstPicture(bed.OpenDx9());
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 3; ++round) {
                sim::Dx11Device& device = bed.OpenDx11();
                EXPECT_TRUE(DecodeFirstPicture(device) == expected);
                bed.CloseDx11(device);
            }
        });
    }
    EXPECT_TRUE(DecodeFirstPicture(bed.OpenDx9()) == expected);
    for (std::thread& thread : threads) thread.join();
}

/// `ExclusiveWork` stands for another thread that creates an encoder. A decoder that ends meanwhile must not
/// count as work for which later decoders wait.
TEST(Direct3D11Device, DoesNotWaitForADecoderThatWasDestroyedDuringOtherWork) {
    Testbed bed;
    DxxDevice& device = *bed.OpenDx11().Library();
    auto decoder = std::make_unique<DxxDecoder>(device);
    {
        const ExclusiveWork work(device, NoticeKind::DecodeDevice);
        decoder.reset();
    }
    // Returns false if there is still other work after the time limit.
    EXPECT_TRUE(device.WaitForOtherWork(NoticeKind::DecodeDevice, /*limit=*/platform::ms(0)));
}

/// Games create the surfaces of their pictures on several threads.
TEST(Direct3DDevices, CreateAndDestroySurfacesOnFourThreadsAtOnce) {
    Testbed bed;
    const auto load = [](auto& device) {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&device] {
                for (int round = 0; round < 50; ++round) {
                    const auto kept = device.CreateSurface({.width = 16, .height = 16});
                    const auto other = device.CreateSurface({.width = 16, .height = 16});
                    EXPECT_TRUE(kept && other);
                    device.DestroySurface(other);
                }
            });
        }
    };
    load(bed.OpenDx9());
    load(bed.OpenDx11());
}

/// The library creates the decoder on a thread of its own. If memory is missing there, that thread must not
/// submit the host's pending commands.
TEST(Direct3D11Decoder, SubmitsNoCommandsOnItsOwnThreadWhenMemoryIsShort) {
    // Which allocation fails. If it's the second one, the library also releases the first.
    for (const int missing : {1, 2}) {
        Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        const auto writer = device.Library()->MainWriter();
        // A command that stays pending, so that a submission would be noticed.
        writer->BeginCommands(/*dwords=*/500, /*wantPreamble=*/false);
        writer->WriteNop();
        writer->EndCommands();
        bed.faults.FailAllocation(missing);
        const DxxDecoderArguments arguments{
            .description = {.profile = MainClip().stream.profile, .width = 64, .height = 64}, .config = {}};
        Ticket decoder = Ticket::None;
        EXPECT_EQ(device.Call(&DxxFunctionTable::CreateDecoder, &arguments, &decoder), 0u);
        device.Call(&DxxFunctionTable::DestroyDecoder, &decoder);
        for (const sim::HostCall& call : bed.journal.calls) {
            EXPECT_TRUE(call.callback != sim::Callback::DxxReleaseCommandBuffer ||
                        call.thread == std::this_thread::get_id())
                << "allocation " << missing;
        }
    }
}

/// A call was reported as refused, but the host runs its commands later. The engine must not get the
/// beginning or end of a stream twice.
TEST(Direct3D11Decoder, BeginsAndEndsEachStreamOnceWhenTheHostDefersCommands) {
    constexpr int kBothTries = 2;  // the library asks a second time after a refusal
    // The second clip restarts its stream with the first picture.
    for (const char* const name : {"mpeg2_interlaced.m2v", "h264_references.h264"}) {
        const sim::Clip film = sim::OpenClip(name);
        for (int nth = 0; nth < 8; ++nth) {  // successful submissions before the one that is refused
            SCOPED_TRACE(testing::Message() << name << ", submission " << nth);
            Testbed bed;
            sim::Dx11Device& device = bed.OpenDx11();
            {
                sim::ClipPlayer player(device, film);
                bed.faults.Fail(sim::Callback::DxxReleaseCommandBuffer, kBothTries, nth);
                for (int picture = 0; picture < 4; ++picture) player.DecodeNext();
                bed.faults = {};
                EXPECT_EQ(player.DecodeNext(), 0u);
            }
            for (const auto& fault : bed.gpu.TakeFaults()) ADD_FAILURE() << fault.detail;
        }
    }
}

/// The host keeps targets in GPU memory from `DxxMakeResident` to `DxxEvict`. Each allocation fails once.
TEST(Direct3D11Decoder, EvictsItsTargetsWhenAnAllocationFails) {
    sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    film.stream.format = sim::kNv12;  // from 4:2:2, which needs a conversion
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        // Create the decoder on this thread, where allocations fail.
        Testbed bed({.settings = {{"EnableMTDecoder", "0"}}});
        sim::ClipPlayer player(bed.OpenDx11(), film);
        {
            const sim::HostScope application;  // its own allocations don't fail
            const FailingHeap heap(nth);
            player.DecodeNext();
            hasFailed = heap.HasFailed();
        }
        EXPECT_EQ(bed.journal.Count(sim::Callback::DxxMakeResident),
                  bed.journal.Count(sim::Callback::DxxEvict))
            << "allocation " << nth;
    }
}

TEST(Direct3D11Decoder, DownscalesPicturesToHalfSizeWhileDecoding) {
    Testbed bed({.chip = sim::kChip143});
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::Frame whole = DecodeFirstPicture(device);
    const sim::Clip::Picture& picture = MainClip().pictures[0];
    const uint32_t width = picture.width / 2, height = picture.height / 2;
    const sim::SurfaceHandle target =
        device.CreateSurface({.width = width, .height = height, .use = sim::Use::DecodeTarget});
    sim::VideoDecoder decoder(device, MainClip().stream, picture.width, picture.height);
    const Ticket handle{decoder.Handle()};
    const DxxOutputDescription half{.width = width, .height = height, .format = kDxgiNv12};
    const auto request = [&](uint32_t colorSpace) {
        return device.Call(&DxxFunctionTable::SetDecoderOutputFormat, &handle, nullptr, &half, colorSpace);
    };
    constexpr uint32_t kBt709 = 0, kBt2020 = 10;  // colour spaces
    EXPECT_EQ(request(kBt2020), kFailed) << "decoders don't support this colour space";
    EXPECT_EQ(device.Table().SetDecoderOutputFormat(nullptr, &handle, nullptr, &half, kBt709), kFailed)
        << "without a device";
    ASSERT_EQ(request(kBt709), 0u);
    ASSERT_EQ(decoder.Decode(target, picture.buffers), 0u);
    const sim::Frame small = ReadFrame(device.View(target), whole.width / 2, whole.height / 2);

    // Each sample is the mean of four. Every seventh line is checked, which saves time.
    for (uint32_t y = 0; y < small.height; y += 7) {
        for (uint32_t x = 0; x < small.width; ++x) {
            const uint16_t* const source = &whole.planes[0][2 * y * whole.width + 2 * x];
            const int mean = (source[0] + source[1] + source[whole.width] + source[whole.width + 1] + 2) / 4;
            ASSERT_NEAR(small.planes[0][y * small.width + x], mean, 1) << x << ", " << y;
        }
    }
}

TEST(Direct3D11Decoder, AcceptsExactlyTheOutputFormatsItReportsAsSupported) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        for (const char* name : {"h264_main.h264", "hevc_main10.hevc", "vp9_ten_bits.vp9"}) {
            Testbed bed({.chip = chip});
            sim::Dx11Device& device = bed.OpenDx11();
            const sim::Clip film = sim::OpenClip(name);
            if (!sim::IsOffered(device, film.stream)) continue;
            const uint32_t width = film.pictures[0].width, height = film.pictures[0].height;
            const DxxDecoderDescription input{film.stream.profile, width, height,
                                              sim::DxgiFormatOf(film.stream.format)};
            // One query says whether the decoder downscales at all, and another one whether it writes a
            // certain size and format. Both must agree with what it accepts.
            DxxScalingQuery scaling{.profile = input.profile, .width = width, .height = height};
            device.Call(&DxxFunctionTable::GetDecoderCaps, scaling.kKind, uint32_t{sizeof(scaling)},
                        static_cast<void*>(&scaling));
            for (const uint32_t divisor : {1u, 2u}) {  // full size, and half size
                for (const uint32_t format : {kDxgiNv12, kDxgiP010}) {
                    SCOPED_TRACE(testing::Message() << chip.family << ' ' << name << ", size 1/" << divisor
                                                    << ", format " << format);
                    const DxxOutputDescription output{
                        .width = width / divisor, .height = height / divisor, .format = format};
                    DxxConversionQuery query{.input = &input, .output = &output};
                    device.Call(&DxxFunctionTable::GetDecoderCaps, query.kKind, uint32_t{sizeof(query)},
                                static_cast<void*>(&query));
                    sim::VideoDecoder decoder(device, film.stream, width, height);
                    const Ticket handle{decoder.Handle()};
                    const uint32_t result =
                        device.Call(&DxxFunctionTable::SetDecoderOutputFormat, &handle, nullptr, &output,
                                    /*colorSpace=*/0u);
                    EXPECT_EQ(query.isSupported, result == 0);
                    if (divisor == 2 && format == input.format) {
                        EXPECT_EQ(scaling.flags & DxxScalingQuery::kScales, result == 0 ? 1u : 0u);
                    }
                }
            }
        }
    }
}

/// Applications ask which output suits a film before they set it. Hosts pass these queries on by number, so
/// the numbers are literals here.
TEST(Direct3D11Decoder, RecommendsHalfSizeAndEightBitsForLargeTenBitFilms) {
    Testbed bed({.chip = sim::kChip135});  // it can only halve pictures
    sim::Dx11Device& device = bed.OpenDx11();
    const auto ask = [&device](uint32_t kind, auto& query) {
        device.Call(&DxxFunctionTable::GetDecoderCaps, kind, uint32_t{sizeof(query)},
                    static_cast<void*>(&query));
    };
    constexpr uint32_t kHdr10 = 13;  // colour space
    const DxxDecoderDescription film{profile::kHevcMain10, 3840, 2160, kDxgiP010};
    DxxOutputDescription output;
    DxxRecommendedOutput recommended{.input = &film, .colorSpace = kHdr10, .output = &output};
    ask(3, recommended);
    EXPECT_EQ(output.width, 1920u);
    EXPECT_EQ(output.height, 1080u);
    EXPECT_EQ(output.format, kDxgiNv12);
    EXPECT_EQ(recommended.outputColorSpace, kHdr10);

    // The other queries agree with that.
    DxxConversionQuery conversion{.input = &film, .output = &output};
    ask(2, conversion);
    EXPECT_EQ(conversion.isSupported, 1u);
    DxxScalingQuery scaling{.profile = film.profile, .width = film.width, .height = film.height};
    ask(4, scaling);
    EXPECT_EQ(scaling.flags, DxxScalingQuery::kScales | DxxScalingQuery::kInRealTime);
    for (const uint32_t format : {kDxgiNv12, sim::DxgiFormatOf(sim::kArgb8888)}) {
        DxxOutputFormatQuery written{.profile = film.profile, .format = format};
        ask(5, written);
        EXPECT_EQ(written.isSupported, format == kDxgiNv12 ? 1u : 0u) << format;
    }
}

TEST(Direct3D11Decoder, ConvertsTenBitHevcToNv12ByDroppingTheTwoLowestBits) {
    const sim::Clip film = sim::OpenClip("hevc_main10.hevc");
    const sim::Clip::Picture& picture = film.pictures[0];
    Testbed bed({.chip = sim::kChip143});
    sim::Dx11Device& device = bed.OpenDx11();
    const auto decode = [&](uint32_t format, uint32_t dxgi) {
        // The picture covers the upper half of the target.
        const sim::SurfaceHandle target = device.CreateSurface({.width = picture.width,
                                                                .height = 2 * picture.height,
                                                                .format = format,
                                                                .use = sim::Use::DecodeTarget});
        sim::VideoDecoder decoder(device, film.stream, picture.width, picture.height);
        const Ticket handle{decoder.Handle()};
        const DxxOutputDescription output{.width = picture.width, .height = picture.height, .format = dxgi};
        EXPECT_EQ(device.Call(&DxxFunctionTable::SetDecoderOutputFormat, &handle, nullptr, &output,
                              /*colorSpace=*/0u),
                  0u);
        EXPECT_EQ(decoder.Decode(target, picture.buffers), 0u);
        return ReadFrame(device.View(target), picture.width, picture.height);
    };
    sim::Frame expected = decode(sim::kP010, kDxgiP010);
    for (auto& plane : expected.planes) {
        for (uint16_t& sample : plane) sample >>= 2;
    }
    EXPECT_TRUE(decode(sim::Fourcc("NV12"), kDxgiNv12) == expected);
}

/// A conversion draws, and draws need the GPU address of their commands. If the host doesn't return it, the
/// picture is refused, and the commands that were written so far must not run after their surfaces are
/// released.
TEST(Direct3D11Decoder, FailsToConvertPicturesWhenTheHostHidesTheCommandAddress) {
    sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    film.stream.format = sim::kNv12;  // from 4:2:2, which needs a conversion
    Testbed bed({.chip = sim::kChip130});
    bed.faults.Without(sim::Callback::DxxQueryContext);
    {
        sim::ClipPlayer player(bed.OpenDx11(), film);
        while (player.HasNext()) EXPECT_NE(player.DecodeNext(), 0u);
    }
    // The surfaces are gone. If commands were left, the GPU would run them now, and report a fault.
    bed.OpenDx11();
}

TEST(Direct3D11Decoder, FailsToConvertAPictureThatTheHostCannotMakeResident) {
    sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    film.stream.format = sim::kNv12;  // from 4:2:2, which needs a conversion
    constexpr int kBothTries = 2;     // the library asks a second time after a refusal
    // The library makes the target resident first for the decode engine, and then for graphics.
    for (const int engine : {0, 1}) {
        Testbed bed;
        sim::ClipPlayer player(bed.OpenDx11(), film);
        bed.faults.Fail(sim::Callback::DxxMakeResident, kBothTries, /*after=*/engine);
        EXPECT_NE(player.DecodeNext(), 0u) << engine;
        EXPECT_EQ(player.DecodeNext(), 0u) << engine;
    }
}

TEST(Direct3D11Device, LeavesLockingOfRgbSurfacesToTheHost) {
    Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle surface =
        device.CreateSurface({.width = 16, .height = 16, .format = sim::kArgb8888});
    const DxxLockArguments lock{.resource = *device.PlaceOf(surface.resource)};
    DxxLockedMemory memory;
    const size_t before = bed.journal.calls.size();
    constexpr uint32_t kLeftToHost = 1;
    EXPECT_EQ(device.Call(&DxxFunctionTable::LockResource, &lock, &memory), kLeftToHost);
    EXPECT_EQ(device.Call(&DxxFunctionTable::UnlockResource, &lock), kLeftToHost);
    EXPECT_EQ(bed.journal.calls.size(), before) << "the library called the host";
}

/// With several streams, video processors choose their features by the decoded one, so converted pictures
/// must count as decoded.
TEST(Direct3D11Decoder, MarksConvertedPicturesAsDecoded) {
    sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    film.stream.format = sim::kNv12;  // from 4:2:2, which needs a conversion
    Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    sim::ClipPlayer player(device, film);
    VideoSurface& target = *FindAt<DxxVideoSurface>(device.PlaceOf(player.NextTarget().resource));
    EXPECT_FALSE(PictureFlags(target).isDecoded);
    EXPECT_EQ(player.DecodeNext(), 0u);
    EXPECT_TRUE(PictureFlags(target).isDecoded);
}

TEST(Direct3D11Decoder, DrawsDebugTextOnPicturesWhenTheVisualizerSettingIsOn) {
    const auto decode = [](const char* isWanted) {
        Testbed bed({.chip = sim::kChip143, .settings = {{"EnableVisualizer", isWanted}}});
        return DecodeFirstPicture(bed.OpenDx11());
    };
    const sim::Frame plain = decode("0"), described = decode("1");
    constexpr uint32_t kFirstRow = 50, kEndRow = 71;  // rows of luma that the text covers
    bool hasText = false;
    for (uint32_t y = 0; y < plain.height; ++y) {
        const auto row = [&](const sim::Frame& frame) {
            const auto* const first = &frame.planes[0][y * frame.width];
            return std::vector(first, first + frame.width);
        };
        const bool isChanged = row(plain) != row(described);
        EXPECT_FALSE(isChanged && (y < kFirstRow || y >= kEndRow)) << y;
        hasText |= isChanged;
    }
    EXPECT_TRUE(hasText);
    EXPECT_EQ(plain.planes[1], described.planes[1]) << "the text has no colour";
}

}  // namespace
}  // namespace mmd::dxx_device_test
