#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/computer_state.h"
#include "simulator/host/testbed.h"

namespace mmd {

/// A device that consists only of its name. Its driver refuses everything.
class NamedDevice : public GpuDevice {
public:
    NamedDevice(AdapterCore& adapter, char letter) : GpuDevice(adapter), name(letter) {}
    uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
        return 1;
    }

    const char name;
};

/// An adapter whose capability subsystem records each call, with its device and value.
class RecordingAdapter : public AdapterCore {
public:
    /// What `QualityManager` answers; empty: nothing is known.
    struct Answers {
        std::optional<bool> queuesHostEvents{};
        std::optional<bool> isUnderlayPossible{};
    };

    RecordingAdapter(const sim::Testbed& bed, Answers answers) : answers_(answers) {
        Initialize(bed.recordA, bed.recordB);
    }

    void SetQueuesHostEvents(bool queues) { answers_.queuesHostEvents = queues; }

    /// The records since the last call.
    std::string Notes() {
        const std::scoped_lock lock(lock_);
        return std::exchange(notes_, {});
    }
    /// Records a call, such as "read(a 128) " for device a and the value 128.
    void Note(const char* what, const GpuDevice& device, std::optional<uint32_t> value = {}) {
        const std::scoped_lock lock(lock_);
        notes_ += what;
        notes_ += '(';
        notes_ += static_cast<const NamedDevice&>(device).name;
        if (value) notes_ += ' ' + std::to_string(*value);
        notes_ += ") ";
    }

private:
    /// Notes the calls that concern the user's settings. Of a block of settings, only the size is noted.
    struct Features : ControlPanel {
        explicit Features(RecordingAdapter& owner) : ControlPanel(owner.GetSettings()), adapter(owner) {}
        void TakeSettings(std::span<const std::byte> block) override { blockSize = block.size(); }
        bool ReadFeatureStates(GpuDevice& d) override {
            adapter.Note("read", d, blockSize);
            return true;
        }
        Status ReloadProfile(GpuDevice& d) override {
            adapter.Note("refresh", d);
            return Status::Ok;
        }
        Status PublishFeatures(GpuDevice& d) override {
            adapter.Note("publish", d);
            return Status::Ok;
        }
        void AnnounceUnderlayState(GpuDevice& d) override { adapter.Note("broadcast", d); }

        RecordingAdapter& adapter;
        uint32_t blockSize = 0;
    };
    /// Notes the events of the host and the system.
    struct Manager : QualityManager {
        explicit Manager(RecordingAdapter& owner) : adapter(owner) {}
        Status UpdateAvailableModesNow(GpuDevice& d) override {
            adapter.Note("modes", d);
            return Status::Ok;
        }
        std::optional<bool> QueuesHostEvents() const override { return adapter.answers_.queuesHostEvents; }
        std::optional<bool> IsUnderlayPossible(GpuDevice&) override {
            return adapter.answers_.isUnderlayPossible;
        }
        void OnPower(GpuDevice& d) override { adapter.Note("power", d); }
        void OnUserChoices(GpuDevice& d) override { adapter.Note("settings", d); }
        void OnDisplays(GpuDevice& d) override { adapter.Note("displays", d); }
        void OnProtection(GpuDevice& d) override { adapter.Note("state", d); }
        void OnHeat(GpuDevice& d, uint32_t clock) override { adapter.Note("heat", d, clock); }
        void OnPowerPolicy(GpuDevice& d) override {
            adapter.Note("policy", d, adapter.Computer().PlaybackLevel());
        }

        RecordingAdapter& adapter;
    };

    std::unique_ptr<ControlPanel> CreatePanel() override { return std::make_unique<Features>(*this); }
    std::unique_ptr<QualityManager> CreateQualityManager() override {
        return std::make_unique<Manager>(*this);
    }

    Answers answers_;
    std::mutex lock_;
    std::string notes_;
};

}  // namespace mmd
