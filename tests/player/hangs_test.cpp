#include <atomic>
#include <chrono>
#include <functional>
#include <gtest/gtest.h>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "player/film.h"

/// The GPU hangs. Locks that wait for the GPU time out, but only after some seconds, in which the
/// application's window doesn't respond. So the library mustn't wait a second time while the GPU still hangs.
namespace mmd::hangs_test {
namespace {

using sim::Engine;
using sim::Testbed;

// Two settings: HWWim_NumInputBuffers limits how many pictures a stream decodes at a time, and with
// HWWim_DisableRenaming "1" the decoder uses a ring of buffers.

/// Opens a decoder. All decoders of one such function are on the same device.
using DecoderOpener = std::function<std::unique_ptr<sim::VideoPath>()>;

struct Host {
    const char* name;
    DecoderOpener (*openDevice)(Testbed& bed);
};
constexpr Host kHosts[] = {
    {"Direct3D 9",
     [](Testbed& bed) -> DecoderOpener { return [&to = bed.OpenDx9()] { return MakeVideoPath(to); }; }},
    {"Direct3D 11",
     [](Testbed& bed) -> DecoderOpener { return [&to = bed.OpenDx11()] { return MakeVideoPath(to); }; }}};

/// Makes the whole GPU hang, or only the decode engines. Until `Recover`, the host's locks fail if they would
/// have to wait for the GPU, as if they had timed out.
void Hang(Testbed& bed, bool isWhole) {
    if (isWhole)
        bed.gpu.Hold();
    else
        bed.gpu.Delay({Engine::Decode, Engine::Jpeg}, std::chrono::hours(1));
    bed.faults.GiveUpWaiting(true);
}

/// Ends the hang.
void Recover(Testbed& bed) {
    bed.faults.GiveUpWaiting(false);
    bed.gpu.Delay({});
    bed.gpu.Release();
}

/// Decodes the first picture again and again, as the next ones refer to pictures that are refused during the
/// hang.
void Decode(sim::ClipPlayer& player, int pictures) {
    for (int i = 0; i < pictures; ++i) {
        player.Rewind();
        player.DecodeNext();
    }
}

/// The application decodes, opens and closes decoders during the hang. Only the first of these calls may
/// wait.
TEST(GpuHangs, BlockOnlyOneDecoderCallUntilTheGpuRecovers) {
    // Whether the whole GPU hangs, and a setting by which decoders have rings of buffers. Each codec is
    // tested with one.
    constexpr std::pair<bool, const char*> kWays[] = {{true, "0"}, {false, "0"}, {false, "1"}};
    size_t way = 0;
    for (const ClipOfCodec& codec : kVideoOfEachCodec)
        for (const Host& host : kHosts) {
            const auto& [isWhole, hasRings] = kWays[way++ % std::size(kWays)];
            SCOPED_TRACE(std::string(codec.name) + " through " + host.name + ", " +
                         (isWhole ? "the whole GPU hangs" : "the decode engines hang") +
                         ", rings: " + hasRings);
            Testbed bed({.chip = codec.chip,
                         .settings = {{"HWWim_NumInputBuffers", "8"}, {"HWWim_DisableRenaming", hasRings}}});
            const TestVideo& video = TestVideo::Get(codec.name);
            const DecoderOpener open = host.openDevice(bed);
            sim::ClipPlayer player(open(), video.clip);
            // The GPU hangs twice. Each hang may make a single call wait until it times out.
            for (size_t hang = 1; hang <= 2; ++hang) {
                Decode(player, 3);
                Hang(bed, isWhole);
                Decode(player, 100);  // many more pictures than the decoder has buffers
                { const sim::ClipPlayer other(open(), video.clip); }
                EXPECT_LE(bed.faults.WaitsInVain(), hang) << "locks that have timed out";
                Recover(bed);
            }
            player.Rewind();
            player.DecodeNext();  // one picture may be lost with the stream
            player.Rewind();
            // From now on, the decoder must work as before.
            constexpr size_t kEnough = 2;
            for (size_t shown = 0; player.HasNext() && shown < kEnough;) {
                EXPECT_EQ(player.DecodeNext(), 0u);
                for (const sim::Frame& frame : player.Show())
                    EXPECT_TRUE(video.Matches(frame, shown++)) << shown;
            }
        }
}

/// The GPU is late, but works. Each time, another lock of the host fails.
TEST(GpuHangs, AreNotAssumedAfterASingleFailedLock) {
    constexpr int kPictures = 12;
    for (const auto& [host, callback] :
         {std::pair(kHosts[0], sim::Callback::LockAllocation), {kHosts[1], sim::Callback::DxxLockAllocation}})
        for (const char* const hasRings : {"0", "1"})
            // In each run, the lock that fails comes eleven later than in the last run.
            for (int after = 0; after < 10 * kPictures; after += 11) {
                SCOPED_TRACE(testing::Message()
                             << host.name << ", rings: " << hasRings << ", after " << after << " locks");
                Testbed bed(
                    {.settings = {{"HWWim_NumInputBuffers", "3"}, {"HWWim_DisableRenaming", hasRings}}});
                sim::ClipPlayer player(host.openDevice(bed)(), TestVideo::Get("h264_main.h264").clip);
                bed.gpu.Delay({Engine::Decode});
                bed.faults.Fail(callback, /*times=*/1, after);
                int refused = 0;
                for (int i = 0; i < kPictures; ++i, player.Rewind()) refused += player.DecodeNext() != 0;
                EXPECT_LE(refused, 1) << "only the picture whose lock failed may be refused";
                bed.gpu.Delay({});
            }
}

/// Three threads open and close decoders of one device meanwhile.
TEST(GpuHangs, DoNotPreventDecodingAfterTheyEnd) {
    for (const Host& host : kHosts)
        for (const char* const hasRings : {"0", "1"}) {
            SCOPED_TRACE(std::string(host.name) + ", rings: " + hasRings);
            Testbed bed({.settings = {{"HWWim_NumInputBuffers", "3"}, {"HWWim_DisableRenaming", hasRings}}});
            const DecoderOpener open = host.openDevice(bed);
            std::atomic<bool> isOver = false;
            const auto play = [&](const char* name) {
                const sim::Clip& clip = TestVideo::Get(name).clip;
                while (!isOver) {
                    sim::ClipPlayer player(open(), clip);
                    Decode(player, 12);
                }
            };
            std::thread players[] = {std::thread(play, "h264_main.h264"), std::thread(play, "mpeg2_main.m2v"),
                                     std::thread(play, "jpeg_420.mjpeg")};
            // Let the whole GPU and only its decode engines hang by turns, for 30 ms each. The threads go on
            // meanwhile.
            for (int i = 0; i < 12; ++i) {
                Hang(bed, i % 2 == 0);
                std::this_thread::sleep_for(std::chrono::milliseconds(30));
                Recover(bed);
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            }
            isOver = true;
            for (std::thread& player : players) player.join();
            // A new decoder must work at once.
            const TestVideo& video = TestVideo::Get("hevc_main.hevc");
            sim::ClipPlayer player(open(), video.clip);
            EXPECT_EQ(player.DecodeNext(), 0u);
        }
}

/// Decodes a picture several times during a hang, and reads it with the CPU. `lock` locks the target, and
/// returns whether that succeeded. Fails if more than one lock waits, or if all calls take more than five
/// seconds.
template <typename Device, typename Lock>
void ExpectReadersToWaitOnce(Testbed& bed, Device& device, const Lock& lock, bool isWhole) {
    const platform::ManualClock clock;
    const sim::Clip& clip = TestVideo::Get("h264_main.h264").clip;
    const sim::Clip::Picture& picture = clip.pictures[0];
    sim::VideoDecoder decoder(device, clip.stream, picture.width, picture.height);
    const sim::SurfaceHandle target = device.CreateSurface(
        {.width = picture.width, .height = picture.height, .use = sim::Use::DecodeTarget});
    const auto read = [&] {
        EXPECT_EQ(decoder.Decode(target, picture.buffers), 0u);
        return lock(decoder, target);
    };
    EXPECT_TRUE(read());
    Hang(bed, isWhole);
    const int64_t start = platform::Ticks();
    // None of the ten locks succeeds, but only the first one may wait.
    for (int i = 0; i < 10; ++i) EXPECT_FALSE(read());
    EXPECT_LE(bed.faults.WaitsInVain(), 1u) << "locks that have timed out";
    EXPECT_LE(platform::Ticks() - start, 5 * platform::kTicksPerSecond);
    Recover(bed);
    EXPECT_TRUE(read());
}

TEST(GpuHangs, BlockOnlyOneCallOfApplicationsThatReadPictures) {
    for (const bool isWhole : {true, false})
        for (const bool wantsCopies : {false, true}) {
            SCOPED_TRACE(testing::Message() << "whole GPU: " << isWhole << ", with copies: " << wantsCopies);
            Testbed bed;
            sim::Dx9Device& device = bed.OpenDx9();
            bool asks = wantsCopies;  // the first lock asks for CPU-readable copies of all targets
            const auto lock = [&](const sim::VideoDecoder& decoder, sim::SurfaceHandle target) {
                constexpr uint32_t kConfigureCopies = 150;  // the decoder function for CPU-readable copies
                std::array<uint32_t, 10> in{};              // all zeros: copies like the targets
                std::array<uint32_t, 2> out{};
                const HostPrivateData input{in.data(), sizeof(in)}, output{out.data(), sizeof(out)};
                if (std::exchange(asks, false))
                    device.Call<DeviceEntry::DecodeExtensionExecute>(
                        HostDecodeExtension{.decoder = decoder.Handle(),
                                            .function = kConfigureCopies,
                                            .input = &input,
                                            .output = &output});
                HostLockArguments how;
                const Ticket ticket = device.Facts(target).library;
                const bool isLocked = bed.Entries().LockSurface(device.Library(), ticket, &how) == 0;
                if (isLocked) bed.Entries().UnlockSurface(device.Library(), ticket, &how);
                return isLocked;
            };
            ExpectReadersToWaitOnce(bed, device, lock, isWhole);
        }
    for (const bool isWhole : {true, false}) {
        SCOPED_TRACE(testing::Message() << "Direct3D 11, whole GPU: " << isWhole);
        Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        const auto lock = [&](const sim::VideoDecoder&, sim::SurfaceHandle target) {
            const DxxLockArguments how{.resource = *device.PlaceOf(target.resource)};
            DxxLockedMemory memory;
            const bool isLocked = device.Call(&DxxFunctionTable::LockResource, &how, &memory) == 0;
            if (isLocked) device.Call(&DxxFunctionTable::UnlockResource, &how);
            return isLocked;
        };
        ExpectReadersToWaitOnce(bed, device, lock, isWhole);
    }
}

}  // namespace
}  // namespace mmd::hangs_test
