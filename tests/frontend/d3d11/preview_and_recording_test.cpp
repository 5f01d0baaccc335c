#include <barrier>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "simulator/host/testbed.h"
#include "simulator/host/use_case_table.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_encoder.h"

/// A camera's pictures are shown and recorded at the same time, each on its own thread. The user has switched
/// on video improvements, which the preview must have and the recording must not.
namespace mmd::preview_and_recording_test {
namespace {

using Table = DxxFunctionTable;
using Picture = std::vector<std::byte>;
using Pictures = std::vector<Picture>;

constexpr uint32_t kWide = 160, kHigh = 128;  // large enough to be stabilised
constexpr DxxProcessorContent kContent{.inputWidth = kWide, .inputHeight = kHigh};

/// A file with a table of use cases that allows the improvements: older GPUs run them only if it does.
class UseCases {
public:
    UseCases() {
        CapabilityRecord record = sim::PlainUseCase();
        // Modes in which the features may run.
        record.features.denoise = 1;         // the plain mode
        record.features.cameraShake = 2;     // the newer mode
        constexpr uint32_t kFamily110 = 37;  // the table's class for these GPUs
        const std::vector<std::byte> table =
            sim::UseCaseTable({{.capabilityClass = kFamily110, .first = 0, .last = 0}}, {record});
        std::filesystem::create_directory(folder);
        std::ofstream(folder / "oxqumd6a.cap", std::ios::binary)
            .write(reinterpret_cast<const char*>(table.data()), static_cast<std::streamsize>(table.size()));
    }
    UseCases(const UseCases&) = delete;
    UseCases& operator=(const UseCases&) = delete;
    ~UseCases() { std::filesystem::remove_all(folder); }

    const std::filesystem::path folder = testing::TempDir() + "cameras_" + std::to_string(getpid());
};

/// An application that shows and records a camera's pictures, with a video processor for each.
class Camera {
public:
    Camera(const sim::Chip& chip, const UseCases& cases, bool trembles, uint32_t count)
        : bed_(Describe(chip, cases, trembles)), preview_(device_, kContent), recorder_(device_, kContent) {
        // Only the preview allows the features that the user has chosen.
        preview_.Set(&Table::SetAutoProcessing, /*stream=*/0u, /*enable=*/1);
        for (uint32_t i = 0; i < count; ++i) pictures_.push_back(Take(trembles ? i : 0));
    }

    /// The camera's pictures, without any improvement.
    Pictures Taken() {
        Pictures taken;
        for (const sim::SurfaceHandle picture : pictures_) taken.push_back(Read(picture));
        return taken;
    }
    /// Shows all pictures without recording them.
    Pictures Preview() {
        return Show(preview_, [&] { Wait(); });
    }
    /// Shows and records each picture at the same time. Returns what was shown, and what was recorded.
    std::pair<Pictures, Pictures> PreviewAndRecord() {
        std::pair<Pictures, Pictures> shown;
        // Both threads wait for each other before each picture.
        std::barrier step(2, [&]() noexcept { Wait(); });
        const auto wait = [&] { step.arrive_and_wait(); };
        std::jthread recording([&] { shown.second = Show(recorder_, wait); });
        shown.first = Show(preview_, wait);
        return shown;
    }

private:
    /// The user wants noise reduction, and stabilisation if the camera trembles.
    static sim::HostDescription Describe(const sim::Chip& chip, const UseCases& cases, bool trembles) {
        sim::HostDescription computer{
            .chip = chip,
            .settings = {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", trembles ? "1" : "0"}}};
        computer.machine.systemDirectory = cases.folder;
        return computer;
    }

    /// Takes a picture in low light, with noise.
    sim::SurfaceHandle Take(uint32_t number) {
        constexpr int kTremble[] = {0, 3, -2, 4, -3, 1, -4, 2};  // pixels that the camera has moved
        const sim::SurfaceHandle picture = device_.CreateSurface({.width = kWide, .height = kHigh});
        const sim::SurfaceView view = device_.View(picture);
        const int right = kTremble[number % 8], down = kTremble[number * 3 % 8];
        for (uint32_t y = 0; y < kHigh; ++y)
            for (uint32_t x = 0; x < kWide; ++x) {
                // Blocks of 11 x 9 pixels, whose brightness looks random. They move with the camera, the
                // noise doesn't. The 64 keeps coordinates from becoming negative.
                const uint32_t across = x + 64 + right, along = y + 64 + down;
                const uint32_t scene = (across / 11 * 7919 + along / 9 * 104729) % 97;
                random_ = random_ * 1664525 + 1013904223;
                const uint32_t noise = (random_ >> 24) % 9;
                view.Row(0, y)[x] = std::byte(70 + scene + noise);
                if (y % 2 == 0) view.Row(1, y / 2)[x] = std::byte(128);
            }
        return picture;
    }

    Picture Read(sim::SurfaceHandle surface) {
        Picture picture;
        for (uint32_t y = 0; y < kHigh; ++y) {
            const auto row = device_.View(surface).Row(0, y).first(kWide);
            picture.insert(picture.end(), row.begin(), row.end());
        }
        return picture;
    }

    /// Waits until the next picture is due.
    void Wait() { clock_.Advance(platform::ms(40)); }

    /// Has the processor draw all pictures, and returns the results. Calls `wait` before each.
    template <typename Waiting>
    Pictures Show(sim::StreamComposer& processor, Waiting wait) {
        Pictures shown;
        const sim::SurfaceHandle target = device_.CreateSurface({.width = kWide, .height = kHigh});
        const Ticket* const output = processor.Output(target);
        for (const sim::SurfaceHandle picture : pictures_) {
            const Ticket* const input = processor.Input(picture);
            wait();
            EXPECT_EQ(processor.Blit(output, {input}), 0u);
            shown.push_back(Read(target));
        }
        return shown;
    }

    platform::ManualClock clock_;  // with real time, a busy computer would look like a paused video
    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();
    sim::StreamComposer preview_, recorder_;
    std::vector<sim::SurfaceHandle> pictures_;
    uint32_t random_ = 1;
};

uint32_t CountDifferent(const Pictures& some, const Pictures& others) {
    uint32_t count = 0;
    for (size_t i = 0; i < some.size(); ++i) count += some[i] != others[i];
    return count;
}

/// MMD_CAMERA_PICTURES sets the number of pictures.
TEST(CameraVideo, IsImprovedInThePreviewButNotInTheRecording) {
    const char* const wanted = std::getenv("MMD_CAMERA_PICTURES");
    const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 12;  // pictures
    const UseCases cases;
    for (const sim::Chip& chip :
         {sim::kChip110, sim::kChip120, sim::kChip125, sim::ChipFor(130, /*revision=*/60), sim::kChip130,
          sim::ChipFor(135, /*revision=*/1), sim::kChip141}) {
        for (const bool trembles : {false, true}) {
            const std::string what = NameOf(chip) + (trembles ? ", stabilised" : ", denoised");
            SCOPED_TRACE(what);
            // A preview without a recording shows how improved pictures look.
            const Pictures improved = Camera(chip, cases, trembles, count).Preview();
            Camera camera(chip, cases, trembles, count);
            const Pictures taken = camera.Taken();
            const auto [shown, recorded] = camera.PreviewAndRecord();
            EXPECT_GT(CountDifferent(improved, taken), count / 2) << "the user wants them improved";
            EXPECT_EQ(CountDifferent(shown, improved), 0u) << "of the preview";
            EXPECT_EQ(CountDifferent(recorded, taken), 0u) << "of the recording";
            if (wanted)
                std::printf("%s: %u improved, preview %u others, recording %u changed\n", what.c_str(),
                            CountDifferent(improved, taken), CountDifferent(shown, improved),
                            CountDifferent(recorded, taken));
        }
    }
}

/// An encoder may read the same pictures. The thread sanitizer notices if the preview writes to them.
TEST(CameraVideo, IsNotWrittenByThePreviewWhileAnEncoderReadsIt) {
    // With this setting, the encoder first copies each picture, and so reads all of it.
    sim::Testbed bed({.settings = {{"QorForceYUVCopyEnable", "1"}}});
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWide, .height = kHigh}),
                             target = device.CreateSurface({.width = kWide, .height = kHigh});
    // Both threads use the picture 100 times, so that they do so at the same time.
    const std::jthread recording([&] {
        sim::VideoEncoder encoder(device, {.width = kWide, .height = kHigh});
        for (int i = 0; i < 100; ++i) {
            EXPECT_EQ(encoder.Encode(picture), 0u);
            encoder.Take();
        }
    });
    sim::StreamComposer preview(device, kContent);
    const Ticket* const output = preview.Output(target);
    const Ticket* const input = preview.Input(picture);
    for (int i = 0; i < 100; ++i) EXPECT_EQ(preview.Blit(output, {input}), 0u);
}

}  // namespace
}  // namespace mmd::preview_and_recording_test
