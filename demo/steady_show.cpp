/*
 * Draws a street as seen from a shaking camera, sends each frame through the library's video
 * processor with a camera shake setting, and overlays the last frames from before and after.
 * DrawStreet computes each frame from its number alone. Steadier passes it on as a sample and
 * reads the target back. Two Exposure objects gather the drawn and the returned frames, so
 * remaining movement shows up as blur.
 */
#include "steady_show.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <stdexcept>
#include <vector>

#include "mmd/extension_records.h"
#include "picture_file.h"
#include "simulator/host/testbed.h"

namespace {

using namespace mmd;

constexpr uint32_t kStreetWidth = 640, kStreetHeight = 360;

/// Houses behind a fence, from a camera that nobody holds still.
sim::Frame DrawStreet(int frame) {
    // Two sines of different pace make the shift look irregular, yet it is the same in each run.
    // It stays within 11 pixels sideways and 9 up or down.
    const double left = 7 * std::sin(frame * 2.4) + 4 * std::sin(frame * 1.1),
                 top = 6 * std::cos(frame * 1.9) + 3 * std::sin(frame * 2.9);
    // Gives Y, U and V at a point of the picture. The tests run from front to back and the first
    // match wins: fence, ground, sky, windows and finally the wall.
    const auto paint = [&](double x, double y) -> std::array<double, 3> {
        // The offset keeps x positive despite shake and warping, since fmod of a negative number
        // would be negative and break the patterns.
        x += left + 1000;
        y += top;
        x += 14 * std::sin(x / 37) + 9 * std::sin(x / 61);  // nobody built it by rule
        const double grain = 10 * std::sin(x * 0.7 + 2 * std::sin(y * 0.37)) * std::sin(y * 0.6 + x * 0.11);
        // Houses are 130 wide: x = 1000 lies in house 7, at 90 from its left edge. The house
        // number then varies roof height and colour.
        const double inHouse = std::fmod(x, 130), house = std::floor(x / 130);
        // Pickets take 8 of every 26 columns, and a rail runs across them around y = 305. Between
        // them the ground or a house shows through.
        if (y > 285 && (std::fmod(x, 26) < 8 || std::abs(y - 305) < 4)) return {220 + grain, 124, 132};
        if (y > 270) return {85 + grain, 112, 116};
        const double roof = 70 + 22 * std::sin(house * 2.1);
        // The roof peaks in the middle of the house, at 65, and its edges lie 32.5 lower. Whatever
        // is above that line is sky.
        if (y < roof + std::abs(inHouse - 65) * 0.5) return {200 - y / 4 + grain / 4, 142, 118};
        const double column = std::fmod(inHouse, 32), row = std::fmod(y, 42);
        if (y > roof + 45 && column > 8 && column < 24 && row > 10 && row < 34)
            return {column > 15 && column < 17 ? 190.0 : 50, 134, 122};
        return {130 + 30 * std::sin(house) + grain, 112 + 8 * std::sin(house * 1.7),
                146 + 12 * std::cos(house * 1.3)};
    };
    sim::Frame picture{.width = kStreetWidth, .height = kStreetHeight, .planes = {}};
    for (size_t plane = 0; plane < 3; ++plane) {
        // Chroma is sampled at every second column and row, which gives planes of 320 by 180
        // values.
        const uint32_t step = plane == 0 ? 1 : 2;
        for (uint32_t y = 0; y < kStreetHeight; y += step)
            for (uint32_t x = 0; x < kStreetWidth; x += step)
                picture.planes[plane].push_back(
                    static_cast<uint16_t>(std::clamp(paint(x, y)[plane], 0.0, 255.0)));
    }
    return picture;
}

/// Frames over each other: only what stands still stays sharp.
class Exposure {
public:
    void Add(const sim::Frame& frame) {
        for (size_t plane = 0; plane < 3; ++plane) {
            sums_[plane].resize(frame.planes[plane].size());
            for (size_t i = 0; i < sums_[plane].size(); ++i) sums_[plane][i] += frame.planes[plane][i];
        }
        ++count_;
    }
    // Averages Y, U and V separately and converts to RGB only then. Add must come first, because
    // the conversion reads planes of full size.
    void Write(const std::filesystem::path& path) const {
        sim::Frame frame{.width = kStreetWidth, .height = kStreetHeight, .planes = {}};
        for (size_t plane = 0; plane < 3; ++plane)
            for (const uint32_t sum : sums_[plane])
                frame.planes[plane].push_back(static_cast<uint16_t>(sum / count_));
        WritePicture(path, frame, {});
    }

private:
    std::array<std::vector<uint32_t>, 3> sums_;
    uint32_t count_ = 0;
};

/// A player whose user wants steady films.
class Steadier {
public:
    Steadier() {
        HostExtensionRequest request{.guid = &processor::kProgressive};
        HostExtensionTarget target{0, target_.resource, target_.subresource};
        // A failed creation leaves the handle at 0, and the next test catches that together with a
        // refused render target.
        if (dx9_.Call<DeviceEntry::CreateExtensionDevice>(request) == 0) target.extension = request.extension;
        if (target.extension == 0 || dx9_.Call<DeviceEntry::ExtensionSetRenderTarget>(target) != 0)
            throw std::runtime_error("the library shows no films");
        blit_.extension = request.extension;
        blit_.target = kWhole;
    }

    sim::Frame Steady(const sim::Frame& frame) {
        constexpr int64_t kFrameTime = 333333;
        const sim::SurfaceView view = dx9_.View(picture_);
        for (uint32_t y = 0; y < kStreetHeight; ++y)
            for (uint32_t x = 0; x < kStreetWidth; ++x) {
                view.Row(0, y)[x] = std::byte(frame.planes[0][y * kStreetWidth + x]);
                // U and V alternate in the second plane, U in the even bytes.
                view.Row(1, y / 2)[x] =
                    std::byte(frame.planes[1 + x % 2][y / 2 * (kStreetWidth / 2) + x / 2]);
            }
        // Samples follow each other without gaps: each one starts where the last ended, at 0,
        // 333333, 666666 and so on.
        const HostVideoSample sample{.startTime = time_,
                                     .endTime = time_ + kFrameTime,
                                     .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                     .resource = picture_.resource,
                                     .subresource = picture_.subresource,
                                     .source = kWhole,
                                     .destination = kWhole};
        blit_.targetTime = time_;
        // Points to a local variable, so it holds only until this call returns; each call sets it
        // anew before executing.
        blit_.samples = &sample;
        blit_.sampleCount = 1;
        time_ += kFrameTime;
        if (dx9_.Call<DeviceEntry::ExtensionExecute>(blit_) != 0)
            throw std::runtime_error("a picture can't be shown");
        // The target is reused for each frame, so the result is read before the next call draws
        // over it.
        return sim::ReadFrame(dx9_.View(target_), kStreetWidth, kStreetHeight);
    }

private:
    static constexpr HostRect kWhole{0, 0, kStreetWidth, kStreetHeight};

    // The setting is handed over when the testbed is built, before the device opens. The members
    // below depend on this order: the device comes from the testbed, and the surfaces from the
    // device.
    sim::Testbed bed_{{.settings = {{"CmMode_CameraShake", "2"}}}};
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    const sim::SurfaceHandle picture_ = dx9_.CreateSurface({.width = kStreetWidth, .height = kStreetHeight}),
                             target_ = dx9_.CreateSurface({.width = kStreetWidth, .height = kStreetHeight});
    HostExtensionBlit blit_;
    int64_t time_ = 0;
};

}  // namespace

void ShowSteadiness(const std::filesystem::path& folder) {
    constexpr int kFrames = 40, kShown = 8;
    std::filesystem::create_directories(folder);
    Steadier steadier;
    Exposure before, after;
    for (int frame = 0; frame < kFrames; ++frame) {
        const sim::Frame picture = DrawStreet(frame);
        const sim::Frame steady = steadier.Steady(picture);
        // The first 32 frames go through the player too, so that it has followed the camera for a
        // while; only frames 32 to 39 enter the exposures.
        if (frame < kFrames - kShown) continue;
        before.Add(picture);
        after.Add(steady);
    }
    before.Write(folder / "shaking_before.png");
    after.Write(folder / "shaking_after.png");
}
