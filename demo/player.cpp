/*
 * Plays pictures through the video blitter into a window surface, giving each one its time from a
 * running count. Upload draws a frame into one of three surfaces in turn and describes it as a
 * sample, and Blit hands samples to the blitter. Progressive pictures are shown at once, while
 * interlaced ones wait until their successor is there.
 */
#include "player.h"

#include <algorithm>
#include <stdexcept>

#include "simulator/player/video_encoder.h"

namespace {

constexpr int64_t kPictureTime = 333'667;      ///< of 29.97 pictures a second, in units of 100 ns
constexpr uint32_t kHighDefinition = 1 << 15;  ///< bit of a sample's format: BT.709 matrix

void Expect(bool isGood) {
    if (!isGood) throw std::runtime_error("the library refuses the video processor");
}

}  // namespace

// The blitter is built on window_, so window_ must stay declared before it.
Player::Player(sim::Dx9Device& device, const mmd::Guid& processor, Size window)
    : device_(device),
      windowSize_(window),
      window_(
          device.CreateSurface({.width = window.width, .height = window.height, .format = sim::kXrgb8888})),
      blitter_(device, window_, {.guid = &processor}) {
    for (sim::SurfaceHandle& picture : pictures_)
        picture = device.CreateSurface({.width = kUsual.width, .height = kUsual.height});
}

Player::~Player() {
    for (const sim::SurfaceHandle& picture : pictures_) device_.DestroySurface(picture);
    device_.DestroySurface(window_);
}

mmd::HostVideoSample Player::Upload(const sim::Frame& picture, mmd::HostSampleFormat format) {
    // Going round three surfaces leaves the two previous pictures intact, which ShowFields still
    // refers to. The caller raises count_ only afterwards, since the times depend on it too.
    const sim::SurfaceHandle surface = pictures_[static_cast<size_t>(count_) % pictures_.size()];
    sim::DrawFrame(device_.View(surface), picture);
    return {.startTime = count_ * kPictureTime,
            .endTime = (count_ + 1) * kPictureTime,
            .format = static_cast<uint32_t>(format) | kHighDefinition,
            .resource = surface.resource,
            .subresource = surface.subresource,
            .source = Size{picture.width, picture.height}.Whole(),
            .destination = windowSize_.Whole()};
}

void Player::Show(const sim::Frame& picture, const Colors& colors) {
    const mmd::HostVideoSample sample = Upload(picture, mmd::HostSampleFormat::Progressive);
    Blit({&sample, 1}, sample.startTime, colors);
    ++count_;
}

void Player::ShowFields(const sim::Frame& picture) {
    std::ranges::rotate(fields_, fields_.begin() + 1);
    fields_.back() = Upload(picture, mmd::HostSampleFormat::EvenFieldFirst);
    // Two calls only fill the window of neighbours. The third shows the second picture, whose
    // fields are due at 333667 and 500500.
    if (++count_ < 3) return;
    for (const int64_t delay : {int64_t{0}, kPictureTime / 2})
        Blit(fields_, fields_[1].startTime + delay, {});
}

void Player::Show(std::span<mmd::HostVideoSample> samples, const Colors& colors) {
    for (mmd::HostVideoSample& sample : samples) {
        // The caller's samples are changed: they all get the same time, whatever they held. There
        // must be at least one, as the first sets the time of the blit.
        sample.startTime = count_ * kPictureTime;
        sample.endTime = sample.startTime + kPictureTime;
    }
    Blit(samples, samples[0].startTime, colors);
    ++count_;
}

void Player::Blit(std::span<const mmd::HostVideoSample> samples, int64_t time, const Colors& colors) {
    // Any result but zero counts as a refusal and throws.
    Expect(blitter_.Blit({samples.begin(), samples.end()}, {.targetTime = time,
                                                            .target = windowSize_.Whole(),
                                                            .background = {0x8000, 0x8000, 0x1000, 0xFFFF},
                                                            .colors = colors}) == 0);
}
