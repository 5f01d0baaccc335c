#pragma once

#include "module/tracked_object.h"
#include "services/driver_escapes.h"

namespace mmd {

class AdapterCore;

/// What the devices of both front ends share. Everything below the front ends reaches the host and the
/// kernel-mode driver through it.
class MmdDeviceBase : public TrackedObject, public DriverEscapes {
public:
    explicit MmdDeviceBase(AdapterCore& adapter) : adapter_(adapter) {}

    AdapterCore& Adapter() const { return adapter_; }

    /// States that the host keeps for the device; what they mean is the host's business.
    virtual bool QueryHostState1() { return false; }
    virtual bool QueryHostState3() { return false; }
    virtual bool QueryHostState2Bit6() { return false; }
    /// Whether clocks come from the table that the host handed over at the adapter's opening.
    virtual bool UseVcopForClocks() { return false; }
    virtual bool HasOverlayHelper() const { return false; }

    void OnRegistryNotification(RegistryNotice&) override {}

private:
    AdapterCore& adapter_;
};

}  // namespace mmd
