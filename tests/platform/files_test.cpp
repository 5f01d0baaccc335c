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

/// Files in a temporary folder of the test.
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

/// A file that is open for writing is locked, so that two processes don't mix their logs.
TEST_F(FilesTest, SecondWriterFailsAndLeavesTheFileUnchanged) {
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

TEST_F(FilesTest, SeveralReadersMayOpenAFile) {
    const std::string path = PathOf(Place::Temporary) + "data.bin";
    EXPECT_FALSE(File::Open(path, Mode::Read));
    EXPECT_FALSE(File::Open(folder_, Mode::Read)) << "folders can't be read as files";
    std::ofstream(path) << "0123456789";

    auto file = File::Open(path, Mode::Read);
    auto other = File::Open(path, Mode::Read);
    ASSERT_TRUE(file && other);
    EXPECT_EQ(file->Size(), 10u);
    EXPECT_TRUE(file->Skip(7));
    std::array<std::byte, 8> rest{};
    EXPECT_EQ(file->Read(rest), 3u) << "only what is left of the file";
    EXPECT_EQ(rest[2], std::byte{'9'});
    EXPECT_EQ(other->Read(rest), 8u);
}

/// Runs `action` in a child process as another user. Returns false if this user isn't allowed to do that, or
/// if `action` ends the process with an error.
template <typename Action>
bool RunAsOtherUser(Action action) {
    constexpr uid_t kOtherUser = 65534;  // "nobody"
    const pid_t child = fork();
    if (child == 0) {
        if (setgid(kOtherUser) != 0 || setuid(kOtherUser) != 0) _exit(1);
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
    /// Writes to the library's event log, which lies in the user's own folder.
    static void Log(const char* text) { EventLog::Open("MMD")->Report({.text = text}); }

    /// The folder that the library makes in the shared one for this user.
    const std::string own_ = folder_ + "/mmd-" + std::to_string(geteuid());
    /// A file that other users would like the library to overwrite.
    const std::string precious_ = folder_ + "/precious";
};

TEST_F(SharedFolderTest, EachUserGetsSeparateFilesAndSharedMemory) {
    const std::string name = "mmd_test_users_" + std::to_string(getpid());
    std::unique_ptr<SharedBlock> block;
    // Uses all that the library shares under a fixed name: a log, a table and a block of memory, which must
    // be new.
    const auto use = [&] {
        Log("something");
        File::Open(PathOf(Place::Temporary) + "mmd.csv", Mode::Create)->Write(Bytes("table"));
        block = SharedBlock::Open(name, name + "_lock", 64);
        if (!block->Created()) _exit(1);
    };
    // The other user comes first, so that their files would be in the way.
    if (!RunAsOtherUser(use)) GTEST_SKIP() << "may not become another user";
    use();
    EXPECT_EQ(Content(own_ + "/mmd.csv"), "table");
    EXPECT_NE(Content(own_ + "/mmd-events.log").find("something"), std::string::npos);
    EXPECT_FALSE(RunAsOtherUser([&] {
        if (!std::ifstream(own_ + "/mmd.csv")) _exit(1);
    })) << "the other user can read this user's file";
    // The other user's process ended without releasing its block.
    shm_unlink(("/" + name + "-65534").c_str());
    shm_unlink(("/" + name + "_lock-65534").c_str());
}

/// Another user could make the library's name for shared memory a second name of some file of this user,
/// which the library would then overwrite.
TEST_F(SharedFolderTest, LinkedSharedMemoryIsNotOpened) {
    const std::string folder = "/dev/shm/", name = "mmd_test_link_" + std::to_string(getpid()),
                      precious = folder + name + "_precious", user = "-" + std::to_string(geteuid());
    std::ofstream(precious) << "precious";
    // Some systems don't let users link files there.
    if (link(precious.c_str(), (folder + name + user).c_str()) == 0) {
        EXPECT_FALSE(SharedBlock::Open(name, name + "_lock", 64));
        EXPECT_EQ(Content(precious), "precious");
    }
    for (const std::string& left : {name + "_precious", name + user, name + "_lock" + user})
        std::filesystem::remove(folder + left);
}

/// Otherwise other users could have the library overwrite this user's files, or wait forever.
TEST_F(SharedFolderTest, LinksPipesAndForeignFilesAreNotOpened) {
    std::ofstream(precious_) << "precious";
    chmod(precious_.c_str(), 0600);
    const std::string shared = folder_ + "/log";
    struct Trap {
        const char* name;
        std::function<void()> lay;
    };
    const Trap traps[] = {
        {"symbolic link", [&] { return void(symlink(precious_.c_str(), shared.c_str())); }},
        {"hard link", [&] { return void(link(precious_.c_str(), shared.c_str())); }},
        {"pipe", [&] { mkfifo(shared.c_str(), 0666); }},
        {"pipe with a reader",
         [&] {
             mkfifo(shared.c_str(), 0666);
             open(shared.c_str(), O_RDWR);  // until the test ends
         }},
        {"file of another user", [&] { RunAsOtherUser([&] { std::ofstream(shared) << "mine"; }); }},
    };
    for (const Trap& trap : traps) {
        SCOPED_TRACE(trap.name);
        trap.lay();
        if (!std::filesystem::exists(shared)) continue;  // this user may not become another one
        for (const Mode mode : {Mode::Create, Mode::Append, Mode::Join, Mode::ReadWrite})
            EXPECT_FALSE(File::Open(shared, mode));
        EXPECT_EQ(Content(precious_), "precious");
        std::filesystem::remove(shared);
    }

    // If the user's own folder is a symbolic link, the library writes neither files nor logs. Here it leads
    // back to the shared folder, where "precious" lies.
    std::filesystem::create_symlink(folder_, own_);
    Log("something");
    EXPECT_FALSE(File::Open(PathOf(Place::Temporary) + "precious", Mode::Create));
    EXPECT_EQ(Content(precious_), "precious");
    EXPECT_FALSE(std::filesystem::exists(folder_ + "/mmd-events.log"));
}

}  // namespace
}  // namespace mmd::platform::files_test
