#include "encode/first/playback_session.h"

#include <array>

#include "encode/first/settings/encode_queries.h"
#include "platform/files.h"
#include "services/bytes.h"

namespace mmd::first {

PlaybackSession::PlaybackSession(GpuDevice& device, std::function<void()> onPicture)
    : Session(device, {.rateNumerator = 60, .rateDenominator = 1, .usage = kNormalUsage},
              std::move(onPicture)),
      playback_(config_.referenceTiling) {}

PlaybackSession::~PlaybackSession() {
    // Until it ends, the engine object takes packages from `playback_`.
    SendEnd();
    engine_.reset();
}

/// Reads the size of the recorded pictures, opens the engine, and submits the first package of packets.
Status PlaybackSession::Init() {
    std::array<uint32_t, 3> recorded;  // width, height, and 1 if pictures are fields
    auto file = platform::File::Open("qorSessionInitParams.bin", platform::Mode::Read);
    const auto bytes = std::as_writable_bytes(std::span(recorded));
    const auto caps = QueryModeCaps(device_, EncodeMode::Full);
    if (!caps || !file || file->Read(bytes) != bytes.size()) return Status::Failed;
    caps_ = *caps;
    request_.width = recorded[0];
    request_.height = recorded[1];
    request_.field = recorded[2] == 1;
    if (!Validate()) return Status::Failed;
    const Status status = OpenStream(EngineKind::FirstEncode, Demand());
    return status == Status::Ok ? Begin() : status;
}

Status PlaybackSession::ReInitialize(const StreamRequest& request) {
    SendEnd();
    engine_.reset();
    request_ = request;
    if (!Validate()) return Status::Failed;
    const Status status = stream_->SetDemand(Demand());
    return status == Status::Ok ? Begin() : status;
}

bool PlaybackSession::Validate() const {
    return request_.width != 0 && request_.width <= caps_.mostWidth && request_.height != 0 &&
           request_.height <= caps_.mostHeight && request_.rateNumerator != 0 &&
           request_.rateDenominator != 0;
}

/// Starts the engine object, and submits the first package.
Status PlaybackSession::Begin() {
    const Status status = StartEngine({.width = request_.width,
                                       .height = request_.height,
                                       .field = request_.field,
                                       .references = kMostReferences,
                                       .amounts = config_.full,
                                       .playback = &playback_});
    if (status != Status::Ok) return status;
    const uint32_t rows = request_.field ? request_.height / 2 : request_.height;
    constexpr uint32_t kRecordedProfile = 4;  // none of H.264's: recordings have their own headers
    context_ = {.width = request_.width,
                .height = request_.height,
                .profile = kRecordedProfile,
                .rateNumerator = request_.rateNumerator,
                .rateDenominator = request_.rateDenominator,
                .macroblocks = static_cast<uint32_t>(DivideUp(request_.width, 16) * DivideUp(rows, 16)),
                .caps = &caps_};
    params_.SetDefaults(context_);
    uint32_t frameId = 0;
    return PlayPackage(frameId);
}

/// Submits recorded packages up to the next one with a picture. Others contain settings, for example.
Status PlaybackSession::Encode(const PictureToEncode&, uint32_t& frameId) {
    if (!engine_) return Status::Failed;
    if (engine_->HasWaitingTasks() || engine_->FreeTaskCount() == 0) return Status::Busy;
    playback_.ForgetPicture();
    while (!playback_.HadPicture() && !engine_->HasWaitingTasks()) {
        if (const Status status = PlayPackage(frameId); status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Submits the next package, whose packets replace those of the task. The task only provides memory: an empty
/// input picture, and space for the output.
Status PlaybackSession::PlayPackage(uint32_t& frameId) {
    Task* const task = engine_->AcquireTask();
    if (!task) return Status::Busy;
    task->kind = TaskKind::Picture;
    task->blocks.Set(kPictureSlot, engine::Picture{.outputBytes = engine_->OutputPerTask()});
    if (const Status status = task->input.TakeEmpty(*source_); status != Status::Ok) return status;
    frameId = task->frameId = engine_->NextFrameId();
    return engine_->Commit();
}

}  // namespace mmd::first
