#include "encode/first/displays/display_session.h"

#include <algorithm>

#include "encode/first/settings/encode_queries.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {

DisplaySession::DisplaySession(GpuDevice& device, const Request& request)
    : SessionBase(device), request_(request) {}

DisplaySession::~DisplaySession() {
    if (engine_) {
        Task task;
        task.kind = TaskKind::End;
        if (engine_->Send(task) != Status::Ok) TraceFailure(TraceCategory::Encoding);
    }
    engine_.reset();
}

/// Checks the request, and sets the initial parameters. False if the engine can't encode such a stream.
bool DisplaySession::Validate() {
    const auto caps = QueryModeCaps(device_, EncodeMode::Display);
    DisplayStream& stream = request_.stream;
    if (!caps || !config_.EncodesDisplays() || stream.rateDenominator == 0) return false;
    caps_ = *caps;
    constexpr ValueRange kRates{23, 60};  // frames per second, rounded down
    if (!kRates.Has(stream.rateNumerator / stream.rateDenominator) ||
        !caps_.HasSize(request_.width, request_.height) || !IsListed(caps_.profiles, stream.profile) ||
        !IsListed(caps_.levels, stream.level)) {
        return false;
    }
    if (request_.records != 0) request_.records = std::clamp(request_.records, 3u, 32u);
    // LPCM, in the form of `DisplayStream::audio`; what 0x240 says isn't known. `SetParams` can change it.
    constexpr uint32_t kUsualAudio = 0x1241;
    stream.audio = kUsualAudio;
    context_ = {
        .width = request_.width,
        .height = request_.height,
        .profile = stream.profile,
        .level = stream.level,
        .rateNumerator = stream.rateNumerator,
        .rateDenominator = stream.rateDenominator,
        .usage = 1,  // the fastest
        .macroblocks = static_cast<uint32_t>(DivideUp(request_.width, 16) * DivideUp(request_.height, 16)),
        .mode = EncodeMode::Display,
        .enforcesHrd = config_.enforcesHrd,
        .caps = &caps_};
    SetDefaults();
    return true;
}

/// The clocks that the session needs, as a demand of `VideoLoadTracker`: 4 stands for the highest ones.
/// Pictures above 720p need these; with two engine instances, only at more than 30 frames a second.
uint32_t DisplaySession::Demand() const {
    constexpr uint64_t kLargePicture = 1280 * 720;
    constexpr uint32_t kSlowRate = 30;
    const DisplayStream& stream = request_.stream;
    const bool isLarge = uint64_t{request_.width} * request_.height > kLargePicture;
    const bool isFast = config_.instances != 2 || stream.rateNumerator / stream.rateDenominator > kSlowRate;
    return isLarge && isFast ? 4 : 3;
}

Status DisplaySession::Init() {
    if (!Validate()) return Status::Failed;
    Status status = OpenStream(*config_.displayEngine, Demand());
    if (status != Status::Ok) return status;
    engine_.emplace(device_,
                    DisplayEngine::Session{.width = request_.width,
                                           .height = request_.height,
                                           .streamKind = request_.stream.kind,
                                           .videoPid = request_.stream.VideoPid(),
                                           .records = request_.records},
                    *stream_);
    status = engine_->Init();
    if (status == Status::Ok) status = SendStart();
    if (status != Status::Ok) engine_.reset();
    return status;
}

/// Sends the properties of the session to the engine.
Status DisplaySession::SendStart() {
    const uint32_t pitch = engine_->ReferencePitch();
    const DisplayStream& stream = request_.stream;
    const uint32_t rows = config_.caps.AlignHeight16(request_.height, /*field=*/false);  // whole macroblocks
    Task task;
    task.kind = TaskKind::Start;
    task.blocks.Set(kSessionSlot, engine::Session{.profile = stream.profile,
                                                  .level = stream.level,
                                                  .width = request_.width,
                                                  .height = request_.height,
                                                  .lumaPitch = pitch,
                                                  .chromaPitch = pitch,
                                                  .eighthRows = rows / 8,
                                                  .tiling = config_.ReferenceLayout()});
    const std::optional<engine::DriverAreas>& areas = engine_->GetDriverAreas();  // in the reference buffer
    task.blocks.Set(kStreamSlot, engine::StreamKind{.hasTables = stream.HasTables(),
                                                    .word = request_.streamWord,
                                                    .hasDriverBuffer = areas.has_value()});
    if (areas) task.blocks.Set(kScratchSlot, *areas);
    task.blocks.Set(kMultiplexSlot, MakeMultiplex(stream));
    return engine_->Send(task);
}

/// Sends the tables and formats of the transport stream again, after the sound's format has changed.
Status DisplaySession::SendMultiplex() {
    Task task;
    task.kind = TaskKind::Settings;
    task.blocks.Set(kMultiplexSlot, MakeMultiplex(request_.stream));
    return engine_->Send(task);
}

/// Sends the changed parameters, and those that the engine has yet to get.
Status DisplaySession::SetParams(EncodeParams params) {
    if (!engine_ || !params.Validate(context_)) return Status::Failed;
    // The sound's format isn't a parameter of its own at the engine, but a part of the transport stream's.
    const bool hasAudio = (params.changed & kSoundGroup) != 0;
    params.changed &= ~kSoundGroup;
    EncodeParams merged = DueParams();
    merged.Merge(params, context_);
    if (merged.changed != 0) {
        Task task;
        task.kind = TaskKind::Settings;
        if (!merged.Write(task.blocks, context_)) return Status::Failed;
        if (const Status status = engine_->Send(task); status != Status::Ok) return status;
        // `MarkDue` has these groups sent again after each loss, even if the engine didn't need them before.
        sent_.MarkDue(merged.changed);
        sent_.MarkSent(merged.changed);
        merged.changed = 0;
        context_.wasSent = true;
        params_ = merged;
    }
    return hasAudio ? SetAudio(params.sound) : Status::Ok;
}

/// Changes the sound's format, `DisplayStream::audio`. After a failure, the old one stays.
Status DisplaySession::SetAudio(uint32_t audio) {
    const DisplayStream before = request_.stream;
    DisplayStream& stream = request_.stream;
    if (audio != stream.audio) {
        stream.audio = audio;
        stream.tablesVersion = (stream.tablesVersion + 1) % 32;  // receivers read tables with a new version
    }
    if (const Status status = SendMultiplex(); status != Status::Ok) {
        stream = before;
        return status;
    }
    params_.sound = stream.audio;
    return Status::Ok;
}

/// Has the engine capture a picture, as an IDR picture. After a loss, sends start and parameters before that.
Status DisplaySession::RequestIdr() {
    if (!engine_->HasRoom()) return Status::Busy;
    if (engine_->MissesStart()) {
        if (const Status status = SendStart(); status != Status::Ok) return status;
        sent_.MarkAllDue();
    }
    if (sent_.Due() != 0) {
        if (const Status status = SetParams(DueParams()); status != Status::Ok) return status;
    }
    Task task;
    task.kind = TaskKind::PictureParameters;
    task.blocks.Set(kDisplayPictureSlot, engine::Picture{.outputBytes = DisplayEngine::kOutputPerTask,
                                                         .option = request_.pictureWord,
                                                         .chromaRow = request_.height,
                                                         .lumaPitch = request_.width,
                                                         .type = engine::PictureType::Idr});
    return engine_->Send(task);
}

Status DisplaySession::Control(uint32_t request) {
    if (!engine_) return Status::Failed;
    if (request == kStart) return RequestIdr();
    if (request != kControl) return Status::Ok;
    Task task;
    task.kind = TaskKind::Control;
    return engine_->Send(task);
}

Status DisplaySession::QueryOutputs(size_t& count, std::span<Output> outputs, bool) {
    return engine_ ? engine_->QueryOutputs(count, outputs) : Status::Failed;
}

Status DisplaySession::ReleaseOutputs(uint32_t frameId) {
    if (!engine_) return Status::Failed;
    engine_->Retire(frameId);
    return Status::Ok;
}

}  // namespace mmd::first
