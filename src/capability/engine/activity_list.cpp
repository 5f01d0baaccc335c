#include "capability/engine/activity_list.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>

#include "platform/clock.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr platform::ms kIdleAfter{30'000};
constexpr int64_t kIdleTicks = kIdleAfter.count() * (platform::kTicksPerSecond / 1000);

}  // namespace

ActivityList::ActivityList(std::function<void(GpuDevice&)> onChange) : onChange_(std::move(onChange)) {}

ActivityList::Stream* ActivityList::Find(uint32_t handle) {
    const auto found = std::ranges::find(streams_, handle, &Stream::handle);
    return found == streams_.end() ? nullptr : &*found;
}

bool ActivityList::Add(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) try {
    const PictureDescription pictures{info.width, info.height, info.format};
    const std::scoped_lock lock(lock_);
    if (Find(handle)) return false;
    streams_.push_back(
        {.handle = handle, .codec = info.codec, .device = &device, .coded = pictures, .output = pictures});
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

bool ActivityList::Remove(uint32_t handle) {
    const std::scoped_lock lock(lock_);
    return std::erase_if(streams_, [handle](const Stream& stream) { return stream.handle == handle; }) != 0;
}

bool ActivityList::Resize(uint32_t handle, uint32_t width, uint32_t height) {
    const std::scoped_lock lock(lock_);
    Stream* const stream = Find(handle);
    if (!stream) return false;
    stream->coded.width = width;
    stream->coded.height = height;
    return true;
}

bool ActivityList::SetOutput(uint32_t handle, const PictureDescription& output) {
    const std::scoped_lock lock(lock_);
    Stream* const stream = Find(handle);
    if (stream) stream->output = output;
    return stream != nullptr;
}

/// Notes the time of a decoded picture, and marks the stream as active until the timer finds that it had no
/// picture for 30 seconds. Returns true if the stream was idle before.
bool ActivityList::Touch(uint32_t handle) {
    const std::scoped_lock lock(lock_);
    Stream* const stream = Find(handle);
    if (!stream) return false;
    stream->lastPicture = platform::Ticks();
    if (!isTimerArmed_) {
        isTimerArmed_ = timer_.Start(kIdleAfter);
        if (!isTimerArmed_) TraceFailure(TraceCategory::System);  // the next picture tries again
    }
    return !std::exchange(stream->isActive, true);
}

/// Removes the device's streams. Other devices may now need lower clocks, so `onChange_` is called for one of
/// the devices that are left: the decision is about the whole adapter.
void ActivityList::Forget(GpuDevice& device) {
    {
        const std::scoped_lock lock(lock_);
        std::erase_if(streams_, [&device](const Stream& stream) { return stream.device == &device; });
    }
    const std::scoped_lock notFiring(firing_);  // waits for the timer thread, which may be using the device
    if (GpuDevice* const other = FindDevice()) onChange_(*other);
}

GpuDevice* ActivityList::FindDevice() const {
    const std::scoped_lock lock(lock_);
    return streams_.empty() ? nullptr : streams_.back().device;
}

size_t ActivityList::Count() const {
    const std::scoped_lock lock(lock_);
    return streams_.size();
}

size_t ActivityList::CountActive() const {
    const std::scoped_lock lock(lock_);
    return static_cast<size_t>(std::ranges::count(streams_, true, &Stream::isActive));
}

bool ActivityList::Has(CodecFlag codec) const {
    const std::scoped_lock lock(lock_);
    return std::ranges::find(streams_, codec, &Stream::codec) != streams_.end();
}

std::vector<ActivityList::Stream> ActivityList::Streams() const {
    const std::scoped_lock lock(lock_);
    return {streams_.rbegin(), streams_.rend()};
}

/// Calls `onChange_` for each stream that has become idle, without `lock_`, as it may use the list.
void ActivityList::OnTimer() {
    const std::scoped_lock firing(firing_);
    while (GpuDevice* const device = TakeIdle()) onChange_(*device);
}

/// Marks a stream as idle that has had no picture for long enough, and returns its device. If there is none,
/// returns null and starts the timer for the time at which the next stream may become idle.
GpuDevice* ActivityList::TakeIdle() {
    const std::scoped_lock lock(lock_);
    const int64_t now = platform::Ticks();
    int64_t next = kIdleTicks;
    bool isAnyActive = false;
    for (Stream& stream : streams_) {
        if (!stream.isActive) continue;
        const int64_t left = stream.lastPicture + kIdleTicks - now;
        if (left <= 0) {
            stream.isActive = false;
            return stream.device;
        }
        isAnyActive = true;
        next = std::min(next, left);
    }
    constexpr int64_t kTicksPerMs = platform::kTicksPerSecond / 1000;
    isTimerArmed_ = isAnyActive && timer_.Start(platform::ms((next + kTicksPerMs - 1) / kTicksPerMs));
    return nullptr;
}

}  // namespace mmd
