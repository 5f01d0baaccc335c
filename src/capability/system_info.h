#pragma once

#include <cstdint>

namespace mmd {

/// What the capability manager and the video paths ask about the chip and the platform.
class SystemInfo {
public:
    virtual ~SystemInfo() = default;

    virtual uint32_t GetCapabilityClass() const { return 0; }
};

}  // namespace mmd
