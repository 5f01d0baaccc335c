#include "frontend/d3d11/message_jobs.h"

#include <algorithm>
#include <array>
#include <new>

#include "encode/first/settings/config.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "mmd/engine_job_records.h"
#include "services/escape_block.h"

namespace mmd {
namespace {

using Command = MessageJobCommandRecord;
using Part = MessageJobPart;
constexpr size_t kRunSurfaces = 3;

/// Arguments of a job's run, from the `MessageJobPart`s of the application's command.
struct RunArguments {
    std::array<uint32_t, 3> numbers{};
    std::array<DxxVideoSurface*, kRunSurfaces> surfaces{};  ///< the engine only reads the first
};

/// Checks the application's version, and returns the library's.
ClientStatus ExchangeVersions(ClientRecord command) {
    constexpr uint32_t kVersion = 0x10000;
    // `input` isn't declared as a pointer, because other commands have a number there.
    const ClientRecord wanted = command.Follow(offsetof(Command, input)),
                       ours = command.Follow(&Command::output);
    if (!wanted || !ours) return ClientStatus::InvalidArgument;
    if (wanted.Get(0) < kVersion) return ClientStatus::WrongVersion;
    // The high half is the major version, the low half the minor one. Any major version from 1 on will do,
    // but only minor version 0.
    const bool isKnown = wanted.Get<uint16_t>(0) == 0;
    ours.Put(0, kVersion);
    return isKnown ? ClientStatus::Ok : ClientStatus::WrongVersion;
}

}  // namespace

/// A job: a stream of the engine, which gets a message when it begins, for each run, and when it ends. Only
/// the engine and the application know what the numbers and surfaces of a run are for.
class MessageJobHandler::Job {
public:
    explicit Job(DxxDevice& device)
        : device_(device),
          stream_(device, EngineKind::DisplayEncode),
          submitter_(device, EngineKind::DisplayEncode) {}
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;
    ~Job() { Close(); }

    Status Open() {
        // The clocks that jobs need, as one of the driver's levels from 0 to 4.
        constexpr uint32_t kDemand = 3;
        const auto& config = device_.Get<first::Config>();
        // With `submitsNothing`, a test setting, the stream stays closed, and `Send` does nothing.
        Status status = config.submitsNothing ? Status::Ok : stream_.Open(kDemand, config.power);
        if (status == Status::Ok) status = Send(kOpen);
        isOpen_ = status == Status::Ok;
        return status;
    }

    Status Close() {
        if (!isOpen_) return Status::Ok;
        isOpen_ = false;
        return Send(kClose);
    }

    Status Run(const RunArguments& run);

private:
    /// The engine's codes, which have no known structure.
    enum MessageType : uint32_t { kOpen = 0x1000001, kClose = 0x2000001, kRun = 0x3000006 };

    /// Sends a message. Its header has its own size in bytes, 3 (always), and the stream's number. The size
    /// and type of the rest follow, and for runs the numbers and addresses.
    Status Send(MessageType type, std::array<uint32_t, 3> numbers = {},
                std::span<const PacketAddress> addresses = {}) {
        if (!stream_.IsOpen()) return Status::Ok;
        constexpr size_t kHeader = 3, kShort = kHeader + 2, kLong = kShort + 3 + 2 * kRunSurfaces;
        const size_t dwords = type == kRun ? kLong : kShort;
        std::array<uint32_t, kLong> message{kHeader * sizeof(uint32_t), 3, stream_.Id(),
                                            static_cast<uint32_t>((dwords - kHeader) * sizeof(uint32_t)),
                                            type};
        std::ranges::copy(numbers, message.begin() + kShort);
        return submitter_.Send(std::span(message).first(dwords), addresses, {});
    }

    DxxDevice& device_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    bool isOpen_ = false;
};

/// Keeps the surfaces in GPU memory, and sends the engine the run's numbers and their addresses.
Status MessageJobHandler::Job::Run(const RunArguments& run) {
    constexpr size_t kAddresses = 8;  // index of the first address in the message, in dwords
    std::array<PacketAddress, kRunSurfaces> addresses;
    for (uint32_t i = 0; i < kRunSurfaces; ++i) {
        const HwSurface* const plane = run.surfaces[i] ? run.surfaces[i]->MainPlane() : nullptr;
        if (!plane) return Status::Failed;
        addresses[i] = {.plane = plane, .dword = static_cast<uint32_t>(kAddresses + 2 * i)};
    }
    if (!stream_.IsOpen()) return Status::Ok;
    // The host expects the surfaces that are written first.
    const std::array used{ResidentSurface{run.surfaces[1], /*slices=*/1, /*isInput=*/0},
                          ResidentSurface{run.surfaces[2], /*slices=*/1, /*isInput=*/0},
                          ResidentSurface{run.surfaces[0], /*slices=*/1, /*isInput=*/1}};
    const DxxResidencyModule& residency = device_.Residency();
    Status status = residency.MakeResident(EngineKind::DisplayEncode, used);
    if (status != Status::Ok) return status;
    status = Send(kRun, run.numbers, addresses);
    residency.Evict(EngineKind::DisplayEncode, used);
    return status;
}

MessageJobHandler::MessageJobHandler(DxxDevice& device) : device_(device) {}
MessageJobHandler::~MessageJobHandler() = default;

/// Runs a command of the application's. Returns false if there is no such command.
bool MessageJobHandler::Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const auto number = command.Get(&Command::number);
    const bool isKnown = number >= MessageJobCommand::ExchangeVersions && number <= MessageJobCommand::Run;
    ClientStatus status = ClientStatus::UnknownCommand;
    try {
        if (isKnown) status = Run(command, surfaces);
    } catch (const std::bad_alloc&) {
        // Only `Run`, which has the engine work, reports that memory is short.
        status = number == MessageJobCommand::Run ? ClientStatus::OutOfMemory : ClientStatus::Failed;
    }
    command.Put(&Command::status, status);
    return isKnown;
}

ClientStatus MessageJobHandler::Run(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    switch (command.Get(&Command::number)) {
        case MessageJobCommand::ExchangeVersions: return ExchangeVersions(command);
        case MessageJobCommand::SendValues: return SendValues(command);
        case MessageJobCommand::AskForValue: return AskForValue(command);
        case MessageJobCommand::Open: return OpenJob(command);
        case MessageJobCommand::Close: return CloseJob(command);
        default: return RunJob(command, surfaces);
    }
}

/// Passes three values to the kernel-mode driver. Only it and the application know what they mean.
ClientStatus MessageJobHandler::SendValues(ClientRecord command) {
    const ClientRecord values = command.Follow(offsetof(Command, input));
    const ClientRecord second = values ? values.Follow(&MessageJobValues::second) : ClientRecord();
    if (!second) return ClientStatus::InvalidArgument;
    const JobValuesNotice notice{.first = values.Get(&MessageJobValues::first),
                                 .second = second.Get(0),
                                 .third = values.Get(&MessageJobValues::third)};
    return Ask<JobValueRecord>(device_, driver_escape::kSendJobValues, notice) ? ClientStatus::Ok
                                                                               : ClientStatus::Failed;
}

/// Passes a question of the application to the kernel-mode driver, and returns the answer. Only these two
/// know what the question is about.
ClientStatus MessageJobHandler::AskForValue(ClientRecord command) {
    const ClientRecord question = command.Follow(offsetof(Command, input)),
                       place = command.Follow(&Command::output);
    if (!question || !place) return ClientStatus::InvalidArgument;
    const ClientRecord answer = place.Follow(0);  // `output` points to the address of the answer
    if (!answer) return ClientStatus::Failed;
    const auto told = Ask<JobValueRecord>(device_, driver_escape::kAskForJobValue,
                                          JobValueRecord{.value = question.Get<uint64_t>(0)});
    if (!told) return ClientStatus::Failed;
    answer.Put(0, uint64_t{told->value});
    return ClientStatus::Ok;
}

/// Opens a job. Its address is the handle, which is written to the command.
ClientStatus MessageJobHandler::OpenJob(ClientRecord command) {
    command.Put(&Command::input, uint64_t{0});
    auto job = std::make_unique<Job>(device_);
    if (job->Open() != Status::Ok) return ClientStatus::Failed;
    jobs_.push_back(std::move(job));
    command.Put(&Command::input, reinterpret_cast<uint64_t>(jobs_.back().get()));
    return ClientStatus::Ok;
}

MessageJobHandler::Jobs::iterator MessageJobHandler::Find(uint64_t handle) {
    return std::ranges::find(jobs_, handle,
                             [](const auto& job) { return reinterpret_cast<uint64_t>(job.get()); });
}

ClientStatus MessageJobHandler::CloseJob(ClientRecord command) {
    const auto found = Find(command.Get(&Command::input));  // the job's handle
    if (found == jobs_.end()) return ClientStatus::InvalidArgument;
    const Status status = (*found)->Close();
    jobs_.erase(found);
    return status == Status::Ok ? ClientStatus::Ok : ClientStatus::Failed;
}

/// Runs a job with the numbers and surfaces that the command's parts describe. Each surface needs a part.
ClientStatus MessageJobHandler::RunJob(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const auto found = Find(command.Get(&Command::job));
    const auto count = static_cast<uint32_t>(command.Get(&Command::input));  // of the parts
    const ClientRecord entries = command.Follow(&Command::output);
    if (found == jobs_.end() || !entries || count == 0) return ClientStatus::InvalidArgument;

    RunArguments run;
    size_t taken = 0;
    for (size_t i = 0; i < count; ++i) {
        const ClientRecord entry = entries.At(i * sizeof(Part));
        const uint32_t kind = entry.Get(&Part::kind);
        if (kind == Part::kNumbers) {
            const ClientRecord numbers = entry.Follow(&Part::numbers);
            if (!numbers) return ClientStatus::InvalidArgument;
            run.numbers = numbers.Get(&Part::Numbers::numbers);
        } else if (kind >= Part::kFirstSurface && kind < Part::kFirstSurface + kRunSurfaces &&
                   taken < surfaces.size()) {
            run.surfaces[kind - Part::kFirstSurface] = static_cast<DxxVideoSurface*>(surfaces[taken++]);
        } else {
            return ClientStatus::InvalidArgument;
        }
    }
    if (taken != surfaces.size()) return ClientStatus::InvalidArgument;
    return (*found)->Run(run) == Status::Ok ? ClientStatus::Ok : ClientStatus::Failed;
}

}  // namespace mmd
