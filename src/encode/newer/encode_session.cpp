#include "encode/newer/encode_session.h"

#include <algorithm>
#include <mutex>
#include <new>

#include "encode/framework/picture_planes.h"
#include "encode/framework/undo.h"
#include "encode/newer/engine/picture_packets.h"
#include "encode/newer/pictures/rgb_colors.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "platform/thread.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

AddressField AddressFieldOf(PacketEngine engine) {
    return engine == PacketEngine::Interface106 ? field::kEngine : field::kEncodeEngine;
}

/// Some engines code certain pictures from copies only.
bool CopiesInput(GpuDevice& device, const EncodeSession::Place& place, uint32_t kind) {
    constexpr uint32_t kSecondInstance = 2;
    if (place.packets == PacketEngine::GenerationB) return kind != 0;
    if (place.packets != PacketEngine::GenerationC || kind != 1) return false;
    return place.instance == kSecondInstance || !device.Get<EncodeConfig>().readsOtherKinds;
}

}  // namespace

/// Whether the engine knows the session.
enum class EncodeSession::StartState : uint8_t {
    Sent,  ///< the start was sent, and isn't confirmed yet
    Confirmed,
    Doubted,  ///< it has lost the last picture; the next one will show whether the host has reset it
    Lost,     ///< it has to be told once more
};

/// What an output, or its lack, means for the stream.
enum class EncodeSession::Fate : uint8_t {
    Good,
    Broken,       ///< needs a picture that was lost before
    Lost,         ///< the stream must restart after it
    SessionLost,  ///< the same, and the engine doesn't know the session
};

/// What the application's pictures were until now.
struct EncodeSession::PictureKinds {
    bool convertsRgb = false, hasPlanes = false;
};

struct EncodeSession::Run {
    Run(EncodeSession& session, uint32_t width, uint32_t height)
        : copies(session.device_, width, height),
          pool([this] { return std::make_unique<EncodeTask>(*context); }, session.nextTask_),
          queue(pool, [&session](EncodeTask& task) { return session.Send(task); }) {}

    OwnedSurface sessionBuffer;
    EncodeRings rings;
    TuningTable table;
    InputCopies copies;
    bool copiesInput = false;
    std::optional<EncodeTask::Context> context;
    std::optional<CompletionWorker> worker;
    uint32_t lastPicture = 0;  ///< that was accepted
    uint32_t lastMissed = 0;   ///< that the engine never got
    std::optional<Fate> loss;  ///< of that one, until the next picture
    uint32_t startTask = 0;    ///< with which the engine learns of the session; 0: it never reports that
    bool isHung = false;       ///< the engine was waited for in vain
    PictureKinds kinds;
    StartState startState{};
    EncodeTaskPool<EncodeTask> pool;
    EncodeTaskQueue<EncodeTask> queue;
};

std::optional<EncodeSession::Place> EncodeSession::PlaceOf(GpuDevice& device, uint32_t instance) {
    const auto& config = device.Get<EncodeConfig>();
    const std::optional<EngineKind> engine = config.EngineOf(instance);
    if (!engine) return {};
    const PacketEngine packets = config.generationB   ? PacketEngine::GenerationB
                                 : config.generationC ? PacketEngine::GenerationC
                                 : config.generationD ? PacketEngine::GenerationD
                                                      : PacketEngine::Decode;
    return Place{.packets = packets, .engine = *engine, .instance = instance};
}

EncodeSession::EncodeSession(GpuDevice& device, const Interface& description, const Place& place)
    : PropertySession(description.properties),
      device_(device),
      interface_(description),
      place_(place),
      dialect_(PacketDialect::Of(place.packets)),
      memory_(device, place.packets, description.codesHevc),
      rates_(interface_.rates, Properties(), device.Get<EncodeConfig>().canPreEncode),
      stream_(device, place.engine),
      submitter_(device, place.engine, AddressFieldOf(place.packets)) {
    Properties().Sent() = SentConfig(description.rightAtFirst);
    if (description.logName) log_.emplace(description.logName, place.packets);
}

EncodeSession::~EncodeSession() { StopEngine(); }

Status EncodeSession::Open(std::function<void()> onPicture) {
    onPicture_ = std::move(onPicture);
    if (!device_.GetContext(place_.engine)) return Status::Failed;
    return stream_.Open();
}

EncodeRings::Sizes EncodeSession::RingSizesFor(uint64_t pictureBytes, uint32_t recordsPerPicture) const {
    const auto& config = device_.Get<EncodeConfig>();
    const auto [first, second] = dialect_.FeedbackSections();
    return {.pictureBytes = config.MaxPictureBytes(pictureBytes),
            .pictures = config.worstCaseOutputs,
            .records = config.feedbackRingSize,
            .recordBytes = dialect_.FeedbackBytes() + (config.logDumpEnabled ? first + second : 0),
            .recordsPerPicture = recordsPerPicture};
}

uint32_t EncodeSession::BlockSize() const {
    constexpr uint32_t kTreeBlock = 64;
    return interface_.codesHevc ? kTreeBlock : kMacroblock;
}

const EncodeRings::Sizes& EncodeSession::Rings() const { return run_->rings.GetSizes(); }

ClientStatus EncodeSession::SetPreset(uint32_t level) {
    switch (level) {
        case 0:
            preset_ = Packet::ThirdPreset;
            break;
        case 5:
            preset_ = Packet::SecondPreset;
            break;
        case 10:
            preset_ = Packet::FirstPreset;
            break;
        default:
            return ClientStatus::InvalidArgument;
    }
    Properties().Sent().OnReplace(ConfigPart::Tuning);
    Properties().Sent().OnChange(ConfigPart::Preset);
    return ClientStatus::Ok;
}

ClientStatus EncodeSession::SetDisplayMetadata(uint32_t, ClientRecord, bool) { return ClientStatus::Failed; }

Status EncodeSession::CreateReferences(const PoolNeeds& needs) {
    const auto [pool, bytes] = LayOutPool(needs);
    if (bytes > UINT32_MAX) return Status::OutOfMemory;
    const Status status = CreateEngineBuffer(device_, references_, bytes, memory_.references);
    if (status != Status::Ok) return status;
    pool_ = pool;
    pool_.memory = references_->MainPlane();
    return Status::Ok;
}

Status EncodeSession::Start() {
    const bool tellsWorkload = place_.packets != PacketEngine::Interface106;
    const bool tellsFirst = tellsWorkload && interface_.codesHevc;
    if (tellsFirst) TellWorkload();
    const Status status = StartRun();
    if (status != Status::Ok) {
        if (tellsFirst) stream_.ClearWorkload();
    } else if (tellsWorkload && !tellsFirst) {
        TellWorkload();
    }
    return status;
}

Status EncodeSession::StartRun() try {
    const FrameSize size = FrameSize::Of(Properties().Value(interface_.width),
                                         Properties().Value(interface_.height), BlockSize(), kMacroblock);
    auto run = std::make_unique<Run>(*this, size.width, size.height * LinesPerRow());
    Status status = CreateEngineBuffer(device_, run->sessionBuffer, kSessionBufferBytes, memory_.session);
    if (status == Status::Ok) status = run->rings.Create(device_, RingSizes(), memory_);
    if (status == Status::Ok && interface_.tuning && !dialect_.IsDecodeEngine()) {
        run->copiesInput = CopiesInput(device_, place_, Properties().Value(interface_.tuning->kind));
        status = run->table.Load(device_, Properties(), *interface_.tuning, memory_.table, run->copiesInput);
    }
    if (status != Status::Ok) return status;
    run->context.emplace(EncodeTask::Context{.dialect = dialect_,
                                             .rings = run->rings,
                                             .sessionBuffer = *run->sessionBuffer,
                                             .submitter = submitter_,
                                             .streamId = stream_.Id(),
                                             .log = log_ ? &*log_ : nullptr});
    if (onPicture_) {
        const EncodeRings& rings = run->rings;
        run->worker.emplace([&rings](uint64_t task) { return rings.IsReported(static_cast<uint32_t>(task)); },
                            [onPicture = onPicture_](uint64_t) { onPicture(); },
                            [this] { return submitter_.IsEngineIdle(); });
        if (!run->worker->Start()) return Status::OutOfMemory;
    }

    run_ = std::move(run);
    status = BeginStream();
    if (status == Status::Ok) {
        Properties().SetRunning(true);
        if (interface_.sessionWord) stream_.SetBusy(Properties().Value(*interface_.sessionWord) != 0);
        status = StartEngine();
    }
    if (status != Status::Ok) EndRun();
    return status;
} catch (const std::bad_alloc&) {
    if (run_) EndRun();
    return Status::OutOfMemory;
}

Status EncodeSession::StartEngine() {
    run_->startState = StartState::Sent;
    if (place_.packets == PacketEngine::Interface106) return SendUntracked(Packet::StartSession);
    std::unique_ptr<EncodeTask> task = run_->pool.Take(EncodeTask::Kind::Start);
    if (!task) return Status::Failed;
    run_->startTask = task->Number();
    task->Packets().Write(Packet::StartSession);
    Write(*task);
    return run_->queue.Submit(std::move(task));
}

Status EncodeSession::StartEngineAnew() {
    Properties().Sent().OnLoss();
    // Nobody needs what waits, nor an earlier start.
    run_->queue.ForEach([](EncodeTask& task) { task.Break(); });
    Undo undo([this] { run_->startState = StartState::Lost; });
    return undo.Judge(StartEngine());
}

void EncodeSession::TellWorkload() {
    const uint32_t step = BlockSize();
    const uint64_t blocks = DivideUp(Properties().Value(interface_.width), step) *
                            DivideUp(Properties().Value(interface_.height), step) * (step / kMacroblock) *
                            (step / kMacroblock);
    const auto [pictures, seconds] = rates_.HighestFrameRate();
    stream_.SetWorkload(static_cast<uint32_t>(blocks * pictures / seconds));
}

void EncodeSession::Stop() {
    KeepOutputs();
    if (run_ && run_->worker) run_->worker->Finish();  // for applications that ask only then
    StopEngine();
}

/// Pictures that were accepted are the application's, also those that the engine has yet to code. It is
/// waited for as long as pictures come; the application hears of those that don't.
void EncodeSession::KeepOutputs() try {
    constexpr platform::ms kLongestWait{2000};
    while (run_ && run_->queue.HasTasks()) {
        EncodeOutput output;
        TaskProgress progress = TaskProgress::Waiting;
        const auto hasCome = [&] {
            progress = PollEngine(output);
            return progress != TaskProgress::Waiting || !run_->queue.HasTasks();
        };
        if (!platform::WaitUntil(hasCome, kLongestWait)) {
            run_->isHung = true;
            run_->queue.ForEach([&](const EncodeTask& task) {
                if (task.GetKind() != EncodeTask::Kind::Picture) return;
                kept_.push_back({TaskProgress::Failed, {.task = task.Number()}, {}});
                if (run_->worker && task.Number() > run_->context->lastSent)
                    run_->worker->Push(task.Number());
            });
            return;
        }
        if (progress != TaskProgress::Waiting)
            kept_.push_back({progress, output, {output.data.begin(), output.data.end()}});
    }
} catch (const std::bad_alloc&) {
    TracePoint(TraceCategory::Encoders);  // and the rest is lost
}

void EncodeSession::StopEngine() {
    if (!run_) return;
    if (place_.packets == PacketEngine::Interface106) {
        SendUntracked(Packet::EndSession);
    } else {
        run_->isHung |= !run_->queue.Reset(LongestWait());
        if (std::unique_ptr<EncodeTask> task = run_->pool.Take(EncodeTask::Kind::End)) {
            WriteRings(task->Packets());
            task->Packets().Write(Packet::EndSession);
            run_->queue.Submit(std::move(task));
            run_->queue.Reset(LongestWait());
        }
        stream_.ClearWorkload();
    }
    EndRun();
}

/// For an engine that has to end. One that has hung was waited for.
platform::ms EncodeSession::LongestWait() const {
    constexpr platform::ms kUsual{1000}, kOfDecodeEngine{2000};
    if (run_->isHung) return platform::ms{0};
    return place_.packets == PacketEngine::Interface106 ? kOfDecodeEngine : kUsual;
}

void EncodeSession::EndRun() {
    run_->queue.Reset(LongestWait());
    nextTask_ = run_->pool.NextNumber();
    run_.reset();
    references_.reset();
    Properties().SetRunning(false);
    Properties().Sent().OnLoss();
}

Status EncodeSession::Encode(uint32_t& number) {
    if (run_->queue.IsFull()) return Status::Busy;
    if (Recover() != Status::Ok) return Status::Failed;
    std::unique_ptr<EncodeTask> task = run_->pool.Take(EncodeTask::Kind::Picture);
    if (!task) return Status::Failed;
    if (run_->loss) task->Break();  // the engine hasn't got the session's new start either
    number = task->Number();
    KeepState();
    Undo undo([this, sent = Properties().Sent(), kinds = run_->kinds] {
        RestoreState();
        run_->kinds = kinds;
        Properties().Sent() = sent;
    });
    const Status status = undo.Judge(Submit(std::move(task)));
    if (status == Status::Ok) run_->lastPicture = number;
    return status;
}

bool EncodeSession::HoldsPicture(const VideoSurface& surface, uint32_t linesPerRow) const {
    return surface.GetWidth() >= Properties().Value(interface_.width) &&
           surface.GetHeight() >= Properties().Value(interface_.height) * linesPerRow;
}

VideoUsability EncodeSession::UsabilityOfStream() const {
    VideoUsability usability = usability_;
    const SessionProperties& values = Properties();
    if (!usability.timing) usability.timing = TimingOfRate();
    const VideoSurface* const picture = SurfaceOf(interface_.inputPicture);
    if (picture && IsWindowRgb(picture->GetFormat())) {
        usability.signal = SignalOfRgb(usability, values.Value(interface_.width),
                                       values.Value(interface_.height) * LinesPerRow());
        const bool isConverted = !run_ || FormatToRead(picture->GetFormat()) != picture->GetFormat();
        if (isConverted) usability.chromaLocation = LocationOfRgb();
    }
    return usability;
}

/// Between its pixels, unless the application says more or the stream has others without a place, too.
std::optional<VideoUsability::ChromaLocation> EncodeSession::LocationOfRgb() const {
    const bool isAlone = !run_ || !run_->kinds.hasPlanes;
    if (!usability_.chromaLocation && !isAlone) return {};
    const uint32_t place =
        usability_.chromaLocation ? usability_.chromaLocation->topField : kChromaBetweenPixels;
    return VideoUsability::ChromaLocation{place, place};
}

/// Chroma of pictures in planes isn't where decoders have heard that of RGB is.
void EncodeSession::NoteKind(SurfaceFormat format) {
    PictureKinds& kinds = run_->kinds;
    if (IsWindowRgb(format)) {
        kinds.convertsRgb |= FormatToRead(format) != format;
    } else if (!std::exchange(kinds.hasPlanes, true) && kinds.convertsRgb && !usability_.chromaLocation) {
        BeginAnew();
    }
}

EncodeTiming EncodeSession::TimingOfRate() const {
    const auto [pictures, seconds] = rates_.HighestFrameRate();
    // In H.264 a tick is a field.
    const uint32_t ticks = !interface_.codesHevc && LinesPerRow() == 1 ? 2 : 1;
    return {.unitsInTick = seconds, .timeScale = pictures * ticks};
}

SurfaceFormat EncodeSession::FormatOfStream() const {
    const std::optional<uint8_t> tenBits = interface_.tuning ? interface_.tuning->hasTenBits : std::nullopt;
    return tenBits && Properties().Value(*tenBits) != 0 ? SurfaceFormat::P010 : SurfaceFormat::NV12;
}

SurfaceFormat EncodeSession::FormatToRead(SurfaceFormat format) const {
    const SurfaceFormat ofStream = FormatOfStream();
    if (run_->copiesInput) return ofStream;
    // An engine that hasn't heard of other kinds takes all pictures for some like the stream's.
    if (!run_->table.HasOtherKind()) {
        const bool isLikeStream = IsTwoPlane420(format) && IsNv12Layout(format) == IsNv12Layout(ofStream);
        return isLikeStream ? format : ofStream;
    }
    if (!IsWindowRgb(format)) return format;
    // It converts RGB in its own way, and doesn't know what the stream says.
    return usability_.signal || !ReadsFormat(dialect_, format, interface_.codesHevc) ? ofStream : format;
}

Status EncodeSession::ChooseInput(EncodeTask& task) {
    VideoSurface* const picture = FindSurface(interface_.inputPicture);
    if (!picture || !HoldsPicture(*picture, LinesPerRow())) return Status::Failed;
    NoteKind(picture->GetFormat());
    task.input = picture;
    const SurfaceFormat format = FormatToRead(picture->GetFormat());
    task.isConverted = !run_->copiesInput && format != picture->GetFormat();
    const bool isReadable =
        !run_->copiesInput && !task.isConverted &&
        ReadsLayout(dialect_, *picture, interface_.codesHevc, device_.Get<EncodeConfig>().tellsSwizzleMode);
    if (isReadable && run_->queue.HasRoomFor(task)) return Status::Ok;
    const auto location = LocationOfRgb();
    const StreamColors colors{
        .fromRgb = ConversionOfRgb(usability_, Properties().Value(interface_.width),
                                   Properties().Value(interface_.height) * LinesPerRow()),
        .siting = SitingOfChroma(location ? location->topField : kChromaOnTheLeft)};
    task.input = task.Keep(run_->copies.MakePicture(*picture, format, colors));
    return task.input ? Status::Ok : Status::Failed;
}

Status EncodeSession::Submit(std::unique_ptr<EncodeTask> task) {
    Status status = ChooseInput(*task);
    if (status == Status::Ok) {
        Write(*task);
        status = task->Packets().Result();
    }
    if (status != Status::Ok) {
        run_->pool.Recycle(std::move(task));
        return status;
    }
    return run_->queue.Submit(std::move(task));
}

void EncodeSession::Write(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    WriteConfiguration(packets);
    const bool isPicture = task.GetKind() == EncodeTask::Kind::Picture;
    if (interface_.tuning) {
        // What is said about copies comes with each of them, and is taken back with the next picture.
        const bool isOfOtherKind = task.isConverted && run_->table.HasOtherKind();
        if (isOfOtherKind) Properties().Sent().OnChange(ConfigPart::TuningTable);
        if (isPicture || !run_->copiesInput) {
            WriteIfDue(ConfigPart::TuningTable,
                       [&](const PropertyReader&) { run_->table.WriteChoice(packets, isOfOtherKind); });
        }
        if (isOfOtherKind) Properties().Sent().OnChange(ConfigPart::TuningTable);
        run_->table.WriteTable(packets);
    }
    if (isPicture) WriteHeaders(task);
    rates_.Write(packets, task.picture.layer, task.picture.type == 0);
    WriteRings(packets);
    if (!isPicture) return;
    if (interface_.furtherSurfaces) WriteFurtherSurfaces(task, *interface_.furtherSurfaces);
    WritePicture(task);
    packets.Write(Packet::Encode);
}

void EncodeSession::WriteRings(PacketBuilder& packets) const {
    const EncodeRings& rings = run_->rings;
    const EncodeRings::Sizes& sizes = rings.GetSizes();
    if (place_.packets == PacketEngine::Interface106) {
        using Ring = packet::Ring106;
        packets.Write(Packet::FeedbackRing, Ring{.size = sizes.records},
                      {{&Ring::address, rings.Feedback()}});
        packets.Write(Packet::OutputRing, Ring{.size = rings.OutputBytes()},
                      {{&Ring::address, rings.Output()}});
        return;
    }
    const uint32_t recordBytes = dialect_.FeedbackBytes();
    packets.Write(Packet::FeedbackRing,
                  packet::ReportRing{.reports = sizes.records, .reportBytes = recordBytes},
                  {{&packet::ReportRing::address, rings.Feedback()}});
    if (sizes.recordBytes > recordBytes) {
        packet::ReportSections further;
        const auto [first, second] = dialect_.FeedbackSections();
        further.sections[0].bytes = first;
        further.sections[1].bytes = second;
        packets.Write(Packet::FeedbackSections, further);
    }
    packets.Write(Packet::OutputRing, packet::OutputRing{.bytes = rings.OutputBytes()},
                  {{&packet::OutputRing::address, rings.Output()}});
}

Status EncodeSession::Send(EncodeTask& task) {
    // What graphics and the engine share: the picture, unless that is a copy, all copies, and what the engine
    // reads or writes where it lies.
    std::array<VideoSurface*, 1 + EncodeTask::kMostCopies + EncodeTask::kMostInPlace> surfaces{};
    size_t count = 0;
    const auto add = [&](VideoSurface* surface) {
        const auto end = surfaces.begin() + count;
        if (surface && std::find(surfaces.begin(), end, surface) == end) surfaces[count++] = surface;
    };
    add(task.input);
    for (const AllocationRef& copy : task.copies) add(copy.Surface());
    for (const auto& [packet, surface] : task.inPlace) add(surface.Get());
    if (run_->worker) run_->worker->Reserve();
    const auto notify = [&] {
        if (run_->worker) run_->worker->Push(task.Number());
    };
    if (task.IsBroken()) {  // it needs what was lost meanwhile
        task.GiveUp();
        if (task.GetKind() == EncodeTask::Kind::Picture) notify();
        return Status::Ok;
    }
    // A task that has waited goes with the next poll, for which applications may await a notice.
    Undo undo([&] {
        if (task.Number() <= run_->lastPicture) notify();
    });
    PacketBuilder& packets = task.Packets();
    for (const auto& [packet, surface] : task.inPlace) {
        if (!surface) packets.DisablePacket(packet);
    }
    const Status status =
        submitter_.Send(packets.Words(), packets.Addresses(), std::span(surfaces).first(count),
                        [&] { return run_->rings.IsReported(task.Number()); });
    if (undo.Judge(status) != Status::Ok) return status;
    for (const auto& [packet, surface] : task.inPlace) {
        const bool isWritten = packet == Packet::WrittenPicture || packet == Packet::WrittenBuffer;
        if (isWritten && surface) surface->MarkWritten();
    }
    run_->context->lastSent = task.Number();
    if (submitter_.MissesLast() && task.GetKind() != EncodeTask::Kind::End) Miss(task);
    if (task.GetKind() == EncodeTask::Kind::Picture) notify();
    return Status::Ok;
}

Status EncodeSession::SendUntracked(Packet work) {
    PacketBuilder packets(dialect_);
    packets.Begin({.sessionBuffer = run_->sessionBuffer->MainPlane(), .streamId = stream_.Id()});
    packets.Write(work);
    const Status status = packets.Finish();
    return status == Status::Ok ? submitter_.Send(packets.Words(), packets.Addresses(), {}) : status;
}

EncodeSession::Fate EncodeSession::FateOf(TaskProgress progress, const EncodeOutput& output) const {
    if (output.task == run_->startTask) return Fate::SessionLost;
    if (output.isBroken) return Fate::Broken;
    // Rate control may leave out any picture but those with which decoders begin.
    const bool isLost = progress == TaskProgress::Failed || (output.isSkipped && output.picture.isEntry);
    if (!isLost) return Fate::Good;
    const bool isNews = run_->startTask == 0 && run_->startState != StartState::Confirmed;
    return isNews || run_->startState == StartState::Doubted ? Fate::SessionLost : Fate::Lost;
}

void EncodeSession::BreakOff(Fate fate) {
    run_->queue.ForEach([](EncodeTask& task) {
        if (task.GetKind() == EncodeTask::Kind::Picture) task.Break();
    });
    BeginStreamAnew(fate);
}

void EncodeSession::BeginStreamAnew(Fate fate) {
    Properties().Sent().OnLoss();
    BeginAnew();
    run_->startState = fate == Fate::SessionLost ? StartState::Lost : StartState::Doubted;
}

void EncodeSession::Miss(EncodeTask& task) {
    run_->loss = FateOf(TaskProgress::Failed, {.task = task.Number()});
    run_->lastMissed = task.Number();
    task.GiveUp();
    run_->queue.ForEach([&](EncodeTask& other) {
        if (other.GetKind() == EncodeTask::Kind::Picture && other.Number() > task.Number()) other.Break();
    });
}

Status EncodeSession::Recover() {
    if (run_->loss) BeginStreamAnew(*std::exchange(run_->loss, std::nullopt));
    if (run_->startState != StartState::Lost) return Status::Ok;
    bool hasOutputs = false;
    run_->queue.ForEach([&](const EncodeTask& task) {
        hasOutputs |= task.GetKind() == EncodeTask::Kind::Picture && !task.IsBroken();
    });
    if (hasOutputs) {  // a new session would write over them, and they will show whether it needs one
        run_->startState = StartState::Doubted;
        return Status::Ok;
    }
    return StartEngineAnew();
}

TaskProgress EncodeSession::Poll(EncodeOutput& output) {
    if (kept_.empty()) return run_ ? PollEngine(output) : TaskProgress::Waiting;
    const Kept& oldest = kept_.front();
    const TaskProgress progress = oldest.progress;
    output = oldest.output;
    taken_ = std::move(kept_.front().data);
    output.data = taken_;
    kept_.pop_front();
    return progress;
}

TaskProgress EncodeSession::PollEngine(EncodeOutput& output) {
    for (;;) {
        const TaskProgress progress = run_->queue.Poll(output);
        if (progress == TaskProgress::Waiting) return progress;
        const Fate fate = FateOf(progress, output);
        if (fate == Fate::Good) {
            if (output.task > run_->lastMissed) run_->startState = StartState::Confirmed;
        } else if (fate != Fate::Broken) {
            BreakOff(fate);
        }
        run_->queue.Dispatch();  // unless what waits has just become useless
        if (fate == Fate::Good) return progress;
        // A picture fails once, with its last piece.
        const bool isOver = progress == TaskProgress::Failed || output.isLast;
        if (isOver && output.task != run_->startTask) return TaskProgress::Failed;
    }
}

VideoSurface* EncodeSession::UseSurface(EncodeTask& task, Packet packet, uint8_t property) const {
    if (dialect_.FormOf(packet).bytes == 0 || Properties().Wide(property) == 0) return nullptr;
    VideoSurface* const surface = FindSurface(property);
    // The engine isn't told how large a picture is: it takes all for as large as those that it codes. What it
    // writes has the stream's samples.
    const bool isWritten = packet == Packet::WrittenPicture;
    const bool isPicture = isWritten || packet == Packet::ReadPicture;
    const auto isOfStream = [isEightBits = FormatOfStream() == SurfaceFormat::NV12](SurfaceFormat format) {
        return IsTwoPlane420(format) && IsNv12Layout(format) == isEightBits;
    };
    if (!surface || (isPicture && !HoldsPicture(*surface, 1)) ||
        (isWritten && !isOfStream(surface->GetFormat()))) {
        task.Packets().Refuse();
        return surface;
    }
    const SurfaceFormat format = surface->GetFormat();
    const bool canBeCopied = IsPlainRgb(format) || IsTwoPlane420(format);
    const bool isReadable = IsLaidOutForEngines(*surface);  // it isn't told of tiles there
    if (isWritten || packet == Packet::WrittenBuffer || !canBeCopied) {
        if (!isReadable) task.Packets().Refuse();
        task.inPlace.push_back({packet, surface});
        return surface;
    }
    if (isReadable && run_->queue.HasRoomFor(task)) return surface;
    VideoSurface* const copy = task.Keep(run_->copies.Make(*surface));
    if (!copy) task.Packets().Refuse(Status::Failed);
    return copy;
}

void EncodeSession::WriteFurtherSurfaces(EncodeTask& task, const FurtherSurfaces& properties) const {
    PacketBuilder& packets = task.Packets();
    WriteWrittenPicture(packets, UseSurface(task, Packet::WrittenPicture, properties.reconstructed));
    WriteReadPicture(packets, UseSurface(task, Packet::ReadPicture, properties.readPicture));
    WriteReadBuffer(packets, UseSurface(task, Packet::ReadBuffer, properties.readBuffer));
    const uint32_t mapMode = Properties().Value(properties.qpMapMode);
    WriteQpMap(packets, mapMode, mapMode != 0 ? UseSurface(task, Packet::QpMap, properties.qpMap) : nullptr);
    const bool writesBuffer = Properties().Value(properties.writesBuffer) != 0;
    WriteWrittenBuffer(
        packets, writesBuffer,
        writesBuffer ? UseSurface(task, Packet::WrittenBuffer, properties.writtenBuffer) : nullptr);
}

/// What a part reads makes it due later.
void EncodeSession::WatchTuning() {
    PacketBuilder unused(dialect_);
    WriteTuning(unused, PropertyReader(Properties(), ConfigPart::Tuning));
}

void EncodeSession::WriteTuningOrPreset(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::Tuning, [&](const PropertyReader& read) {
        WriteTuning(packets, read);
        Properties().Sent().OnSent(ConfigPart::Preset);  // the tuning stands for it
    });
    WriteIfDue(ConfigPart::Preset, [&](const PropertyReader&) { packets.Write(preset_); });
}

}  // namespace mmd
