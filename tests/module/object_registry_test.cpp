#include "module/object_registry.h"

#include <gtest/gtest.h>
#include <string>

namespace mmd::object_registry_test {
namespace {

constexpr NoticeKind kKind = NoticeKind::UnderlayChange;

/// A pointer that stands for a device. It's never dereferenced.
GpuDevice* Device(char letter) { return reinterpret_cast<GpuDevice*>(uintptr_t(letter)); }

class DeviceNotifications : public testing::Test {
protected:
    /// A receiver that logs its own name and the device's for each notification, and adds 1 to the value.
    struct Receiver : TrackedObject {
        Receiver(char letter, std::string& heard) : name(letter), log(heard) {}
        void OnRegistryNotification(RegistryNotice& notice) override {
            log += name;
            log += notice.device ? static_cast<char>(reinterpret_cast<uintptr_t>(notice.device)) : '-';
            log += ' ';
            notice.value += 1;
        }
        const char name;
        std::string& log;
    };

    /// Sends a notification; null stands for all devices. Returns the log: "Ax " if receiver A got it for
    /// device x.
    std::string Publish(GpuDevice* device, NoticeKind kind = kKind) {
        log_.clear();
        RegistryNotice notice{.kind = kind, .device = device};
        registry_.Publish(notice);
        EXPECT_EQ(notice.device, device);
        constexpr size_t kEntry = 3;  // characters for each receiver
        EXPECT_EQ(notice.value, log_.size() / kEntry) << "each receiver adds 1";
        return log_;
    }

    ObjectRegistry registry_;
    std::string log_;
    Receiver a_{'A', log_};
    Receiver b_{'B', log_};
};

TEST_F(DeviceNotifications, ReachReceiversThatRegisteredForTheDeviceAndKind) {
    registry_.Register(&a_, Device('x'), kKind);
    registry_.Register(&b_, Device('x'), kKind);
    registry_.Register(&a_, Device('y'), kKind);
    registry_.Register(&b_, Device('y'), NoticeKind::Device);
    registry_.Register(nullptr, Device('x'), kKind);  // is ignored

    // For all devices, for one, and of other kinds.
    EXPECT_EQ(Publish(nullptr), "Ax Ay Bx ");
    EXPECT_EQ(Publish(Device('x')), "Ax Bx ");
    EXPECT_EQ(Publish(Device('y')), "Ay ");
    EXPECT_EQ(Publish(Device('y'), NoticeKind::Device), "By ");
    EXPECT_EQ(Publish(nullptr, NoticeKind::Decoding), "");

    registry_.Unregister(&a_, Device('x'), kKind);
    registry_.Unregister(&b_, Device('y'), kKind);
    EXPECT_EQ(Publish(nullptr), "Ay Bx ");
}

TEST_F(DeviceNotifications, ReachReceiversThatRegisteredWithoutADevice) {
    registry_.Register(&a_, nullptr, NoticeKind::DecodeTossPoints);
    EXPECT_EQ(Publish(nullptr, NoticeKind::DecodeTossPoints), "A- ");
    EXPECT_EQ(Publish(Device('x'), NoticeKind::DecodeTossPoints), "");
    registry_.Unregister(&a_, nullptr, NoticeKind::DecodeTossPoints);
    EXPECT_EQ(Publish(nullptr, NoticeKind::DecodeTossPoints), "");
}

}  // namespace
}  // namespace mmd::object_registry_test
