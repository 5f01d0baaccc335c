/*
 * Runs one H.264 stream, from checking the application's request to handing tasks to the ring
 * engine. `Init` validates the request, opens a load stream, and has `Build` create the input
 * pools, the engine and the GOP manager. `Encode` stores a picture's input in `waiting_` and
 * passes its request to `gop_`, which calls back into `Submit` when the picture is to be coded;
 * the frame id joins the two halves. Settings take their own tasks through `SetParams`. Calls that
 * need `engine_` or `gop_` fail while these are null.
 */
#include "encode/h264first/qor_session.h"

#include <algorithm>

#include "encode/h264first/level_limits.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "power/decode_power_queue.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

// A mode is the bit at its enumerator's position, which is how `QueryCaps` tests it against
// `config.modes`.
constexpr uint32_t kFullMode = 1u << static_cast<uint32_t>(EncodeMode::Full);
constexpr uint32_t kMostReferences = 16;

/// Places in the record of an encoding mode.
enum CapsOffset : size_t {
    // Offsets are in bytes. The profile and level lists start with a count, and the B-frame and
    // refresh entries are read as single bytes.
    kMaxWidthCaps = 0,
    kMinWidthCaps = 4,
    kMaxHeightCaps = 8,
    kMinHeightCaps = 12,
    kProfilesCaps = 64,
    kLevelsCaps = 100,
    kBFramesCaps = 168,
    kMaxReferencesCaps = 240,
    kRefreshModeCaps = 277,
};

AllocationPool::Kind PicturesOf(uint32_t width, uint32_t height, HeapType heapType) {
    constexpr uint32_t kFlags = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess;
    return {
        .width = width, .height = height, .request = {.heapType = heapType, .flags = kFlags}, .black = true};
}

// The word at `list` is the count and the values follow it, so `i` starts at 1: with a count of 2
// at offset 64, the values are at 68 and 72. An empty list matches nothing.
bool IsListed(const EncoderCaps::Block& caps, size_t list, uint32_t value) {
    for (uint32_t i = 1; i <= At<uint32_t>(caps, list); ++i) {
        if (At<uint32_t>(caps, list + 4 * i) == value) return true;
    }
    return false;
}

/// How the engine numbers the types of pictures.
uint32_t EngineTypeOf(PictureType type) {
    // Indexed by the enumerator's value, without a bounds check: a new picture type needs an entry
    // here.
    constexpr std::array<uint32_t, 6> kTypes{0, 3, 2, 0, 1, 4};
    return kTypes[static_cast<size_t>(type)];
}

// 0 is a whole frame, 1 a field that isn't the bottom one, 2 a bottom field. `bottom` has no
// effect in frame streams.
uint32_t EngineStructureOf(bool field, bool bottom) { return !field ? 0 : bottom ? 2 : 1; }

// These six words are the 24 bytes by which `Submit` steps from one reference to the next.
std::array<uint32_t, 6> DescribeReference(const DpbEntry& entry, bool field) {
    return {EngineStructureOf(field, entry.bottomField),
            EngineTypeOf(entry.type),
            entry.frameNumber,
            entry.order,
            entry.lumaOffset,
            entry.chromaOffset};
}

}  // namespace

// The size of the pool for maps doesn't depend on the request, so `maps_` survives `ReInitialize`,
// while `Build` replaces `copies_`.
QorSession::QorSession(MmdDeviceBase& device, const Request& request, std::function<void()> onPicture)
    : device_(device),
      config_(device.Get<QorEncodeConfig>()),
      request_(request),
      onPicture_(std::move(onPicture)),
      maps_(device, PicturesOf(1024, 17, HeapType::Dynamic)) {}

// The end task needs both `engine_` and `gop_`, so it goes first. `gop_` refers to this object as
// its sink and is dropped before what `Submit` uses. The load stream closes last, because the
// engine was started with its handle.
QorSession::~QorSession() {
    SendEnd();
    gop_.reset();
    waiting_.clear();
    engine_.reset();
    if (isOpen_) device_.Adapter().PowerQueue().Loads().Close(device_, engineKind_, stream_);
}

std::optional<EncoderCaps::Block> QorSession::QueryCaps(MmdDeviceBase& device, uint32_t mode) {
    const auto& config = device.Get<QorEncodeConfig>();
    // `mode` may have several bits, and the GPU must have each of them.
    if ((config.modes & mode) != mode) return {};
    EncoderCaps::Block caps = config.caps.BlockFor(mode);
    if (mode == kFullMode) Put(std::span(caps), kMaxReferencesCaps, std::array{kMostReferences, 1u});
    return caps;
}

Status QorSession::Init() {
    if (!Validate()) return Status::Failed;
    constexpr EngineKind kEngine{4}, kFastEngine{5};
    engineKind_ = request_.lowLatency ? kFastEngine : kEngine;
    const Status status =
        device_.Adapter().PowerQueue().Loads().Open(device_, engineKind_, Demand(), config_.power, stream_);
    if (status != Status::Ok) return status;
    // Set before `Build`, so that the destructor closes the stream even if building fails.
    isOpen_ = true;
    return Build(0);
}

// The base is 1 for low latency and 3 otherwise, plus 1 for more than 1280x720 pixels. Without low
// latency, 1920x1080 gives 4 and exactly 1280x720 gives 3.
uint32_t QorSession::Demand() const {
    constexpr uint64_t kLargePicture = 1280 * 720;
    const bool isLarge = uint64_t{request_.width} * request_.height > kLargePicture;
    return (request_.lowLatency ? 1 : 3) + uint32_t{isLarge};
}

// Besides checking, this adjusts `request_` and fills `caps_`, `codesB_`, `params_`, `references_`
// and `values_`. `GetRequest` therefore returns the adjusted request, and `Build` relies on all of
// these.
bool QorSession::Validate() {
    const auto caps = QueryCaps(device_, kFullMode);
    if (!caps) return false;
    caps_ = *caps;
    const auto isWithin = [&](uint32_t value, size_t most, size_t least) {
        return value >= At<uint32_t>(caps_, least) && value <= At<uint32_t>(caps_, most);
    };
    Request& request = request_;
    if (config_.instances < 2 || config_.blocksDisplays) request.singleInstance = true;
    if (request.usage != 1 && request.usage != 10) request.usage = 5;
    // A denominator of 0 has to be refused here, because `ReportLoad` divides by it.
    if (!isWithin(request.width, kMaxWidthCaps, kMinWidthCaps) ||
        !isWithin(request.height, kMaxHeightCaps, kMinHeightCaps) || request.rateNumerator == 0 ||
        request.rateDenominator == 0 || !IsListed(caps_, kProfilesCaps, request.profile) ||
        !IsListed(caps_, kLevelsCaps, request.level) || request.references > kMostReferences) {
        return false;
    }
    // A count without `keepsLongTerm` is ignored, but long-term pictures in a field stream, or
    // none of them despite the flag, are an error.
    if (!request.keepsLongTerm) request.longTermCount = 0;
    if (request.keepsLongTerm && (request.field || request.longTermCount == 0)) return false;

    codesB_ = caps_[kBFramesCaps] != std::byte{0};
    const uint32_t leastWithoutB = request.field ? 2 : 1;
    // Coding B-frames takes one reference more: 2 instead of 1 for frames, 3 instead of 2 for
    // fields.
    uint32_t least = leastWithoutB + codesB_;
    // A request with too few references for B-frames loses these instead of failing. One reference
    // in a frame stream is accepted with `codesB_` off; in a field stream it is still below 2 and
    // fails.
    if (request.references != 0 && request.references < least) {
        codesB_ = false;
        least = leastWithoutB;
        if (request.references < least) return false;
    }
    // Counts the macroblocks of one coded picture, which is a single field in field streams.
    // 1920x1080 gives 120 * 68 = 8160 as a frame and 120 * 34 = 4080 as a field.
    const uint32_t rows = request.field ? request.height / 2 : request.height;
    const uint64_t macroblocks = DivideUp(request.width, 16) * DivideUp(rows, 16);
    // Replaces the whole context, so `wasSent` from an earlier stream returns to its initial
    // value. `codesB_` must be final by now.
    params_ = {.width = request.width,
               .height = request.height,
               .profile = request.profile,
               .level = request.level,
               .rateNumerator = request.rateNumerator,
               .rateDenominator = request.rateDenominator,
               .usage = request.usage,
               .macroblocks = static_cast<uint32_t>(macroblocks),
               .allowsB = codesB_,
               .keepsLongTerm = request.keepsLongTerm,
               .caps = &caps_};
    // This sets `references_`, so it has to come before the context is completed and the defaults
    // are derived from it.
    if (!CheckLevel(least)) return false;
    params_.references = references_;
    values_.SetDefaults(params_);
    return true;
}

/// The level decides how many pictures a decoder can keep.
bool QorSession::CheckLevel(uint32_t leastReferences) {
    const LevelLimits limits = LimitsOfLevel(request_.level);
    // Uses the full height even for field streams, unlike `params_.macroblocks`.
    const auto frame = static_cast<uint32_t>(DivideUp(request_.width, 16) * DivideUp(request_.height, 16));
    if (limits.level == 0 || frame > limits.frameMacroblocks) return false;
    // If a level stores 32768 macroblocks and a frame has 8160, four pictures fit.
    const uint32_t most = std::min(kMostReferences, limits.storedMacroblocks / frame);
    references_ = request_.references;
    // Zero asks for an automatic choice: with a least count of 2, one long-term picture and room
    // for 4, it becomes 3.
    if (references_ == 0) references_ = std::min(leastReferences + request_.longTermCount, most);
    // At least one reference must remain besides the long-term ones. This also refuses an
    // automatic choice that the level has cut down too far.
    return references_ != 0 && references_ <= most && references_ > request_.longTermCount;
}

// The order matters: `source_` refers to both pools, and `gop_` needs the pitch that the engine's
// reference layout provides.
Status QorSession::Build(uint16_t firstIdrId) {
    const uint32_t rows = request_.field ? request_.height / 2 : request_.height;
    // Copies cover whole macroblocks: 1920x1080 becomes 1920x1088, and one field of it 1920x544.
    copies_.emplace(device_, PicturesOf(static_cast<uint32_t>(AlignUp(request_.width, 16)),
                                        static_cast<uint32_t>(AlignUp(rows, 16)), HeapType::HostsChoice));
    source_.emplace(InputPicture::Source{*copies_, maps_, request_.width, request_.height, request_.field});
    engine_ = std::make_unique<QorRingEngine>(
        device_,
        QorRingEngine::Session{.width = request_.width,
                               .height = request_.height,
                               .field = request_.field,
                               .references = references_,
                               .singleInstance = request_.singleInstance,
                               .keepsBlack = request_.auxiliary[0] != 0 && request_.auxiliary[1] != 0,
                               .amounts = config_.full},
        engineKind_);
    // Returning here leaves `gop_` null, so `Encode` and `SetParams` fail and `SendEnd` sends
    // nothing.
    if (const Status status = engine_->Init(stream_.handle, onPicture_); status != Status::Ok) return status;
    gop_ = std::make_unique<QorGopManager>(QorGopManager::Session{.width = request_.width,
                                                                  .height = request_.height,
                                                                  .pitch = engine_->References().pitch,
                                                                  .field = request_.field,
                                                                  .allowsB = codesB_,
                                                                  .references = references_,
                                                                  .longTermCount = request_.longTermCount},
                                           firstIdrId, static_cast<PictureSink&>(*this));
    return SendStart();
}

Status QorSession::SendStart() {
    QorTask* const task = engine_->AcquireTask();
    if (!task) return Status::Failed;
    const QorRingEngine::ReferenceLayout& layout = engine_->References();
    // Of reference pictures: whether they are tiled, and how.
    const bool isTiled = config_.referenceTiling != 0 && config_.referenceTiling != 2;
    // Untiled references give 0, mode 3 gives 512, and other tiled modes give 513. Bit 24 of the
    // same word later carries `singleInstance`.
    const uint32_t tiling = isTiled ? (config_.referenceTiling == 3 ? 0 : 1) | 2 << 8 : 0;
    const auto& [mode, firstSwitch, secondSwitch, percentage] = request_.auxiliary;
    // The four auxiliary bytes share the last word, lowest byte first: {1, 1, 0, 50} becomes
    // 0x32000101.
    task->blocks.Set(kSessionSlot,
                     std::array<uint32_t, 14>{1, request_.profile, request_.level, request_.field,
                                              request_.width, request_.height, layout.pitch, layout.pitch,
                                              config_.caps.AlignHeight2(request_.height, request_.field) / 8,
                                              tiling | uint32_t{request_.singleInstance} << 24,
                                              layout.regionBytes, layout.blackLuma, layout.blackChroma,
                                              uint32_t{mode} | uint32_t{firstSwitch} << 8 |
                                                  uint32_t{secondSwitch} << 16 | uint32_t{percentage} << 24});
    task->blocks.Set(kScratchSlot, layout.scratch);
    task->blocks.Set(kSessionWordSlot, request_.auxiliaryWord);
    task->kind = TaskKind::Start;
    task->frameId = engine_->NextFrameId();
    return engine_->Commit();
}

// Runs while the stream is being torn down, where no caller could handle an error, so a failed
// commit is only traced.
void QorSession::SendEnd() {
    if (!engine_ || !gop_) return;
    engine_->Flush();
    if (QorTask* const task = engine_->AcquireTask()) {
        task->kind = TaskKind::End;
        task->frameId = engine_->NextFrameId();
        if (engine_->Commit() != Status::Ok) TracePoint(TraceCategory::Encoding);
    }
}

Status QorSession::ReInitialize(const Request& request) {
    // Read before `gop_` is destroyed. The load stream stays open and the numbering goes on, as
    // H.264 wants consecutive IDR pictures to have different ids.
    const uint16_t nextIdrId = gop_ ? gop_->NextIdrId() : uint16_t{0};
    SendEnd();
    gop_.reset();
    waiting_.clear();
    engine_.reset();
    request_ = request;
    // After a failure from here on there is no engine, and encoding fails until another
    // `ReInitialize` succeeds.
    if (!Validate()) return Status::Failed;
    const Status status = device_.Adapter().PowerQueue().Loads().SetDemand(device_, stream_, Demand());
    return status == Status::Ok ? Build(nextIdrId) : status;
}

Status QorSession::ReportLoad() {
    // Macroblocks per second. Multiplying first, in 64 bits, keeps the precision: 8160 at
    // 30000/1001 gives 244555.
    const uint64_t load = uint64_t{params_.macroblocks} * request_.rateNumerator / request_.rateDenominator;
    GpuJobContext& context = device_.GetEngineWriter(engineKind_)->Context();
    return context.SetEngineWords(static_cast<uint32_t>(load), stream_.handle, stream_.syncObject) == 0
               ? Status::Ok
               : Status::Failed;
}

Status QorSession::SetParams(EncodeParams params) {
    if (!gop_) return Status::Failed;
    // Each queued picture will need a task of its own, and these settings need one more. With
    // three queued and three free, the answer is `Busy`.
    if (gop_->QueuedPictureCount() + 1 > engine_->FreeTaskCount()) return Status::Busy;
    if (!params.Validate(params_)) return Status::Failed;
    // Works on a copy, so that `values_` keeps its changed groups if writing or committing fails.
    EncodeParams merged = values_;
    merged.Merge(params);
    if ((merged.Changed() & kAllGroups) == 0) return Status::Ok;

    QorTask* const task = engine_->AcquireTask();
    if (!task || !merged.Write(task->blocks, params_)) return Status::Failed;
    task->kind = TaskKind::Settings;
    task->frameId = engine_->NextFrameId();
    if (const Status status = engine_->Commit(); status != Status::Ok) return status;
    // Cleared only after the commit, since `Encode` takes these bits as a sign that settings still
    // have to be sent.
    merged.SetChanged(merged.Changed() & ~kAllGroups);
    params_.wasSent = true;
    values_ = merged;
    return gop_->Configure(values_.MakeGopConfig(params_)) ? Status::Ok : Status::Failed;
}

bool QorSession::NeedsCopy(const Picture& picture) const {
    const VideoSurface& surface = *picture.input;
    // This comes first, so it overrides even `copiesAllInput`.
    if (!config_.copiesInput) return false;
    // With B-frames a picture can wait in `gop_` after `Encode` has returned, so its input needs
    // memory that the application doesn't write to.
    if (config_.copiesAllInput || request_.field || gop_->GetBFrameCount() != 0 || !picture.mayKeepInput) {
        return true;
    }
    const bool isAligned =
        config_.caps.AlignWidth8(surface.GetWidth()) == surface.GetWidth() &&
        config_.caps.AlignHeight2(surface.GetHeight(), request_.field) == surface.GetHeight();
    if (!isAligned || !IsNv12Layout(surface.GetFormat()) || surface.HasPlaneDescriptors()) return true;
    const bool isReady = device_.Adapter().Info().GetIndexedFlag(static_cast<size_t>(engineKind_));
    return !surface.IsVideoFormatSurface() && !isReady;
}

Status QorSession::Encode(const Picture& picture, uint32_t& frameId) {
    if (!gop_) return Status::Failed;
    // Pending settings get their task before the picture's, so that they apply to it.
    if ((values_.Changed() & kAllGroups) != 0) {
        if (const Status status = SetParams(values_); status != Status::Ok) return status;
    }
    // Checked again because the settings may just have used a task. Nothing of the picture has
    // been taken yet, so the caller can repeat the call.
    if (gop_->QueuedPictureCount() + 1 > engine_->FreeTaskCount()) return Status::Busy;
    PictureRequest request = picture.request;
    // The end of the stream gets no frame id, and a call with neither an input nor an end flag
    // fails.
    if (!picture.input) {
        frameId = 0;
        const bool ends = request.endFlagA || request.endFlagB;
        return ends && gop_->Flush(request.endFlagA, request.endFlagB) ? Status::Ok : Status::Failed;
    }
    // Field streams accept only views of single fields, and frame streams only whole frames.
    if ((picture.view != PlaneRole::Frame) != request_.field) return Status::Failed;
    if (request.refresh && caps_[kRefreshModeCaps] == std::byte{0}) return Status::Failed;
    if (request.direct) return Status::Failed;  // no GPU's engine takes them

    Waiting waiting;
    // Drawn here and not in `Submit`, so the caller knows the id even if the picture is coded
    // later.
    waiting.frameId = engine_->NextFrameId();
    Status status = waiting.input.Take(*source_, *picture.input, picture.view, NeedsCopy(picture));
    if (status == Status::Ok && picture.mapKind != 0) {
        status = waiting.input.AddMap(*source_, picture.mapKind, picture.map);
    }
    if (status != Status::Ok) return status;
    waiting.reconstructed = picture.reconstructed;
    frameId = request.frameId = waiting.frameId;
    request.bottomField = picture.view == PlaneRole::BottomField;
    // The configuration can only switch these on; it never clears what the application asked for.
    request.referenceUse[0] = request.referenceUse[0] || config_.twoPipesDisabled;
    request.referenceUse[1] = request.referenceUse[1] || config_.offloadingDisabled;

    // Must come before `AddPicture`, which may call `Submit` at once, and that looks for the
    // entry.
    waiting_.push_back(std::move(waiting));
    if (gop_->AddPicture(request)) return Status::Ok;
    // Searches by id, because submitting other pictures erases entries and moves the rest.
    std::erase_if(waiting_, [&](const Waiting& other) { return other.frameId == request.frameId; });
    return Status::Failed;
}

/// Makes a task of a picture whose turn has come.
bool QorSession::Submit(const PictureRecord& record) {
    const auto waiting = std::ranges::find(waiting_, record.request.frameId, &Waiting::frameId);
    QorTask* const task = engine_->AcquireTask();
    if (!task || waiting == waiting_.end()) return false;
    task->kind = TaskKind::Picture;
    task->frameId = record.request.frameId;

    // 384 bytes, addressed below by byte offsets; the last `put`, at 380, fills the final word.
    std::array<uint32_t, 96> block{};
    const auto put = [&](size_t offset, const auto& value) {
        Put(std::as_writable_bytes(std::span(block)), offset, value);
    };
    const PictureRequest& request = record.request;
    put(0, uint32_t{request.insertsHeaders} | uint32_t{request.insertsMoreHeaders} << 4);
    put(4, EngineStructureOf(record.field, request.bottomField));
    put(8, engine_->OutputPerTask());
    put(16, std::array<uint32_t, 3>{request.option, request.endFlagA, request.endFlagB});
    put(58, std::array<uint8_t, 2>{request.referenceUse[0], request.referenceUse[1]});
    put(64, std::array<uint32_t, 6>{EngineTypeOf(record.type), record.type == PictureType::Idr, record.idrId,
                                    record.baseMark, record.isReference, record.layer});
    put(100, record.list0);
    put(132, record.markings);
    put(180, record.list1);
    // The entries start at 212, 236 and 260, and the third ends at 284, where the offsets of the
    // current picture follow.
    for (size_t i = 0; i < record.references.size(); ++i) {
        put(212 + 24 * i, DescribeReference(record.references[i], record.field));
    }
    put(284, std::array{record.lumaOffset, record.chromaOffset, record.colocatedOffset});
    put(296, record.layerOffsets);
    put(312, std::array{engine_->PicturesSubmitted(), record.frameNumber, record.order});
    put(324, record.remaining);
    put(340, uint32_t{record.refreshRemaining > 0});
    put(380, uint32_t{request.referenceUse[2]});
    task->blocks.Set(kPictureSlot, block);
    if (record.refreshCount != 0) {
        task->blocks.Set(kRefreshSlot, std::array{2u, record.refreshFirst, record.refreshCount});
    }
    const auto& references = record.references;
    // A third reference that is a P picture is named twice, in its own place and in the fourth.
    const bool needsSecondP = references[2].type == PictureType::P;
    task->references = {references[0].frameId, references[1].frameId, references[2].frameId,
                        needsSecondP ? references[2].frameId : 0};
    task->slots = {record.slot, record.referenceSlots[0], record.referenceSlots[1], record.referenceSlots[2]};
    DescribeSurfaces(record, *waiting, *task);

    task->input = std::move(waiting->input);
    if (engine_->Commit() != Status::Ok) {
        // Gives the input back, so that the entry in `waiting_` stays whole when the commit fails.
        waiting->input = std::move(task->input);
        return false;
    }
    waiting_.erase(waiting);
    return true;
}

void QorSession::DescribeSurfaces(const PictureRecord& record, const Waiting& waiting, QorTask& task) const {
    VideoSurface* const surface = waiting.reconstructed.Get();
    // Without a surface from the application, or for disposable pictures, the task gets no
    // reconstructed block.
    if (!surface || record.type == PictureType::Disposable) return;
    const SurfaceView* const view = surface->GetPlane(PlaneRole::Frame);
    const HwSurface* const luma = view ? view->GetPlaneResource(0) : nullptr;
    const HwSurface* const chroma = view ? view->GetPlaneResource(1) : nullptr;
    if (!luma || !chroma) return;
    const uint32_t pitch = luma->GetPitchInFormat(HwFormat::R8);
    task.reconstructed = surface;
    // The third word is the distance from luma to chroma: offsets of 4096 and 2101248 give
    // 2097152. Both planes share one pitch.
    task.blocks.Set(
        kReconstructedSlot,
        std::array<uint32_t, 5>{0, 0, static_cast<uint32_t>(chroma->offset - luma->offset), pitch, pitch});
}

Status QorSession::QueryOutputs(size_t& count, std::span<QorOutput> outputs, bool waits) {
    return engine_ ? engine_->QueryOutputs(count, outputs, waits) : Status::Failed;
}

Status QorSession::ReleaseOutputs(uint32_t frameId) {
    // `frameId` is the one that `Encode` returned for the picture.
    return engine_ ? engine_->Retire(frameId) : Status::Failed;
}

}  // namespace mmd
