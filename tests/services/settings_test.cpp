#include "services/settings.h"

#include <cstring>
#include <gtest/gtest.h>

#include "platform/machine.h"
#include "services/bytes.h"
#include "services/driver_escapes.h"
#include "support/loaded_settings.h"

namespace mmd::settings_test {
namespace {

using platform::ValueType;

// The device's key as hosts name it, the key with its settings, and a key that all devices share.
constexpr const char* kDevice = "\\REGISTRY\\MACHINE\\SYSTEM\\Class\\{4d36e968}\\0000";
constexpr const char* kDeviceKey = "SYSTEM\\Class\\{4d36e968}\\0000\\DXVA";
constexpr const char* kWebSites = "SOFTWARE\\Vyr\\Crispane\\WebSites";

std::vector<std::byte> Bytes(std::string_view text) {
    const auto bytes = std::as_bytes(std::span(text));
    return {bytes.begin(), bytes.end()};
}

/// The settings of a device whose registry key has these values.
Settings LoadedFrom(std::vector<platform::StoredValue> values) {
    platform::Machine machine;
    machine.keys[kDeviceKey] = std::move(values);
    const platform::ScopedMachine scope(std::move(machine));
    Settings settings;
    EXPECT_TRUE(settings.Load(kDevice));
    return settings;
}

TEST(Settings, UseTheDefaultUnlessTheRegistryHasAnOverride) {
    const Settings fresh;
    EXPECT_EQ(fresh.GetValue(Setting::Denoise), Settings::kNotSet);
    EXPECT_EQ(fresh.GetValueOrDefault(Setting::Denoise, Setting::Denoise_DEF), 64u)
        << "the built-in strength";
    // Settings whose id differs from their position in the list. Some have a default of their own, here 0.
    EXPECT_EQ(fresh.GetValue(Setting::HevcEncEnableCmodel), 0u);
    EXPECT_EQ(fresh.GetValue(Setting::KelDisableLocalBuffer), 0u);
    EXPECT_EQ(fresh.GetValue(Setting::KelEnableQpMap), Settings::kNotSet);
    EXPECT_EQ(fresh.GetValue(static_cast<Setting>(Settings::kIdCount)), Settings::kNotSet);

    const Settings set = LoadedSettings({{"denoise", "0"}});
    EXPECT_EQ(set.GetValueOrDefault(Setting::Denoise, Setting::Denoise_DEF), 0u);
}

TEST(Settings, ReadDecimalHexadecimalAndOctalNumbersFromText) {
    // Spaces before the number and anything after its digits are ignored. A text without digits counts as 0.
    const struct {
        const char* text;
        uint32_t value;
    } kCases[] = {
        {"0x20", 32},
        {"0XfF", 255},
        {"010", 8},
        {" \t12px", 12},
        {"+7", 7},
        {"-1", 0xFFFFFFFF},
        {"-0x10", 0u - 16},
        {"abc", 0},
        {"", 0},
        {"0x", 0},
        {"- 5", 0},
        // Larger numbers than a setting can have become the largest one.
        {"4294967295", 0xFFFFFFFF},
        {"4294967296", 0xFFFFFFFF},
        {"-99999999999", 0xFFFFFFFF},
    };
    for (const auto& [text, value] : kCases) {
        EXPECT_EQ(LoadedSettings({{"Denoise", text}}).GetValue(Setting::Denoise), value)
            << '"' << text << '"';
    }
}

/// "Binary" registry values are texts in UTF-16.
TEST(Settings, AcceptRegistryTextsInUtf8AndUtf16ButNoNumbers) {
    const Settings settings = LoadedFrom({
        {"Denoise", ValueType::Number, Bytes({"\5\0\0\0", 4})},  // is ignored
        {"EnableMMDQueues", ValueType::Binary, Bytes({"0\0", 2})},
        {"TPActive", ValueType::Binary, Bytes("1")},
        {"Detail", ValueType::ExpandableText,
         Bytes({"3\0"  // the text ends here
                "4",
                3})},
        {"WimDownsamplingRatio", ValueType::Text, Bytes("2")},
        {"ThreadTracingDumpPathX", ValueType::Binary, Bytes({"/\0\xE9\0", 4})},
    });
    EXPECT_EQ(settings.GetValue(Setting::Denoise), Settings::kNotSet);
    EXPECT_EQ(settings.GetValue(Setting::EnableMMDQueues), 0u);
    EXPECT_EQ(settings.GetValue(Setting::TPActive), 1u);
    EXPECT_EQ(settings.GetValue(Setting::Detail), 3u);
    EXPECT_EQ(settings.GetValue(Setting::WimDownsamplingRatio), 2u);
    EXPECT_EQ(settings.GetText(TextSetting::WimDownsamplingRatio), "2");
    EXPECT_EQ(settings.GetText(TextSetting::ThreadTracingDumpPath), "/\u00E9");
    EXPECT_EQ(settings.GetText(TextSetting::DebugLogLevels), std::nullopt);
}

/// Names and values are read into buffers of 256 bytes. Registries may rely on what happens to longer ones.
TEST(Settings, SkipTextsOf255BytesAndStopReadingAtLongerOnes) {
    // The second value, Denoise, shows whether reading goes on after the first one.
    const auto read = [](platform::StoredValue first) {
        return LoadedFrom({std::move(first), {"Denoise", ValueType::Text, Bytes("1")}});
    };
    const auto text = [](size_t size) {
        return platform::StoredValue{"url0", ValueType::Text, Bytes(std::string(size, 'a'))};
    };
    // A text of 255 bytes fills the buffer with its terminator, and is skipped. After a longer text or name,
    // nothing more is read.
    EXPECT_EQ(read(text(254)).GetText(TextSetting::url0), std::string(254, 'a'));
    EXPECT_EQ(read(text(255)).GetText(TextSetting::url0), std::nullopt);
    EXPECT_EQ(read(text(255)).GetValue(Setting::Denoise), 1u);
    EXPECT_EQ(read(text(256)).GetValue(Setting::Denoise), Settings::kNotSet);
    EXPECT_EQ(read({"url0", ValueType::Binary, Bytes(std::string(256, 'a'))}).GetText(TextSetting::url0),
              std::nullopt);
    EXPECT_EQ(read({std::string(255, 'n')}).GetValue(Setting::Denoise), 1u);
    EXPECT_EQ(read({std::string(256, 'n')}).GetValue(Setting::Denoise), Settings::kNotSet);
}

TEST(Settings, AreReadFromTheKeysOfTheDeviceAndOfWebSites) {
    platform::Machine machine;
    machine.SetText(kDeviceKey, "Denoise", "1");
    machine.SetText(kDeviceKey, "Detail", "1");
    machine.SetText("SOFTWARE\\Video\\DXVA", "Denoise", "2");
    machine.SetText(kWebSites, "Detail", "3");
    machine.SetText(kWebSites, "url0", "example.org");
    const platform::ScopedMachine scope(std::move(machine));

    // Without a device's key below the computer's, nothing is read.
    Settings settings;
    EXPECT_FALSE(settings.Load(""));
    EXPECT_FALSE(settings.Load("\\REGISTRY\\USER"));
    EXPECT_EQ(settings.GetText(TextSetting::url0), std::nullopt);

    EXPECT_TRUE(settings.Load(kDevice));
    EXPECT_EQ(settings.GetValue(Setting::Denoise), 1u);
    EXPECT_EQ(settings.GetValue(Setting::Detail), 3u) << "the key of web sites is read last";
    EXPECT_EQ(settings.GetText(TextSetting::url0), "example.org");

    EXPECT_TRUE(settings.Load("\\REGISTRY\\MACHINE\\SOFTWARE\\Video"));
    EXPECT_EQ(settings.GetValue(Setting::Denoise), 2u);

    EXPECT_TRUE(settings.Load("SYSTEM\\NoSuchDevice\\" + std::string(300, 'x')))
        << "a key that doesn't exist only has no values";
}

/// For tools in which users enter a setting's name. Anything may follow it, and small and capital letters are
/// the same.
TEST(Settings, AreFoundByTheStartOfANameAndNamedByTheirId) {
    EXPECT_EQ(Settings::FindIdByName("DetailX"), Setting::Detail);
    EXPECT_EQ(Settings::FindIdByName("denoiseauto"), Setting::Denoise);
    EXPECT_EQ(Settings::FindIdByName("Denois"), std::nullopt);
    EXPECT_EQ(Settings::GetNameById(Setting::Pulldown3to2), "3to2pulldown");
    EXPECT_EQ(Settings::GetNameById(static_cast<Setting>(131)), std::nullopt) << "no setting has this id";
}

/// A kernel-mode driver with a single value in its registry key, at which a request must be aimed.
class RegistryDriver : public DriverEscapes {
public:
    static constexpr uint32_t kReadValue = 0x0040010D;
    static constexpr uint32_t kWriteValue = 0x00400116;
    static constexpr uint32_t kText = 1;  ///< type of a value in UTF-16

    // Offsets in a request, in bytes. Name, data and subkey are pointers.
    static constexpr size_t kFollowingBytes = 0;
    static constexpr size_t kHeadBytes = 4;
    static constexpr size_t kCommand = 8;
    static constexpr size_t kParameterBytes = 20;
    static constexpr size_t kType = 24;
    static constexpr size_t kName = 28;
    static constexpr size_t kDataBytes = 36;
    static constexpr size_t kData = 44;
    static constexpr size_t kSubkey = 52;
    static constexpr size_t kRootKey = 60;

    /// Reads or writes the value. Fails the test if the request isn't laid out as drivers expect it: the
    /// sizes of its parts, 16 bytes of head, 80 of parameters and 4 for the size itself, and the same for the
    /// answer.
    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    EscapeOptions) override {
        EXPECT_EQ(code, kDriverRequest);
        EXPECT_EQ(input.size(), 100u);
        EXPECT_EQ(output.size(), 84u);
        EXPECT_EQ(At<uint32_t>(output, kFollowingBytes), 80u);
        EXPECT_EQ(At<uint32_t>(input, kFollowingBytes), 96u);
        EXPECT_EQ(At<uint32_t>(input, kHeadBytes), 16u);
        EXPECT_EQ(At<uint32_t>(input, kParameterBytes), 80u);
        EXPECT_EQ(At<uint32_t>(input, kRootKey), 0x80000002u) << "the registry's key for the whole computer";
        command = At<uint32_t>(input, kCommand);
        type = At<uint32_t>(input, kType);
        constexpr uint32_t kRefused = 1;
        if (std::string_view(At<const char*>(input, kName)) != name) return kRefused;
        const char* givenSubkey = At<const char*>(input, kSubkey);
        if ((givenSubkey ? givenSubkey : "") != subkey) return kRefused;

        const auto size = At<uint32_t>(input, kDataBytes);
        auto* data = At<std::byte*>(input, kData);
        if (command == kReadValue) {
            std::memcpy(data, value.data(), std::min<size_t>(size, value.size()));
        } else {
            value.assign(data, data + size);
        }
        return 0;
    }

    template <typename T>
    static T At(std::span<const std::byte> bytes, size_t offset) {
        T result;
        std::memcpy(&result, bytes.data() + offset, sizeof(T));
        return result;
    }

    std::string name;
    std::string subkey;
    std::vector<std::byte> value;
    uint32_t command = 0;  ///< of the last request
    uint32_t type = 0;     ///< of the last request
};

TEST(Settings, ReadAndWriteDriverValuesByDriverRequests) {
    RegistryDriver driver;
    driver.name = "Device Description";
    driver.subkey = "Settings";
    const auto setText = [&driver](std::u16string_view text) {
        const auto bytes = std::as_bytes(std::span(text));
        driver.value.assign(bytes.begin(), bytes.end());
    };
    setText(u"Caf\u00E9");

    // Texts are converted to UTF-8. A refused request leaves the output unchanged.
    std::array<char, 256> text{};
    const auto out = std::as_writable_bytes(std::span(text));
    ASSERT_TRUE(Settings::ReadDriverValue(driver, "Device Description", out, "Settings"));
    EXPECT_STREQ(text.data(), "Caf\u00E9");
    EXPECT_EQ(driver.type, RegistryDriver::kText);

    EXPECT_FALSE(Settings::ReadDriverValue(driver, "Device Description", out));
    EXPECT_STREQ(text.data(), "Caf\u00E9");

    // If the driver fills its whole buffer, there is no terminating zero.
    setText(std::u16string(300, u'x'));
    ASSERT_TRUE(Settings::ReadDriverValue(driver, "Device Description", out, "Settings"));
    EXPECT_EQ(std::string(text.data()), std::string(255, 'x'));
    ASSERT_TRUE(Settings::ReadDriverValue(driver, "Device Description", out.first(4), "Settings"));
    EXPECT_EQ(std::string(text.data()), "xxx");

    // Other types are passed as they are.
    constexpr auto kNumber = static_cast<DriverValueType>(4);
    driver.subkey = "";
    uint32_t number = 0x12345678;
    EXPECT_TRUE(Settings::WriteDriverValue(driver, "Device Description", kNumber,
                                           std::as_bytes(std::span(&number, 1))));
    EXPECT_EQ(driver.command, RegistryDriver::kWriteValue);
    EXPECT_EQ(driver.type, 4u);
    number = 0;
    EXPECT_TRUE(Settings::ReadDriverValue(driver, "Device Description",
                                          std::as_writable_bytes(std::span(&number, 1)), nullptr, kNumber));
    EXPECT_EQ(number, 0x12345678u);
}

}  // namespace
}  // namespace mmd::settings_test
