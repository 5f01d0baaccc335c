#pragma once

#include "compute/object.h"

namespace mmd {

class MmdDeviceBase;

/// A GPU, as compute programs' owners see it.
class ZupDevice final : public ZupObject {
public:
    explicit ZupDevice(MmdDeviceBase& hostDevice) : ZupObject(nullptr), hostDevice_(hostDevice) {}

    MmdDeviceBase& HostDevice() const { return hostDevice_; }

private:
    MmdDeviceBase& hostDevice_;
};

}  // namespace mmd
