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

/// An adapter with a capability class of the test's choice.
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

TEST(ComputerState, WeighsWhatTheHostAndTheUserWant) {
    struct Case {
        uint32_t capabilityClass;
        int32_t playbackLevel;
        std::vector<std::pair<size_t, uint32_t>> event;
        bool isFull;
    };
    const Case cases[] = {
        {57, 1, {}, true},
        {58, 1, {}, false},
        {58, 2, {}, false},
        {58, 3, {{4, 1}, {8, 2}}, true},
        {58, 0, {{4, 1}, {8, 2}}, false},
        {57, 3, {{4, 1}, {8, 2}}, false},
        {57, 3, {{4, 9}, {8, 0}, {288, 1}}, true},
        {57, 3, {{4, 8}, {288, 1}, {292, 0x200}}, true},
        {57, 3, {{4, 8}, {288, 1}}, false},
        {57, 3, {{4, 8}}, true},
    };
    sim::Testbed bed;
    for (const Case& c : cases) {
        ClassAdapter adapter(bed, c.capabilityClass);
        HostRecord<sizeof(HostPowerEvent)> event;
        for (const auto& [offset, word] : c.event) event.Put(offset, word);
        adapter.Computer().TakePowerEvent(event.At<HostPowerEvent>(0));
        adapter.Computer().TakePowerState({.videoPlaybackLevel = c.playbackLevel});
        EXPECT_EQ(adapter.Computer().HasFullPower(), c.isFull) << &c - cases;
    }
}

}  // namespace
}  // namespace mmd::computer_state_test
