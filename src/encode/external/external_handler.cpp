#include "encode/external/external_handler.h"

#include <algorithm>
#include <new>

#include "encode/external/encoder_library.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "platform/dynamic_library.h"

namespace mmd {
namespace {

enum BridgeCommand : uint32_t {
    kGetVersion = 1,
    kReportEngines = 2,
    kCreateBridgeSession = 3,
    kDestroyBridgeSession = 4,
    kSubmit = 5,
    kLoadEncoder = 6,
    kFreeEncoder = 7,
    kSubmitWithBuffers = 8,
    kQueryEngine = 9,
    kSetLoad = 10,
    kClearLoad = 11,
};

constexpr size_t kBridgeStatus = 4, kFirstArgument = 8, kSecondArgument = 16;

}  // namespace

enum class ExternalHandler::Answer : uint32_t {
    Ok = 0,
    Failed = 0x80000001,
    InvalidArgument = 0x80000002,
    OutOfMemory = 0x80000003,
    Busy = 0x80000005,
};

ExternalHandler::Answer ExternalHandler::AnswerOf(Status status) {
    switch (status) {
        case Status::Ok:
            return Answer::Ok;
        case Status::Busy:
            return Answer::Busy;
        case Status::NotSupported:
            return Answer::InvalidArgument;
        default:
            return Answer::Failed;
    }
}

bool ExternalHandler::Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const uint32_t number = command.Get(0);
    const bool isKnown = number >= kGetVersion && number <= kClearLoad;
    Answer answer = Answer::InvalidArgument;
    try {
        if (isKnown) answer = Run(command, surfaces);
    } catch (const std::bad_alloc&) {
        answer = Answer::OutOfMemory;
    }
    command.Put(kBridgeStatus, answer);
    return isKnown;
}

ExternalHandler::Answer ExternalHandler::Run(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    constexpr uint32_t kVersion = 7;
    const uint32_t number = command.Get(0);
    const ClientRecord first = command.Follow(kFirstArgument);
    switch (number) {
        case kGetVersion:
            if (!first) return Answer::Failed;
            first.Put(0, kVersion);
            return Answer::Ok;
        case kReportEngines:
            return first ? ReportEngines(first) : Answer::Failed;
        case kCreateBridgeSession:
            return CreateSession(command);
        case kLoadEncoder:
            return LoadLibrary(first);
        case kFreeEncoder:
            return platform::DynamicLibrary::Free(command.Get<uint64_t>(kFirstArgument))
                       ? Answer::Ok
                       : Answer::InvalidArgument;
        case kQueryEngine:
            return QueryEngine(command);
        default:
            return RunOnSession(number, command, surfaces);
    }
}

ExternalHandler::Answer ExternalHandler::RunOnSession(uint32_t number, ClientRecord command,
                                                      std::span<VideoSurface* const> surfaces) {
    const auto session = std::ranges::find(sessions_, command.Get<ExternalEncodeSession*>(kFirstArgument),
                                           &std::unique_ptr<ExternalEncodeSession>::get);
    if (session == sessions_.end()) return Answer::InvalidArgument;
    switch (number) {
        case kDestroyBridgeSession:
            sessions_.erase(session);
            return Answer::Ok;
        case kSetLoad:
            return AnswerOf((*session)->SetWorkload(command.Get(kSecondArgument)));
        case kClearLoad:
            return AnswerOf((*session)->ClearWorkload());
        default: {
            const ClientRecord submission = command.Follow(kSecondArgument);
            if (!submission) return Answer::InvalidArgument;
            const auto records =
                number == kSubmit ? ExternalResources::Pictures : ExternalResources::PicturesAndBuffers;
            return AnswerOf((*session)->Submit(submission, records, surfaces));
        }
    }
}

ExternalHandler::Answer ExternalHandler::ReportEngines(ClientRecord report) const {
    const AdapterInfo& info = device_.Adapter().Info();
    report.Put(0, info.GetFamilyId());
    report.Put(4, info.GetRevisionId());
    report.Put(8, info.GetDeviceIdLow());
    uint32_t count = 0;
    for (const size_t index : ExternalEncodeSession::ListEngines(info)) {
        constexpr size_t kFirstEngine = 16, kEngineBytes = 24;
        constexpr uint32_t kEngineType = 3;
        const DisplayPipe engine = info.GetEngineRecord(index);
        report.Put(kFirstEngine + kEngineBytes * count++,
                   std::array<uint32_t, 6>{kEngineType, engine.type, engine.words[0], engine.words[1],
                                           engine.words[2], engine.encoders});
    }
    report.Put(12, count);
    return Answer::Ok;
}

ExternalHandler::Answer ExternalHandler::CreateSession(ClientRecord command) {
    const ClientRecord wanted = command.Follow(kFirstArgument), handle = command.Follow(kSecondArgument);
    if (!wanted || !handle) return Answer::InvalidArgument;
    const ExternalEncodeSession::Request request{
        .engine = wanted.Get(0),
        .engineKind = wanted.Get(4),
        .callback = {wanted.Get<void*>(8), wanted.Get<ExternalEncodeSession::Callback::Function>(16)}};
    auto session = std::make_unique<ExternalEncodeSession>(device_);
    if (const Status status = session->Init(request); status != Status::Ok) return AnswerOf(status);
    handle.Put(0, session.get());
    sessions_.push_back(std::move(session));
    return Answer::Ok;
}

ExternalHandler::Answer ExternalHandler::LoadLibrary(ClientRecord handle) const {
    if (!handle) return Answer::InvalidArgument;
    const uint64_t library = LoadEncoderLibrary(device_, "vyrenc64.dll");
    handle.Put(0, library);
    return library != 0 ? Answer::Ok : Answer::Failed;
}

ExternalHandler::Answer ExternalHandler::QueryEngine(ClientRecord command) const {
    const ClientRecord words = command.Follow(kSecondArgument);
    if (command.Get<uint64_t>(kFirstArgument) == 0 || !words ||
        !ExternalEncodeSession::IsSupported(device_.Adapter().Info())) {
        return Answer::InvalidArgument;
    }
    constexpr EngineKind kFirstEncoder{14};
    std::array<uint32_t, 2> values{};
    const Status status =
        device_.GetEngineWriter(kFirstEncoder)->Context().QueryEngineWords(values[0], values[1]);
    if (status == Status::Ok) words.Put(0, values);
    return AnswerOf(status);
}

}  // namespace mmd
