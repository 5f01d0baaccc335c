#pragma once

#include <cstdint>

namespace mmd {

class GpuDevice;
struct PowerStateBlock;

/// What a notice is about. Publishers and receivers needn't know each other, only these numbers.
enum class NoticeKind : uint32_t {
    VideoProcessing = 0,          ///< a video processor begins or ends a frame
    Decoding = 1,                 ///< a decoder begins or ends a picture
    DecodeDevice = 3,             ///< a decode device is created or destroyed
    Device = 4,                   ///< takes or releases the device's lock for requests to the driver
    DecodeTossPoints = 16,        ///< sets which steps decoders skip, for tests
    FirstEncoderValue = 17,       ///< sets which steps the first encode engine skips, for tests
    BltTossPoints = 18,           ///< sets which steps video processing skips, for tests
    DecodeTossPointsQuery = 19,   ///< asks which steps decoders skip
    DecodeTossPointsQuery2 = 20,  ///< asks the same
    Dx11Query = 21,               ///< devices get it from tools, and ignore it
    FirmwareLogMode = 22,         ///< sets what the decode engine's firmware logs
    FirmwareLogModeQuery = 23,    ///< asks what the firmware logs
    DeviceSpare = 28,             ///< devices get it from tools, and ignore it
    UnderlayChange = 30,          ///< a surface's state on the underlay has changed
    UnderlayState = 31,           ///< as `UnderlayChange`, but the driver already knows the new state
    PowerSetting = 32,
};
inline constexpr uint32_t kNoticeKindCount = 33;

/// A notice that the `ObjectRegistry` distributes.
struct RegistryNotice {
    NoticeKind kind{};
    /// The device that it's about. If it's null, every registered device gets the notice.
    GpuDevice* device = nullptr;
    bool flag = false;   ///< true: the work begins, or a lock is taken; false: it ends, or is released
    uint32_t value = 0;  ///< what a notice sets or, in a query, returns
    /// For `PowerSetting`; valid during the call.
    const PowerStateBlock* powerState = nullptr;
};

/// Base of objects that receive notices from the `ObjectRegistry`.
class TrackedObject {
public:
    TrackedObject() = default;
    TrackedObject(const TrackedObject&) = delete;
    TrackedObject& operator=(const TrackedObject&) = delete;
    virtual ~TrackedObject() = default;

    /// Called on the publisher's thread with the registry locked for this kind of notice, except `Device`. So
    /// don't register, unregister or publish for the same kind here. To answer a query, change the notice.
    virtual void OnRegistryNotification(RegistryNotice& notice) = 0;
};

}  // namespace mmd
