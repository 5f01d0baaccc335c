#include "encode/newer/encode_session.h"

#include <algorithm>
#include <mutex>
#include <new>

#include "encode/framework/completion_worker.h"
#include "encode/framework/picture_planes.h"
#include "encode/framework/undo.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "services/bytes.h"
#include "services/trace.h"

// How a picture gets through this class: `Encode` takes a task, `ChooseInput` decides whether the engine
// reads the application's surface or a copy, `Write` has the derived class write the packets, and the queue
// calls `Send` once the engine has space for the output. `Poll` collects that.
//
// If the engine loses a picture, `FateOf` decides what that means. The pictures after it fail as well, as
// they refer to it, and the next one restarts the stream with an IDR picture. If the engine no longer knows
// the session, because the host has reset it, the session's start is sent again first.

namespace mmd {
namespace {

/// The code that tells the host to fill a GPU address into a packet. Interface 106 has the code of engines
/// that decode: it is the decode engine's own interface for HEVC, `EncoderInterface::DecodeEngineHevc`.
AddressField AddressFieldOf(PacketEngine engine) {
    return engine == PacketEngine::Interface106 ? field::kEngine : field::kEncodeEngine;
}

/// Whether the engine can only read copies of the input pictures, in the stream's format. `kind`: the format
/// of the input, as the property `kInputKind`. Only engines know which formats its values stand for.
bool CopiesInput(GpuDevice& device, const EngineInstance& engine, uint32_t kind) {
    constexpr uint32_t kLikeStream = 0, kFirstOther = 1;
    // Generation B reads no format but the stream's. Generation C lacks one other format in its last engine,
    // and in all engines of GPUs that read no further formats.
    if (engine.packets == PacketEngine::GenerationB) return kind != kLikeStream;
    if (engine.packets != PacketEngine::GenerationC || kind != kFirstOther) return false;
    return engine.IsLast() || !device.Get<EncodeConfig>().readsOtherFormats;
}

}  // namespace

/// Whether the engine knows the session.
enum class EncodeSession::StartState : uint8_t {
    Sent,  ///< its start was submitted, and no picture has confirmed it yet
    Confirmed,
    Doubted,  ///< the engine has lost a picture; the next one shows whether it still knows the session
    Lost,     ///< the start has to be submitted again
};

/// What a polled output means for the stream.
enum class EncodeSession::Fate : uint8_t {
    Good,
    Broken,       ///< the picture refers to one that was lost before
    Lost,         ///< the picture is lost: the stream has to restart
    SessionLost,  ///< the picture is lost, and the session's start has to be submitted again
};

/// Which formats the input pictures have had so far: RGB that the library converts, and YUV in planes.
struct EncodeSession::SeenFormats {
    bool convertsRgb = false, hasPlanes = false;
};

/// All that exists only while the session runs.
struct EncodeSession::Run {
    Run(EncodeSession& session, uint32_t width, uint32_t height)
        : copies(session.device_, width, height),
          pool([this] { return std::make_unique<EncodeTask>(*context); }, session.nextTask_),
          queue(pool, [&session](EncodeTask& task) { return session.Send(task); }) {}

    OwnedSurface sessionBuffer;
    EncodeRings rings;
    TuningTable table;         ///< the formats of input and stream, and how the engine converts between them
    InputCopies copies;        ///< makes copies of input that the engine can't read in place
    bool copiesInput = false;  ///< the engine reads copies only (`CopiesInput`)
    std::optional<EncodeTask::Context> context;
    std::optional<CompletionWorker> worker;
    uint32_t lastPicture = 0;  ///< number of the last picture that was accepted
    uint32_t lastMissed = 0;   ///< number of the last task that never reached the engine
    std::optional<Fate> loss;  ///< what losing `lastMissed` means; empty once `Recover` has handled it
    /// Number of the task that starts the session. 0 through interface 106: its engine doesn't report starts.
    uint32_t startTask = 0;
    bool isHung = false;  ///< the engine has timed out
    SeenFormats seenFormats;
    StartState startState{};  ///< whether the engine knows the session
    EncodeTaskPool<EncodeTask> pool;
    EncodeTaskQueue<EncodeTask> queue;
};

/// Finds the engine with that number, and the form of its packets.
std::optional<EngineInstance> EncodeSession::FindEngine(GpuDevice& device, uint32_t instance) {
    const auto& config = device.Get<EncodeConfig>();
    const std::optional<EngineKind> engine = config.EngineOf(instance);
    if (!engine) return {};
    const PacketEngine packets = config.generationB   ? PacketEngine::GenerationB
                                 : config.generationC ? PacketEngine::GenerationC
                                 : config.generationD ? PacketEngine::GenerationD
                                                      : PacketEngine::Decode;
    return EngineInstance{.packets = packets, .kind = *engine, .instance = instance};
}

EncodeSession::EncodeSession(GpuDevice& device, const InterfaceProperties& description,
                             const EngineInstance& engine)
    : PropertySession(description.properties),
      device_(device),
      interface_(description),
      engine_(engine),
      dialect_(PacketDialect::Of(engine.packets)),
      memory_(device, engine.packets, description.codesHevc),
      rates_(interface_.rates, Properties(), device.Get<EncodeConfig>().canPreEncode),
      stream_(device, engine.kind),
      submitter_(device, engine.kind, AddressFieldOf(engine.packets)) {
    Properties().Sent() = SentConfig(description.unsentAtFirst);
    if (description.logName) log_.emplace(description.logName, engine.packets);
}

EncodeSession::~EncodeSession() { StopEngine(); }

Status EncodeSession::Open(std::function<void()> onPicture) {
    onPicture_ = std::move(onPicture);
    if (!device_.GetContext(engine_.kind)) return Status::Failed;
    return stream_.Open();
}

/// Side of the codec's largest blocks, in samples.
uint32_t EncodeSession::BlockSize() const {
    constexpr uint32_t kTreeBlock = 64;
    return interface_.codesHevc ? kTreeBlock : kMacroblock;
}

FrameSize EncodeSession::SizeOfFrames() const {
    FrameSize size = FrameSize::Of(Properties().Value(interface_.width),
                                   Properties().Value(interface_.height), BlockSize(), kMacroblock);
    size.codesHevc = interface_.codesHevc;
    return size;
}

/// The sizes of the rings for coded pictures, and for the engine's reports about them.
EncodeRings::Sizes EncodeSession::RingSizes() const {
    const auto& config = device_.Get<EncodeConfig>();
    const FrameSize size = SizeOfFrames();
    const uint32_t sampleBytes = FormatOfStream() == SurfaceFormat::P010 ? 2 : 1;
    // Only these engines return a picture in several pieces, with a report for each.
    const bool hasPieces =
        engine_.packets == PacketEngine::GenerationC || engine_.packets == PacketEngine::Decode;
    // For the log, each report also has two sections with statistics.
    const auto [firstSection, secondSection] = dialect_.FeedbackSections();
    const uint32_t statisticsBytes = config.logDumpEnabled ? firstSection + secondSection : 0;
    return {.pictureBytes = config.MaxPictureBytes(uint64_t{size.width} * size.height * 3 / 2 * sampleBytes),
            .pictures = config.outputBufferPictures,
            .records = config.feedbackRingSize,
            .recordBytes = dialect_.FeedbackBytes() + statisticsBytes,
            .recordsPerPicture = hasPieces ? Properties().Value(interface_.outputsPerPicture) : 1};
}

const EncodeRings::Sizes& EncodeSession::Rings() const { return run_->rings.GetSizes(); }

/// Chooses the packet that selects one of the engine's presets, from high speed to good quality.
ClientStatus EncodeSession::SetPreset(uint32_t level) {
    switch (level) {
        case PropertyPreset::kFast: preset_ = Packet::ThirdPreset; break;
        case PropertyPreset::kMedium: preset_ = Packet::SecondPreset; break;
        case PropertyPreset::kGood: preset_ = Packet::FirstPreset; break;
        default: return ClientStatus::InvalidArgument;
    }
    // Have the preset sent instead of the tuning, until the application changes a tuning property.
    Properties().Sent().MarkReplaced(ConfigPart::Tuning);
    Properties().Sent().MarkDue(ConfigPart::Preset);
    return ClientStatus::Ok;
}

/// Refuses HDR metadata: only `Hevc102Session` has them.
ClientStatus EncodeSession::SetDisplayMetadata(uint32_t, ClientRecord, bool) { return ClientStatus::Failed; }

/// Creates the memory for the reconstructed pictures, and lays it out.
Status EncodeSession::CreateReferences(const PoolNeeds& needs) {
    const auto [pool, bytes] = LayOutPool(needs);
    if (bytes > UINT32_MAX) return Status::OutOfMemory;
    const Status status = CreateEngineBuffer(device_, references_, bytes, memory_.references);
    if (status != Status::Ok) return status;
    pool_ = pool;
    pool_.memory = references_->MainPlane();
    return Status::Ok;
}

/// Starts the session, and tells the driver how much work to expect.
Status EncodeSession::Start() {
    // The workload is reported before an HEVC session starts, but after an H.264 session has started, and not
    // at all through interface 106.
    const bool hasWorkload = engine_.packets != PacketEngine::Interface106;
    const bool reportsFirst = hasWorkload && interface_.codesHevc;
    if (reportsFirst) ReportWorkload();
    const Status status = StartRun();
    if (status != Status::Ok) {
        if (reportsFirst) stream_.ClearWorkload();
    } else if (hasWorkload && !reportsFirst) {
        ReportWorkload();
    }
    return status;
}

/// Creates everything for a run, and starts the session on the engine. After a failure, all of it is freed.
Status EncodeSession::StartRun() try {
    const FrameSize size = SizeOfFrames();
    auto run = std::make_unique<Run>(*this, size.width, size.height * PicturesPerSurface());
    Status status = CreateBuffers(*run);
    if (status != Status::Ok) return status;
    run->context.emplace(EncodeTask::Context{.dialect = dialect_,
                                             .rings = run->rings,
                                             .sessionBuffer = *run->sessionBuffer,
                                             .submitter = submitter_,
                                             .streamId = stream_.Id(),
                                             .log = log_ ? &*log_ : nullptr});
    if (onPicture_ && !StartWorker(*run)) return Status::OutOfMemory;

    // From here on, the derived class can use the run's memory.
    run_ = std::move(run);
    status = BeginStream();
    if (status == Status::Ok) {
        Properties().SetRunning(true);
        // The host gets this setting as its hint that the engine is busy.
        if (interface_.sessionWord) stream_.SetBusy(Properties().Value(*interface_.sessionWord) != 0);
        status = StartEngine();
    }
    if (status != Status::Ok) EndRun();
    return status;
} catch (const std::bad_alloc&) {
    if (run_) EndRun();
    return Status::OutOfMemory;
}

/// Creates the engine's buffers, and the table for input in other formats.
Status EncodeSession::CreateBuffers(Run& run) {
    Status status = CreateEngineBuffer(device_, run.sessionBuffer, kSessionBufferBytes, memory_.session);
    if (status == Status::Ok) status = run.rings.Create(device_, RingSizes(), memory_);
    if (status != Status::Ok || !interface_.tuning || dialect_.IsDecodeEngine()) return status;
    run.copiesInput = CopiesInput(device_, engine_, Properties().Value(interface_.tuning->kind));
    return run.table.Load(device_, Properties(), *interface_.tuning, memory_.table, run.copiesInput);
}

/// Starts the thread that watches the reports, and calls the application back for each encoded picture.
bool EncodeSession::StartWorker(Run& run) {
    const EncodeRings& rings = run.rings;
    run.worker.emplace([&rings](uint64_t task) { return rings.IsReported(static_cast<uint32_t>(task)); },
                       [onPicture = onPicture_](uint64_t) { onPicture(); },
                       [this] { return submitter_.IsEngineIdle(); });
    return run.worker->Start();
}

/// Submits the session's start, with the whole configuration.
Status EncodeSession::StartEngine() {
    run_->startState = StartState::Sent;
    if (engine_.packets == PacketEngine::Interface106) return SendUntracked(Packet::StartSession);
    std::unique_ptr<EncodeTask> task = run_->pool.Take(EncodeTask::Kind::Start);
    if (!task) return Status::Failed;
    run_->startTask = task->Number();
    task->Packets().Write(Packet::StartSession);
    Write(*task);
    return run_->queue.Submit(std::move(task));
}

/// Submits the session's start once more, as the engine has lost the session.
Status EncodeSession::RestartEngine() {
    Properties().Sent().MarkAllDue();  // the start sends the whole configuration
    // Have all earlier tasks fail, also an earlier start.
    run_->queue.ForEach([](EncodeTask& task) { task.Break(); });
    Undo undo([this] { run_->startState = StartState::Lost; });
    return undo.UnlessOk(StartEngine());
}

/// Tells the kernel-mode driver, which sets the clocks, how many macroblocks a second are encoded. A
/// picture's size is first rounded up to whole blocks of the codec.
void EncodeSession::ReportWorkload() {
    const uint32_t side = BlockSize();
    const uint64_t blocks = DivideUp(Properties().Value(interface_.width), side) *
                            DivideUp(Properties().Value(interface_.height), side);
    const uint64_t macroblocks = blocks * (side / kMacroblock) * (side / kMacroblock);
    const auto [pictures, seconds] = rates_.HighestFrameRate();
    stream_.SetWorkload(static_cast<uint32_t>(macroblocks * pictures / seconds));
}

/// Collects what is still to come, and ends the session on the engine.
void EncodeSession::Stop() {
    KeepOutputs();
    // Call the application back for the pictures that are left, too: it may only poll after that.
    if (run_ && run_->worker) run_->worker->Finish();
    StopEngine();
}

/// Collects the output of all accepted pictures before the session stops, including those that the engine
/// still has to encode. If no output comes for two seconds, the remaining pictures are kept as failures.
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
                keptOutputs_.push_back({TaskProgress::Failed, {.task = task.Number()}, {}});
                // The worker calls back for submitted pictures. Have it do so for the others as well.
                const bool isSubmitted = task.Number() <= run_->context->lastSent;
                if (run_->worker && !isSubmitted) run_->worker->Push(task.Number());
            });
            return;
        }
        if (progress != TaskProgress::Waiting)
            keptOutputs_.push_back({progress, output, {output.data.begin(), output.data.end()}});
    }
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Encoders);  // without memory, the outputs that are left get lost
}

/// Submits the session's end, and frees all that belongs to the run.
void EncodeSession::StopEngine() {
    if (!run_) return;
    if (engine_.packets == PacketEngine::Interface106) {
        SendUntracked(Packet::EndSession);
    } else {
        // Wait for the tasks that the engine has, submit the end, and wait for that, too.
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

/// How long to wait for the engine while the session stops. After a first timeout: not any more.
platform::ms EncodeSession::LongestWait() const {
    constexpr platform::ms kUsual{1000}, kOfInterface106{2000};
    if (run_->isHung) return platform::ms{0};
    return engine_.packets == PacketEngine::Interface106 ? kOfInterface106 : kUsual;
}

/// Frees all that belongs to the run. The next one needs the whole configuration again.
void EncodeSession::EndRun() {
    run_->queue.Reset(LongestWait());
    nextTask_ = run_->pool.NextNumber();
    run_.reset();
    references_.reset();
    Properties().SetRunning(false);
    Properties().Sent().MarkAllDue();  // has the whole configuration sent again
}

/// Encodes the picture that the properties describe, after taking care of what was lost since the last one.
Status EncodeSession::Encode(uint32_t& number) {
    if (run_->queue.IsFull()) return Status::Busy;
    if (Recover() != Status::Ok) return Status::Failed;
    std::unique_ptr<EncodeTask> task = run_->pool.Take(EncodeTask::Kind::Picture);
    if (!task) return Status::Failed;
    // If the new start of the session that `Recover` has submitted was lost as well, this picture fails, too.
    if (run_->loss) task->Break();
    number = task->Number();
    // If the picture is refused, undo what it has changed.
    KeepState();
    Undo undo([this, sent = Properties().Sent(), seenFormats = run_->seenFormats] {
        RestoreState();
        run_->seenFormats = seenFormats;
        Properties().Sent() = sent;
    });
    const Status status = undo.UnlessOk(Submit(std::move(task)));
    if (status == Status::Ok) run_->lastPicture = number;
    return status;
}

/// Whether the surface has space for `count` of the stream's pictures: 2 for the fields of a frame.
bool EncodeSession::HoldsPictures(const VideoSurface& surface, uint32_t count) const {
    return surface.GetWidth() >= Properties().Value(interface_.width) &&
           surface.GetHeight() >= Properties().Value(interface_.height) * count;
}

/// Completes the application's VUI with the frame rate and, for RGB input, with the matrix and the chroma
/// siting that the conversion to YUV gives the pictures.
VideoUsability EncodeSession::UsabilityOfStream() const {
    VideoUsability usability = usability_;
    const SessionProperties& values = Properties();
    if (!usability.timing) usability.timing = TimingOfRate();
    const std::scoped_lock turn(device_.GraphicsLock());  // keeps the picture from ending: see `EndSurface`
    const VideoSurface* const picture = SurfaceOf(interface_.inputPicture);
    if (picture && IsWindowRgb(picture->GetFormat())) {
        usability.signal = usability.SignalForRgb(values.Value(interface_.width),
                                                  values.Value(interface_.height) * PicturesPerSurface());
        // The siting is known only if the library converts the RGB, not if the engine does. An idle session
        // can't tell yet, and counts on the library.
        const bool isConverted = !run_ || FormatToRead(picture->GetFormat()) != picture->GetFormat();
        if (isConverted) usability.chromaLocation = LocationOfRgb();
    }
    return usability;
}

/// The chroma siting to signal for RGB that the library converts: the application's, if it has set one, else
/// centred chroma. Empty if the stream has YUV pictures as well, and the application has set nothing: then
/// all pictures get the default siting, as a stream can only signal one.
std::optional<VideoUsability::ChromaLocation> EncodeSession::LocationOfRgb() const {
    const bool isRgbOnly = !run_ || !run_->seenFormats.hasPlanes;
    if (!usability_.chromaLocation && !isRgbOnly) return {};
    const uint32_t location =
        usability_.chromaLocation ? usability_.chromaLocation->topField : kChromaBetweenPixels;
    return VideoUsability::ChromaLocation{location, location};
}

/// Notes the format of an input picture. If the first YUV picture comes after converted RGB, restarts the
/// stream, as the chroma siting that was signalled for RGB (`LocationOfRgb`) doesn't hold for YUV.
void EncodeSession::NoteFormat(SurfaceFormat format) {
    SeenFormats& seenFormats = run_->seenFormats;
    if (IsWindowRgb(format)) {
        seenFormats.convertsRgb |= FormatToRead(format) != format;
        return;
    }
    const bool isFirstYuv = !std::exchange(seenFormats.hasPlanes, true);
    if (isFirstYuv && seenFormats.convertsRgb && !usability_.chromaLocation) RestartStream();
}

/// The VUI's timing for the frame rate of the properties.
EncodeTiming EncodeSession::TimingOfRate() const {
    const auto [pictures, seconds] = rates_.HighestFrameRate();
    // In H.264 a tick is the duration of a field: a frame takes two.
    const uint32_t ticks = !interface_.codesHevc && PicturesPerSurface() == 1 ? 2 : 1;
    return {.unitsInTick = seconds, .timeScale = pictures * ticks};
}

/// The format of the stream's samples, which is also that of copies for engines that read nothing else.
SurfaceFormat EncodeSession::FormatOfStream() const {
    const std::optional<uint8_t> tenBits = interface_.tuning ? interface_.tuning->hasTenBits : std::nullopt;
    return tenBits && Properties().Value(*tenBits) != 0 ? SurfaceFormat::P010 : SurfaceFormat::NV12;
}

/// The format in which the engine has to get an input picture. If it is another one, a copy is converted.
SurfaceFormat EncodeSession::FormatToRead(SurfaceFormat format) const {
    const SurfaceFormat ofStream = FormatOfStream();
    if (run_->copiesInput) return ofStream;
    // The application announces the input's format before the session starts (`kInputKind`). Without another
    // format there, the engine reads all pictures as if they had the stream's.
    if (!run_->table.HasOtherKind()) {
        const bool isLikeStream = IsTwoPlane420(format) && IsNv12Layout(format) == IsNv12Layout(ofStream);
        return isLikeStream ? format : ofStream;
    }
    if (!IsWindowRgb(format)) return format;
    // The engine converts RGB in its own way. If the stream has to signal colours, the library converts.
    return usability_.signal || !ReadsFormat(dialect_, format, interface_.codesHevc) ? ofStream : format;
}

/// Chooses the surface that the engine reads: the application's if the engine can read its format and layout
/// and the task needn't wait, otherwise a copy. Meanwhile the application may draw into its surface.
Status EncodeSession::ChooseInput(EncodeTask& task) {
    VideoSurface* const picture = FindSurface(interface_.inputPicture);
    if (!picture || !HoldsPictures(*picture, PicturesPerSurface())) return Status::Failed;
    NoteFormat(picture->GetFormat());
    task.input = picture;
    const SurfaceFormat format = FormatToRead(picture->GetFormat());
    task.isConverted = !run_->copiesInput && format != picture->GetFormat();
    const bool isReadable =
        !run_->copiesInput && !task.isConverted &&
        ReadsLayout(dialect_, *picture, interface_.codesHevc, device_.Get<EncodeConfig>().tellsSwizzleMode);
    if (isReadable && run_->queue.HasRoomFor(task)) return Status::Ok;
    const auto location = LocationOfRgb();
    const StreamColors colors{
        .fromRgb = usability_.ConversionFromRgb(Properties().Value(interface_.width),
                                                Properties().Value(interface_.height) * PicturesPerSurface()),
        .siting = SitingOfChroma(location ? location->topField : kChromaOnTheLeft)};
    task.input = task.Keep(run_->copies.MakePicture(*picture, format, colors));
    return task.input ? Status::Ok : Status::Failed;
}

/// Writes the packets of a picture and passes the task to the queue.
Status EncodeSession::Submit(std::unique_ptr<EncodeTask> task) {
    const std::scoped_lock turn(device_.GraphicsLock());  // keeps surfaces from ending: see `EndSurface`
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

/// Writes a task's packets: the configuration that is due, and a picture's headers, surfaces and command.
void EncodeSession::Write(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    WriteConfiguration(packets);
    if (interface_.tuning) WriteInputFormat(task);
    const bool isPicture = task.GetKind() == EncodeTask::Kind::Picture;
    if (isPicture) WriteHeaders(task);
    rates_.Write(packets, task.picture.layer, /*isIntra=*/task.picture.type == PictureKind::Intra);
    WriteRings(packets);
    if (!isPicture) return;
    if (interface_.furtherSurfaces) WriteFurtherSurfaces(task, *interface_.furtherSurfaces);
    WritePicture(task);
    packets.Write(Packet::Encode);
}

/// Tells the engine which format it reads, if that has changed, and where the table for its conversion lies.
/// The format is the one that the application has announced, but that of the stream for a picture that the
/// library has converted: then the announced format is due again with the next picture.
void EncodeSession::WriteInputFormat(EncodeTask& task) {
    PacketBuilder& packets = task.Packets();
    const bool isException = task.isConverted && run_->table.HasOtherKind();
    if (isException) Properties().Sent().MarkDue(ConfigPart::TuningTable);
    // Engines that read copies only are told with the first picture, the others when the session starts.
    if (task.GetKind() == EncodeTask::Kind::Picture || !run_->copiesInput) {
        WriteIfDue(ConfigPart::TuningTable,
                   [&](const PropertyReader&) { run_->table.WriteChoice(packets, isException); });
    }
    if (isException) Properties().Sent().MarkDue(ConfigPart::TuningTable);
    run_->table.WriteTable(packets);
}

/// Puts a NAL unit in front of the picture: in the engine's packets, or in front of the output where the
/// engine can't write units itself. The decode engine never can, encode engines can't with fields.
void EncodeSession::WriteUnit(EncodeTask& task, HeaderUnit kind, const NalUnit& unit) const {
    const bool isWrittenByEngine = !dialect_.IsDecodeEngine() && PicturesPerSurface() == 1;
    if (isWrittenByEngine) return task.Packets().WriteHeaderUnit(kind, unit.Bytes());
    task.AddHeader(unit.Bytes());
}

/// Writes where the rings for reports and coded data lie. If statistics are logged, also asks for these: they
/// are sections after each report.
void EncodeSession::WriteRings(PacketBuilder& packets) const {
    const EncodeRings& rings = run_->rings;
    const EncodeRings::Sizes& sizes = rings.GetSizes();
    if (engine_.packets == PacketEngine::Interface106) {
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
        packet::ReportSections statistics;
        const auto [first, second] = dialect_.FeedbackSections();
        statistics.sections[0].bytes = first;
        statistics.sections[1].bytes = second;
        packets.Write(Packet::FeedbackSections, statistics);
    }
    packets.Write(Packet::OutputRing, packet::OutputRing{.bytes = rings.OutputBytes()},
                  {{&packet::OutputRing::address, rings.Output()}});
}

/// Submits a task. The queue calls this when the engine has space for the task's output. Also returns `Ok` if
/// the task didn't reach the engine, as hosts may drop submissions: then `OnMissed` has handled that.
Status EncodeSession::Send(EncodeTask& task) {
    const bool isPicture = task.GetKind() == EncodeTask::Kind::Picture;
    // The worker calls the application back once the picture is encoded, or has failed.
    if (run_->worker) run_->worker->Reserve();
    const auto addToWorker = [&] {
        if (run_->worker) run_->worker->Push(task.Number());
    };
    // A picture that refers to a lost one isn't submitted at all.
    if (task.IsBroken()) {
        task.GiveUp();
        if (isPicture) addToWorker();
        return Status::Ok;
    }
    // If this fails for a picture that was accepted earlier and has waited in the queue, the next poll tries
    // again. Have the application called back nevertheless, as it may only poll after that.
    Undo undo([&] {
        const bool hasWaited = task.Number() <= run_->lastPicture;
        if (hasWaited) addToWorker();
    });
    if (const Status status = undo.UnlessOk(SendPackets(task)); status != Status::Ok) return status;
    run_->context->lastSent = task.Number();
    if (submitter_.MissesLast() && task.GetKind() != EncodeTask::Kind::End) OnMissed(task);
    if (isPicture) addToWorker();
    return Status::Ok;
}

/// Submits a task's packets, without the surfaces that the application has destroyed while the task waited.
Status EncodeSession::SendPackets(EncodeTask& task) {
    const std::scoped_lock turn(device_.GraphicsLock());  // keeps surfaces from ending: see `EndSurface`
    PacketBuilder& packets = task.Packets();
    for (const auto& [packet, surface] : task.inPlace)
        if (!surface) packets.DisablePacket(packet);
    SurfaceList<1 + EncodeTask::kMostCopies + EncodeTask::kMostInPlace> surfaces;
    surfaces.Add(task.input);
    for (const AllocationRef& copy : task.copies) surfaces.Add(copy.Surface());
    for (const auto& [packet, surface] : task.inPlace) surfaces.Add(surface.Get());
    const Status status = submitter_.Send(packets.Words(), packets.Addresses(), surfaces.All(),
                                          [&] { return run_->rings.IsReported(task.Number()); });
    if (status != Status::Ok) return status;
    for (const auto& [packet, surface] : task.inPlace) {
        const bool isWritten = packet == Packet::WrittenPicture || packet == Packet::WrittenBuffer;
        if (isWritten && surface) surface->MarkWritten();
    }
    return Status::Ok;
}

/// Submits the session's start or end through interface 106, whose engine doesn't report about them.
Status EncodeSession::SendUntracked(Packet work) {
    PacketBuilder packets(dialect_);
    packets.Begin({.sessionBuffer = run_->sessionBuffer->MainPlane(), .streamId = stream_.Id()});
    packets.Write(work);
    const Status status = packets.Finish();
    return status == Status::Ok ? submitter_.Send(packets.Words(), packets.Addresses(), {}) : status;
}

/// Decides what a polled output means for the stream.
EncodeSession::Fate EncodeSession::FateOf(TaskProgress progress, const EncodeOutput& output) const {
    if (output.task == run_->startTask) return Fate::SessionLost;  // only lost starts get here
    if (output.isBroken) return Fate::Broken;
    // Rate control may skip pictures, but not random access points: one without data is lost.
    const bool isLost = progress == TaskProgress::Failed || (output.isSkipped && output.picture.isEntry);
    if (!isLost) return Fate::Good;
    // Two lost pictures in a row mean that the engine has lost the session. So does a lost first picture if
    // the engine doesn't report starts: the start may never have arrived.
    const bool reportsStart = run_->startTask != 0;
    const bool isStartMissing = !reportsStart && run_->startState != StartState::Confirmed;
    return isStartMissing || run_->startState == StartState::Doubted ? Fate::SessionLost : Fate::Lost;
}

/// Has all pictures in the queue fail, and restarts the stream with the next one.
void EncodeSession::BreakOff(Fate fate) {
    run_->queue.ForEach([](EncodeTask& task) {
        if (task.GetKind() == EncodeTask::Kind::Picture) task.Break();
    });
    RestartAfterLoss(fate);
}

/// Has the next picture be an IDR picture with the whole configuration.
void EncodeSession::RestartAfterLoss(Fate fate) {
    Properties().Sent().MarkAllDue();
    RestartStream();
    run_->startState = fate == Fate::SessionLost ? StartState::Lost : StartState::Doubted;
}

/// Handles a task that never reached the engine: it fails, and so do the pictures that wait behind it.
void EncodeSession::OnMissed(EncodeTask& task) {
    run_->loss = FateOf(TaskProgress::Failed, {.task = task.Number()});
    run_->lastMissed = task.Number();
    task.GiveUp();
    run_->queue.ForEach([&](EncodeTask& other) {
        if (other.GetKind() == EncodeTask::Kind::Picture && other.Number() > task.Number()) other.Break();
    });
}

/// Restarts the stream if anything was lost since the last picture, and the session if that was lost, too.
Status EncodeSession::Recover() {
    if (run_->loss) RestartAfterLoss(*std::exchange(run_->loss, std::nullopt));
    if (run_->startState != StartState::Lost) return Status::Ok;
    bool hasOutputs = false;
    run_->queue.ForEach([&](const EncodeTask& task) {
        hasOutputs |= task.GetKind() == EncodeTask::Kind::Picture && !task.IsBroken();
    });
    // Don't submit the start again while the queue has other pictures: a started session overwrites output
    // that the application hasn't polled yet. And if one of them is encoded, the engine still has the
    // session.
    if (hasOutputs) {
        run_->startState = StartState::Doubted;
        return Status::Ok;
    }
    return RestartEngine();
}

/// Gets the next piece of the stream, which is valid until the next call.
TaskProgress EncodeSession::Poll(EncodeOutput& output) {
    // First comes what was kept when the session stopped.
    if (keptOutputs_.empty()) return run_ ? PollEngine(output) : TaskProgress::Waiting;
    const KeptOutput& oldest = keptOutputs_.front();
    const TaskProgress progress = oldest.progress;
    output = oldest.output;
    polledData_ = std::move(keptOutputs_.front().data);
    output.data = polledData_;
    keptOutputs_.pop_front();
    return progress;
}

/// Polls the queue, and restarts the stream if a picture was lost.
TaskProgress EncodeSession::PollEngine(EncodeOutput& output) {
    for (;;) {
        const TaskProgress progress = run_->queue.Poll(output);
        if (progress == TaskProgress::Waiting) return progress;
        const Fate fate = FateOf(progress, output);
        if (fate == Fate::Good) {
            // Output from before the last loss doesn't say whether the engine still knows the session.
            if (output.task > run_->lastMissed) run_->startState = StartState::Confirmed;
        } else if (fate != Fate::Broken) {
            BreakOff(fate);
        }
        // After `BreakOff`, so that pending pictures of a broken stream aren't encoded.
        run_->queue.Dispatch();
        if (fate == Fate::Good) return progress;
        // Report each lost picture once, with its last piece, and don't report the session's start.
        const bool isOver = progress == TaskProgress::Failed || output.isLast;
        if (isOver && output.task != run_->startTask) return TaskProgress::Failed;
    }
}

/// Whether an optional surface has the size and format that the engine expects. Its packet doesn't say how
/// large a picture is: the engine takes it to be as large as the stream's, and writes the stream's format.
bool EncodeSession::FitsPacket(const VideoSurface& surface, Packet packet) const {
    const bool isWritten = packet == Packet::WrittenPicture;
    const bool isPicture = isWritten || packet == Packet::ReadPicture;
    if (isPicture && !HoldsPictures(surface, /*count=*/1)) return false;
    const SurfaceFormat format = surface.GetFormat();
    const bool isEightBits = FormatOfStream() == SurfaceFormat::NV12;
    return !isWritten || (IsTwoPlane420(format) && IsNv12Layout(format) == isEightBits);
}

/// Gets the optional surface in a property for the engine: the surface itself, or a copy if the task has to
/// wait. Refuses the task if the engine can't use the surface; what is returned then doesn't matter.
VideoSurface* EncodeSession::UseSurface(EncodeTask& task, Packet packet, uint8_t property) const {
    if (dialect_.FormOf(packet).bytes == 0 || Properties().Value64(property) == 0) return nullptr;
    VideoSurface* const surface = FindSurface(property);
    if (!surface || !FitsPacket(*surface, packet)) {
        task.Packets().Refuse();
        return surface;
    }
    const SurfaceFormat format = surface->GetFormat();
    const bool canBeCopied = IsPlainRgb(format) || IsTwoPlane420(format);
    const bool isReadable = IsLaidOutForEngines(*surface);  // these packets have no field for a tiled layout
    // Surfaces that the engine writes are used in place, and so are formats that the library can't copy.
    const bool isWritten = packet == Packet::WrittenPicture || packet == Packet::WrittenBuffer;
    if (isWritten || !canBeCopied) {
        if (!isReadable) task.Packets().Refuse();
        task.inPlace.push_back({packet, surface});
        return surface;
    }
    // A copy is needed if the task has to wait, as the application may change the surface meanwhile.
    if (isReadable && run_->queue.HasRoomFor(task)) return surface;
    VideoSurface* const copy = task.Keep(run_->copies.Make(*surface));
    if (!copy) task.Packets().Refuse(Status::Failed);
    return copy;
}

/// Writes a packet for each optional surface. The engine also gets the packets of those that aren't set.
void EncodeSession::WriteFurtherSurfaces(EncodeTask& task, const FurtherSurfaceProperties& properties) const {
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

/// Reads all tuning properties once. That registers them, so that the tuning is sent when one changes.
void EncodeSession::WatchTuning() {
    PacketBuilder unused(dialect_);
    WriteTuning(unused, PropertyReader(Properties(), ConfigPart::Tuning));
}

/// Writes the tuning or the preset, whichever the application has changed last.
void EncodeSession::WriteTuningOrPreset(PacketBuilder& packets) {
    WriteIfDue(ConfigPart::Tuning, [&](const PropertyReader& read) {
        WriteTuning(packets, read);
        Properties().Sent().MarkSent(ConfigPart::Preset);  // not needed, as the tuning replaces the preset
    });
    WriteIfDue(ConfigPart::Preset, [&](const PropertyReader&) { packets.Write(preset_); });
}

}  // namespace mmd
