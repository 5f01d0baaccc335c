#include "simulator/host/dx9_host.h"

#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <thread>
#include <vector>

namespace sim::dx9_host_test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// A host that is called by the test instead of the library. The objects that it gets are never read.
class Dx9HostTest : public testing::Test {
protected:
    static constexpr uint32_t kNop = 0xFFFF1000, kOwnContext = 0x80;

    Dx9HostTest() {
        mmd::MmdllEntryTable entries;
        entries.CreateDevice = [](HostHandle handle, mmd::AdapterCore*) {
            return Fake<mmd::GpuDevice>(handle);
        };
        entries.DestroyDevice = [](mmd::GpuDevice*) {};
        entries.FillHostDeviceTable = [](mmd::GpuDevice*, mmd::HostDeviceTable*) {};
        entries.CreateSurface = [](mmd::GpuDevice*, const mmd::HostCreateArguments* arguments,
                                   uint32_t subresource, mmd::HostAllocationRecord* allocation) {
            EXPECT_EQ(arguments->resource, allocation->resource);
            if (arguments->flags & mmd::HostCreateArguments::kCompressedBuffer) {
                *allocation = {.format = kXrgb8888,
                               .heapCount = 2,
                               .heaps = {3, 0},
                               .layoutAlignment = 0x100000,
                               .layoutSize = 0x30000};
            }
            return mmd::Ticket{subresource + 1};
        };
        entries.DestroySurface = [](mmd::GpuDevice*, mmd::Ticket) {};
        entries.SetSurfaceSize = [](mmd::GpuDevice*, mmd::Ticket, uint64_t) {};
        dx9_.SetEntries(entries);
        device_ = &dx9_.OpenDevice(nullptr);
        handle_ = device_->Handle();
    }

    template <typename T>
    static T* Fake(uint64_t number) {
        return reinterpret_cast<T*>(number);
    }

    template <typename Answer>
    Answer Query(SurfaceHandle surface, uint32_t query) {
        Answer answer{};
        library_.HostQueryAllocationInfo(handle_, surface.resource, surface.subresource, query, &answer);
        return answer;
    }

    /// Writes and commits commands that do nothing, as the library does.
    uint32_t* Write(uint32_t dwords) {
        auto* buffer = static_cast<uint32_t*>(library_.HostAcquireCommandBuffer(handle_, 0, 5000, 128));
        std::fill_n(buffer, dwords, kNop);
        library_.HostCommitCommandBuffer(handle_, 0, dwords);
        return buffer;
    }

    Host host_{HostDescription{}};
    Dx9Host dx9_{host_};
    mmd::MmdllHostRecord library_ = dx9_.Callbacks();
    Dx9Device* device_ = nullptr;
    HostHandle handle_ = 0;
};

TEST_F(Dx9HostTest, SendsEachCommittedSequence) {
    Write(3);
    static_cast<uint32_t*>(library_.HostAcquireCommandBuffer(handle_, 0, 5000, 128))[0] =
        1;  // never committed
    Write(2);
    EXPECT_THAT(host_.journal.submissions, IsEmpty());
    library_.HostReleaseCommandBuffer(handle_, 0);
    ASSERT_EQ(host_.journal.submissions.size(), 2u);
    EXPECT_THAT(host_.journal.submissions[0].dwords, ElementsAre(kNop, kNop, kNop));
    EXPECT_THAT(host_.journal.submissions[1].dwords, ElementsAre(kNop, kNop));
    library_.HostReleaseCommandBuffer(handle_, 0);
    EXPECT_EQ(host_.journal.submissions.size(), 2u);
    dx9_.CloseDevices();
    EXPECT_THAT(host_.Problems(), IsEmpty());
}

TEST_F(Dx9HostTest, PassesReferencesOn) {
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64, .format = kXrgb8888});
    const auto address = Query<uint64_t>(surface, 8);
    const auto allocation = Query<HostHandle>(surface, 2);
    const auto low = static_cast<uint32_t>(address);
    const auto high = static_cast<uint32_t>(address >> 32);

    // Writes a value to the surface, with each form of reference.
    for (int form = 0; form < 2; ++form) {
        auto* buffer = static_cast<uint32_t*>(library_.HostAcquireCommandBuffer(handle_, 0, 100, 128));
        const uint32_t commands[] = {kNop, 0xC0033700, 5u << 8, low, high, 7u + form};
        std::memcpy(buffer, commands, sizeof(commands));
        mmd::HostAllocationRef half{.position = buffer + 1,
                                    .allocation = allocation,
                                    .value = low,
                                    .kind = 65,
                                    .dword = 2,
                                    .flags = mmd::HostAllocationRef::kFirstHalf};
        const mmd::HostAllocationRef64 whole{.position = buffer + 1,
                                             .allocation = allocation,
                                             .lowValue = low,
                                             .lowKind = 65,
                                             .lowDword = 2,
                                             .highValue = high,
                                             .highKind = 105,
                                             .highDword = 3};
        if (form == 0) {
            EXPECT_EQ(library_.HostAddAllocationRefEx2(handle_, &whole), 1u);
        } else {
            EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &half), 1u);
            half.value = high;
            half.kind = 105;
            half.dword = 3;
            half.flags = 0;
            EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &half), 1u);
        }
        library_.HostCommitCommandBuffer(handle_, 0, 6);
        library_.HostReleaseCommandBuffer(handle_, 0);
        EXPECT_EQ(device_->View(surface).Row(0, 0)[0], std::byte(7 + form));
    }
    EXPECT_THAT(host_.gpu.TakeFaults(), IsEmpty());
}

TEST_F(Dx9HostTest, CatchesHandlesOfAnotherKind) {
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64});
    const auto allocation = Query<HostHandle>(surface, 2);
    EXPECT_FALSE(library_.HostLockAllocation(handle_, allocation, 0, 0, 0));
    EXPECT_FALSE(library_.HostLockAllocation(handle_, surface.resource, 1, 0, 0));
    const mmd::HostAllocationRef reference{.position = Write(1), .allocation = surface.resource};
    EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &reference), 0u);
    EXPECT_EQ(library_.HostDestroyContext(handle_, surface.resource), mmd::kHostCallNotImplemented);
    library_.HostUnlockAllocation(handle_, surface.resource, 0, 0);
    library_.HostUnlockAllocation(allocation, surface.resource, 0, 0);
    EXPECT_THAT(
        host_.journal.misuses,
        ElementsAre(HasSubstr("HostLockAllocation: no resource 0x7f3530000001 (allocation)"),
                    HasSubstr("has no surface 1"), HasSubstr("no allocation 0x7f3520000001 (resource)"),
                    HasSubstr("HostDestroyContext: no context"), HasSubstr("is not locked"),
                    HasSubstr("no device 0x7f3530000001 (allocation)")));
}

TEST_F(Dx9HostTest, CatchesWhatNoHostKnows) {
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64});
    library_.HostLockAllocation(handle_, surface.resource, 0, 4, 0);
    Query<uint64_t>(surface, 3);
    const mmd::HostContextRequest request{.engine = 3};
    mmd::HostCreatedObject created;
    library_.HostCreateContextEx(handle_, &request, &created);
    const mmd::HostEscapeRecord escape{.code = 0x01001603, .word = 1};
    library_.HostEscape(handle_, &escape);
    const mmd::HostAllocationRef reference{.position = library_.HostAcquireCommandBuffer(handle_, 0, 8, 1),
                                           .kind = 140};
    EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &reference), 1u);
    EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &reference), 0u);
    library_.HostLockAllocation(handle_, surface.resource, 0, 0, 0);
    for (int i = 0; i < 2; ++i) library_.HostUnlockAllocation(handle_, surface.resource, 0, 0);
    EXPECT_THAT(host_.journal.misuses,
                ElementsAre(HasSubstr("such a lock"), HasSubstr("addresses of this kind"),
                            HasSubstr("such a context"), HasSubstr("what this escape carries"),
                            HasSubstr("0x01001603"), HasSubstr("more references than 1"),
                            HasSubstr("is locked a second time")));
}

TEST_F(Dx9HostTest, CatchesWorkInThatOfAnotherThread) {
    const auto elsewhere = [](auto work) { std::thread(work).join(); };
    Write(1);
    elsewhere([&] { library_.HostCommitCommandBuffer(handle_, 0, 1); });
    elsewhere([&] { host_.contexts.SetProtection(device_->GraphicsStream(), true); });
    Write(1);
    library_.HostReleaseCommandBuffer(handle_, 0);
    EXPECT_THAT(host_.journal.misuses,
                ElementsAre(HasSubstr("in the sequence of another"), HasSubstr("protected work of another")));
}

TEST_F(Dx9HostTest, KeepsBusySurfacesFromTheCpu) {
    constexpr uint32_t kDiscard = 1, kDoNotWait = 2;
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64});
    const auto lock = [&](uint32_t flags) {
        void* address = library_.HostLockAllocation(handle_, surface.resource, 0, flags, 0);
        if (address) library_.HostUnlockAllocation(handle_, surface.resource, 0, flags);
        return address;
    };
    const auto use = [&] {
        host_.gpu.Hold();
        const mmd::HostAllocationRef reference{
            .position = library_.HostAcquireCommandBuffer(handle_, 0, 1, 1),
            .allocation = Query<HostHandle>(surface, 2),
            .kind = 140};
        *static_cast<uint32_t*>(const_cast<void*>(reference.position)) = kNop;
        library_.HostAddAllocationRefEx(handle_, &reference);
        library_.HostCommitCommandBuffer(handle_, 0, 1);
        library_.HostReleaseCommandBuffer(handle_, 0);
    };

    void* idle = lock(0);
    use();
    EXPECT_FALSE(lock(kDoNotWait));
    EXPECT_FALSE(host_.gpu.IsDone(1)) << "asking once changes nothing";
    EXPECT_FALSE(lock(kDoNotWait));
    EXPECT_EQ(lock(kDoNotWait), idle) << "whoever polls gets there";
    use();
    EXPECT_EQ(lock(0), idle) << "waiting runs the queue";
    use();
    EXPECT_NE(lock(kDiscard), idle) << "fresh memory";
    host_.faults.Busy(surface, 1);
    host_.gpu.Release();
    EXPECT_FALSE(lock(kDoNotWait));
    EXPECT_TRUE(lock(kDoNotWait));
    EXPECT_THAT(host_.gpu.TakeFaults(), IsEmpty());
}

TEST_F(Dx9HostTest, PlacesSurfacesAsTheLibraryWishes) {
    const SurfaceHandle plain = device_->CreateSurface({.width = 100, .height = 11, .count = 2});
    EXPECT_EQ(Query<uint32_t>(plain, 5), 256u);
    EXPECT_EQ(Query<uint32_t>(plain, 11), 18u) << "chroma begins behind an even number of rows";
    EXPECT_EQ(Query<mmd::Ticket>({plain.resource, 1}, 1), mmd::Ticket{2});

    const SurfaceHandle buffer = device_->CreateSurface(
        {.width = 100, .height = 11, .format = kBitstream, .use = Use::CompressedBuffer});
    const SurfaceFacts facts = device_->Facts(buffer);
    EXPECT_EQ(facts.heap, 3u);
    EXPECT_EQ(facts.bytes, 0x30000u);
    EXPECT_EQ(facts.address % 0x100000, 0u);
    EXPECT_EQ(facts.layout.Pitch(), 512u);
}

TEST_F(Dx9HostTest, ClearsNoMemoryForTheLibrary) {
    const LibraryScope call(host_.journal);
    const mmd::HostCreateRecord record{.width = 64, .height = 4, .format = kArgb8888};
    const HostHandle resource = library_.HostCreateResource(handle_, &record);
    const auto* const bytes =
        static_cast<const std::byte*>(library_.HostLockAllocation(handle_, resource, 0, 0, 0));
    ASSERT_TRUE(bytes);
    EXPECT_NE(*bytes, std::byte{});
    library_.HostUnlockAllocation(handle_, resource, 0, 0);
    library_.HostDestroyResource(handle_, resource, mmd::Ticket::None);
}

TEST_F(Dx9HostTest, BreaksAsPlanned) {
    const SurfaceDescription description{.width = 16, .height = 16};
    host_.faults.FailAllocation(2).Fail(Callback::CreateContextEx).Hang(Engine::Decode);
    EXPECT_TRUE(device_->CreateSurface(description));
    EXPECT_FALSE(device_->CreateSurface(description));
    EXPECT_TRUE(device_->CreateSurface(description));

    const mmd::HostContextRequest request{.flags = kOwnContext, .engine = 3};
    mmd::HostCreatedObject created;
    EXPECT_NE(library_.HostCreateContextEx(handle_, &request, &created), 0u);
    const auto hangs = [&] {
        EXPECT_EQ(library_.HostCreateContextEx(handle_, &request, &created), 0u);
        const mmd::HostContextQuery query{.context = created.handle};
        mmd::HostContextInfo info;
        EXPECT_NE(library_.HostQueryContextInfo(handle_, 1, &query, sizeof(query), &info, sizeof(info)), 0u);
        EXPECT_EQ(library_.HostDestroyContext(handle_, created.handle), 0u);
        return info.hung != 0;
    };
    EXPECT_TRUE(hangs());
    EXPECT_FALSE(hangs()) << "a new context works again";

    host_.faults.Without(Callback::BltEx);
    EXPECT_FALSE(dx9_.Callbacks().HostBltEx);
    EXPECT_THAT(host_.journal.misuses, IsEmpty());
}

TEST_F(Dx9HostTest, ServesSeveralThreads) {
    const auto work = [&] {
        const mmd::HostContextRequest request{.flags = kOwnContext, .engine = 8};
        mmd::HostCreatedObject context;
        EXPECT_EQ(library_.HostCreateContextEx(handle_, &request, &context), 0u);
        const mmd::HostCreateRecord record{.width = 64, .height = 16, .format = kXrgb8888};
        for (int i = 0; i < 50; ++i) {
            const SurfaceHandle surface{library_.HostCreateResource(handle_, &record)};
            auto* buffer =
                static_cast<uint32_t*>(library_.HostAcquireCommandBuffer(handle_, context.handle, 64, 8));
            buffer[0] = kNop;
            const mmd::HostAllocationRef reference{.context = context.handle,
                                                   .position = buffer,
                                                   .allocation = Query<HostHandle>(surface, 2),
                                                   .kind = 140};
            EXPECT_NE(library_.HostAddAllocationRefEx(handle_, &reference), 0u);
            library_.HostCommitCommandBuffer(handle_, context.handle, 1);
            library_.HostReleaseCommandBuffer(handle_, context.handle);
            EXPECT_TRUE(library_.HostLockAllocation(handle_, surface.resource, 0, 0, 0));
            library_.HostUnlockAllocation(handle_, surface.resource, 0, 0);
            library_.HostDestroyResource(handle_, surface.resource, mmd::Ticket::None);
        }
        EXPECT_EQ(library_.HostDestroyContext(handle_, context.handle), 0u);
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(work);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(host_.journal.submissions.size(), 200u);
    dx9_.CloseDevices();
    EXPECT_THAT(host_.Problems(), IsEmpty());
}

TEST_F(Dx9HostTest, NamesWhatIsLeftBehind) {
    mmd::HostContextRequest request{.flags = kOwnContext, .engine = 3};
    mmd::HostCreatedObject created;
    ASSERT_EQ(library_.HostCreateContextEx(handle_, &request, &created), 0u);
    const HostHandle object = library_.HostCreateObject(handle_, 0x0FFFFFFF, 0);
    EXPECT_EQ(library_.HostAcquireObject(handle_, 0, 1, const_cast<HostHandle*>(&object)), 0u);
    const mmd::HostCreateRecord record{.width = 16, .height = 8, .format = kXrgb8888};
    const HostHandle resource = library_.HostCreateResource(handle_, &record);
    EXPECT_TRUE(library_.HostLockAllocation(handle_, resource, 0, 0, 0));
    // belongs to the application, so it's destroyed with the device
    device_->CreateSurface({.width = 64, .height = 64});

    dx9_.CloseDevices();
    EXPECT_THAT(host_.Problems(), ElementsAre(HasSubstr("(context)"), HasSubstr("(object)"),
                                              HasSubstr("locked: 0x7f3520000001 (resource), 16 x 8")));
}

/// Other programs run this host for days.
TEST_F(Dx9HostTest, KeepsNothingOfSurfacesAndFencesThatAreDone) {
    host_.journal.recording = false;
    Contexts& contexts = host_.contexts;
    const HostHandle context = contexts.Create(Engine::Graphics), fence = contexts.CreateObject();
    const auto work = [&](uint32_t first, uint32_t count) {
        for (uint32_t i = first; i < first + count; ++i) {
            contexts.BeginUse(Engine::Graphics, i, false);
            *contexts.Acquire(context, 1, 0) = kNop;
            contexts.Commit(context, 1);
            contexts.Release(context);
            contexts.EndUse(Engine::Graphics, i);
            EXPECT_TRUE(contexts.Signal(context, fence, i));
        }
    };
    work(1, 100);
    const size_t before = mallinfo2().uordblks;
    work(101, 2000);
    EXPECT_LT(mallinfo2().uordblks, before + 20'000);
    EXPECT_TRUE(contexts.Await(fence, 1) && contexts.Await(fence, 2100));
    EXPECT_TRUE(contexts.DestroyObject(fence) && contexts.Destroy(context));
}

TEST_F(Dx9HostTest, FillsAndCopies) {
    const SurfaceHandle source = device_->CreateSurface({.width = 4, .height = 4});
    const SurfaceHandle target = device_->CreateSurface({.width = 8, .height = 8});
    const auto fill = [&](SurfaceHandle surface, mmd::HostRect rect, uint32_t color) {
        const mmd::HostFillRecord record{.rect = rect, .resource = surface.resource, .color = color};
        return library_.HostColorFill(handle_, &record);
    };
    EXPECT_EQ(fill(source, {0, 0, 4, 4}, 0x8080), 1u);
    EXPECT_EQ(fill(source, {2, 0, 99, 2}, 0x301020), 1u);
    const mmd::HostBltRecord blit{.sourceRect = {0, 0, 4, 4},
                                  .destinationRect = {0, 0, 8, 8},
                                  .source = source.resource,
                                  .destination = target.resource};
    EXPECT_EQ(library_.HostBlt(handle_, &blit), 1u);
    const auto bytes = [&](size_t plane, uint32_t row) {
        std::vector<int> values;
        for (std::byte value : device_->View(target).Row(plane, row)) values.push_back(int(value));
        return values;
    };
    EXPECT_THAT(bytes(0, 3), ElementsAre(0, 0, 0, 0, 0x30, 0x30, 0x30, 0x30));
    EXPECT_THAT(bytes(0, 4), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(bytes(1, 1), ElementsAre(128, 128, 128, 128, 0x10, 0x20, 0x10, 0x20));
    EXPECT_THAT(bytes(1, 2), ElementsAre(128, 128, 128, 128, 128, 128, 128, 128));
}

}  // namespace
}  // namespace sim::dx9_host_test
