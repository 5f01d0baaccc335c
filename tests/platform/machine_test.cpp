#include "platform/machine.h"

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "platform/dynamic_library.h"
#include "platform/files.h"

namespace mmd::platform::machine_test {
namespace {

/// A user's settings file, which stands for the system's registry: sections are keys. `Attach` writes its
/// text, and starts the platform layer with it.
class SettingsFile : public testing::Test {
protected:
    void Attach(std::string_view text) {
        std::ofstream(path_) << text;
        setenv("MMD_MACHINE", path_.c_str(), 1);
        AttachPlatform();
    }
    ~SettingsFile() override {
        DetachPlatform();
        unsetenv("MMD_MACHINE");
        std::filesystem::remove(path_);
    }

    const std::string path_ = testing::TempDir() + "machine_test_" + std::to_string(CurrentProcess().id);
};

/// Values are text unless a prefix (utf16, number or hex) says otherwise. The second "Denoise" replaces the
/// first one in its place. A section with an asterisk holds for every key that ends like this and has no
/// section of its own.
TEST_F(SettingsFile, ValuesKeepTheirOrderAndTypes) {
    Attach(R"(
[SYSTEM\Video\0000\DXVA]
Denoise = 0x20
DebugLogLevels = 0100 0200
EnableMMDQueues = utf16:0é
Ignored = number:0x105
Raw = hex: 01 ff7F
Empty =
Denoise = 7

[*\DXVA]
Shared=1
)");
    const auto values = ReadKey("SYSTEM\\Video\\0000\\DXVA");
    ASSERT_TRUE(values);
    const struct {
        std::string name;
        ValueType type;
        std::string data;
    } expected[] = {
        {"Denoise", ValueType::Text, "7"},
        {"DebugLogLevels", ValueType::Text, "0100 0200"},
        {"EnableMMDQueues", ValueType::Binary, {"0\0\xE9\0", 4}},
        {"Ignored", ValueType::Number, {"\5\1\0\0", 4}},
        {"Raw", ValueType::Binary, "\x01\xFF\x7F"},
        {"Empty", ValueType::Text, ""},
    };
    ASSERT_EQ(values->size(), std::size(expected));
    for (size_t i = 0; i < values->size(); ++i) {
        const StoredValue& value = (*values)[i];
        EXPECT_EQ(value.name, expected[i].name);
        EXPECT_EQ(value.type, expected[i].type) << value.name;
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(value.data.data()), value.data.size()),
                  expected[i].data)
            << value.name;
    }

    // This key has no section, so the one with the asterisk holds.
    EXPECT_EQ(ReadKey("SYSTEM\\Video\\0001\\DXVA")->front().name, "Shared");
    EXPECT_TRUE(ReadKey("SOFTWARE\\Elsewhere")->empty());
}

TEST_F(SettingsFile, KeysIgnoreCaseAndAreReadAgainOnRefresh) {
    /// The number of characters of the only value; 0 if there isn't exactly one.
    const auto valueLength = [] {
        const auto values = ReadKey("SYSTEM\\Video\\0000\\DXVA");
        return values && values->size() == 1 ? values->front().data.size() : 0;
    };
    Attach("[System\\video\\0000\\dxva]\nDenoise = 1\n[*\\DXVA]\nDenoise = 12345\n");
    EXPECT_EQ(valueLength(), 1u);
    // A change of the file is only noticed on a refresh.
    std::ofstream(path_) << "[*\\Dxva]\nDenoise = 12\n";
    EXPECT_EQ(valueLength(), 1u);
    RefreshKeys();
    EXPECT_EQ(valueLength(), 2u);
    std::filesystem::remove(path_);
    RefreshKeys();
    EXPECT_EQ(valueLength(), 2u) << "without the file, its last values stay";
}

TEST_F(SettingsFile, MayBeginWithAByteOrderMark) {
    Attach("\xEF\xBB\xBF[machine]\nversion = 6.1\n");
    EXPECT_EQ(CurrentSystem().major, 6u);
}

/// A faulty tool may write this many values, and the library reads the file for each adapter.
TEST_F(SettingsFile, With80000ValuesIsReadWithinTwoSeconds) {
    constexpr int kValues = 80'000;
    std::string text = "[*\\DXVA]\n";
    for (int i = 0; i < kValues; ++i) text += "Value" + std::to_string(i) + " = " + std::to_string(i) + "\n";
    const std::clock_t start = std::clock();
    Attach(text + "Value7 = last\n");  // replaces the earlier one
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
    const auto values = ReadKey("SYSTEM\\Video\\0000\\DXVA");
    ASSERT_EQ(values->size(), size_t{kValues});
    EXPECT_EQ((*values)[7].data.size(), 4u);
}

TEST_F(SettingsFile, DescribesSystemPowerAndDisplays) {
    Attach(
        "[machine]\r\n"
        "system directory = /opt/mmd/system\r\n"
        "version = 6.1.2\r\n"
        "composition = off\r\n"
        "power = battery 40\r\n"
        "display = 3840x2160x32@60\r\n"
        "display = 1920x1080x32@50i\r\n");  // interlaced
    EXPECT_EQ(PathOf(Place::System), "/opt/mmd/system/");
    EXPECT_EQ(CurrentSystem().minor, 1u);
    EXPECT_EQ(CurrentSystem().servicePack, 2u);
    EXPECT_FALSE(IsCompositionOn());
    EXPECT_EQ(CurrentPower().acLine, 0);
    EXPECT_EQ(CurrentPower().batteryPercent, 40);
    const std::vector<Display> displays = Displays();
    ASSERT_EQ(displays.size(), 2u);
    EXPECT_EQ(displays[0].current.width, 3840u);
    EXPECT_TRUE(displays[1].current.interlaced);
    EXPECT_EQ(displays[1].source, 1u);
    EXPECT_EQ(DisplayOfWindow(/*window=*/7)->name, displays[0].name);

    DetachPlatform();
    EXPECT_EQ(CurrentSystem().major, 10u) << "the real system's version";
}

TEST_F(SettingsFile, InvalidLinesAreReportedAndSkipped) {
    testing::internal::CaptureStderr();
    // Lines 1, 3, 4 and 6 are invalid: a value outside of a section, a version and a display that can't be
    // read, and a section without its bracket.
    Attach("stray\n[machine]\nversion = ten\ndisplay = 1x2\nversion = 6.0\n[open\nValue = 1\n");
    const std::string complaints = testing::internal::GetCapturedStderr();
    for (const char* line : {"line 1 ", "line 3 ", "line 4 ", "line 6 "}) {
        EXPECT_NE(complaints.find(line), std::string::npos) << complaints;
    }
    EXPECT_EQ(CurrentSystem().major, 6u);

    testing::internal::CaptureStderr();
    Attach(std::string(1'000'000, 'x'));
    EXPECT_LT(testing::internal::GetCapturedStderr().size(), 200u)
        << "one short message for a file that isn't text with settings";
}

TEST(ScopedMachine, ReplacesTheRealMachineUntilItIsDestroyed) {
    static int answer = 42;
    Machine description;
    description.process = ProcessInfo{.id = 7, .imagePath = "/apps/player.exe"};
    description.environment["HOME"] = "/nowhere";
    description.libraries["helper.dll"]["Answer"] = &answer;
    const ProcessInfo real = CurrentProcess();
    EXPECT_EQ(FileNameOf(real.imagePath), "test_platform");
    EXPECT_FALSE(real.parentImagePath.empty());
    {
        ScopedMachine machine(std::move(description));
        EXPECT_EQ(CurrentProcess().id, 7u);
        EXPECT_EQ(FileNameOf(CurrentProcess().imagePath), "player.exe");
        EXPECT_EQ(Environment("HOME"), "/nowhere");
        EXPECT_TRUE(Environment("PATH"));

        auto library = DynamicLibrary::Open("helper.dll", "/anywhere/");
        ASSERT_TRUE(library);
        EXPECT_EQ(library->Find("Answer"), &answer);
        EXPECT_EQ(library->Find("Question"), nullptr);
        EXPECT_TRUE(DynamicLibrary::Free(library->Release()));
    }
    EXPECT_EQ(CurrentProcess().id, real.id);
}

TEST(EventLog, WritesToTheListenerOrElseToAFile) {
    const std::string folder =
        testing::TempDir() + "event_log_test_" + std::to_string(CurrentProcess().id) + "/";
    std::filesystem::create_directory(folder);
    std::vector<LogEvent> events;
    Machine description;
    description.temporaryDirectory = folder;
    description.onEvent = [&](const LogEvent& event) { events.push_back(event); };
    ScopedMachine machine(std::move(description));
    const auto log = EventLog::Open("MMD12");
    ASSERT_TRUE(log);
    const LogEvent event{.severity = Severity::Information,
                         .category = 1,
                         .id = 1440,
                         .text = "Hello",
                         .data = {std::byte{0xAB}}};
    // With a listener, the event goes there.
    log->Report(event);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].source, "MMD12");

    // Without one, it becomes a line of a file in the temporary folder.
    machine->onEvent = nullptr;
    log->Report(event);
    std::string line;
    std::ifstream file(folder + "mmd-events.log");
    std::getline(file, line);
    EXPECT_NE(line.find("MMD12 information category=1 id=1440 \"Hello\" ab"), std::string::npos) << line;
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace mmd::platform::machine_test
