#pragma once

#include <cstdint>

namespace mmd {

class GpuDevice;
struct PowerStateBlock;

/// What a notice is about. Objects that do not know each other meet under these numbers.
enum class NoticeKind : uint32_t {
    VideoProcessing = 0,
    Decoding = 1,
    DecodeDevice = 3,  ///< a decode device is created or destroyed
    Device = 4,        ///< takes or gives back the device's escape lock
    DecodeTossPoints = 16,
    FirstEncoderValue = 17,
    BltTossPoints = 18,
    DecodeTossPointsQuery = 19,
    DecodeTossPointsQuery2 = 20,
    Dx11Query = 21,
    FirmwareLogMode = 22,
    FirmwareLogModeQuery = 23,
    DeviceSpare = 28,
    UnderlayChange = 30,
    UnderlayState = 31,  ///< as UnderlayChange, when the display already follows
    PowerSetting = 32,
};
inline constexpr uint32_t kNoticeKindCount = 33;

/// A notice on its way through the object registry.
struct RegistryNotice {
    NoticeKind kind{};
    /// The device that it concerns. Null on publishing: every device that is registered under the kind.
    GpuDevice* device = nullptr;
    /// Announced work begins; it ends with a notice without the flag.
    bool flag = false;
    uint32_t value = 0;
    /// For power settings; alive during the call.
    const PowerStateBlock* powerState = nullptr;
};

/// Something that receives notices from the object registry.
class TrackedObject {
public:
    TrackedObject() = default;
    TrackedObject(const TrackedObject&) = delete;
    TrackedObject& operator=(const TrackedObject&) = delete;
    virtual ~TrackedObject() = default;

    /// Called on the publisher's thread while the registry is locked for this kind of notice: it must not
    /// register or unregister for the kind, nor publish one. The answer to a query goes into the notice.
    virtual void OnRegistryNotification(RegistryNotice& notice) = 0;
};

}  // namespace mmd
