#pragma once

#include <cstddef>
#include <span>

#include "services/status.h"

namespace mmd {

class AdapterCore;
class MmdDeviceBase;
class Settings;

/// An adapter's video-quality features as the control panel sees them. The base knows no features.
class VqFeatureTable {
public:
    explicit VqFeatureTable(const Settings& settings) : settings_(settings) {}
    virtual ~VqFeatureTable() = default;

    virtual Status Build(AdapterCore&) { return Status::Ok; }

    /// What a change in the control panel sets off.
    virtual void SetSettingsBlock(std::span<const std::byte>) {}
    virtual void ReadFeatureStates(MmdDeviceBase&) {}
    virtual void RefreshVideoSettingHandler(MmdDeviceBase&) {}
    virtual void PublishFeatures(MmdDeviceBase&) {}
    virtual void BroadcastStreamState(MmdDeviceBase&) {}

protected:
    const Settings& settings_;
};

}  // namespace mmd
