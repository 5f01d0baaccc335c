#include "encode/first/session.h"

#include <algorithm>
#include <mutex>
#include <tuple>

#include "encode/first/pictures/gop_manager.h"
#include "encode/first/settings/encode_queries.h"
#include "encode/framework/h264_levels.h"
#include "encode/framework/picture_planes.h"
#include "encode/framework/rgb_matrix.h"
#include "encode/framework/undo.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

/// Surfaces that the engine reads: NV12, and filled with black. `moreFlags`: of `SurfaceRequest`.
AllocationPool::Kind SurfaceKindFor(uint64_t width, uint64_t height, HeapType heapType,
                                    uint32_t moreFlags = 0) {
    const uint32_t flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess | moreFlags;
    return {.width = static_cast<uint32_t>(width),
            .height = static_cast<uint32_t>(height),
            .request = {.heapType = heapType, .flags = flags},
            .black = true};
}

/// Copies of input pictures. They are linear, as the engine can't read the host's tiled layouts.
AllocationPool::Kind CopyKindFor(uint64_t width, uint64_t height, uint32_t moreFlags = 0) {
    constexpr uint32_t kLinear = 1;  // with `kUseLayout`, `layoutOrAlignment` is a layout
    AllocationPool::Kind copies =
        SurfaceKindFor(width, height, HeapType::HostsChoice, SurfaceRequest::kUseLayout | moreFlags);
    copies.request.layoutOrAlignment = kLinear;
    return copies;
}

engine::PictureType EngineTypeOf(PictureType type) {
    using enum engine::PictureType;
    // In the order of `first::PictureType`. `Automatic` is only left in unused references, and becomes P.
    constexpr std::array kTypes{P, Idr, I, P, B, Disposable};
    return kTypes[static_cast<size_t>(type)];
}

engine::Structure EngineStructureOf(bool field, bool bottom) {
    using enum engine::Structure;
    return !field ? Frame : bottom ? BottomField : TopField;
}

engine::Reference DescribeReference(const DpbEntry& entry, bool field) {
    return {.structure = EngineStructureOf(field, entry.bottomField),
            .type = EngineTypeOf(entry.type),
            .frameNumber = entry.frameNumber,
            .order = entry.orderCount,
            .luma = entry.lumaOffset,
            .chroma = entry.chromaOffset};
}

/// Has the picture refer to `surfaces` of the application, instead of pictures of the stream.
void AddDirectReferences(const std::array<Ref<VideoSurface>, 2>& surfaces, VideoSurface& first, Task& task) {
    task.direct = surfaces;
    task.blocks.Set(kDirectReferenceSlot,
                    engine::DirectReference{.lumaPitch = PlaneOf(first, 0).GetPitchInFormat(HwFormat::R8),
                                            .chromaPitch = PlaneOf(first, 1).GetPitchInFormat(HwFormat::R8),
                                            .chromaDistance = ChromaDistance(first)});
}

/// The parameters on which the syntax of slices and SEI messages depends. Decoders must know them from the
/// last SPS and PPS to parse the pictures after it.
auto SyntaxOf(const EncodeParams& params) {
    const engine::Usability& vui = params.usability;
    const uint32_t hasHrd = vui.nal_hrd_parameters_present_flag != 0;  // 0: the lengths aren't used
    return std::make_tuple(params.picture.orderCountType, params.picture.codesArithmetically,
                           vui.pic_struct_present_flag, hasHrd,
                           hasHrd * vui.initial_cpb_removal_delay_length_minus1,
                           hasHrd * vui.cpb_removal_delay_length_minus1,
                           hasHrd * vui.dpb_output_delay_length_minus1, hasHrd * vui.time_offset_length);
}

}  // namespace

Session::Session(GpuDevice& device, const StreamRequest& request, std::function<void()> onPicture)
    : SessionBase(device), request_(request), onPicture_(std::move(onPicture)) {}

Session::~Session() {
    SendEnd();
    gop_.reset();
    waiting_.clear();
    engine_.reset();
}

Status Session::Init() {
    if (!Validate()) return Status::Failed;
    if (const Status status = OpenStream(ChooseEngine(), Demand()); status != Status::Ok) return status;
    return Build(/*firstIdrId=*/0);
}

EngineKind Session::ChooseEngine() const {
    if (request_.isWireless) return *config_.wirelessEngine;  // `ValidateFull` checks that there is one
    return request_.lowLatency ? EngineKind::FastFirstEncode : EngineKind::FirstEncode;
}

/// The clocks that the stream needs, as a demand of `VideoLoadTracker`. Low latency gets lower ones.
uint32_t Session::Demand() const {
    constexpr uint64_t kLargePicture = 1280 * 720;
    const bool isLarge = uint64_t{request_.width} * request_.height > kLargePicture;
    const bool hasLowLatency = request_.lowLatency || request_.isWireless;
    return hasLowLatency ? (isLarge ? 2 : 1) : (isLarge ? 4 : 3);
}

bool Session::HasLayer(uint32_t layer, uint32_t quality) const {
    if (!HasLayers()) return SessionBase::HasLayer(layer, quality);
    return layer <= caps_.highestLayer && quality == 0;
}

/// Checks the request, fills in what it leaves open, and sets the initial parameters. False if it is invalid.
bool Session::Validate() {
    const auto caps = QueryModeCaps(device_, Mode());
    if (!caps) return false;
    caps_ = *caps;
    StreamRequest& request = request_;
    if (request.usage != kFastUsage && request.usage != kBestUsage) request.usage = kNormalUsage;
    if (!caps_.HasSize(request.width, request.height) || request.rateNumerator == 0 ||
        request.rateDenominator == 0 || !IsListed(caps_.profiles, request.profile) ||
        !IsListed(caps_.levels, request.level) || request.references > kMostReferences) {
        return false;
    }
    if (!request.keepsLongTerm) request.longTermCount = 0;
    if (request.profile == kH264Baseline && request.field) return false;
    if (request.keepsLongTerm && (request.field || request.longTermCount == 0)) return false;
    // If the request has no number of references, streams with temporal layers get one for the lowest layer,
    // and one for those above it. For other streams, `ValidateFull` sets the number.
    uint32_t leastReferences = 2;
    const bool isValid = HasLayers() ? ValidateLayers() : ValidateFull(leastReferences);
    if (!isValid || !CheckLevel(leastReferences)) return false;

    const uint32_t rows = request.field ? request.height / 2 : request.height;
    const uint64_t macroblocks = DivideUp(request.width, 16) * DivideUp(rows, 16);
    context_ = {.width = request.width,
                .height = request.height,
                .profile = request.profile,
                .level = request.level,
                .rateNumerator = request.rateNumerator,
                .rateDenominator = request.rateDenominator,
                .usage = request.usage,
                .macroblocks = static_cast<uint32_t>(macroblocks),
                .references = references_,
                .mode = Mode(),
                .isWireless = request.isWireless,
                .lowLatency = request.lowLatency,
                .allowsB = allowsB_,
                .keepsLongTerm = request.keepsLongTerm,
                .wasSent = context_.wasSent,  // stays set when the session continues with another stream
                .caps = &caps_};
    SetDefaults();
    return true;
}

/// Validates streams without temporal layers. B pictures need one reference more than others, so the stream
/// has none if the request has too few. `leastReferences` returns how many references the stream needs.
bool Session::ValidateFull(uint32_t& leastReferences) {
    StreamRequest& request = request_;
    // The driver's flag against display encoding also forbids sessions on two engine instances.
    if (config_.instances < 2 || config_.blocksDisplays) request.singleInstance = true;
    request.isWireless = request.isWireless && caps_.hasDisplays;
    if (request.isWireless) request.singleInstance = true;
    allowsB_ = caps_.hasBFrames;
    const uint32_t leastWithoutB = request.field ? 2 : 1;
    leastReferences = leastWithoutB + allowsB_;
    // With 0 references, `CheckLevel` chooses their number.
    if (request.references == 0 || request.references >= leastReferences) return true;
    allowsB_ = false;
    leastReferences = leastWithoutB;
    return request.references >= leastReferences;
}

bool Session::ValidateLayers() {
    request_.singleInstance = config_.instances < 2;
    const uint32_t count = request_.layers->count;
    return !request_.field && request_.layers->mode == 0 && count >= 1 && count <= caps_.highestLayer + 1;
}

/// Chooses or checks the number of references. The level limits how many pictures decoders can store, and one
/// reference at least must be a short-term one.
bool Session::CheckLevel(uint32_t leastReferences) {
    const LevelLimits limits = LimitsOfLevel(request_.level);
    const auto frame = static_cast<uint32_t>(DivideUp(request_.width, 16) * DivideUp(request_.height, 16));
    if (limits.level == 0 || frame > limits.frameMacroblocks) return false;
    const uint32_t most = MostStoredFrames(limits, frame);
    references_ = request_.references;
    if (references_ == 0) references_ = std::min(leastReferences + request_.longTermCount, most);
    return references_ != 0 && references_ <= most && references_ > request_.longTermCount;
}

/// Creates the engine object, and the pools for copies of pictures and for quantisers.
Status Session::StartEngine(const RingEngine::Session& session) {
    const uint64_t width = AlignUp(request_.width, 16);
    const uint64_t height = AlignUp(request_.height, request_.field ? 32 : 16);
    copies_.emplace(device_, CopyKindFor(width, height));
    protectedCopies_.emplace(device_, CopyKindFor(width, height, SurfaceRequest::kProtected));
    // Buffers for quantisers: a header, and a byte for each macroblock, in rows of `kMapRow` bytes.
    constexpr uint64_t kMapRow = 1024, kLeastMapRows = 17;
    const uint64_t mapBytes = InputPicture::kMapHeader + width / 16 * (height / 16);
    AllocationPool::Kind maps =
        SurfaceKindFor(kMapRow, std::max(DivideUp(mapBytes, kMapRow), kLeastMapRows), HeapType::Dynamic);
    maps.request.cpuUse = CpuUse::Writes;
    maps_.emplace(device_, maps);
    source_.emplace(
        InputPicture::Source{*copies_, *protectedCopies_, *maps_, request_.width, request_.height});
    auto engine = std::make_unique<RingEngine>(device_, session, *stream_);
    const Status status = engine->Init(onPicture_);
    if (status == Status::Ok) engine_ = std::move(engine);
    return status;
}

/// Creates engine object and GOP manager, and starts the session. `firstIdrId`: the first idr_pic_id.
Status Session::Build(uint16_t firstIdrId) {
    const auto& [mode, firstSwitch, secondSwitch, percentage] = request_.auxiliary;
    const Status status = StartEngine({.width = request_.width,
                                       .height = request_.height,
                                       .field = request_.field,
                                       .references = references_,
                                       .singleInstance = request_.singleInstance,
                                       .keepsBlack = mode != 0 && firstSwitch != 0,
                                       .amounts = config_.full,
                                       .firstFrameId = nextFrameId_});
    if (status != Status::Ok) return status;
    gop_ = MakeGopManager(firstIdrId);
    return SendStart();
}

/// Creates the GOP manager for streams with or without temporal layers.
std::unique_ptr<GopManagerBase> Session::MakeGopManager(uint16_t firstIdrId) {
    const GopManagerBase::Session session{
        .width = request_.width,
        .height = request_.height,
        .pitch = engine_->References().pitch,
        .field = request_.field,
        .allowsB = allowsB_,
        .references = references_,
        .longTermCount = request_.longTermCount,
        .mostQueued = engine_->MostTasks() - 1,  // the anchor after them needs a task, too
        .layers = HasLayers() ? request_.layers->count : 1};
    PictureSink& sink = *this;
    layeredGop_ = nullptr;
    if (!HasLayers()) return std::make_unique<GopManager>(session, firstIdrId, sink);
    auto layered = std::make_unique<LayeredGopManager>(session, firstIdrId, sink);
    layeredGop_ = layered.get();
    context_.mostLayers = std::min(layered->GetMostLayers(), request_.layers->count);
    return layered;
}

/// Sends the properties of the session to the engine, which forgets all that it knew of the session before.
Status Session::SendStart() {
    Task* const task = engine_->AcquireTask();
    if (!task) return Status::Failed;
    const RingEngine::ReferenceLayout& layout = engine_->References();
    engine::Session session{.profile = request_.profile,
                            .level = request_.level,
                            .codesFields = request_.field,
                            .width = request_.width,
                            .height = request_.height,
                            .lumaPitch = layout.pitch,
                            .chromaPitch = layout.pitch,
                            .eighthRows = config_.caps.AlignHeight16(request_.height, request_.field) / 8,
                            .tiling = config_.ReferenceLayout()};
    if (HasLayers()) {
        const StreamLayers& layers = *request_.layers;
        task->blocks.Set(kLayerKindSlot, std::array{layers.words[0], layers.words[1], layers.mode});
    } else {
        session.isSingleInstance = request_.singleInstance;
        session.regionBytes = layout.regionBytes;
        session.blackLuma = layout.blackLuma;
        session.blackChroma = layout.blackChroma;
        session.auxiliary = request_.auxiliary;
        task->blocks.Set(kSessionWordSlot, request_.auxiliaryWord);
    }
    task->blocks.Set(kSessionSlot, session);
    task->blocks.Set(kScratchSlot, layout.scratch);
    if (request_.isWireless) {
        constexpr uint32_t kApplicationsPictures = 4;  // the engine doesn't capture the display itself
        task->blocks.Set(kStreamSlot, engine::StreamKind{.hasTables = 1, .kind = kApplicationsPictures});
        task->blocks.Set(kMultiplexSlot, engine::Multiplex{.hasVideo = 1});
    }
    task->kind = TaskKind::Start;
    task->frameId = engine_->NextFrameId();
    pictures_ = 0;
    const Status status = engine_->Commit();
    missesStart_ = status != Status::Ok;
    return status;
}

/// Ends the session at the engine. `waits`: until the engine has finished its tasks.
void Session::SendEnd(bool waits) {
    if (!engine_) return;
    engine_->Flush(waits);
    if (Task* const task = engine_->AcquireTask()) {
        task->kind = TaskKind::End;
        task->frameId = engine_->NextFrameId();
        if (engine_->Commit() != Status::Ok) TraceFailure(TraceCategory::Encoding);
    }
}

/// Has the engine encode all pictures that the application has sent, and copies their outputs to `kept_`, or
/// keeps them as lost. Returns false if the engine has hung, that is if no picture was ready for two seconds.
bool Session::KeepOutputs() try {
    if (!engine_) return true;
    constexpr platform::ms kLongestWait{2000};
    std::array<Output, 16> outputs;
    const auto hasMore = [&] {
        return gop_ && ((gop_->CanFlush() && gop_->QueuedPictureCount() != 0) || engine_->HasPictures());
    };
    bool hasHung = false, hasFailed = false;
    while (!hasHung && !hasFailed && hasMore()) {
        std::span<const Output> ready;
        const auto canContinue = [&] {
            if (gop_->CanFlush()) gop_->Flush();  // until the engine has no more space
            size_t count = 0;
            hasFailed = QueryEngine(count, outputs, /*waits=*/false) != Status::Ok;
            // A picture before which the engine has stopped will be listed again, so it isn't ready.
            const std::span<const Output> listed = std::span(outputs).first(count);
            const auto end = std::ranges::find(listed, uint32_t{Output::kNotExecuted}, &Output::status);
            ready = listed.first(static_cast<size_t>(end - listed.begin()));
            return hasFailed || !ready.empty() || !hasMore();
        };
        hasHung = !platform::WaitUntil(canContinue, kLongestWait);
        for (const Output& output : ready) kept_.Add(output);
        if (!hasFailed && !ready.empty()) hasFailed = engine_->Retire(ready.back().frameId) != Status::Ok;
    }
    // Keep the other pictures as lost ones, and call `onPicture_` for them: applications may wait for that.
    for (const uint32_t frameId : engine_->ListPictures()) kept_.Add({.frameId = frameId});
    for (const Waiting& picture : waiting_) kept_.Add({.frameId = picture.frameId});
    engine_->GiveUpWaiting(waiting_.size());
    return !hasHung;
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Encoding);  // without memory for copies, the rest is lost
    return true;
}

/// Continues with another stream and initial parameters, in a new engine object. Old outputs stay in `kept_`.
Status Session::ReInitialize(const StreamRequest& request) {
    // Check the request with another object, as the old stream continues if it is invalid.
    if (!Session(device_, request, {}).Validate()) return Status::Failed;
    const bool isAlive = KeepOutputs();
    if (engine_) engine_->FinishNotices();
    if (gop_) nextIdrId_ = gop_->NextIdrId();
    SendEnd(/*waits=*/isAlive);
    if (engine_) nextFrameId_ = engine_->NextFrameId();
    gop_.reset();
    waiting_.clear();
    engine_.reset();
    hasConvertedRgb_ = hasYuv_ = false;
    request_ = request;
    if (!Validate()) return Status::Failed;
    if (const Status status = stream_->SetDemand(Demand()); status != Status::Ok) return status;
    // If the new stream can't be started, `Encode` must refuse pictures, which it does without these objects.
    Undo undo([this] {
        gop_.reset();
        engine_.reset();
    });
    return undo.UnlessOk(Build(nextIdrId_));
}

/// Continues with fields instead of frames, with the same parameters.
Status Session::TurnToFields() {
    if (HasLayers() || request_.profile == kH264Baseline) return Status::Failed;  // the stream continues
    const EncodeParams values = params_;
    Undo undo([&] { params_ = values; });  // the application may try again with its next picture
    StreamRequest request = request_;
    request.field = true;
    request.keepsLongTerm = false;
    // Fields need a reference more than frames, for which the application has chosen their number.
    const uint32_t leastReferences = values.picture.bFrames != 0 ? 3 : 2;
    if (request.references != 0) request.references = std::max(request.references, leastReferences);
    Status status = ReInitialize(request);
    if (status == Status::Ok) {
        EncodeParams params = values;
        params.changed = sent_.Due();
        // A field has fewer macroblocks to refresh.
        params.picture.refreshed = std::min(params.picture.refreshed, context_.macroblocks);
        // Crops count lines of each field now. One that leaves none was meant for frames.
        if (!params.LeavesVisiblePart(context_)) params.picture.crop = {};
        status = SetParams(params);
    }
    return undo.UnlessOk(status);
}

/// At the start, tells the kernel-mode driver the macroblocks per second, so that it sets the clocks.
Status Session::Control(uint32_t request) {
    if (!engine_) return Status::Failed;
    if (request != kStart) return Status::Ok;
    const uint64_t load = uint64_t{context_.macroblocks} * request_.rateNumerator / request_.rateDenominator;
    return config_.submitsNothing ? Status::Ok : stream_->SetWorkload(static_cast<uint32_t>(load));
}

/// Whether a new number of temporal layers has to wait until the pattern of layers begins again. It needn't
/// if an IDR picture comes next, which always begins one.
bool Session::DefersLayers(const EncodeParams& params) const {
    return layeredGop_ && !needsIdr_ && !layeredGop_->IsBetweenUnits() &&
           params.layers.highestLayer + 1 != layeredGop_->GetLayerCount();
}

/// Starts the session at the engine again if the engine may not know it, once the application has released
/// the outputs that a start would overwrite. `Busy` if no task is free until it does that.
Status Session::RecoverFromLoss() {
    CheckForLoss();
    if (!missesStart_) return Status::Ok;
    // Look for new reports: if a picture that was submitted after the last start is ready, the engine knows
    // the session. Others may turn out to be lost, and needn't be kept from being overwritten.
    size_t count = 0;
    const Status query = engine_->QueryOutputs(count, /*outputs=*/{}, /*waits=*/false);
    if (query != Status::Ok) return query;
    CheckForLoss();
    if (engine_->EngineKnowsSession()) missesStart_ = false;
    if (!missesStart_) return Status::Ok;
    if (engine_->FreeTaskCount() == 0) {
        engine_->SubmitWithoutPair();  // a picture may be waiting for a second one, which can't come now
        return Status::Busy;
    }
    if (engine_->HasGoodPictures()) return Status::Ok;  // the start waits, as it would overwrite them
    // The start resets all settings, also those that were sent since the loss.
    needsIdr_ = true;
    sent_.MarkAllDue();
    return SendStart();
}

/// Whether the engine has space for all queued pictures, and for another task.
bool Session::HasRoom() {
    if (gop_->QueuedPictureCount() < engine_->FreeTaskCount()) return true;
    engine_->SubmitWithoutPair();  // a picture may be waiting for a second one, which can't come now
    return false;
}

/// Keeps parameters until the next frame begins: `Encode` sends them before that.
Status Session::Postpone(EncodeParams params) {
    TaskBlocks blocks;  // isn't sent: only shows whether the engine can do it
    if (!params.Write(blocks, context_)) return Status::Failed;
    sent_.MarkDue(std::exchange(params.changed, 0));
    params_ = params;
    return Status::Ok;
}

/// Checks and merges the changed parameters, and sends them to the engine with all others that are due.
/// `params_` is what the application has set, `sentParams_` what the engine has got, and `signaledParams_`
/// what the headers of the last IDR picture say. `sent_` remembers which groups of parameters are due.
Status Session::SetParams(EncodeParams params) {
    if (!gop_) return Status::Failed;
    if (const Status status = RecoverFromLoss(); status != Status::Ok) return status;
    if (!HasRoom()) return Status::Busy;
    if (!params.Validate(context_)) return Status::Failed;
    const bool defersLayers = (params.changed | sent_.Due()) & kLayerGroup && DefersLayers(params);
    const LayerParams wantedLayers = params.layers;
    EncodeParams merged = gop_->CanFlush() ? DueParams() : params_;  // else, due groups stay due
    if (defersLayers) {
        params.changed &= ~kLayerGroup;
        merged.changed &= ~kLayerGroup;
    }
    merged.Merge(params, context_);
    if (merged.changed != 0) {
        // The syntax can't change between the fields of a frame, and queued pictures can't be encoded there.
        const bool changesSyntax = SyntaxOf(merged) != SyntaxOf(sentParams_);
        const bool mustKeepSyntax = changesSyntax && pictures_ != 0 && gop_->IsWithinFrame();
        if (mustKeepSyntax || !gop_->CanFlush()) return Postpone(merged);
        const Status status = SendParams(merged, /*keepsLayers=*/defersLayers);
        if (status != Status::Ok) return status;
    }
    if (defersLayers) {
        params_.layers = wantedLayers;
        sent_.MarkDue(kLayerGroup);
    }
    return Status::Ok;
}

/// Sends the changed groups of `params` to the engine. Once these are submitted, the GOP manager gets its
/// settings. `keepsLayers`: all but the number of layers, which changes later (see `DefersLayers`).
Status Session::SendParams(EncodeParams params, bool keepsLayers) {
    if (!gop_->Flush()) return Status::Failed;  // queued pictures still get the old parameters
    Task* const task = engine_->AcquireTask();
    EncodeParams signaled = params;
    signaled.usability = SignaledUsability(params.usability);
    if ((params.changed & kLayerGroup) == 0) signaled.layers = sentParams_.layers;  // still valid
    if (!task || !signaled.Write(task->blocks, context_)) return Status::Failed;
    task->kind = TaskKind::Settings;
    task->frameId = engine_->NextFrameId();
    if (const Status status = engine_->Commit(); status != Status::Ok) return status;
    const uint32_t groups = std::exchange(params.changed, 0);
    sent_.MarkDue(groups);
    context_.wasSent = true;
    GopConfig config = params.MakeGopConfig(context_);
    config.hasNewHeaders = !signaled.HasSameHeaders(signaledParams_);
    if (keepsLayers) {
        config.layers = layeredGop_->GetLayerCount();
        config.wholeUnits = layeredGop_->CountsWholeUnits();
    }
    if (!gop_->Configure(config)) return Status::Failed;
    params_ = params;
    sentParams_ = signaled;
    sent_.MarkSent(groups);
    return Status::Ok;
}

/// The VUI for decoders, from the application's. If the library converts RGB, the VUI always has the matrix
/// of that conversion, even if the application sets none or another: most players would guess something else.
engine::Usability Session::SignaledUsability(engine::Usability vui) const {
    if (!hasConvertedRgb_) return vui;
    const bool hasSignal = vui.video_signal_type_present_flag != 0;
    const bool hasColors = hasSignal && vui.colour_description_present_flag != 0;
    if (!hasSignal) vui.video_full_range_flag = 0;
    if (!hasColors) {
        vui.colour_primaries = vui.transfer_characteristics = vui.matrix_coefficients = kUnspecifiedMatrix;
    }
    vui.video_signal_type_present_flag = vui.colour_description_present_flag = 1;
    vui.matrix_coefficients = MatrixOfRgb(vui.matrix_coefficients, request_.width, request_.height);
    if (hasYuv_) return vui;  // RGB pictures then get the chroma siting of the application's YUV pictures
    if (vui.chroma_loc_info_present_flag == 0) vui.chroma_sample_loc_type_top_field = kChromaBetweenPixels;
    vui.chroma_loc_info_present_flag = 1;
    vui.chroma_sample_loc_type_bottom_field = vui.chroma_sample_loc_type_top_field;
    return vui;
}

/// How RGB pictures are converted from the next IDR picture on, so that they are as its VUI says.
StreamColors Session::SignaledColors() const {
    const engine::Usability vui = SignaledUsability(params_.usability);
    const bool hasSignal = vui.video_signal_type_present_flag != 0;
    const bool hasMatrix = hasSignal && vui.colour_description_present_flag != 0;
    const uint32_t matrix = hasMatrix ? vui.matrix_coefficients : kUnspecifiedMatrix;
    const bool hasSiting = vui.chroma_loc_info_present_flag != 0;
    return {.fromRgb = ConversionOfRgb(MatrixOfRgb(matrix, request_.width, request_.height),
                                       hasSignal && vui.video_full_range_flag != 0),
            .siting = SitingOfChroma(hasSiting ? vui.chroma_sample_loc_type_top_field : kChromaOnTheLeft)};
}

/// Updates the VUI if the picture is the first one in RGB or the first one in YUV.
Status Session::SignalColorsOf(const VideoSurface& picture) {
    const bool isRgb = IsWindowRgb(picture.GetFormat());
    bool& isKnown = isRgb ? hasConvertedRgb_ : hasYuv_;
    if (isKnown || (isRgb && LeavesRgbToEngine()) || !gop_->CanFlush()) return Status::Ok;
    const engine::Usability before = SignaledUsability(params_.usability);
    isKnown = true;
    if (SignaledUsability(params_.usability) == before) return Status::Ok;
    Undo undo([&] { isKnown = false; });
    EncodeParams params = params_;
    params.changed = kUsabilityGroup;
    const Status status = undo.UnlessOk(SetParams(params));
    // Until an IDR picture comes, RGB can be converted as the old VUI says. YUV needs the new VUI at once.
    if (status == Status::Ok && !isRgb) gop_->RestartWithIdr();
    return status;
}

/// Whether the engine gets a copy of `surface`. `mayKeepInput`: that won't change before it was encoded.
bool Session::NeedsCopy(VideoSurface& surface, bool mayKeepInput) const {
    if (gop_->GetBFrameCount() != 0) return true;  // B pictures wait until a later one was coded
    if (IsWindowRgb(surface.GetFormat()) && !LeavesRgbToEngine()) return true;
    // The engine would read a tiled surface as linear, unless it is RGB and has one of the older tile modes.
    const HwSurface* const first = surface.MainPlane();
    const bool knowsTiling =
        IsPlainRgb(surface.GetFormat()) && first && first->GetHostTileMode() != kNoTileMode;
    if (!knowsTiling && !IsLaidOutForEngines(surface)) return true;
    if (!config_.copiesInput) return false;  // the user's choice: the engine reads it, aligned or not
    if (config_.copiesAllInput || request_.field || !mayKeepInput) return true;
    const bool isAligned =
        config_.caps.AlignWidth8(surface.GetWidth()) == surface.GetWidth() &&
        config_.caps.AlignHeight2(surface.GetHeight(), request_.field) == surface.GetHeight();
    if (!isAligned || !IsNv12Layout(surface.GetFormat()) || surface.HasOwnLayout()) return true;
    // Surfaces without physical access are only read directly if the GPU lists the engine.
    const bool isListed = InfoOf(device_).HasEngine(stream_->Engine());
    return !surface.NeedsPhysicalAccess() && !isListed;
}

/// For wireless displays: makes references protected or unprotected, as the input or the engine needs.
Status Session::PrepareReferences(const PictureToEncode& picture, PictureRequest& request) {
    const bool isProtected = picture.input->IsProtected() || needsProtection_;
    // Queued pictures refer to the old references, so they are encoded before these go.
    const bool changes = isProtected != engine_->HasProtectedReferences();
    if (changes && gop_->CanFlush() && !gop_->Flush()) return Status::Failed;
    bool isNew = false;
    if (const Status status = engine_->ProtectReferences(isProtected, isNew); status != Status::Ok)
        return status;
    needsIdr_ = needsIdr_ || isNew;
    request.engineUse = {
        .onePipe = config_.twoPipesDisabled, .withoutOffloading = true, .protectedReferences = isProtected};
    return Status::Ok;
}

/// Whether the session and its engine can encode the picture with these surfaces and options.
bool Session::CanCode(const PictureToEncode& picture) const {
    if ((picture.view != PlaneRole::Frame) != request_.field) return false;
    if (picture.reconstructed && !TakesReconstructed(*picture.reconstructed, picture.view)) return false;
    if (HasLayers()) return true;
    if (picture.request.refresh && !EncoderCaps::kAbilities.secondRefresh) return false;
    if (!picture.request.direct) return true;
    const auto isFit = [&](VideoSurface* surface) {
        return surface && TakesReconstructed(*surface, PlaneRole::Frame);
    };
    return config_.takesDirectPictures && !request_.field &&
           (!picture.HasDirectSurfaces() || std::ranges::all_of(picture.direct, isFit));
}

/// Takes the picture's surfaces and quantisers into `waiting`.
Status Session::TakeInput(const PictureToEncode& picture, bool mayKeepInput, Waiting& waiting) {
    const InputPicture::Use use{.view = picture.view,
                                .copies = NeedsCopy(*picture.input, picture.mayKeepInput && mayKeepInput),
                                .isProtected = needsProtection_ && !HasLayers(),
                                .colors = signaledColors_.value_or(SignaledColors())};
    Status status = waiting.input.Take(*source_, *picture.input, use);
    for (const PictureToEncode::Map& map : picture.maps) {
        if (status == Status::Ok) status = waiting.input.AddMap(*source_, map.kind, map.values);
    }
    if (!picture.request.direct) {
        waiting.reconstructed = picture.reconstructed;
    } else if (picture.HasDirectSurfaces()) {
        waiting.direct = {picture.direct[0], picture.direct[1]};
    }
    return status;
}

/// Whether decoders need new headers before the next picture, because those of the last IDR picture don't let
/// them parse it, or exclude B pictures.
bool Session::NeedsHeaders() const {
    const engine::Usability& vui = signaledParams_.usability;
    const bool isInOrder = vui.bitstream_restriction_flag != 0 && vui.max_num_reorder_frames == 0;
    return pictures_ != 0 && (SyntaxOf(sentParams_) != SyntaxOf(signaledParams_) ||
                              (isInOrder && sentParams_.picture.bFrames != 0));
}

/// Sends the parameters that are due before `picture`, and the VUI if the colours of the picture change it.
Status Session::SendParamsFor(const PictureToEncode& picture) {
    // If decoders need new headers, the picture becomes an IDR picture and begins a pattern of layers, so a
    // new number of layers can be sent now. The IDR picture must then come even if this picture is refused.
    needsIdr_ = needsIdr_ || (layeredGop_ && (sent_.Due() & kLayerGroup) != 0 && NeedsHeaders());
    if (picture.input) {
        if (const Status status = SignalColorsOf(*picture.input); status != Status::Ok) return status;
    }
    return sent_.Due() != 0 && gop_->CanFlush() ? SetParams(DueParams()) : Status::Ok;
}

/// Passes a picture to the GOP manager, which calls `Submit` for it at once or later.
Status Session::Encode(const PictureToEncode& picture, uint32_t& frameId) {
    if (!gop_) return Status::Failed;
    if (const Status status = RecoverFromLoss(); status != Status::Ok) return status;
    if (const Status status = SendParamsFor(picture); status != Status::Ok) return status;
    if (!HasRoom()) return Status::Busy;

    // Refuse what the session can't encode. A picture without input only ends the stream.
    const bool hasOtherSurfaces = picture.reconstructed || picture.HasDirectSurfaces();
    if (hasOtherSurfaces && config_.makesRecordings) return Status::Failed;
    if (picture.HasDirectSurfaces() && HasLayers()) return Status::Failed;
    PictureRequest request = picture.request;
    if (!picture.input) {
        frameId = 0;
        const bool endsStream = !HasLayers() && (request.end.first || request.end.second);
        return endsStream && gop_->Flush(request.end) ? Status::Ok : Status::Failed;
    }
    if (!CanCode(picture)) return Status::Failed;
    if (HasLayers()) request.refresh = request.direct = false;

    // Limit what the application may decide for the engine.
    const Config::Choices choices = HasLayers() ? config_.choicesWithLayers : Config::Choices::All();
    EngineUse& use = request.engineUse;
    use.onePipe = use.onePipe || config_.twoPipesDisabled || !choices.twoPipes;
    use.withoutOffloading = use.withoutOffloading || config_.offloadingDisabled || !choices.offloading;
    if (request_.isWireless) {
        if (const Status status = PrepareReferences(picture, request); status != Status::Ok) return status;
    }

    if (needsIdr_ || NeedsHeaders()) request.ForceIdr();
    // New colours begin with an IDR picture; until then, RGB is converted to the old ones.
    const bool isRgb = IsWindowRgb(picture.input->GetFormat());
    if (isRgb && SignaledColors() != signaledColors_) gop_->RestartWithIdr();
    return AddPicture(picture, request, choices.keepsInput, frameId);
}

/// Takes the picture's surfaces, and has the GOP manager decide about the picture.
Status Session::AddPicture(const PictureToEncode& picture, PictureRequest& request, bool mayKeepInput,
                           uint32_t& frameId) {
    Waiting waiting;
    waiting.frameId = engine_->NextFrameId();
    const Status status = TakeInput(picture, mayKeepInput, waiting);
    if (status != Status::Ok) return status;
    frameId = request.frameId = waiting.frameId;
    request.bottomField = picture.view == PlaneRole::BottomField;
    request.wantsReconstructed = picture.reconstructed != nullptr;

    waiting_.push_back(std::move(waiting));
    if (gop_->AddPicture(request)) return Status::Ok;
    std::erase_if(waiting_, [&](const Waiting& other) { return other.frameId == request.frameId; });
    return Status::Failed;
}

/// Describes the picture for the engine. The packet builder adds the planes of its input.
engine::Picture Session::DescribePicture(const PictureRecord& record) const {
    const PictureRequest& request = record.request;
    const uint32_t sets = request.insertsHeaders ? engine::Picture::kParameterSets : 0u,
                   further = request.insertsMoreHeaders ? engine::Picture::kFurtherHeaders : 0u;
    engine::Picture picture{.headers = sets | further,
                            .structure = EngineStructureOf(record.field, request.bottomField),
                            .outputBytes = engine_->OutputPerTask(),
                            .option = request.option,
                            .ends = request.end.first,
                            .endsToo = request.end.second,
                            .restrictions = {request.engineUse.onePipe, request.engineUse.withoutOffloading},
                            .type = EngineTypeOf(record.type),
                            .isIdr = record.type == PictureType::Idr,
                            .idrId = record.idrId,
                            .isReference = record.isReference,
                            .layer = record.layer,
                            .list0 = record.list0,
                            .markings = record.markings,
                            .list1 = record.list1,
                            .keptLuma = record.lumaOffset,
                            .keptChroma = record.chromaOffset,
                            .colocated = record.colocatedOffset,
                            .layerOffsets = {kNone, kNone, kNone, kNone},  // no engine has layers of quality
                            .number = pictures_,
                            .frameNumber = record.frameNumber,
                            .order = record.orderCount,
                            .remaining = record.remaining,
                            .isInIntraRefresh = record.refreshRemaining > 0,
                            .thirdReferenceUse = request.engineUse.protectedReferences};
    std::ranges::transform(record.references, picture.references.begin(),
                           [&](const DpbEntry& entry) { return DescribeReference(entry, record.field); });
    return picture;
}

/// Submits a picture to the engine, as the GOP manager has decided to code it.
bool Session::Submit(const PictureRecord& record) {
    const std::scoped_lock turn(device_.GraphicsLock());  // keeps surfaces from ending: see `EndSurface`
    const auto waiting = std::ranges::find(waiting_, record.request.frameId, &Waiting::frameId);
    Task* const task = engine_->AcquireTask();
    if (!task || waiting == waiting_.end()) return false;
    // New colours begin with an IDR picture.
    const bool isIdr = record.type == PictureType::Idr;
    if (isIdr && waiting->input.ChangeColors(SignaledColors()) != Status::Ok) return false;
    task->kind = TaskKind::Picture;
    task->frameId = record.request.frameId;

    task->blocks.Set(kPictureSlot, DescribePicture(record));
    if (record.refreshCount != 0) {
        task->blocks.Set(kRefreshSlot,
                         engine::Band{.first = record.refreshFirst, .count = record.refreshCount});
    }
    const auto& references = record.references;
    const DpbEntry& fromList1 = references[PictureRecord::kFromList1];
    task->references = {references[0].frameId, references[1].frameId, fromList1.frameId};
    task->pFromList1 = fromList1.type == PictureType::P ? fromList1.frameId : 0;
    task->slots = {record.slot, record.referenceSlots[0], record.referenceSlots[1], record.referenceSlots[2]};
    VideoSurface* const reconstructed = waiting->reconstructed.Get();
    if (reconstructed && !DescribeReconstructed(record, *reconstructed, *task)) return false;

    if (VideoSurface* const first = waiting->direct[0].Get())
        AddDirectReferences(waiting->direct, *first, *task);
    task->input = std::move(waiting->input);
    if (engine_->Commit() != Status::Ok) {
        waiting->input = std::move(task->input);
        return false;
    }
    ++pictures_;
    if (isIdr) {
        needsIdr_ = false;
        signaledColors_ = SignaledColors();
        signaledParams_ = sentParams_;
    }
    waiting_.erase(waiting);
    return true;
}

/// Whether the engine can write the reconstructed picture into `surface`. Checked before a picture is taken:
/// later, a failure would block the pictures after it.
bool Session::TakesReconstructed(VideoSurface& surface, PlaneRole role) const {
    const SurfaceView* const view = surface.GetPlane(role);
    return IsNv12Layout(surface.GetFormat()) && HasTwoPlanes(surface) && view && view->GetPlaneResource(0) &&
           view->GetPlaneResource(1) && IsLaidOutForEngines(surface) &&
           surface.GetWidth() >= request_.width && surface.GetHeight() >= request_.height;
}

/// Adds the surface for the reconstructed picture to a task. False if the engine can't write it.
bool Session::DescribeReconstructed(const PictureRecord& record, VideoSurface& surface, Task& task) const {
    // `PlaneRole` has the engine's numbers for frames and fields.
    const auto role = static_cast<PlaneRole>(EngineStructureOf(record.field, record.request.bottomField));
    // The engine doesn't reconstruct disposable pictures.
    if (record.type == PictureType::Disposable || !TakesReconstructed(surface, role)) return false;
    const SurfaceView& view = *surface.GetPlane(role);
    task.reconstructed = &surface;
    task.blocks.Set(
        kReconstructedSlot,
        engine::Reconstructed{.chromaDistance = ChromaDistance(surface),
                              .lumaPitch = view.GetPlaneResource(0)->GetPitchInFormat(HwFormat::R8),
                              .chromaPitch = view.GetPlaneResource(1)->GetPitchInFormat(HwFormat::R8)});
    return true;
}

/// Lists copied outputs of earlier engine objects first, then those of the present one.
Status Session::QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) {
    const size_t kept = kept_.List(outputs);
    count = kept;
    if (!engine_) return kept != 0 ? Status::Ok : Status::Failed;
    size_t further = 0;
    const Status status =
        QueryEngine(further, outputs.data() ? outputs.subspan(kept) : outputs, waits && kept == 0);
    count += further;
    return status;
}

/// If pictures or settings were lost, continues with an IDR picture and sends the parameters again.
void Session::CheckForLoss() {
    if (!engine_->TakeLoss()) return;
    needsIdr_ = true;
    sent_.MarkAllDue();
    missesStart_ = !engine_->EngineKnowsSession();
}

/// Gets the engine's outputs, without long-term indices that the application doesn't know.
Status Session::QueryEngine(size_t& count, std::span<Output> outputs, bool waits) {
    const Status status = engine_->QueryOutputs(count, outputs, waits);
    CheckForLoss();
    if (status != Status::Ok || !outputs.data()) return status;
    const uint32_t knownIndices = (1u << request_.longTermCount) - 1;
    for (Output& output : outputs.first(count)) {
        // The engine sorts some outputs into three classes. After one of the third class, it needs references
        // in protected memory, until one of the others comes.
        if (output.status >= Output::kFirstClass) needsProtection_ = output.status == Output::kThirdClass;
        // Streams with layers have a further long-term reference, which the application doesn't know.
        if (output.longTermMask && (*output.longTermMask &= knownIndices) == 0) output.longTermMask.reset();
        if (output.longTermIndex >= request_.longTermCount) output.longTermIndex = 0;
    }
    return status;
}

Status Session::ReleaseOutputs(uint32_t frameId) {
    if (kept_.Release(frameId)) return Status::Ok;
    const Status status = engine_ ? engine_->Retire(frameId) : Status::Failed;
    if (status == Status::Ok) kept_.Clear();  // they are older than any picture of this engine object
    return status;
}

}  // namespace mmd::first
