#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "gpu/codec_flag.h"
#include "gpu/decode_stream_info.h"
#include "platform/sync.h"
#include "platform/timer.h"

namespace mmd {

class GpuDevice;

/// The decode streams of an adapter. One is active from its first picture until 30 s pass without another, so
/// that clocks can follow. Any thread may use the list.
class ActivityList {
public:
    struct Stream {
        uint32_t handle = 0;  ///< as its messages carry it
        CodecFlag codec{};
        GpuDevice* device = nullptr;
        PictureDescription coded;
        PictureDescription output;  ///< as the decoder hands the pictures out
        bool isActive = false;
        int64_t lastPicture = 0;  ///< as `platform::Ticks` counts
    };

    /// `onChange` hears of a device for which other streams count than before: on the timer thread when one
    /// of its streams has become idle, and when another device goes. No lock is held then.
    explicit ActivityList(std::function<void(GpuDevice&)> onChange);

    /// False for a handle that is in the list, or when memory has run out.
    bool Add(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle);
    bool Remove(uint32_t handle);
    bool Resize(uint32_t handle, uint32_t width, uint32_t height);
    bool SetOutput(uint32_t handle, const PictureDescription& output);

    /// The stream got a picture. True if it was idle.
    bool Touch(uint32_t handle);
    /// Removes the device's streams and waits until `onChange` has done with it. The caller holds no lock
    /// that `onChange` takes.
    void Forget(GpuDevice& device);

    size_t Count() const;
    size_t CountActive() const;
    bool Has(CodecFlag codec) const;
    /// The newest first.
    std::vector<Stream> Streams() const;

private:
    /// Null when there is none.
    Stream* Find(uint32_t handle);
    /// One that has streams.
    GpuDevice* FindDevice() const;
    void OnTimer();
    GpuDevice* TakeIdle();

    const std::function<void(GpuDevice&)> onChange_;
    platform::Mutex firing_;  ///< held while `onChange_` runs
    mutable platform::Mutex lock_;
    std::vector<Stream> streams_;  ///< the newest last
    bool isTimerArmed_ = false;
    platform::Timer timer_{[this] { OnTimer(); }};
};

}  // namespace mmd
