#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdexcept>
#include <string>
#include <vector>

#include "frontend/d3d9/dx9_surface.h"
#include "mmd/decode_records.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"
#include "simulator/player/video_decoder.h"

namespace mmd::host_copies_test {
namespace {

constexpr uint32_t kWidth = 64, kHeight = 48;
constexpr HostRect kWhole{0, 0, kWidth, kHeight};

/// The result of a request. Wrong means that it succeeded, but with wrong pixels.
enum class Outcome { Refused, Right, Wrong };

Outcome Judge(bool isRight) { return isRight ? Outcome::Right : Outcome::Wrong; }

/// An application whose pictures the library copies, scales and converts for the host.
struct Application {
    explicit Application(const sim::Chip& chip, bool isInTiles = false)
        : bed({.chip = chip, .tilesPictures = isInTiles}) {}

    sim::SurfaceHandle Create(uint32_t format, uint32_t width = kWidth, uint32_t height = kHeight) {
        return dx9.CreateSurface({.width = width, .height = height, .format = format});
    }
    /// The value of a byte in a row of a plane.
    int At(sim::SurfaceHandle surface, size_t plane, uint32_t byte, uint32_t row) {
        return std::to_integer<int>(dx9.View(surface).Row(plane, row)[byte]);
    }
    /// Copies a red picture to another surface, and checks its colour there.
    Outcome Copy(uint32_t format, uint32_t width, int wanted, bool isShared = false) {
        const sim::SurfaceHandle from = Create(sim::kXrgb8888), to = Create(format, width);
        if (!from || !to) return Outcome::Refused;
        sim::Fill(dx9.View(from), kWhole, 0xFF0000);
        auto* const source = Find<Dx9VideoSurface>(dx9.Facts(from).library);
        if (isShared && source->PrepareSync() != Status::Ok) return Outcome::Refused;
        const HostBltRequest request{.sourceRect = kWhole,
                                     .source = dx9.Facts(from).library,
                                     .destinationRect = {0, 0, static_cast<int32_t>(width), kHeight},
                                     .destination = dx9.Facts(to).library};
        HostRequestResult result;
        const bool isDone =
            bed.Entries().BltSurface(dx9.Library(), &request, &result) == 0 && result.result == 0;
        const size_t byte = format == sim::kNv12 ? 20 : 20 * 4 + 2;  // luma or red of the pixel 20, 20
        const Outcome outcome =
            isDone ? Judge(std::abs(At(to, 0, byte, 20) - wanted) <= 2) : Outcome::Refused;
        dx9.DestroySurface(from);
        dx9.DestroySurface(to);
        return outcome;
    }

    /// Returns a surface's memory through the library's lock, or null.
    std::byte* Lock(sim::SurfaceHandle surface, uint32_t flags) {
        HostLockArguments lock{.flags = flags};
        const uint32_t result = bed.Entries().LockSurface(dx9.Library(), dx9.Facts(surface).library, &lock);
        return result == 0 ? static_cast<std::byte*>(lock.data) : nullptr;
    }
    void Unlock(sim::SurfaceHandle surface) {
        const HostLockArguments unlock;
        bed.Entries().UnlockSurface(dx9.Library(), dx9.Facts(surface).library, &unlock);
    }
    /// Reads a surface through the library's lock, and then changes it.
    Outcome ReadAndWrite() {
        const sim::SurfaceHandle surface = Create(sim::kNv12);
        auto* const picture = surface ? Find<VideoSurface>(dx9.Facts(surface).library) : nullptr;
        if (!picture) return Outcome::Refused;
        picture->SetNeedsCpuCopy(true);
        std::ranges::fill(dx9.View(surface).bytes, std::byte{77});
        std::byte* data = Lock(surface, HostLockArguments::kReadOnly);
        Outcome outcome = data ? Judge(data[40] == std::byte{77}) : Outcome::Refused;
        if (data) Unlock(surface);
        data = outcome == Outcome::Right ? Lock(surface, 0) : nullptr;
        if (data) {
            data[40] = std::byte{88};
            Unlock(surface);
            // Hosts can't be told whether the change was written back, so the old value is accepted, too.
            const int value = At(surface, 0, 40, 0);
            outcome = value == 88 ? Outcome::Right : value == 77 ? Outcome::Refused : Outcome::Wrong;
        } else if (outcome == Outcome::Right) {
            outcome = Outcome::Refused;
        }
        dx9.DestroySurface(surface);
        return outcome;
    }

    /// Decodes the first picture of a video, and checks it by `look`.
    Outcome Decode(const sim::Clip& film,
                   const std::function<Outcome(sim::VideoDecoder&, sim::SurfaceHandle)>& look,
                   const std::function<bool(sim::VideoDecoder&)>& prepare = {}) {
        const sim::Clip::Picture& picture = film.pictures[0];
        sim::VideoDecoder decoder(dx9, film.stream, picture.width, picture.height);
        if (!decoder || (prepare && !prepare(decoder))) return Outcome::Refused;
        const sim::SurfaceHandle target = dx9.CreateSurface({.width = picture.width,
                                                             .height = picture.height,
                                                             .format = film.stream.format,
                                                             .use = sim::Use::DecodeTarget});
        if (!target) return Outcome::Refused;
        const bool isDone = decoder.Decode(target, picture.buffers) == 0;
        const Outcome outcome = isDone ? look(decoder, target) : Outcome::Refused;
        dx9.DestroySurface(target);
        return outcome;
    }
    /// Makes the decoder store a copy of each picture that the CPU can read.
    bool WantCopies(const sim::VideoDecoder& decoder, uint32_t width, uint32_t height) {
        constexpr uint32_t kSetCopies = 150;
        // The seventh value is 2 for copies of the given size that are scaled with a filter. The last one is
        // their format: 0 is NV12.
        const std::array<uint32_t, 10> in{0, 0, 0, 0, 0, 0, 2, width, height, 0};
        std::array<uint32_t, 2> out{};
        const HostPrivateData input{const_cast<uint32_t*>(in.data()), sizeof(in)},
            output{out.data(), sizeof(out)};
        return dx9.Call<DeviceEntry::DecodeExtensionExecute>(HostDecodeExtension{.decoder = decoder.Handle(),
                                                                                 .function = kSetCopies,
                                                                                 .input = &input,
                                                                                 .output = &output}) == 0;
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
};

/// A request of the host to the library.
struct Task {
    const char* name;
    std::function<Outcome(Application&)> run;
};

constexpr const char* kJpeg = "JPEG pictures that are converted from 4:2:2 to NV12";

std::vector<Task> ListTasks() {
    static const sim::Clip h264 = sim::OpenClip("h264_baseline.h264");
    static const sim::Clip jpeg = [] {
        sim::Clip clip = sim::OpenClip("jpeg_422.mjpeg");
        clip.stream.format = sim::kNv12;
        return clip;
    }();
    constexpr int kRed = 255, kLumaOfRed = 81;  // of BT.601 in studio range
    return {
        {"copy of a shared RGB surface",
         [](Application& a) { return a.Copy(sim::kXrgb8888, kWidth, kRed, /*isShared=*/true); }},
        {"RGB to NV12", [](Application& a) { return a.Copy(sim::kNv12, kWidth, kLumaOfRed); }},
        {"locks for the CPU", [](Application& a) { return a.ReadAndWrite(); }},
        {"copies of decoded pictures",
         [](Application& a) {
             // The CPU-readable copy must have the luma of the decoded picture at 100, 100.
             return a.Decode(
                 h264,
                 [&](sim::VideoDecoder&, sim::SurfaceHandle target) {
                     const std::byte* const data = a.Lock(target, HostLockArguments::kReadOnly);
                     if (!data) return Outcome::Refused;
                     const sim::SurfaceLayout layout = a.dx9.Facts(target).layout;
                     const int found = std::to_integer<int>(data[100 * layout.Pitch() + 100]);
                     a.Unlock(target);
                     return Judge(found == a.At(target, 0, 100, 100));
                 },
                 [&](const sim::VideoDecoder& decoder) {
                     return a.WantCopies(decoder, h264.pictures[0].width, h264.pictures[0].height);
                 });
         }},
        {kJpeg,
         [](Application& a) {
             return a.Decode(jpeg, [&](sim::VideoDecoder&, sim::SurfaceHandle target) {
                 // A target without the converted picture would be black, 16.
                 const auto row = a.dx9.View(target).Row(0, 40);
                 return Judge(std::ranges::any_of(row, [](std::byte luma) { return luma > std::byte{16}; }));
             });
         }},
    };
}

/// The host refuses each callback once, at every place where the library calls it. What succeeds must be
/// right, and in the end everything works again.
TEST(SurfaceCopies, AreRightOrFailWhenTheHostRefusesACallback) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130}) {
        for (const auto& [name, run] : ListTasks()) {
            if (chip.family == 120 && std::string(name) == kJpeg) continue;  // doesn't decode JPEG
            SCOPED_TRACE(testing::Message() << name << " on " << chip.family);
            Application application(chip);
            const auto ask = [&] {
                try {
                    return run(application);
                } catch (const std::runtime_error&) {
                    return Outcome::Refused;  // the application gives up
                }
            };
            ASSERT_EQ(ask(), Outcome::Right);
            application.bed.faults.RefuseEverywhere();
            // Repeat the task until no new place of the library's code had a callback refused.
            for (size_t refused = SIZE_MAX; refused != application.bed.faults.RefusedPlaces();) {
                refused = application.bed.faults.RefusedPlaces();
                EXPECT_NE(ask(), Outcome::Wrong) << refused;
            }
            application.bed.faults = {};
            EXPECT_EQ(ask(), Outcome::Right);
            // If the host refuses a callback, the engine may miss the beginning or the end of a stream.
            application.bed.onProblem = [](const std::string& problem) {
                EXPECT_THAT(problem, testing::HasSubstr("no such stream"));
            };
        }
    }
}

/// The host can't lock tiled surfaces for the CPU, so the library itself has to wait for the decoder.
TEST(SurfaceCopies, OfTiledPicturesWaitForASlowDecoder) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip143}) {
        Application application(chip, /*isInTiles=*/true);
        application.bed.gpu.Delay({sim::Engine::Decode});
        const std::vector<Task> tasks = ListTasks();
        const auto copies = std::ranges::find(tasks, std::string("copies of decoded pictures"), &Task::name);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(copies->run(application), Outcome::Right) << chip.family;
    }
}

}  // namespace
}  // namespace mmd::host_copies_test
