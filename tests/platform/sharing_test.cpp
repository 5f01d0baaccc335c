#include <arpa/inet.h>
#include <array>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/dynamic_library.h"
#include "platform/process.h"
#include "platform/shared_block.h"
#include "platform/socket.h"
#include "platform/thread.h"

namespace mmd::platform::sharing_test {
namespace {

constexpr size_t kSize = 65'536;  // bytes of the shared block

/// Memory that several processes share by name.
class SharedBlockTest : public testing::Test {
protected:
    ~SharedBlockTest() override {
        // The last user of a block must have removed it: there is nothing left to unlink.
        for (const std::string& name : {name_, lockName_}) {
            const std::string own = "/" + name + "-" + std::to_string(geteuid());
            EXPECT_NE(shm_unlink(own.c_str()), 0) << name << " still exists in the system";
        }
    }

    std::unique_ptr<SharedBlock> Open(size_t size = kSize) const {
        return SharedBlock::Open(name_, lockName_, size);
    }

    const std::string name_ = "mmd_test_block_" + std::to_string(getpid());
    const std::string lockName_ = name_ + "_lock";
};

TEST_F(SharedBlockTest, KeepsItsContentsUntilTheLastUserClosesIt) {
    auto first = Open();
    ASSERT_TRUE(first);
    EXPECT_TRUE(first->Created());
    first->Data()[kSize - 1] = std::byte{5};

    auto second = Open();
    ASSERT_TRUE(second);
    EXPECT_FALSE(second->Created());
    first.reset();
    EXPECT_EQ(second->Data()[kSize - 1], std::byte{5});
    EXPECT_FALSE(Open(2 * kSize)) << "larger than the existing block";
    EXPECT_FALSE(Open()->Created());

    // After the last user, the next one gets a new block of zeros.
    second.reset();
    auto third = Open();
    EXPECT_TRUE(third->Created());
    EXPECT_EQ(third->Data()[kSize - 1], std::byte{0});
}

TEST_F(SharedBlockTest, LockIsReleasedWhenItsProcessEnds) {
    const auto block = Open();
    ASSERT_TRUE(block);
    const pid_t child = fork();
    if (child == 0) {
        const auto own = Open();
        own->lock();
        own->Data()[0] = std::byte{1};
        _exit(0);  // while it holds the lock
    }
    int status = 0;
    waitpid(child, &status, 0);
    const std::scoped_lock lock(*block);
    EXPECT_EQ(block->Data()[0], std::byte{1});
}

/// A socket of the test, for the other end of a connection.
class Peer {
public:
    explicit Peer(int type) : handle_(socket(AF_INET, type, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = *ParseIpv4("127.0.0.1");
        socklen_t size = sizeof(address);
        bind(handle_, reinterpret_cast<sockaddr*>(&address), size);  // to any free port
        if (type == SOCK_STREAM) listen(handle_, 1);
        getsockname(handle_, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
    }
    ~Peer() { close(handle_); }

    int Handle() const { return handle_; }

    uint16_t port = 0;

private:
    int handle_;
};

TEST(Connection, TcpSendsAndReceivesMoreThanTheSocketBuffersHold) {
    Peer peer(SOCK_STREAM);
    const auto connection = Connection::Open(Connection::Kind::Stream, *ParseIpv4("127.0.0.1"), peer.port);
    ASSERT_TRUE(connection);
    const int other = accept(peer.Handle(), nullptr, nullptr);

    // More than the sockets' buffers hold. It's sent back in parts.
    std::vector<std::byte> data(8 << 20, std::byte{3});
    const auto echo = NativeThread::Start([&] {
        std::vector<std::byte> received(data.size());
        recv(other, received.data(), received.size(), MSG_WAITALL);
        for (const size_t half : {0u, 1u}) {
            send(other, received.data() + half * received.size() / 2, received.size() / 2, 0);
            Sleep(ms{5});
        }
        close(other);
        return 0u;
    });
    EXPECT_EQ(connection->Send(data), data.size());
    std::vector<std::byte> answer(data.size());
    EXPECT_EQ(connection->Receive(answer), answer.size());
    EXPECT_EQ(answer, data);
    echo->Join();

    // The peer has closed the connection.
    EXPECT_EQ(connection->Receive(answer), 0u);
    while (connection->Send(data) != 0) Sleep(ms{1});  // the first messages may still go into the buffers
}

/// A send must not wait for ever. 64 MiB are more than the sockets' buffers hold.
TEST(Connection, TcpSendFailsInTimeIfThePeerDoesNotRead) {
    const Peer peer(SOCK_STREAM);
    const auto connection = Connection::Open(Connection::Kind::Stream, *ParseIpv4("127.0.0.1"), peer.port);
    ASSERT_TRUE(connection);
    EXPECT_EQ(connection->Send(std::vector<std::byte>(64 << 20)), 0u);
    EXPECT_EQ(connection->Send(std::vector<std::byte>(1)), 0u)
        << "the peer would take it for the rest of the first message";
}

TEST(Connection, UdpSendsEachMessageSeparately) {
    Peer peer(SOCK_DGRAM);
    const auto connection = Connection::Open(Connection::Kind::Datagram, *ParseIpv4("127.0.0.1"), peer.port);
    ASSERT_TRUE(connection);
    std::vector<std::byte> largest(connection->LargestMessage());
    EXPECT_EQ(connection->Send(std::span(largest).first(3)), 3u);
    EXPECT_EQ(connection->Send(largest), largest.size());
    // The peer gets the first message on its own, though there is space for more.
    EXPECT_EQ(recv(peer.Handle(), largest.data(), largest.size(), 0), 3);
    largest.push_back({});
    EXPECT_EQ(connection->Send(largest), 0u) << "one byte too many";
}

TEST(Connection, TcpFailsToOpenWithoutAPeerButUdpSends) {
    uint16_t port = 0;  // at which no socket listens any more
    {
        Peer gone(SOCK_STREAM);
        port = gone.port;
    }
    const uint32_t here = *ParseIpv4("127.0.0.1");
    EXPECT_FALSE(Connection::Open(Connection::Kind::Stream, here, port));
    EXPECT_FALSE(Connection::Open(Connection::Kind::Datagram, 0xFFFFFFFF, port))
        << "broadcasts aren't allowed";
    EXPECT_FALSE(ParseIpv4("localhost"));

    // Datagrams are sent even if no process listens. The system reports that at a later call, which must not
    // fail.
    const auto connection = Connection::Open(Connection::Kind::Datagram, here, port);
    const std::array<std::byte, 4> data{};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(connection->Send(data), data.size());
}

TEST(DynamicLibrary, IsOpenedOnlyFromTheGivenFolder) {
    // Some library that certainly exists: the one with `getpid`.
    Dl_info info{};
    ASSERT_TRUE(dladdr(reinterpret_cast<void*>(&getpid), &info));
    const std::string path = info.dli_fname;
    const std::string name(FileNameOf(path));
    EXPECT_FALSE(DynamicLibrary::Open(name)) << "the system's folders aren't searched";

    auto library = DynamicLibrary::Open(name, path.substr(0, path.size() - name.size()));
    ASSERT_TRUE(library);
    EXPECT_NE(library->Find("getpid"), nullptr);
    EXPECT_EQ(library->Find("no such symbol"), nullptr);
    EXPECT_TRUE(DynamicLibrary::Free(library->Release()));
    // These aren't handles of libraries.
    EXPECT_FALSE(DynamicLibrary::Free(0));
    EXPECT_FALSE(DynamicLibrary::Free(0x1234));
}

}  // namespace
}  // namespace mmd::platform::sharing_test
