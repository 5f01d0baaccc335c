#include "module/device_parts.h"

#include <gtest/gtest.h>
#include <string>

#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd::device_parts_test {
namespace {

/// The text that the other parts write when they are created and destroyed.
struct Diary : ForAnyThread {
    std::string text;
};

/// Copies the diary to `lastWords` at its end, as the diary itself ends after that.
struct Older : ForAnyThread {
    explicit Older(GpuDevice& device) : diary(device.Get<Diary>()) { diary.text += "older "; }
    ~Older() { lastWords->append(diary.text + "older goes"); }
    Diary& diary;
    inline static std::string* lastWords = nullptr;
};

struct Newer : ForAnyThread {
    explicit Newer(GpuDevice& device) : older(device.Get<Older>()) { older.diary.text += "newer "; }
    ~Newer() { older.diary.text += "newer goes "; }
    Older& older;
};

TEST(PerDeviceSingletons, AreCreatedOnceAndDestroyedAfterObjectsThatUseThem) {
    std::string lastWords;
    Older::lastWords = &lastWords;
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    GpuDevice& device = *dx9.Library();
    // `Newer` needs `Older`, which needs the diary, so they are created in the opposite order.
    EXPECT_EQ(&device.Get<Newer>(), &device.Get<Newer>());
    EXPECT_EQ(&device.Get<Newer>().older, &device.Get<Older>());
    bed.CloseDx9(dx9);
    EXPECT_EQ(lastWords, "older newer newer goes older goes");
}

}  // namespace
}  // namespace mmd::device_parts_test
