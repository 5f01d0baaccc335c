#include "platform/files.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/event_log.h"
#include "platform/machine.h"
#include "platform/shared_block.h"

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

/// Runs `action` as another user. Returns false if this user isn't allowed to do that.
template <typename Action>
bool RunAsStranger(Action action) {
    constexpr uid_t kStranger = 65534;
    const pid_t child = fork();
    if (child == 0) {
        if (setgid(kStranger) != 0 || setuid(kStranger) != 0) _exit(1);
        action();
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

/// A folder in which all users may write, like the system's temporary one.
class SharedFolderTest : public FilesTest {
protected:
    SharedFolderTest() {
        chmod(folder_.c_str(), 0777);  // the kernel doesn't protect files in this folder
        (*machine_)->temporaryDirectory.clear();
        (*machine_)->environment["TMPDIR"] = folder_;
    }
    static void Note(const char* text) { EventLog::Open("MMD")->Report({.text = text}); }

    const std::string own_ = folder_ + "/mmd-" + std::to_string(geteuid());
    const std::string precious_ = folder_ + "/precious";
};

TEST_F(SharedFolderTest, EachUserHasHisOwnFilesAndMemory) {
    const std::string name = "mmd_test_users_" + std::to_string(getpid());
    std::unique_ptr<SharedBlock> block;
    const auto use = [&] {
        Note("something");
        File::Open(PathOf(Place::Temporary) + "mmd.csv", Mode::Create)->Write(Bytes("table"));
        block = SharedBlock::Open(name, name + "_lock", 64);
        if (!block->Created()) _exit(1);
    };
    if (!RunAsStranger(use)) GTEST_SKIP() << "may not become another user";
    use();
    EXPECT_EQ(Content(own_ + "/mmd.csv"), "table");
    EXPECT_NE(Content(own_ + "/mmd-events.log").find("something"), std::string::npos);
    EXPECT_FALSE(RunAsStranger([&] {
        if (!std::ifstream(own_ + "/mmd.csv")) _exit(1);
    })) << "others can read it";
    shm_unlink(("/" + name + "-65534").c_str());
    shm_unlink(("/" + name + "_lock-65534").c_str());
}

TEST_F(SharedFolderTest, NobodyLeadsTheLibraryToOtherMemoryOfTheUser) {
    const std::string folder = "/dev/shm/", name = "mmd_test_link_" + std::to_string(getpid()),
                      precious = folder + name + "_precious", user = "-" + std::to_string(geteuid());
    std::ofstream(precious) << "precious";
    if (link(precious.c_str(), (folder + name + user).c_str()) == 0) {
        EXPECT_FALSE(SharedBlock::Open(name, name + "_lock", 64));
        EXPECT_EQ(Content(precious), "precious");
    }
    for (const std::string& left : {name + "_precious", name + user, name + "_lock" + user})
        std::filesystem::remove(folder + left);
}

TEST_F(SharedFolderTest, NobodyLeadsOrStallsTheLibrary) {
    std::ofstream(precious_) << "precious";
    chmod(precious_.c_str(), 0600);
    const std::string shared = folder_ + "/log";
    struct Trap {
        const char* name;
        std::function<void()> lay;
    };
    const Trap traps[] = {
        {"link", [&] { return void(symlink(precious_.c_str(), shared.c_str())); }},
        {"second name", [&] { return void(link(precious_.c_str(), shared.c_str())); }},
        {"pipe", [&] { mkfifo(shared.c_str(), 0666); }},
        {"pipe with a reader",
         [&] {
             mkfifo(shared.c_str(), 0666);
             open(shared.c_str(), O_RDWR);  // until the test ends
         }},
        {"file of another user", [&] { RunAsStranger([&] { std::ofstream(shared) << "mine"; }); }},
    };
    for (const Trap& trap : traps) {
        SCOPED_TRACE(trap.name);
        trap.lay();
        if (!std::filesystem::exists(shared)) continue;  // only some users may become another one
        for (const Mode mode : {Mode::Create, Mode::Append, Mode::Join, Mode::ReadWrite})
            EXPECT_FALSE(File::Open(shared, mode));
        EXPECT_EQ(Content(precious_), "precious");
        std::filesystem::remove(shared);
    }

    // A symbolic link where the user's own folder should be.
    std::filesystem::create_symlink(folder_, own_);
    Note("something");
    EXPECT_FALSE(File::Open(PathOf(Place::Temporary) + "precious", Mode::Create));
    EXPECT_EQ(Content(precious_), "precious");
    EXPECT_FALSE(std::filesystem::exists(folder_ + "/mmd-events.log"));
}

}  // namespace
}  // namespace mmd::platform::files_test
