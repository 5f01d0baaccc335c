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

/// The decode streams of an adapter, and which of them are active. A stream is active from its first picture
/// until it has had none for 30 seconds. Only active streams need clocks. Any thread may use the list.
class ActivityList {
public:
    struct Stream {
        uint32_t handle = 0;  ///< identifies it in its decoder's messages
        CodecFlag codec{};
        GpuDevice* device = nullptr;
        PictureDescription coded;   ///< the pictures of the stream
        PictureDescription output;  ///< those that the decoder puts out, perhaps in another size or format
        bool isActive = false;
        int64_t lastPicture = 0;  ///< when it was decoded, in `platform::Ticks`
    };

    /// `onChange` is called with a device for which the clocks should be decided anew, as they depend on all
    /// active streams: on the timer thread when a stream of the device has become idle, or on the caller's
    /// thread when another device is removed. It may use the list.
    explicit ActivityList(std::function<void(GpuDevice&)> onChange);

    /// False if there is a stream with this handle, or memory runs out.
    bool Add(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle);
    bool Remove(uint32_t handle);
    bool Resize(uint32_t handle, uint32_t width, uint32_t height);
    bool SetOutput(uint32_t handle, const PictureDescription& output);

    /// Called for each decoded picture. Returns true if the stream was idle.
    bool Touch(uint32_t handle);
    /// Removes the device's streams, and waits for `onChange`: the caller must not hold a lock that it takes.
    void Forget(GpuDevice& device);

    size_t Count() const;
    size_t CountActive() const;
    bool Has(CodecFlag codec) const;
    /// The newest first.
    std::vector<Stream> Streams() const;

private:
    Stream* Find(uint32_t handle);  ///< null if there is none
    /// Any device that has streams; null if there is none.
    GpuDevice* FindDevice() const;
    void OnTimer();
    GpuDevice* TakeIdle();

    const std::function<void(GpuDevice&)> onChange_;
    platform::Mutex firing_;        ///< held while `onChange_` runs
    mutable platform::Mutex lock_;  ///< guards the members below
    std::vector<Stream> streams_;   ///< the newest last
    bool isTimerArmed_ = false;     ///< the timer runs while a stream is active
    platform::Timer timer_{[this] { OnTimer(); }};
};

}  // namespace mmd
