#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "capability/cap_manager.h"
#include "capability/vq_feature_table.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd {

/// A device that is no more than a name to the adapter.
class NamedDevice : public MmdDeviceBase {
public:
    NamedDevice(AdapterCore& adapter, char letter) : MmdDeviceBase(adapter), name(letter) {}
    uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
        return 1;
    }

    const char name;
};

/// An adapter whose capability subsystem notes what it is told, for which device and with which value.
class RecordingAdapter : public AdapterCore {
public:
    struct Answers {
        std::optional<bool> queuesHostEvents{};
        std::optional<bool> isUnderlayPossible{};
    };

    RecordingAdapter(const sim::Testbed& bed, Answers answers) : answers_(answers) {
        Initialize(bed.recordA, bed.recordB);
    }

    /// The notes since the last call.
    std::string Notes() {
        const std::scoped_lock lock(lock_);
        return std::exchange(notes_, {});
    }
    void Note(const char* what, const MmdDeviceBase& device, std::optional<uint32_t> value = {}) {
        const std::scoped_lock lock(lock_);
        notes_ += what;
        notes_ += '(';
        notes_ += static_cast<const NamedDevice&>(device).name;
        if (value) notes_ += ' ' + std::to_string(*value);
        notes_ += ") ";
    }

private:
    struct Features : VqFeatureTable {
        explicit Features(RecordingAdapter& owner) : VqFeatureTable(owner.GetSettings()), adapter(owner) {}
        void SetSettingsBlock(std::span<const std::byte> block) override { blockSize = block.size(); }
        void ReadFeatureStates(MmdDeviceBase& d) override { adapter.Note("read", d, blockSize); }
        Status RefreshVideoSettingHandler(MmdDeviceBase& d) override {
            adapter.Note("refresh", d);
            return Status::Ok;
        }
        Status PublishFeatures(MmdDeviceBase& d) override {
            adapter.Note("publish", d);
            return Status::Ok;
        }
        void BroadcastStreamState(MmdDeviceBase& d) override { adapter.Note("broadcast", d); }

        RecordingAdapter& adapter;
        uint32_t blockSize = 0;
    };
    struct Manager : CapManager {
        explicit Manager(RecordingAdapter& owner) : adapter(owner) {}
        Status UpdateAvailableModesNow(MmdDeviceBase& d) override {
            adapter.Note("modes", d);
            return Status::Ok;
        }
        std::optional<bool> QueuesHostEvents() const override { return adapter.answers_.queuesHostEvents; }
        std::optional<bool> IsUnderlayPossible(MmdDeviceBase&) override {
            return adapter.answers_.isUnderlayPossible;
        }
        void NotifyPowerEvent(MmdDeviceBase& d) override { adapter.Note("power", d); }
        void NotifyQmxEvent(MmdDeviceBase& d) override { adapter.Note("settings", d); }
        void NotifyTargetInfoEvent(MmdDeviceBase& d) override { adapter.Note("displays", d); }
        void NotifyProtectionEvent(MmdDeviceBase& d) override { adapter.Note("state", d); }
        void NotifyHeatPaceEvent(MmdDeviceBase& d, uint32_t clock) override {
            adapter.Note("heat", d, clock);
        }
        void NotifyPowerPolicyEvent(MmdDeviceBase& d, uint32_t level) override {
            adapter.Note("policy", d, level);
        }

        RecordingAdapter& adapter;
    };

    std::unique_ptr<VqFeatureTable> CreateFeatureTable() override {
        return std::make_unique<Features>(*this);
    }
    std::unique_ptr<CapManager> CreateCapManager() override { return std::make_unique<Manager>(*this); }

    const Answers answers_;
    std::mutex lock_;
    std::string notes_;
};

}  // namespace mmd
