#include <atomic>
#include <cstring>
#include <gtest/gtest.h>

#include "encode/film.h"
#include "encode/framework/interface_handler.h"
#include "frontend/d3d11/dxx_device.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "platform/dynamic_library.h"
#include "platform/machine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for.

namespace mmd::external_encoder_test {
namespace {

using sim::ApplicationRecord;

// The commands and records of the interface with which an application submits packets that an encoder library
// of its own has written. Offsets are in bytes.
enum Command : uint32_t {
    kDescribeEngines = 2,
    kCreate = 3,
    kDestroy = 4,
    kSubmit = 5,
    kLoadLibrary = 6,
    kFreeLibrary = 7,
    kUnknown = 12,
};
enum CommandField : size_t {
    kNumber = 0,
    kStatus = 4,  ///< the library's answer; 0: success
    kFirst = 8,   ///< arguments, whose meaning depends on the command
    kSecond = 16,
};
enum SessionField : size_t {
    kEngine = 0,   ///< index of the engine
    kKind = 4,     ///< of the engine
    kContext = 8,  ///< argument of the callback for finished submissions
    kOnDone = 16,  ///< that callback
};
enum SubmissionField : size_t {
    kCommands = 0,  ///< address of the engine's commands
    kBytes = 8,     ///< their size
    kResourceCount = 12,
    kResources = 16,  ///< address of a record for each surface that the commands use
};
constexpr uint32_t kInvalidArgument = 0x80000002;

/// The callback for finished submissions, which stores the number of the latest one.
void StoreNumber(void* context, uint64_t number) { *static_cast<std::atomic<uint64_t>*>(context) = number; }

/// An application that uses this interface.
struct Application {
    explicit Application(const sim::Chip& chip, const platform::Machine& machine = {})
        : bed({.chip = chip, .machine = machine}), device(*bed.OpenDx9().Library()) {}
    /// Opens a Direct3D 11 device on a host with these faults.
    Application(const sim::Chip& chip, const sim::FaultPlan& faults)
        : bed({.chip = chip, .faults = faults}), device(*bed.OpenDx11().Library()) {}

    /// Sends a command with its two arguments. Returns its status.
    uint32_t Call(uint32_t number, const void* first = nullptr, const void* second = nullptr,
                  std::span<VideoSurface* const> surfaces = {}) {
        ApplicationRecord command(24, {{kNumber, number}});
        command.Put(kFirst, first).Put(kSecond, second).Put(kNumber, number);
        interface->Execute(ClientRecord(command.Address()), surfaces);
        return command.Get(kStatus);
    }

    /// Opens a session that stores the number of the latest finished submission in `done`. Returns 0 if that
    /// fails.
    uint64_t Open(std::atomic<uint64_t>& done) {
        ApplicationRecord wanted(24);
        constexpr uint32_t kFirstEngine = 0, kFirstEncoder = 1;
        wanted.Put(kEngine, kFirstEngine)
            .Put(kKind, kFirstEncoder)
            .Put(kContext, &done)
            .Put(kOnDone, &StoreNumber);
        uint64_t session = 0;
        return Call(kCreate, wanted.Address(), &session) == 0 ? session : 0;
    }

    /// A submission of four 32-bit values for the engine.
    ApplicationRecord Submission() const {
        ApplicationRecord submission(24);
        submission.Put(kCommands, commands.data()).Put(kBytes, static_cast<uint32_t>(sizeof(commands)));
        return submission;
    }

    const std::array<uint32_t, 4> commands{1, 2, 3, 4};
    sim::Testbed bed;
    GpuDevice& device;
    static constexpr uint32_t kExternal = 201;  // the interface's number
    std::unique_ptr<InterfaceHandler> interface = InterfaceHandler::Create(device, kExternal);
};

/// Each submission references a surface. The host must get it with the value that the application has given,
/// and the callback the number of each finished submission.
TEST(ExternalEncoderInterface, SubmitsCommandsAndReportsWhenTheyAreDone) {
    Application application(sim::kChip142);
    std::atomic<uint64_t> done = 0;
    const uint64_t session = application.Open(done);
    ASSERT_NE(session, 0u);

    OwnedSurface picture;
    ASSERT_EQ(CreateSurface(application.device, picture, 64, 32, SurfaceFormat::NV12,
                            PictureRequest(/*isProtected=*/false)),
              Status::Ok);
    VideoSurface* const surfaces[] = {picture.get()};
    // The record of a surface ends with a value that is passed on with the reference to it, and with its
    // kind. This one says that graphics doesn't use the surface at the same time.
    constexpr uint32_t kValue = 77, kShared = 5;
    const std::array<uint32_t, 6> resource{0, 0, 0, 0, kValue, kShared};
    ApplicationRecord submission = application.Submission();
    submission.Put(kResourceCount, 1u).Put(kResources, resource.data());
    const auto* const handle = reinterpret_cast<const void*>(session);
    for (uint64_t i = 1; i <= 12; ++i) {
        ASSERT_EQ(application.Call(kSubmit, handle, submission.Address(), surfaces), 0u);
        // Three packets: the first one has the size of all, 22 * 4 bytes, the second one the address of the
        // commands, and the third one the surface's value and address. These are indices in the submission.
        constexpr size_t kAllBytes = 3, kSurfaceValue = 11, kSurfaceAddress = 12;
        const sim::SentWork& sent = application.bed.journal.submissions.back();
        ASSERT_EQ(sent.dwords.size(), 22u);
        EXPECT_EQ(sent.dwords[kAllBytes], 88u);
        EXPECT_EQ(sent.dwords[kSurfaceValue], kValue);
        EXPECT_EQ(sent.dwords[kSurfaceAddress], static_cast<uint32_t>(picture->MainPlane()->GetGpuAddress()));
        encode_test::AwaitCount(done, i);
        EXPECT_EQ(done, i);
    }
    submission.Put(kResourceCount, 2u);
    EXPECT_NE(application.Call(kSubmit, handle, submission.Address(), surfaces), 0u)
        << "more records than surfaces";
    EXPECT_EQ(application.Call(kDestroy, handle), 0u);
    EXPECT_NE(application.Call(kDestroy, handle), 0u) << "the session has ended";
}

/// The application reuses its memory once a submission is reported as done. The host may lack functions for
/// synchronisation, or refuse to wait.
TEST(ExternalEncoderInterface, ReportsCommandsAsDoneOnlyAfterTheGpuHasFinished) {
    using enum sim::Callback;
    const sim::FaultPlan plans[] = {sim::FaultPlan(), sim::FaultPlan().Without(DxxCreateSyncObject),
                                    sim::FaultPlan().Without(DxxSignalSyncObject),
                                    sim::FaultPlan().Without(DxxWaitSyncObject),
                                    sim::FaultPlan().Fail(DxxWaitSyncObject)};
    for (const sim::FaultPlan& faults : plans) {
        constexpr const char* kFaults[] = {"no fault", "no sync objects", "no signals", "no waits",
                                           "a refused wait"};
        SCOPED_TRACE(kFaults[&faults - plans]);
        Application application(sim::kChip142, faults);
        std::atomic<uint64_t> done = 0;
        const uint64_t session = application.Open(done);
        ASSERT_NE(session, 0u);
        ApplicationRecord submission = application.Submission();
        // The GPU is busy until the library waits for it. When the callback comes, the work must be done.
        application.bed.gpu.Hold();
        ASSERT_EQ(application.Call(kSubmit, reinterpret_cast<const void*>(session), submission.Address()),
                  0u);
        encode_test::AwaitCount(done, 1);
        EXPECT_EQ(done, 1u);
        EXPECT_TRUE(application.bed.gpu.IsDone(application.bed.journal.submissions.back().number));
        application.bed.gpu.Release();
    }
}

/// Without fences, the library locks the memory of the commands to find out whether the GPU still uses it.
/// The host refuses three of these locks.
TEST(ExternalEncoderInterface, ReportsCommandsAsDoneAlthoughTheHostRefusesLocks) {
    Application application(sim::kChip142);
    std::atomic<uint64_t> done = 0;
    const uint64_t session = application.Open(done);
    ASSERT_NE(session, 0u);
    ApplicationRecord submission = application.Submission();
    // The first lock, with which the commands are written, succeeds.
    application.bed.faults.Fail(sim::Callback::LockAllocation, /*times=*/3, /*after=*/1);
    ASSERT_EQ(application.Call(kSubmit, reinterpret_cast<const void*>(session), submission.Address()), 0u);
    encode_test::AwaitCount(done, 1);
    EXPECT_EQ(done, 1u);
    EXPECT_FALSE(application.bed.faults.TakeFailure(sim::Callback::LockAllocation))
        << "the library has tried fewer than three times";
}

/// Accepted submissions must reach the engine and be reported as done. Refused ones must never reach it.
TEST(ExternalEncoderInterface, ReportsEachAcceptedSubmissionWhenAnAllocationFails) {
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        SCOPED_TRACE(testing::Message() << "allocation " << nth);
        Application application(sim::kChip142);
        std::atomic<uint64_t> done = 0;
        const uint64_t session = application.Open(done);
        ASSERT_NE(session, 0u);
        ApplicationRecord submission = application.Submission();
        // The command is executed directly, as `Call` would allocate memory, too.
        ApplicationRecord command(24, {{kNumber, kSubmit}});
        command.Put(kFirst, session).Put(kSecond, submission.Address());
        const size_t before = application.bed.journal.submissions.size();
        {
            const FailingHeap heap(nth);
            application.interface->Execute(ClientRecord(command.Address()), {});
            hasFailed = heap.HasFailed();
        }
        const uint64_t accepted = command.Get(kStatus) == 0;  // 0 or 1 submissions
        EXPECT_EQ(application.bed.journal.submissions.size() - before, accepted);
        // The next submission succeeds, and is reported after the first.
        EXPECT_EQ(application.Call(kSubmit, reinterpret_cast<const void*>(session), submission.Address()),
                  0u);
        encode_test::AwaitCount(done, accepted + 1);
        EXPECT_EQ(done, accepted + 1);
    }
}

/// Stands for a function of the application's encoder library, which knows the engine's commands. Returns
/// their size in bytes.
uint32_t WriteCommands(uint32_t picture, uint32_t* commands) {
    for (uint32_t i = 0; i < 4; ++i) commands[i] = picture << 8 | i;
    return 16;
}

/// The application has the driver load its encoder library, lets that write commands, and submits them. They
/// must reach the GPU unchanged.
TEST(ExternalEncoderInterface, LoadsTheEncoderLibraryAndSubmitsItsCommands) {
    constexpr const char* kLibrary = "vyrenc64.dll";
    platform::Machine machine;
    machine.libraries[kLibrary]["WriteCommands"] = reinterpret_cast<void*>(&WriteCommands);
    Application application(sim::kChip143, machine);
    // The driver loads the library, so that the application finds its function there.
    uint64_t library = 0;
    ASSERT_EQ(application.Call(kLoadLibrary, &library), 0u);  // writes the library's handle
    ASSERT_NE(library, 0u);
    const auto loaded = platform::DynamicLibrary::Open(kLibrary);
    ASSERT_TRUE(loaded);
    const auto write = reinterpret_cast<decltype(&WriteCommands)>(loaded->Find("WriteCommands"));

    std::atomic<uint64_t> done = 0;
    const uint64_t session = application.Open(done);
    ASSERT_NE(session, 0u);
    const auto* const handle = reinterpret_cast<const void*>(session);
    for (uint32_t picture = 1; picture <= 3; ++picture) {
        std::array<uint32_t, 4> commands{};
        ApplicationRecord submission(24);
        submission.Put(kBytes, write(picture, commands.data())).Put(kCommands, commands.data());
        ASSERT_EQ(application.Call(kSubmit, handle, submission.Address()), 0u);
        // The packets have the address of the commands, and their size in bytes, at these indices.
        constexpr size_t kAddressLow = 6, kAddressHigh = 7, kCommandBytes = 8;
        const std::vector<uint32_t>& packets = application.bed.journal.submissions.back().dwords;
        ASSERT_EQ(packets.size(), 9u);
        const uint64_t address = packets[kAddressLow] | uint64_t{packets[kAddressHigh]} << 32;
        const auto memory = application.bed.gpu.GetMemory().Resolve(address, packets[kCommandBytes]);
        ASSERT_EQ(memory.size(), sizeof commands);
        EXPECT_EQ(std::memcmp(memory.data(), commands.data(), memory.size()), 0);
    }
    encode_test::AwaitCount(done, 3);
    EXPECT_EQ(done, 3u);
    EXPECT_EQ(application.Call(kDestroy, handle), 0u);
    EXPECT_EQ(application.Call(kFreeLibrary, reinterpret_cast<const void*>(library)), 0u);
}

/// Another interface, whose only command loads a library for the application. The first machine has that
/// library, the second one hasn't.
TEST(LibraryInterface, LoadsTheLibraryOnlyIfItIsInstalled) {
    platform::Machine machine;
    machine.libraries["vyrkel64.dll"]["WriteCommands"] = reinterpret_cast<void*>(&WriteCommands);
    for (const bool isThere : {true, false}) {
        Application application(sim::kChip143, isThere ? machine : platform::Machine{});
        constexpr uint32_t kLibraries = 1;  // the interface's number
        constexpr uint32_t kLoad = 1;       // its only command
        constexpr size_t kLibrary = 8;      // offset of the handle in the answer
        const auto loader = InterfaceHandler::Create(application.device, kLibraries);
        ApplicationRecord answer(16), command(24);
        command.Put(kNumber, kLoad).Put(kSecond, answer.Address());
        EXPECT_TRUE(loader->Execute(ClientRecord(command.Address()), {}));
        constexpr uint32_t kFailed = 0x80000000, kNotSupported = 0x80000004;
        EXPECT_EQ(command.Get(kStatus), isThere ? 0u : kFailed);
        EXPECT_EQ(answer.Get<uint64_t>(kLibrary) != 0, isThere);
        command.Put(kNumber, kLoad + 1);  // a command that doesn't exist
        EXPECT_FALSE(loader->Execute(ClientRecord(command.Address()), {}));
        EXPECT_EQ(command.Get(kStatus), kNotSupported);
    }
}

/// GPUs of family 141 encode on their decode engine, which these commands can't reach.
TEST(ExternalEncoderInterface, RefusesSessionsOnGpusWithoutAnEncodeEngine) {
    Application old(sim::kChip141);
    std::array<uint32_t, 32> report{};
    constexpr size_t kEngineCount = 3;  // index in the report
    EXPECT_EQ(old.Call(kDescribeEngines, report.data()), 0u);
    EXPECT_EQ(report[kEngineCount], 0u);
    // Without an engine, the library refuses a session. It also refuses a command that doesn't exist, and to
    // free a library that was never loaded.
    ApplicationRecord wanted(24);
    wanted.Put(kKind, 1u).Put(kOnDone, &StoreNumber);
    uint64_t session = 0;
    EXPECT_EQ(old.Call(kCreate, wanted.Address(), &session), kInvalidArgument);
    EXPECT_EQ(old.Call(kUnknown), kInvalidArgument);
    EXPECT_EQ(old.Call(kFreeLibrary), kInvalidArgument) << "without a library";
}

}  // namespace
}  // namespace mmd::external_encoder_test
