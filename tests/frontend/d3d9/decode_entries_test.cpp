#include <cstdlib>
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "decode/codecs/codec_profiles.h"
#include "frontend/d3d9/dx9_decoder.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/entries.h"
#include "frontend/host_result.h"
#include "mmd/caps_records.h"
#include "module/device_base.h"
#include "module/object_registry.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/frame.h"
#include "simulator/player/plain_decode.h"
#include "support/failing_heap.h"

namespace mmd::decode_entries_test {
namespace {

using namespace host_result;
using enum DeviceEntry;
using sim::Testbed;

constexpr HostDecodeConfig kConfig{};

HostDecodeDeviceRequest RequestFor(const Guid& profile, uint32_t width = 320, uint32_t height = 240) {
    return {.profile = &profile, .width = width, .height = height, .config = &kConfig};
}

/// Extension functions of decoders: status reports, and copies of decoded pictures that the CPU can read.
constexpr uint32_t kReportStatus = 7, kConfigureCpuCopies = 150, kReleaseCpuCopies = 151;
/// Indices in the input of `kConfigureCpuCopies`, which has ten 32-bit values: how the copies are scaled,
/// their size, and their format.
enum CopyField { kMode = 6, kWidth, kHeight, kKind };

constexpr const char* kFilm = "h264_main.h264";  // of 640 x 360 pixels

const sim::Clip& Film() {
    static const sim::Clip film = sim::OpenClip(kFilm);
    return film;
}

/// An application that decodes the first picture of a video again and again.
struct Application {
    explicit Application(sim::Dx9Device& device) : dx9(device) {
        EXPECT_TRUE(decoder);
        TakeTarget();
    }

    /// Creates a target that was never decoded into.
    void TakeTarget() {
        target = dx9.CreateSurface(
            {.width = picture.width, .height = picture.height, .use = sim::Use::DecodeTarget});
    }
    std::vector<HostCompressedBuffer> Fill() { return decoder.Fill(picture.buffers); }
    uint32_t Decode() { return decoder.Decode(target, picture.buffers); }
    uint32_t Extend(uint32_t function, const HostPrivateData* input, const HostPrivateData* output) {
        return dx9.Call<DecodeExtensionExecute>(HostDecodeExtension{
            .decoder = decoder.Handle(), .function = function, .input = input, .output = output});
    }
    /// Whether the target holds the decoded picture.
    bool ShowsPicture() {
        static const sim::Frame expected = sim::DecodeH264(sim::LoadClip(kFilm))[0];
        return sim::ReadFrame(dx9.View(target), picture.shownWidth, picture.shownHeight) == expected;
    }

    const sim::Clip::Picture& picture = Film().pictures[0];
    sim::Dx9Device& dx9;
    sim::VideoDecoder decoder{dx9, Film().stream, picture.width, picture.height};
    sim::SurfaceHandle target;
};

TEST(Direct3D9Decoding, DecodesAnH264PictureIntoABlackTarget) {
    Testbed bed;
    Application application(bed.OpenDx9());
    ASSERT_EQ(application.decoder.Begin(application.target), kOk);
    const sim::SurfaceView view = application.dx9.View(application.target);
    EXPECT_EQ(view.Row(0, 0)[0], std::byte{0});
    EXPECT_EQ(view.Row(1, 0)[0], std::byte{0x80}) << "black before the first picture";
    ASSERT_EQ(application.decoder.Execute(application.Fill()), kOk);
    ASSERT_EQ(application.decoder.End(), kOk);
    EXPECT_TRUE(application.ShowsPicture());
}

TEST(Direct3D9Decoding, CreatesDecodersOnlyForSupportedProfilesAndSizes) {
    constexpr Guid kUnknown{0x12345678};
    struct Case {
        const char* name;
        sim::HostDescription host;
        HostDecodeDeviceRequest request;
        uint32_t result;  ///< of the request
    };
    // Requests for profiles that this GPU can't decode succeed, but such a decoder decodes nothing.
    const Case cases[] = {
        {"no such profile", {}, RequestFor(kUnknown), kFailed},
        {"no profile", {}, {.config = &kConfig}, kFailed},
        {"no configuration", {}, {.profile = &profile::kH264, .width = 320, .height = 240}, kFailed},
        {"too large", {}, RequestFor(profile::kH264, 32768, 32768), kFailed},
        {"codec of newer GPUs", {}, RequestFor(profile::kAv1), kOk},
        {"codec without a decoder", {}, RequestFor(profile::kPrivate6), kOk},
        {"above standard definition",
         {.settings = {{"VForceMPEG2SDOnly", "1"}}},
         RequestFor(profile::kMpeg2, 1280, 720),
         kFailed},
    };
    for (const Case& test : cases) {
        Testbed bed(test.host);
        sim::Dx9Device& dx9 = bed.OpenDx9();
        HostDecodeDeviceRequest request = test.request;
        EXPECT_EQ(dx9.Call<CreateDecodeDevice>(request), test.result) << test.name;
        ASSERT_EQ(request.decoder != 0, test.result == kOk) << test.name;
        if (request.decoder == 0) continue;
        // It refuses pictures, but can be destroyed.
        EXPECT_EQ(dx9.Call<DecodeBeginFrame>(HostDecodeFrame{request.decoder}), kUnexpected) << test.name;
        EXPECT_EQ(dx9.Call<DecodeExecute>(HostDecodeBuffers{request.decoder}), kUnexpected) << test.name;
        EXPECT_EQ(dx9.Call<DecodeEndFrame>(HostDecodeFrame{request.decoder}), kUnexpected) << test.name;
        EXPECT_EQ(dx9.Call<DestroyDecodeDevice>(request.decoder), kOk) << test.name;
    }
}

TEST(Direct3D9Decoding, RejectsMissingOrTooSmallInputBuffers) {
    Testbed bed;
    Application application(bed.OpenDx9());
    sim::VideoDecoder& decoder = application.decoder;
    const std::vector<HostCompressedBuffer> good = application.Fill();  // the input of a picture
    const auto size = uint32_t(application.dx9.Facts({good.back().resource}).bytes);

    // Faults of the last buffer.
    HostCompressedBuffer taken = good.back(), pastEnd = taken, wrapping = taken, large = taken;
    taken.resource = good[0].resource;                      // the surface of another buffer
    pastEnd.dataOffset = size - taken.dataSize + 1;         // the data ends a byte after the surface
    wrapping.dataOffset = UINT32_MAX - taken.dataSize / 2;  // the end doesn't fit into 32 bits
    large.dataSize = size + 1;                              // more data than the surface has bytes
    for (const HostCompressedBuffer& bad : {taken, pastEnd, wrapping, large}) {
        std::vector<HostCompressedBuffer> buffers = good;
        buffers.back() = bad;
        application.TakeTarget();
        ASSERT_EQ(decoder.Begin(application.target), kOk);
        EXPECT_EQ(decoder.Execute(buffers), kOutOfMemory);
        EXPECT_EQ(decoder.End(), kOk) << "nothing to submit";
        EXPECT_FALSE(application.ShowsPicture());
        // The next picture is decoded as usual.
        ASSERT_EQ(application.Decode(), kOk);
        EXPECT_TRUE(application.ShowsPicture());
    }

    // Buffers whose surface the library can't find, or that are missing.
    ASSERT_EQ(decoder.Begin(application.target), kOk);
    bed.faults.Fail(sim::Callback::QueryAllocationInfo);
    EXPECT_EQ(decoder.Execute(good), kOutOfMemory) << "no surface of the library's";
    HostDecodeBuffers nowhere{.decoder = decoder.Handle(), .count = 1};
    EXPECT_EQ(application.dx9.Call<DecodeExecute>(nowhere), kOutOfMemory);
    EXPECT_EQ(decoder.Execute({}), kOk);
    EXPECT_EQ(decoder.End(), kStillDrawing) << "as for each picture that fails: this one lacks all input";
    EXPECT_EQ(application.Decode(), kOk);
}

/// Calls each entry for decoding without its argument, without a device, and without a decoder.
TEST(Direct3D9Decoding, FailsWithoutADeviceOrDecoder) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    for (size_t entry = static_cast<size_t>(CreateDecodeDevice);
         entry <= static_cast<size_t>(DecodeExtensionExecute); ++entry) {
        const auto call = dx9.Table().entries[entry];
        std::array<uint64_t, 8> noDecoder{};  // a record with 0 as the decoder's handle
        EXPECT_EQ(call(dx9.Handle(), nullptr), kFailed) << entry;
        EXPECT_EQ(call(0, noDecoder.data()), kFailed) << entry;
        if (entry != static_cast<size_t>(DestroyDecodeDevice)) {
            EXPECT_EQ(call(dx9.Handle(), noDecoder.data()), kFailed) << entry;
        }
    }
}

TEST(Direct3D9Decoding, AnswersExtensionFunctions) {
    Testbed bed;
    Application application(bed.OpenDx9());
    ASSERT_EQ(application.Decode(), kOk);

    // Numbers of further functions. Of `kReportStatus` and of the two functions for copies, only the low byte
    // of the number counts; these must match completely. Modes can't be set, as decoders have only one.
    constexpr uint32_t kPing = 1, kUnknown = 2, kGetDecodeDevice = 0x725, kSetMode = 0x800,
                       kClearMode = 0x801;
    std::array<uint32_t, 10> in{}, out{};
    const HostPrivateData input{in.data(), sizeof(in)}, output{out.data(), sizeof(out)}, none{};
    // The library's ticket for the decoder is also the host's handle.
    EXPECT_EQ(application.Extend(kGetDecodeDevice, nullptr, &output), kOk);
    Ticket ticket{};
    std::memcpy(&ticket, out.data(), sizeof(ticket));
    ASSERT_EQ(static_cast<HostHandle>(ticket), application.decoder.Handle());
    const auto* const decodeDevice = Find<Dx9Decoder>(ticket);
    EXPECT_EQ(decodeDevice->GetId(), CodecFlag::H264);
    EXPECT_EQ(decodeDevice->GetGuid(), Film().stream.profile);
    EXPECT_EQ(decodeDevice->GetFrameCount(), 1u);
    EXPECT_EQ(application.Extend(0x100 | kReportStatus, nullptr, &output), kOk) << "only the low byte counts";
    EXPECT_EQ(out[0], 1u) << "the picture's number";

    // Functions with and without the data that they need. A ping only needs a record for its input, which may
    // be empty. The functions for copies need 40 bytes of input, and 8 of output.
    struct Case {
        uint32_t function;
        const HostPrivateData *input, *output;
        uint32_t result;
    };
    const HostPrivateData shortInput{in.data(), 39}, shortOutput{out.data(), 7};  // a byte less
    const Case cases[] = {
        {kGetDecodeDevice, nullptr, nullptr, kUnexpected},
        {kGetDecodeDevice, nullptr, &shortOutput, kUnexpected},
        {kSetMode, nullptr, nullptr, kFailed},
        {kClearMode, nullptr, nullptr, kFailed},
        {kPing, &none, nullptr, kOk},
        {kPing, nullptr, nullptr, kUnexpected},
        {0x100 | kPing, &input, &output, kUnexpected},
        {kReportStatus, nullptr, nullptr, kUnexpected},
        {kReportStatus, nullptr, &none, kNotAvailable},
        {kConfigureCpuCopies, &input, &none, kUnexpected},
        {kConfigureCpuCopies, &shortInput, &output, kInvalidArgument},
        {kConfigureCpuCopies, &input, &shortOutput, kInvalidArgument},
        {kReleaseCpuCopies, &input, &output, kOk},
        {kReleaseCpuCopies, &input, nullptr, kUnexpected},
        {kUnknown, &input, &output, kUnexpected},
    };
    for (const auto& [function, given, wanted, result] : cases) {
        EXPECT_EQ(application.Extend(function, given, wanted), result) << function;
    }

    // Scaled copies of a size or a format that doesn't exist.
    constexpr uint32_t kScaled = 1, kNoKind = 3;
    in[kMode] = kScaled;
    in[kWidth] = 320;
    EXPECT_EQ(application.Extend(kConfigureCpuCopies, &input, &output), kInvalidArgument) << "no height";
    in[kHeight] = 240;
    in[kKind] = kNoKind;
    EXPECT_EQ(application.Extend(kConfigureCpuCopies, &input, &output), kInvalidArgument) << "no such kind";
    EXPECT_EQ(application.Decode(), kOk);
}

/// Applications that read decoded pictures with the CPU can choose the format of the copies. Newer GPUs make
/// none in YV12, and copies in YUY2 are never scaled, whatever size the application asks for.
TEST(Direct3D9Decoding, MakesCpuReadableCopiesInTheRequestedFormat) {
    struct Case {
        uint32_t mode;
        uint32_t width, height;  ///< of the copy; the picture has 640 x 360 pixels
        uint32_t kind;           ///< the copy's format
    };
    constexpr uint32_t kUnscaled = 0, kScaled = 1, kFiltered = 2;  // modes; filtered copies are scaled, too
    constexpr uint32_t kNv12Kind = 0, kYv12Kind = 1, kYuy2Kind = 2;
    const sim::Frame expected = sim::DecodeH264(sim::LoadClip(kFilm))[0];
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        for (const auto& [mode, width, height, kind] : {Case{kUnscaled, 0, 0, kNv12Kind},
                                                        {kScaled, 320, 180, kNv12Kind},
                                                        {kFiltered, 320, 180, kNv12Kind},
                                                        {kFiltered, 320, 180, kYv12Kind},
                                                        {kFiltered, 1, 1, kYuy2Kind}}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", kind " << kind << " on " << chip.family);
            Testbed bed({.chip = chip});
            Application application(bed.OpenDx9());
            std::array<uint32_t, 10> in{};
            in[kMode] = mode;
            in[kWidth] = width;
            in[kHeight] = height;
            in[kKind] = kind;
            std::array<uint32_t, 2> out{};
            const HostPrivateData input{in.data(), sizeof(in)}, output{out.data(), sizeof(out)};
            const bool isPossible = kind != kYv12Kind || chip.family < 143;
            ASSERT_EQ(application.Extend(kConfigureCpuCopies, &input, &output), isPossible ? kOk : kFailed);
            ASSERT_EQ(application.Decode(), kOk);
            if (!isPossible) continue;

            // The CPU reads the target, and gets the copy.
            const Ticket ticket = application.dx9.Facts(application.target).library;
            HostLockArguments lock;
            ASSERT_EQ(bed.Entries().LockSurface(application.dx9.Library(), ticket, &lock), kOk);
            if (mode != kUnscaled) {
                constexpr size_t kPitch = 1;  // index in the output of `kConfigureCpuCopies`
                EXPECT_EQ(lock.pitch, out[kPitch]) << "the pitch that was promised";
            }
            // Compares the copy's luma with the picture, averaged over 2 x 2 pixels if the copy is scaled.
            const bool isSmall = width == 320;
            const uint32_t step = isSmall ? 2 : 1;             // pixels of the picture for one of the copy
            const uint32_t bytes = kind == kYuy2Kind ? 2 : 1;  // from one luma of a row to the next
            uint64_t difference = 0;
            for (uint32_t y = 0; y < expected.height / step; ++y) {
                const auto* const row = static_cast<const uint8_t*>(lock.data) + size_t{y} * lock.pitch;
                for (uint32_t x = 0; x < expected.width / step; ++x) {
                    uint32_t sum = 0;
                    for (uint32_t i = 0; i < step * step; ++i)
                        sum += expected.planes[0][size_t{y * step + i / step} * expected.width + x * step +
                                                  i % step];
                    difference += static_cast<uint64_t>(
                        std::abs(static_cast<int>(row[x * bytes]) - static_cast<int>(sum / (step * step))));
                }
            }
            const uint64_t pixels = uint64_t{expected.width / step} * (expected.height / step);
            EXPECT_LE(difference, isSmall ? 4 * pixels : 0) << "scaling filters differ a little from a mean";
            EXPECT_EQ(bed.Entries().UnlockSurface(application.dx9.Library(), ticket, &lock), kOk);

            // Without copies, the target itself is read.
            ASSERT_EQ(application.Extend(kReleaseCpuCopies, &input, &output), kOk);
            ASSERT_EQ(application.Decode(), kOk);
            EXPECT_TRUE(application.ShowsPicture());
        }
    }
}

/// Records the notices that the decode entries of a device publish: true when work begins, false at its end.
class NoticeListener : public TrackedObject {
public:
    explicit NoticeListener(GpuDevice& device) : device_(device) {
        ObjectRegistry::Get()->Register(this, &device_, NoticeKind::DecodeDevice);
    }
    ~NoticeListener() override {
        ObjectRegistry::Get()->Unregister(this, &device_, NoticeKind::DecodeDevice);
    }
    void OnRegistryNotification(RegistryNotice& notice) override { begins.push_back(notice.flag); }

    std::vector<bool> begins;

private:
    GpuDevice& device_;
};

TEST(Direct3D9Decoding, NotifiesListenersWhenADecoderIsCreatedOrDestroyed) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    NoticeListener listener(*dx9.Library()), other(*bed.OpenDx9().Library());
    HostDecodeDeviceRequest request = RequestFor(profile::kAv1);
    ASSERT_EQ(dx9.Call<CreateDecodeDevice>(request), kOk);
    ASSERT_EQ(dx9.Call<DestroyDecodeDevice>(request.decoder), kOk);
    // Both the creation and the destruction begin and end.
    EXPECT_THAT(listener.begins, testing::ElementsAre(true, false, true, false));
    EXPECT_TRUE(other.begins.empty()) << "nothing happened on the other device";
    EXPECT_TRUE(dx9.Library()->WaitForOtherWork(NoticeKind::DecodeDevice, platform::ms(0)))
        << "the end of the work was noted, so nothing has to wait any longer";
}

TEST(Direct3D9Decoding, ContinuesAfterAHostCallbackFails) {
    using enum sim::Callback;
    Testbed bed;
    Application application(bed.OpenDx9());
    for (const sim::Callback callback : {DeviceFromHandle, LockAllocation, AcquireCommandBuffer, ColorFill,
                                         CreateObject, LockAllocationEx}) {
        // This picture may be lost. The next one must be decoded.
        application.TakeTarget();
        bed.faults.Fail(callback);
        application.Decode();
        bed.faults.TakeFailure(callback);  // if no call has failed
        ASSERT_EQ(application.Decode(), kOk) << callback;
        EXPECT_TRUE(application.ShowsPicture()) << callback;
    }
}

/// Each allocation fails once, from the creation of a decoder to its end. `HasFailed` is false as soon as
/// there are fewer than `nth`.
TEST(Direct3D9Decoding, ContinuesAfterEachFailingAllocation) {
    for (const char* multiThread : {"0", "1"}) {  // whether a thread in the background creates decoders
        Testbed bed({.settings = {{"EnableDx9MTDecoder", multiThread}}});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Application application(dx9);
        const std::vector<HostCompressedBuffer> buffers = application.Fill();
        // Each round creates a decoder, decodes a picture, and destroys the decoder, which must always work.
        size_t nth = 1;
        for (bool failed = true; failed; ++nth) {
            application.TakeTarget();
            HostDecodeDeviceRequest request =
                RequestFor(profile::kH264, application.picture.width, application.picture.height);
            const FailingHeap heap(nth);
            if (dx9.Call<CreateDecodeDevice>(request) == kOk) {
                const HostHandle decoder = request.decoder;
                dx9.Call<SetDecodeRenderTarget>(HostDecodeTarget{decoder, application.target.resource});
                dx9.Call<DecodeBeginFrame>(HostDecodeFrame{decoder});
                dx9.Call<DecodeExecute>(
                    HostDecodeBuffers{decoder, static_cast<uint32_t>(buffers.size()), 0, buffers.data()});
                dx9.Call<DecodeEndFrame>(HostDecodeFrame{decoder});
                EXPECT_EQ(dx9.Call<DestroyDecodeDevice>(decoder), kOk) << nth;
            }
            failed = heap.HasFailed();
        }
        EXPECT_GT(nth, 20u) << "so many allocations are made at least";
        // The decoder that existed all the time still works.
        application.TakeTarget();
        EXPECT_EQ(application.Decode(), kOk);
        EXPECT_TRUE(application.ShowsPicture());
    }
}

TEST(Direct3D9Decoding, AllocatesNoHeapMemoryPerPicture) {
    Testbed bed;
    Application application(bed.OpenDx9());
    const std::vector<HostCompressedBuffer> buffers = application.Fill();
    const auto decode = [&] {
        ASSERT_EQ(application.decoder.Begin(application.target), kOk);
        ASSERT_EQ(application.decoder.Execute(buffers), kOk);
        ASSERT_EQ(application.decoder.End(), kOk);
    };
    // Caches and pools may grow during the first 40 pictures. The next ten mustn't allocate anything.
    EXPECT_EQ(CountAllocationsAfterWarmUp(decode, /*first=*/40, /*rounds=*/10), 0u);
}

TEST(Direct3D9Decoding, DecodesAlternatingStreamsOfDifferentCodecs) {
    /// A video, with all of its frames as a software decoder returns them (`expected`).
    struct Film {
        explicit Film(sim::Dx9Device& device, const char* name, std::vector<sim::Frame> decode(sim::ByteView))
            : clip(sim::OpenClip(name)), expected(decode(sim::LoadClip(name))), player(device, clip) {}

        const sim::Clip clip;
        const std::vector<sim::Frame> expected;
        sim::ClipPlayer player;
        std::vector<sim::Frame> frames;
    };
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        Film films[] = {Film(device, "h264_high.h264", sim::DecodeH264),
                        Film(device, "hevc_main.hevc", sim::DecodeHevc),
                        Film(device, "h264_sizes.h264", sim::DecodeH264)};
        // Decodes a picture of each video in turn, until all have ended.
        for (bool goesOn = true; goesOn;) {
            goesOn = false;
            for (Film& film : films) {
                if (!film.player.HasNext()) continue;
                goesOn = true;
                ASSERT_EQ(film.player.DecodeNext(), kOk);
                std::ranges::move(film.player.Show(), std::back_inserter(film.frames));
            }
        }
        for (const Film& film : films) EXPECT_TRUE(film.frames == film.expected) << chip.family;
    }
}

TEST(Direct3D9Decoding, WorksOnSeveralDevicesInParallel) {
    for (const char* multiThread : {"0", "1"}) {  // whether a thread in the background creates decoders
        Testbed bed({.settings = {{"EnableDx9MTDecoder", multiThread}}});
        bed.OpenAdapter();
        std::vector<sim::Dx9Device*> devices;
        for (int i = 0; i < 4; ++i) devices.push_back(&bed.OpenDx9());
        std::vector<std::jthread> threads;
        for (sim::Dx9Device* device : devices) {
            threads.emplace_back([device] {
                for (int round = 0; round < 2; ++round) {
                    Application application(*device);
                    EXPECT_EQ(application.Decode(), kOk);
                    EXPECT_TRUE(application.ShowsPicture());
                }
            });
        }
    }
}

}  // namespace
}  // namespace mmd::decode_entries_test
