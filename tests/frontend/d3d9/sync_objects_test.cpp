#include "frontend/d3d9/sync_objects.h"

#include <gtest/gtest.h>
#include <string>

#include "module/process_state.h"
#include "simulator/host/testbed.h"

namespace mmd::host_objects_test {
namespace {

constexpr HostHandle kDevice = 7;
constexpr HostHandle kContext = 8;

/// A host that numbers its sync objects and records the calls for them, such as "acquire1". It has two
/// objects at most, and its other callbacks return `answer`.
class HostSyncObjects : public testing::Test {
protected:
    HostSyncObjects() {
        calls = {};
        objects = 0;
        answer = 0;
        Host().HostCreateObject = [](HostHandle device, uint32_t mask, uint32_t) -> HostHandle {
            constexpr uint32_t kObjectKind = 0x0FFFFFFF;  // the only kind that the library needs
            if (objects == mostObjects || device != kDevice || mask != kObjectKind) return 0;
            Note("create", ++objects);
            return objects;
        };
        Host().HostDestroyObject = [](HostHandle, HostHandle object) { return Note("destroy", object); };
        Host().HostAcquireObject = [](HostHandle, HostHandle context, uint32_t count, HostHandle* list) {
            return Note(context == kContext && count == 1 ? "acquire" : "?", list[0]);
        };
        Host().HostReleaseObject = [](HostHandle, HostHandle context, uint32_t count, HostHandle* list) {
            return Note(context == kContext && count == 1 ? "release" : "?", list[0]);
        };
    }
    static uint32_t Note(const char* call, HostHandle object) {
        calls += call + std::to_string(object) + ' ';
        return answer;
    }

    sim::Testbed bed_;
    inline static std::string calls;
    inline static HostHandle objects;
    static constexpr HostHandle mostObjects = 2;
    inline static uint32_t answer;
};

TEST_F(HostSyncObjects, AreAcquiredOnceUntilReleased) {
    auto holder = HostSyncObject::Create(kDevice);
    ASSERT_TRUE(holder);
    EXPECT_FALSE(holder->WaitForUse(kContext)) << "nothing has used it yet";
    holder->MarkUse(kContext);
    holder->MarkUse(kContext);
    EXPECT_TRUE(holder->WaitForUse(kContext));
    EXPECT_FALSE(holder->WaitForUse(kContext)) << "that use has ended";
    holder.reset();
    EXPECT_EQ(calls, "create1 acquire1 release1 acquire1 release1 destroy1 ");
}

TEST_F(HostSyncObjects, AreAcquiredAgainAfterTheHostRefused) {
    const auto holder = HostSyncObject::Create(kDevice);
    ASSERT_TRUE(holder);
    // Calls that the host refuses are repeated once. Those without a callback are left out.
    answer = kHostCallNotImplemented;
    holder->MarkUse(kContext);
    EXPECT_TRUE(holder->WaitForUse(kContext));
    Host().HostAcquireObject = nullptr;
    holder->MarkUse(kContext);
    Host().HostReleaseObject = nullptr;
    EXPECT_TRUE(holder->WaitForUse(kContext));
    EXPECT_EQ(calls, "create1 acquire1 acquire1 release1 release1 ");
}

TEST_F(HostSyncObjects, AreCreatedInPairsOrNotAtAll) {
    EXPECT_TRUE(SyncObjects::Create(kDevice));
    EXPECT_EQ(calls, "create1 create2 destroy2 destroy1 ");
    // The host has only one object left, so that is released.
    calls = {};
    objects = 1;
    EXPECT_FALSE(SyncObjects::Create(kDevice));
    EXPECT_EQ(calls, "create2 destroy2 ");
    Host().HostCreateObject = nullptr;
    EXPECT_FALSE(SyncObjects::Create(kDevice));
}

}  // namespace
}  // namespace mmd::host_objects_test
