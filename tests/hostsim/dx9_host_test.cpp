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
class SimulatedDx9Host : public testing::Test {
protected:
    static constexpr uint32_t kNop = 0xFFFF1000;  ///< a command of one dword that does nothing
    static constexpr uint32_t kOwnContext = 0x80;
    static constexpr HostHandle kGraphics = 0;                      ///< the device's graphics context
    static constexpr uint32_t kDecodeEngine = 3, kOtherEngine = 8;  ///< for contexts of their own
    /// Sizes of a command buffer, in dwords and references.
    static constexpr uint32_t kMostDwords = 5000, kMostReferences = 128;
    /// What `HostQueryAllocationInfo` can be asked.
    static constexpr uint32_t kTicket = 1, kAllocation = 2, kOldAddress = 3, kPitch = 5, kAddress = 8,
                              kRows = 11;
    /// Kinds of references: a command has the low or the high half of a written address, or just uses the
    /// memory.
    static constexpr uint32_t kLowAddress = 65, kHighAddress = 105, kOnlyUsed = 140;

    SimulatedDx9Host() {
        // The entries of a library that does nothing: its surfaces are tickets, numbered from 1 on.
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

    /// A pointer that is never read.
    template <typename T>
    static T* Fake(uint64_t number) {
        return reinterpret_cast<T*>(number);
    }

    /// The host's answer to one of the queries above.
    template <typename Answer>
    Answer Query(SurfaceHandle surface, uint32_t query) {
        Answer answer{};
        library_.HostQueryAllocationInfo(handle_, surface.resource, surface.subresource, query, &answer);
        return answer;
    }

    /// Writes and commits so many commands that do nothing, as the library does. They are submitted when the
    /// buffer is released.
    uint32_t* Write(uint32_t dwords) {
        auto* buffer = static_cast<uint32_t*>(
            library_.HostAcquireCommandBuffer(handle_, kGraphics, kMostDwords, kMostReferences));
        std::fill_n(buffer, dwords, kNop);
        library_.HostCommitCommandBuffer(handle_, kGraphics, dwords);
        return buffer;
    }

    Host host_{HostDescription()};
    Dx9Host dx9_{host_};
    mmd::MmdllHostRecord library_ = dx9_.Callbacks();
    Dx9Device* device_ = nullptr;
    HostHandle handle_ = 0;
};

TEST_F(SimulatedDx9Host, SubmitsEachCommittedSequenceSeparately) {
    Write(3);
    static_cast<uint32_t*>(library_.HostAcquireCommandBuffer(handle_, kGraphics, kMostDwords,
                                                             kMostReferences))[0] = 1;  // never committed
    Write(2);
    EXPECT_THAT(host_.journal.submissions, IsEmpty());
    library_.HostReleaseCommandBuffer(handle_, kGraphics);
    ASSERT_EQ(host_.journal.submissions.size(), 2u);
    EXPECT_THAT(host_.journal.submissions[0].dwords, ElementsAre(kNop, kNop, kNop));
    EXPECT_THAT(host_.journal.submissions[1].dwords, ElementsAre(kNop, kNop));
    library_.HostReleaseCommandBuffer(handle_, kGraphics);
    EXPECT_EQ(host_.journal.submissions.size(), 2u);
    dx9_.CloseDevices();
    EXPECT_THAT(host_.Problems(), IsEmpty());
}

TEST_F(SimulatedDx9Host, PassesAllocationReferencesToTheGpu) {
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64, .format = kXrgb8888});
    const auto address = Query<uint64_t>(surface, kAddress);
    const auto allocation = Query<HostHandle>(surface, kAllocation);
    const auto low = static_cast<uint32_t>(address);
    const auto high = static_cast<uint32_t>(address >> 32);

    // Writes 7 and 8 to the surface: first with a single reference for the address, then with one for each
    // half.
    for (int form = 0; form < 2; ++form) {
        auto* buffer = static_cast<uint32_t*>(
            library_.HostAcquireCommandBuffer(handle_, kGraphics, 100, kMostReferences));
        constexpr uint32_t kWriteData = 0xC0033700, kToMemory = 5u << 8;
        const uint32_t commands[] = {kNop, kWriteData, kToMemory, low, high, 7u + form};
        std::memcpy(buffer, commands, sizeof(commands));
        // References name the command by its position, and the dword in it that has the address.
        mmd::HostAllocationRef half{.position = buffer + 1,
                                    .allocation = allocation,
                                    .value = low,
                                    .kind = kLowAddress,
                                    .dword = 2,
                                    .flags = mmd::HostAllocationRef::kFirstHalf};
        const mmd::HostAllocationRef64 whole{.position = buffer + 1,
                                             .allocation = allocation,
                                             .lowValue = low,
                                             .lowKind = kLowAddress,
                                             .lowDword = 2,
                                             .highValue = high,
                                             .highKind = kHighAddress,
                                             .highDword = 3};
        if (form == 0) {
            EXPECT_EQ(library_.HostAddAllocationRefEx2(handle_, &whole), 1u);
        } else {
            EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &half), 1u);
            half.value = high;
            half.kind = kHighAddress;
            half.dword = 3;
            half.flags = 0;
            EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &half), 1u);
        }
        library_.HostCommitCommandBuffer(handle_, kGraphics, 6);
        library_.HostReleaseCommandBuffer(handle_, kGraphics);
        EXPECT_EQ(device_->View(surface).Row(0, 0)[0], std::byte(7 + form));
    }
    EXPECT_THAT(host_.gpu.TakeFaults(), IsEmpty());
}

TEST_F(SimulatedDx9Host, ReportsHandlesOfTheWrongKind) {
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64});
    const auto allocation = Query<HostHandle>(surface, kAllocation);
    // Each call gets an allocation, a resource or a surface where it expects something else. The reports
    // below are in the order of the calls. Locks name the resource, its surface, and flags. The first handle
    // of a resource is 0x7f3520000001, and that of an allocation 0x7f3530000001.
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

TEST_F(SimulatedDx9Host, ReportsUnknownArgumentsAndRepeatedCalls) {
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64});
    // Each wrong call causes one of the reports below, in the same order, only the escape two.
    constexpr uint32_t kUnknownFlag = 4;
    library_.HostLockAllocation(handle_, surface.resource, 0, kUnknownFlag, 0);  // locks nevertheless
    Query<uint64_t>(surface, kOldAddress);  // hosts with the newer callbacks for references don't answer it
    const mmd::HostContextRequest request{.engine = kDecodeEngine};  // lacks the flag that is always set
    mmd::HostCreatedObject created;
    library_.HostCreateContextEx(handle_, &request, &created);
    constexpr uint32_t kDecodeLevel = 0x01001603;
    const mmd::HostEscapeRecord escape{.code = kDecodeLevel, .word = 1};  // the word isn't flagged as valid
    library_.HostEscape(handle_, &escape);
    const mmd::HostAllocationRef reference{
        .position = library_.HostAcquireCommandBuffer(handle_, kGraphics, 8, /*allocations=*/1),
        .kind = kOnlyUsed};
    EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &reference), 1u);
    EXPECT_EQ(library_.HostAddAllocationRefEx(handle_, &reference),
              0u);  // one more than the buffer was opened for
    library_.HostLockAllocation(handle_, surface.resource, 0, 0, 0);  // is still locked by the first call
    for (int i = 0; i < 2; ++i) library_.HostUnlockAllocation(handle_, surface.resource, 0, 0);
    EXPECT_THAT(host_.journal.misuses,
                ElementsAre(HasSubstr("such a lock"), HasSubstr("addresses of this kind"),
                            HasSubstr("such a context"), HasSubstr("what this escape carries"),
                            HasSubstr("0x01001603"), HasSubstr("more references than 1"),
                            HasSubstr("is locked a second time")));
}

TEST_F(SimulatedDx9Host, ReportsWorkInAnotherThreadsCommandSequence) {
    const auto onOtherThread = [](auto work) { std::thread(work).join(); };
    // This thread has begun a sequence of commands, in which another one commits and changes the protection.
    Write(1);
    onOtherThread([&] { library_.HostCommitCommandBuffer(handle_, kGraphics, 1); });
    onOtherThread([&] { host_.contexts.SetProtection(device_->GraphicsStream(), true); });
    Write(1);
    library_.HostReleaseCommandBuffer(handle_, kGraphics);
    EXPECT_THAT(host_.journal.misuses,
                ElementsAre(HasSubstr("in the sequence of another"), HasSubstr("protected work of another")));
}

TEST_F(SimulatedDx9Host, DoesNotLockSurfacesThatTheGpuStillUses) {
    constexpr uint32_t kDiscard = 1, kDoNotWait = 2;  // flags of locks
    const SurfaceHandle surface = device_->CreateSurface({.width = 64, .height = 64});
    const auto lock = [&](uint32_t flags) {
        void* address = library_.HostLockAllocation(handle_, surface.resource, 0, flags, 0);
        if (address) library_.HostUnlockAllocation(handle_, surface.resource, 0, flags);
        return address;
    };
    /// Submits work that uses the surface, and that the GPU doesn't begin yet.
    const auto use = [&] {
        host_.gpu.Hold();
        const mmd::HostAllocationRef reference{
            .position = library_.HostAcquireCommandBuffer(handle_, kGraphics, 1, /*allocations=*/1),
            .allocation = Query<HostHandle>(surface, kAllocation),
            .kind = kOnlyUsed};
        *static_cast<uint32_t*>(const_cast<void*>(reference.position)) = kNop;
        library_.HostAddAllocationRefEx(handle_, &reference);
        library_.HostCommitCommandBuffer(handle_, kGraphics, 1);
        library_.HostReleaseCommandBuffer(handle_, kGraphics);
    };

    void* idle = lock(0);
    use();
    EXPECT_FALSE(lock(kDoNotWait));
    EXPECT_FALSE(host_.gpu.IsDone(/*number=*/1)) << "the first attempt doesn't run the work";
    EXPECT_FALSE(lock(kDoNotWait));
    EXPECT_EQ(lock(kDoNotWait), idle) << "the work runs when the caller polls";
    use();
    EXPECT_EQ(lock(0), idle) << "a lock that waits runs the work";
    use();
    EXPECT_NE(lock(kDiscard), idle) << "discarding the contents gives other memory";
    // The host can also pretend once that the surface is in use.
    host_.faults.Busy(surface, /*locks=*/1);
    host_.gpu.Release();
    EXPECT_FALSE(lock(kDoNotWait));
    EXPECT_TRUE(lock(kDoNotWait));
    EXPECT_THAT(host_.gpu.TakeFaults(), IsEmpty());
}

TEST_F(SimulatedDx9Host, AllocatesSurfacesWithTheLibrarysLayout) {
    const SurfaceHandle plain = device_->CreateSurface({.width = 100, .height = 11, .count = 2});
    EXPECT_EQ(Query<uint32_t>(plain, kPitch), 256u);  // 100 bytes, rounded up
    EXPECT_EQ(Query<uint32_t>(plain, kRows), 18u)
        << "12 of luma, as chroma begins after an even number, and 6 of chroma";
    EXPECT_EQ(Query<mmd::Ticket>({plain.resource, /*subresource=*/1}, kTicket), mmd::Ticket{2});

    // For compressed buffers, the library of this test asks for heap 3 and its own size and alignment.
    const SurfaceHandle buffer = device_->CreateSurface(
        {.width = 100, .height = 11, .format = kBitstream, .use = Use::CompressedBuffer});
    const SurfaceFacts facts = device_->Facts(buffer);
    EXPECT_EQ(facts.heap, 3u);
    EXPECT_EQ(facts.bytes, 0x30000u);
    EXPECT_EQ(facts.address % 0x100000, 0u);
    EXPECT_EQ(facts.layout.Pitch(), 512u);  // 100 pixels of four bytes, rounded up
}

TEST_F(SimulatedDx9Host, DoesNotClearMemoryOfNewResources) {
    const LibraryScope call(host_.journal);
    const mmd::HostCreateRecord record{.width = 64, .height = 4, .format = kArgb8888};
    const HostHandle resource = library_.HostCreateResource(handle_, &record);
    const auto* const bytes =
        static_cast<const std::byte*>(library_.HostLockAllocation(handle_, resource, 0, 0, 0));
    ASSERT_TRUE(bytes);
    EXPECT_NE(*bytes, std::byte{}) << "a library that relies on zeros would fail here";
    library_.HostUnlockAllocation(handle_, resource, 0, 0);
    library_.HostDestroyResource(handle_, resource, mmd::Ticket::None);
}

TEST_F(SimulatedDx9Host, FailsCallsAndHangsEnginesAsPlanned) {
    const SurfaceDescription description{.width = 16, .height = 16};
    // The second allocation and the first context fail, and the decode engine hangs once.
    host_.faults.FailAllocation(2).Fail(Callback::CreateContextEx).Hang(Engine::Decode);
    EXPECT_TRUE(device_->CreateSurface(description));
    EXPECT_FALSE(device_->CreateSurface(description));
    EXPECT_TRUE(device_->CreateSurface(description));

    const mmd::HostContextRequest request{.flags = kOwnContext, .engine = kDecodeEngine};
    mmd::HostCreatedObject created;
    EXPECT_NE(library_.HostCreateContextEx(handle_, &request, &created), 0u);
    // Creates a context and asks whether it hangs.
    const auto hangs = [&] {
        EXPECT_EQ(library_.HostCreateContextEx(handle_, &request, &created), 0u);
        const mmd::HostContextQuery query{.context = created.handle};
        mmd::HostContextInfo info;
        EXPECT_NE(
            library_.HostQueryContextInfo(handle_, /*query=*/1, &query, sizeof(query), &info, sizeof(info)),
            0u);
        EXPECT_EQ(library_.HostDestroyContext(handle_, created.handle), 0u);
        return info.hung != 0;
    };
    EXPECT_TRUE(hangs());
    EXPECT_FALSE(hangs()) << "a new context works again";

    host_.faults.Without(Callback::BltEx);
    EXPECT_FALSE(dx9_.Callbacks().HostBltEx);
    EXPECT_THAT(host_.journal.misuses, IsEmpty());
}

TEST_F(SimulatedDx9Host, MayBeCalledBySeveralThreads) {
    // Each thread has its own context. 50 times it creates a surface, submits a command that uses it, and
    // locks it, which waits for the GPU.
    const auto work = [&] {
        const mmd::HostContextRequest request{.flags = kOwnContext, .engine = kOtherEngine};
        mmd::HostCreatedObject context;
        EXPECT_EQ(library_.HostCreateContextEx(handle_, &request, &context), 0u);
        const mmd::HostCreateRecord record{.width = 64, .height = 16, .format = kXrgb8888};
        for (int i = 0; i < 50; ++i) {
            const SurfaceHandle surface{library_.HostCreateResource(handle_, &record)};
            auto* buffer = static_cast<uint32_t*>(
                library_.HostAcquireCommandBuffer(handle_, context.handle, 64, /*allocations=*/8));
            buffer[0] = kNop;
            const mmd::HostAllocationRef reference{.context = context.handle,
                                                   .position = buffer,
                                                   .allocation = Query<HostHandle>(surface, kAllocation),
                                                   .kind = kOnlyUsed};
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

TEST_F(SimulatedDx9Host, ReportsObjectsThatWereNotDestroyed) {
    mmd::HostContextRequest request{.flags = kOwnContext, .engine = kDecodeEngine};
    mmd::HostCreatedObject created;
    ASSERT_EQ(library_.HostCreateContextEx(handle_, &request, &created), 0u);
    // A synchronisation object that is still acquired, and a resource that is still locked.
    const HostHandle object = library_.HostCreateObject(handle_, /*mask=*/0x0FFFFFFF, 0);
    EXPECT_EQ(library_.HostAcquireObject(handle_, kGraphics, /*count=*/1, const_cast<HostHandle*>(&object)),
              0u);
    const mmd::HostCreateRecord record{.width = 16, .height = 8, .format = kXrgb8888};
    const HostHandle resource = library_.HostCreateResource(handle_, &record);
    EXPECT_TRUE(library_.HostLockAllocation(handle_, resource, 0, 0, 0));
    // This surface belongs to the application, so it is destroyed with the device.
    device_->CreateSurface({.width = 64, .height = 64});

    dx9_.CloseDevices();
    EXPECT_THAT(host_.Problems(), ElementsAre(HasSubstr("(context)"), HasSubstr("(object)"),
                                              HasSubstr("locked: 0x7f3520000001 (resource), 16 x 8")));
}

/// Some programs run this host for days.
TEST_F(SimulatedDx9Host, FreesTheMemoryOfFinishedWork) {
    host_.journal.recording = false;
    Contexts& contexts = host_.contexts;
    const HostHandle context = contexts.Create(Engine::Graphics), fence = contexts.CreateObject();
    const auto work = [&](uint32_t first, uint32_t count) {
        for (uint32_t i = first; i < first + count; ++i) {
            contexts.BeginUse(Engine::Graphics, i, /*isRead=*/false);
            *contexts.Acquire(context, /*dwords=*/1, /*references=*/0) = kNop;
            contexts.Commit(context, 1);
            contexts.Release(context);
            contexts.EndUse(Engine::Graphics, i);
            EXPECT_TRUE(contexts.Signal(context, fence, i));
        }
    };
    work(1, 100);  // memory that is kept for reuse
    const size_t before = mallinfo2().uordblks;
    work(101, 2000);
    EXPECT_LT(mallinfo2().uordblks, before + 20'000) << "more than 10 bytes for each use";
    EXPECT_TRUE(contexts.Await(fence, 1) && contexts.Await(fence, 2100));
    EXPECT_TRUE(contexts.DestroyObject(fence) && contexts.Destroy(context));
}

TEST_F(SimulatedDx9Host, FillsAndScalesRectangles) {
    const SurfaceHandle source = device_->CreateSurface({.width = 4, .height = 4});
    const SurfaceHandle target = device_->CreateSurface({.width = 8, .height = 8});
    const auto fill = [&](SurfaceHandle surface, mmd::HostRect rect, uint32_t color) {
        const mmd::HostFillRecord record{.rect = rect, .resource = surface.resource, .color = color};
        return library_.HostColorFill(handle_, &record);
    };
    // Colours are Y, U and V of 8 bits each: first black (0), then luma 0x30 with coloured chroma in the
    // upper right quarter. The second rectangle ends outside of the surface.
    EXPECT_EQ(fill(source, {0, 0, 4, 4}, 0x8080), 1u);
    EXPECT_EQ(fill(source, {2, 0, 99, 2}, 0x301020), 1u);
    // Copies to twice the size, so the coloured quarter covers the columns 4 to 7 and the rows 0 to 3.
    const mmd::HostBltRecord blit{.sourceRect = {0, 0, 4, 4},
                                  .destinationRect = {0, 0, 8, 8},
                                  .source = source.resource,
                                  .destination = target.resource};
    EXPECT_EQ(library_.HostBlt(handle_, &blit), 1u);
    constexpr size_t kLuma = 0, kChroma = 1;
    const auto bytes = [&](size_t plane, uint32_t row) {
        std::vector<int> values;
        for (std::byte value : device_->View(target).Row(plane, row)) values.push_back(int(value));
        return values;
    };
    EXPECT_THAT(bytes(kLuma, 3), ElementsAre(0, 0, 0, 0, 0x30, 0x30, 0x30, 0x30));
    EXPECT_THAT(bytes(kLuma, 4), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(bytes(kChroma, 1), ElementsAre(128, 128, 128, 128, 0x10, 0x20, 0x10, 0x20));
    EXPECT_THAT(bytes(kChroma, 2), ElementsAre(128, 128, 128, 128, 128, 128, 128, 128));
}

}  // namespace
}  // namespace sim::dx9_host_test
