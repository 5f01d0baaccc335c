#include "platform/files.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

#include "platform/machine.h"

namespace mmd::platform::files_test {
namespace {

class FilesTest : public testing::Test {
protected:
    FilesTest() {
        std::filesystem::create_directories(folder_);
        Machine description;
        description.temporaryDirectory = folder_;
        machine_.emplace(std::move(description));
    }
    ~FilesTest() override { std::filesystem::remove_all(folder_); }

    static std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

    static std::string Content(const std::string& path) {
        std::ostringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    }

    const std::string folder_ = testing::TempDir() + "files_test_" + std::to_string(CurrentProcess().id);
    std::optional<ScopedMachine> machine_;
};

TEST_F(FilesTest, SecondWriterFailsAndHarmsNothing) {
    const std::string path = PathOf(Place::Temporary) + "log.txt";
    auto writer = File::Open(path, Mode::Create);
    ASSERT_TRUE(writer);
    EXPECT_TRUE(writer->Write(Bytes("first")));

    EXPECT_FALSE(File::Open(path, Mode::Create));
    EXPECT_FALSE(File::Open(path, Mode::Append));
    EXPECT_EQ(Content(path), "first");

    writer.reset();
    EXPECT_TRUE(File::Open(path, Mode::Append)->Write(Bytes(" second")));
    EXPECT_EQ(Content(path), "first second");
    EXPECT_TRUE(File::Open(path, Mode::Create));
    EXPECT_EQ(Content(path), "");
}

TEST_F(FilesTest, ReadersSeeWhatIsThere) {
    const std::string path = PathOf(Place::Temporary) + "data.bin";
    EXPECT_FALSE(File::Open(path, Mode::Read));
    EXPECT_FALSE(File::Open(folder_, Mode::Read)) << "a folder is no file";
    std::ofstream(path) << "0123456789";

    auto file = File::Open(path, Mode::Read);
    auto other = File::Open(path, Mode::Read);
    ASSERT_TRUE(file && other);
    EXPECT_EQ(file->Size(), 10u);
    EXPECT_TRUE(file->Skip(7));
    std::array<std::byte, 8> rest{};
    EXPECT_EQ(file->Read(rest), 3u);
    EXPECT_EQ(rest[2], std::byte{'9'});
    EXPECT_EQ(other->Read(rest), 8u);
}

}  // namespace
}  // namespace mmd::platform::files_test
