#include "simulator/host/kernel_driver.h"

#include <array>
#include <gtest/gtest.h>

#include "services/driver_escapes.h"
#include "services/escape_block.h"
#include "services/settings.h"

namespace sim::kernel_driver_test {
namespace {

/// The simulated kernel-mode driver, with the library's functions that send requests to it.
class SimulatedDriver : public testing::Test, protected mmd::DriverEscapes {
protected:
    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    mmd::EscapeOptions) override {
        return driver_.Answer(code, input, output);
    }

    Journal journal_;
    FaultPlan faults_;
    KernelDriver driver_{HostDescription(), journal_, faults_};
};

TEST_F(SimulatedDriver, ReadsAndWritesRegistryValues) {
    using mmd::Settings;
    std::array<char, 16> text{};
    const auto out = std::as_writable_bytes(std::span(text));
    // This value is in the subkey "Settings", not in the driver's main key.
    EXPECT_TRUE(Settings::ReadDriverValue(*this, "Device Description", out, "Settings"));
    EXPECT_STREQ(text.data(), "GPU");
    EXPECT_FALSE(Settings::ReadDriverValue(*this, "Device Description", out));

    constexpr std::u16string_view kVersion = u"2.0";
    EXPECT_TRUE(Settings::WriteDriverValue(*this, "ReleaseVersion", mmd::DriverValueType::Text,
                                           std::as_bytes(std::span(kVersion))));
    EXPECT_TRUE(Settings::ReadDriverValue(*this, "ReleaseVersion", out));
    EXPECT_STREQ(text.data(), "2.0");
}

TEST_F(SimulatedDriver, ReportsRequestsOfWrongSizeOrContent) {
    constexpr uint32_t kClocks = 0x00C00003;  // asks for the present clocks
    // An answer begins with the sizes that the driver expects.
    mmd::EscapeBlock<24> answer{20, 20}, withoutSizes;
    EXPECT_EQ(EscapeCommand(mmd::DriverRequest<20>(kClocks).Bytes(), answer.Bytes()), 0u);
    EXPECT_TRUE(journal_.misuses.empty());
    EXPECT_NE(EscapeCommand(mmd::DriverRequest<20>(kClocks).Bytes(), withoutSizes.Bytes()), 0u);

    // A wrong size in the request's frame, a request that is too long, and two wrong escapes.
    constexpr size_t kHeadBytes = 4;
    mmd::DriverRequest<20> badFrame(kClocks);
    badFrame.Put(kHeadBytes, 17u);  // must be 16
    EXPECT_NE(EscapeCommand(badFrame.Bytes(), answer.Bytes()), 0u);
    EXPECT_NE(EscapeCommand(mmd::DriverRequest<24>(kClocks).Bytes(), answer.Bytes()), 0u);
    EXPECT_NE(Escape(kClocks, badFrame.Bytes(), answer.Bytes(), {}), 0u);
    EXPECT_NE(Escape(kDriverRequest, {}, {}, {}), 0u);

    // This request has a parameter, which must be 1.
    constexpr uint32_t kNominalClocks = 0x00C0001F;
    mmd::EscapeBlock<32> clocks{28, 28};
    EXPECT_EQ(EscapeCommand(mmd::DriverRequest<32>(kNominalClocks, {1}).Bytes(), clocks.Bytes()), 0u);
    EXPECT_NE(EscapeCommand(mmd::DriverRequest<32>(kNominalClocks, {2}).Bytes(), clocks.Bytes()), 0u);
    // Six of the eight requests were wrong.
    EXPECT_EQ(journal_.misuses.size(), 6u);
    EXPECT_TRUE(journal_.misuses.back().ends_with("and wrong words")) << journal_.misuses.back();
    EXPECT_EQ(journal_.escapes.size(), 8u);
}

}  // namespace
}  // namespace sim::kernel_driver_test
