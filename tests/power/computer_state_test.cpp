#include "power/computer_state.h"

#include <gtest/gtest.h>
#include <memory>
#include <utility>
#include <vector>

#include "capability/system_info.h"
#include "mmd/adapter_records.h"
#include "module/adapter_core.h"
#include "simulator/host/testbed.h"

namespace mmd::computer_state_test {
namespace {

/// An adapter whose GPU has the given capability class. These number groups of GPUs, mostly from old to new.
class ClassAdapter : public AdapterCore {
public:
    ClassAdapter(const sim::Testbed& bed, uint32_t capabilityClass) : capabilityClass_(capabilityClass) {
        Initialize(bed.recordA, bed.recordB);
    }

private:
    struct Info : SystemInfo {
        Info(const AdapterCore& adapter, uint32_t number) : SystemInfo(adapter), capabilityClass(number) {}
        uint32_t GetCapabilityClass() const override { return capabilityClass; }
        const uint32_t capabilityClass;
    };
    std::unique_ptr<SystemInfo> CreateSystemInfo() override {
        return std::make_unique<Info>(*this, capabilityClass_);
    }

    const uint32_t capabilityClass_;
};

TEST(VideoPower, IsReducedByThePowerSchemeOrTheHostsPowerEvent) {
    // Newer GPUs follow the playback level of the system's power scheme, older ones the host's power event.
    constexpr uint32_t kOlderGpu = 57, kNewerGpu = 58;                                   // capability classes
    constexpr int32_t kUnknown = 0, kPowerSaving = 1, kBalanced = 2, kVideoQuality = 3;  // playback levels
    // Offsets in the host's power event, and their values.
    constexpr size_t kTold = 4, kSaving = 8, kIsQualityTold = 288, kQuality = 292;
    constexpr uint32_t kSavingIsValid = 1, kQualityIsValid = 8, kBothAreValid = 9;
    constexpr uint32_t kSavesPower = 2, kFullQuality = 0x200;
    struct Case {
        uint32_t capabilityClass;
        int32_t playbackLevel;
        std::vector<std::pair<size_t, uint32_t>> event;  // {offset, value}
        bool isFull;                                     // video may use the GPU's full power
    };
    // The host's event says which of its fields are valid. A valid saving flag decides; else the quality
    // does, which must be declared valid twice. Without either, there is full power.
    const Case cases[] = {
        {kOlderGpu, kPowerSaving, {}, true},
        {kNewerGpu, kPowerSaving, {}, false},
        {kNewerGpu, kBalanced, {}, false},
        {kNewerGpu, kVideoQuality, {{kTold, kSavingIsValid}, {kSaving, kSavesPower}}, true},
        {kNewerGpu, kUnknown, {{kTold, kSavingIsValid}, {kSaving, kSavesPower}}, false},
        {kOlderGpu, kVideoQuality, {{kTold, kSavingIsValid}, {kSaving, kSavesPower}}, false},
        {kOlderGpu, kVideoQuality, {{kTold, kBothAreValid}, {kSaving, 0}, {kIsQualityTold, 1}}, true},
        {kOlderGpu,
         kVideoQuality,
         {{kTold, kQualityIsValid}, {kIsQualityTold, 1}, {kQuality, kFullQuality}},
         true},
        {kOlderGpu, kVideoQuality, {{kTold, kQualityIsValid}, {kIsQualityTold, 1}}, false},
        {kOlderGpu, kVideoQuality, {{kTold, kQualityIsValid}}, true},
    };
    sim::Testbed bed;
    for (const Case& c : cases) {
        ClassAdapter adapter(bed, c.capabilityClass);
        HostRecord<sizeof(HostPowerEvent)> event;
        for (const auto& [offset, word] : c.event) event.Put(offset, word);
        adapter.Computer().TakePowerEvent(event.At<HostPowerEvent>(0));
        adapter.Computer().TakePowerState({.videoPlaybackLevel = c.playbackLevel});
        EXPECT_EQ(adapter.Computer().HasFullPower(), c.isFull) << "case " << &c - cases;
    }
}

}  // namespace
}  // namespace mmd::computer_state_test
