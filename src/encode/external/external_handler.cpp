/*
 * Executes an application's encoder commands, which arrive as records in the application's memory.
 * `Execute` checks the number, lets `Run` do the work and stores the status in the record. `Run`
 * handles what needs no existing session and passes the rest to `RunOnSession`, which needs a
 * handle that `CreateSession` has given out before. These commands share `sessions_`: it owns each
 * session until `DestroySession` or the end of the handler, and a handle is accepted only while
 * its session is in there.
 */
#include "encode/external/external_handler.h"

#include <algorithm>
#include <new>

#include "encode/external/library_loader.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/dynamic_library.h"
#include "services/traced.h"

namespace mmd {
namespace {

/// Offsets of a command's two arguments, which are numbers or addresses.
constexpr size_t kFirstArgument = offsetof(ExternalCommandRecord, first),
                 kSecondArgument = offsetof(ExternalCommandRecord, second);

}  // namespace

/// The status that the application gets for a result of the library.
ExternalStatus ExternalHandler::AnswerOf(Status status) {
    switch (status) {
        case Status::Ok: return ExternalStatus::Ok;
        case Status::Busy: return ExternalStatus::Busy;
        case Status::NotSupported: return ExternalStatus::InvalidArgument;
        // `OutOfMemory` doesn't come from here: `Execute` answers it when an allocation throws.
        default: return ExternalStatus::Failed;
    }
}

/// Executes the command in the application's record. False if there is no command of that number.
bool ExternalHandler::Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const auto number = command.Get<ExternalCommand>(0);
    // A command numbered above `ClearWorkload` stays unknown until this bound is raised. `Run` and
    // `RunOnSession` don't check the range again; their default branches take whatever number is
    // left.
    const bool isKnown = number >= ExternalCommand::GetVersion && number <= ExternalCommand::ClearWorkload;
    ExternalStatus answer = ExternalStatus::InvalidArgument;
    try {
        if (isKnown) answer = Run(command, surfaces);
    } catch (const std::bad_alloc&) {
        // Creating a session allocates memory, for instance. Because this is caught here, the
        // application still gets a status. Other exceptions pass on to the caller, and then no
        // status is written.
        answer = ExternalStatus::OutOfMemory;
    }
    command.Put(&ExternalCommandRecord::status, answer);
    return isKnown;
}

// Picks the code for a command whose number `Execute` has checked. The first argument is followed
// as an address in advance, but only commands that expect a place for their result there use
// `first`; the others read the argument from `command` themselves.
ExternalStatus ExternalHandler::Run(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    constexpr uint32_t kVersion = 7;  // of these commands
    const auto number = command.Get<ExternalCommand>(0);
    const ClientRecord first = command.Follow(kFirstArgument);
    switch (number) {
        case ExternalCommand::GetVersion:
            if (!first) return ExternalStatus::Failed;
            first.Put(0, kVersion);
            return ExternalStatus::Ok;
        case ExternalCommand::ListEngines: return first ? ReportEngines(first) : ExternalStatus::Failed;
        case ExternalCommand::CreateSession: return CreateSession(command);
        case ExternalCommand::LoadLibrary: return LoadLibrary(first);
        case ExternalCommand::FreeLibrary:
            // Here the argument is a library's handle, as `LoadLibrary` wrote it, and not the
            // address of a record.
            return platform::DynamicLibrary::Free(command.Get<uint64_t>(kFirstArgument))
                       ? ExternalStatus::Ok
                       : ExternalStatus::InvalidArgument;
        case ExternalCommand::QueryEngine: return QueryEngine(command);
        default: return RunOnSession(number, command, surfaces);
    }
}

/// Executes a command for the session whose handle is the first argument.
ExternalStatus ExternalHandler::RunOnSession(ExternalCommand number, ClientRecord command,
                                             std::span<VideoSurface* const> surfaces) {
    // Only compares the application's value with the addresses of the owned sessions, so that an
    // unknown handle is never dereferenced. 0 is not found either, as no stored pointer is null.
    const auto session = std::ranges::find(sessions_, command.Get<ExternalEncodeSession*>(kFirstArgument),
                                           &std::unique_ptr<ExternalEncodeSession>::get);
    if (session == sessions_.end()) return ExternalStatus::InvalidArgument;
    switch (number) {
        // The entry owns the session, so erasing it also destroys the session.
        case ExternalCommand::DestroySession: sessions_.erase(session); return ExternalStatus::Ok;
        case ExternalCommand::SetWorkload:
            return AnswerOf((*session)->SetWorkload(command.Get(kSecondArgument)));
        case ExternalCommand::ClearWorkload: return AnswerOf((*session)->ClearWorkload());
        // Only submissions are left here. Their second argument is the address of a record, while
        // `SetWorkload` takes it as a plain value.
        default: {
            const ClientRecord submission = command.Follow(kSecondArgument);
            if (!submission) return ExternalStatus::InvalidArgument;
            const auto records = number == ExternalCommand::Submit ? ExternalResources::Pictures
                                                                   : ExternalResources::PicturesAndBuffers;
            return AnswerOf((*session)->Submit(submission, records, surfaces));
        }
    }
}

/// Writes the GPU's ids and a list of its encode engines into the application's `ExternalEngines`.
ExternalStatus ExternalHandler::ReportEngines(ClientRecord report) const {
    const AdapterInfo& info = InfoOf(device_);
    report.Put(&ExternalEngines::family, info.GetFamilyId());
    report.Put(&ExternalEngines::revision, info.GetRevisionId());
    report.Put(&ExternalEngines::device, info.GetDeviceIdLow());
    uint32_t count = 0;
    for (const size_t index : ExternalEncodeSession::ListEngines(info)) {
        constexpr uint32_t kEngineType = 3;  // encode engine
        const DisplayPipe engine = info.GetEngineRecord(index);
        // `count` rises with each engine written, so the list has no gaps even if the indices
        // have: engines 1 and 4 would go to elements 0 and 1.
        report.Put(offsetof(ExternalEngines, engines) + sizeof(ExternalEngines::Engine) * count++,
                   std::array<uint32_t, 6>{kEngineType, engine.type, engine.words[0], engine.words[1],
                                           engine.words[2], engine.encoders});
    }
    report.Put(&ExternalEngines::count, count);
    return ExternalStatus::Ok;
}

/// Creates a session as the first argument asks, and writes its handle to the second.
ExternalStatus ExternalHandler::CreateSession(ClientRecord command) {
    const ClientRecord wanted = command.Follow(kFirstArgument), handle = command.Follow(kSecondArgument);
    if (!wanted || !handle) return ExternalStatus::InvalidArgument;
    const ExternalEncodeSession::Request request{.engine = wanted.Get(&ExternalSessionRequest::engine),
                                                 .engineKind = wanted.Get(&ExternalSessionRequest::kind),
                                                 .callback = {wanted.Get(&ExternalSessionRequest::context),
                                                              wanted.Get(&ExternalSessionRequest::onDone)}};
    auto session = std::make_unique<ExternalEncodeSession>(device_);
    // On failure the new session is destroyed on return, and neither the application's handle nor
    // `sessions_` has changed.
    if (const Status status = session->Init(request); status != Status::Ok)
        return TraceRefusal(TraceCategory::Encoders, AnswerOf(status));
    // The address must be read before the move below empties `session`. It stays valid as a handle
    // when the vector grows, since that moves the pointers and not the sessions.
    handle.Put(0, session.get());
    sessions_.push_back(std::move(session));
    return ExternalStatus::Ok;
}

ExternalStatus ExternalHandler::LoadLibrary(ClientRecord handle) const {
    if (!handle) return ExternalStatus::InvalidArgument;
    const uint64_t library = LoadEncoderLibrary(device_, "vyrenc64.dll");
    // This is written on failure too, so that the application finds 0 there and no stale handle.
    handle.Put(0, library);
    return library != 0 ? ExternalStatus::Ok : ExternalStatus::Failed;
}

/// Writes the load and the stream's handle that the kernel-mode driver keeps for the encode engine, for the
/// application's encoder library. The first argument can't be 0.
ExternalStatus ExternalHandler::QueryEngine(ClientRecord command) const {
    const ClientRecord words = command.Follow(kSecondArgument);
    // The first argument is only compared with 0 and not looked up in `sessions_`.
    if (command.Get<uint64_t>(kFirstArgument) == 0 || !words ||
        !ExternalEncodeSession::IsSupported(InfoOf(device_))) {
        return ExternalStatus::InvalidArgument;
    }
    std::array<uint32_t, 2> values{};
    const Status status = device_.GetContext(EngineKind::NewEncode)->QueryEngineWords(values[0], values[1]);
    // The application's two words change only on success.
    if (status == Status::Ok) words.Put(0, values);
    return AnswerOf(status);
}

}  // namespace mmd
