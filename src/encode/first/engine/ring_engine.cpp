#include "encode/first/engine/ring_engine.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <functional>
#include <mutex>
#include <new>

#include "encode/first/engine/stream_filling.h"
#include "encode/framework/shared_ring.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

using engine::Report, engine::ReportIndices;

/// Status of a report until the engine writes it.
constexpr uint32_t kUnwritten = UINT32_MAX;
/// Free bytes for output, by engine instance, with which no (further) picture is submitted.
constexpr std::array<uint64_t, 2> kNoPictures{};
/// The longest time to wait for the engine, as one that has hung never answers.
constexpr platform::ms kLongestWait{2000};

/// The most bytes that a picture takes in the output buffer.
uint32_t BytesPerTask(const RingEngine::Session& session) {
    constexpr uint32_t kPerMacroblock = 640;  // bytes; H.264 allows 400
    const uint64_t macroblocks = DivideUp(session.width, 16) * DivideUp(session.height, 16);
    return static_cast<uint32_t>(AlignUp(macroblocks * kPerMacroblock, 256));
}

/// Moves the parts of a picture's data together, and drops the zeros at the end of each, which don't belong
/// to the stream. `lastSizes`: sizes of all parts but the first, in units of 8 bytes.
std::span<std::byte> RemovePadding(std::span<std::byte> data, std::span<const uint32_t> lastSizes) {
    uint64_t last = 0;
    for (const uint32_t size : lastSizes) last += uint64_t{8} * size;
    if (last > data.size()) return data;
    size_t read = 0, written = 0;
    const auto move = [&](size_t size) {
        const auto segment = data.subspan(read, std::min(size, data.size() - read));
        read += segment.size();
        size_t kept = segment.size();
        while (kept > 0 && segment[kept - 1] == std::byte{0}) --kept;
        std::memmove(data.data() + written, segment.data(), kept);
        written += kept;
    };
    move(data.size() - last);
    for (const uint32_t size : lastSizes) move(size_t{8} * size);
    return data.first(written);
}

}  // namespace

/// Tasks that are submitted together: the next `count` ones. `dependencies`: as in `engine::Group`.
struct RingEngine::Batch {
    uint32_t count = 0;
    std::array<uint32_t, 2> dependencies{};
};

/// The tasks of a batch that have been written into packets: all, or those that fit.
struct RingEngine::WrittenTasks {
    uint32_t count = 0, pictures = 0;  ///< all of them, and the pictures among them
    bool hasStart = false;             ///< one of them starts the session
    SurfaceList<8> surfaces;           ///< those of two pictures: graphics may not use them until the end
};

/// Free bytes in the output area of each instance, and the number of pictures that the engine works on.
struct RingEngine::FreeOutput {
    std::array<uint64_t, 2> bytes{};
    uint32_t pictures = 0;
};

RingEngine::RingEngine(GpuDevice& device, const Session& session, EncodeStream& stream)
    : device_(device),
      config_(device.Get<Config>()),
      session_(session),
      stream_(stream),
      submitter_(device, stream.Engine()),
      outputPerTask_(BytesPerTask(session)),
      // The engine writes 32-bit values.
      recordBytes_(AlignUp(sizeof(Report) + uint64_t{config_.extraFeedbackBytes}, 4)),
      nextFrameId_(session.firstFrameId) {}

RingEngine::~RingEngine() {
    worker_.reset();
    if (!tasks_.empty() && feedbackBytes_) Flush();
}

/// Creates buffers and tasks, and starts the thread that calls `onPicture`.
Status RingEngine::Init(std::function<void()> onPicture) {
    if (const Status status = CreateBuffers(); status != Status::Ok) return status;
    if (const Status status = CreateReferences(); status != Status::Ok) return status;
    tasks_ = std::vector<Task>(std::max(session_.amounts.feedback, 2u));  // one of them always stays free

    buffers_ = {.references = references_->MainPlane(),
                .output = output_->MainPlane(),
                .outputAreaBytes = session_.amounts.outputs * outputPerTask_,
                .feedback = feedback_->MainPlane(),
                .feedbackRecords = static_cast<uint32_t>(tasks_.size())};
    PacketBuilder::Options options{.reservesCache = !config_.reservedCacheDisabled,
                                   .playback = session_.playback};
    if (config_.power.isManaged) options.levels = LoadsOf(device_).Levels(device_);
    builder_ = std::make_unique<PacketBuilder>(buffers_, options);

    if (!config_.statisticsPath.empty()) {
        const std::string name = "qorfwstats_" + std::to_string(platform::CurrentProcess().id) + ".fsbin";
        statistics_ = platform::File::Open(config_.statisticsPath + name, platform::Mode::Create);
    }
    if (!onPicture) return Status::Ok;
    if (!config_.notifiesApplications) return Status::Failed;  // applications can query that first
    worker_ = std::make_unique<CompletionWorker>(
        [this](uint64_t end) { return Completed() >= end; }, [onPicture](uint64_t) { onPicture(); },
        [this] { return !DiscardsWork() && submitter_.IsEngineIdle(); });
    return worker_->Start() ? Status::Ok : Status::OutOfMemory;
}

/// Creates a buffer that both the engine and the CPU access, and maps it for the CPU. Empty if that fails.
OwnedSurface RingEngine::CreateBuffer(uint64_t bytes) {
    constexpr uint32_t kWidth = 256;
    OwnedSurface buffer;
    const Status status = CreateSurface(
        device_, buffer, kWidth, static_cast<uint32_t>(DivideUp(bytes, kWidth)), SurfaceFormat::X8,
        {.heapType = HeapType::Cached,
         .flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess,
         .cpuUse = CpuUse::Writes});
    if (status != Status::Ok || buffer->Lock(0) != Status::Ok || !buffer->MainPlane()->cpuAddress) return {};
    return buffer;
}

/// Creates the output buffer and the ring of reports.
Status RingEngine::CreateBuffers() {
    const uint64_t instances = session_.singleInstance ? 1 : 2;
    const uint64_t outputBytes = instances * session_.amounts.outputs * outputPerTask_;
    const uint64_t records = std::max(session_.amounts.feedback, 2u);
    const uint64_t feedbackBytes = sizeof(ReportIndices) + records * recordBytes_;
    if (outputBytes == 0 || outputBytes > UINT32_MAX || feedbackBytes > UINT32_MAX) return Status::Failed;
    output_ = CreateBuffer(outputBytes);
    feedback_ = CreateBuffer(feedbackBytes);
    if (!output_ || !feedback_) return Status::Failed;
    outputBytes_ = {output_->MainPlane()->cpuAddress, outputBytes};
    feedbackBytes_ = feedback_->MainPlane()->cpuAddress;
    std::memset(feedbackBytes_, 0, feedbackBytes);
    return Status::Ok;
}

/// Creates the reference buffer again if it is protected and shouldn't be, or the other way round.
Status RingEngine::ProtectReferences(bool isProtected, bool& isNew) {
    isNew = false;
    if (isProtected == hasProtectedReferences_) return Status::Ok;
    if (HasWaitingTasks()) return Status::Busy;  // they refer to the old references
    OwnedSurface old = std::move(references_);
    const ReferenceLayout oldLayout = layout_;
    hasProtectedReferences_ = isProtected;
    const Status status = CreateReferences();
    isNew = status == Status::Ok;
    if (!isNew) {  // the session continues with the old ones
        references_ = std::move(old);
        layout_ = oldLayout;
        hasProtectedReferences_ = !isProtected;
    }
    buffers_.references = references_->MainPlane();
    return status;
}

/// Fills the black picture in the reference buffer, which the engine needs for `StreamRequest::auxiliary`.
Status RingEngine::DrawBlack(uint32_t height) {
    if (references_->Lock(0) != Status::Ok) return Status::Failed;
    std::byte* const bytes = references_->MainPlane()->cpuAddress;
    const size_t lumaBytes = size_t{height} * layout_.pitch;
    std::memset(bytes + layout_.blackLuma, 16, lumaBytes);  // black in studio range
    std::memset(bytes + layout_.blackChroma, 128, lumaBytes / 2);
    return references_->Unlock();
}

/// Creates the reference buffer. Its parts, one after the other: motion data, reference pictures, and the
/// engine's own areas. For sessions with a black picture, the buffer is three times as large: a second region
/// of that size stays unused, and the third one begins with the picture.
Status RingEngine::CreateReferences() try {
    const uint32_t protection = hasProtectedReferences_ ? uint32_t{SurfaceRequest::kProtected} : 0;
    const SurfaceRequest request{
        .heapType = HeapType::Dynamic,
        .flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess | protection,
        .cpuUse = session_.keepsBlack ? CpuUse::Writes : CpuUse::None};
    const auto width = static_cast<uint32_t>(AlignUp(session_.width, 16));
    const auto height = static_cast<uint32_t>(AlignUp(session_.height, 32));
    {
        OwnedSurface sample;  // only to find out the pitch
        const Status status = CreateSurface(device_, sample, width, height, SurfaceFormat::NV12, request);
        if (status != Status::Ok || !sample->MainPlane()) return Status::Failed;
        layout_.pitch = sample->MainPlane()->GetPitchInFormat(HwFormat::R8);
    }
    // Sizes as in the GOP managers, which place the pictures. Motion data take a byte for each pair of
    // macroblocks in a row.
    const uint64_t pitch = layout_.pitch, perFrame = session_.field ? 2 : 1;
    const uint64_t mbRows = height / 16 / perFrame;
    const uint64_t motionRowBytes = AlignUp(DivideUp(width / 16, 2), 8);
    const uint64_t motionBytes = AlignUp(motionRowBytes * mbRows, 256) * perFrame;
    const uint64_t pictureBytes = AlignUp(mbRows * 16 * pitch * 3 / 2, 256);
    uint64_t end = (session_.references + 1) * perFrame * pictureBytes + motionBytes;

    // The engine's own areas. Those of both instances alternate in memory, but not in `scratch`.
    constexpr uint32_t kAreas = 4, kAreaBytes = 0x28000, kSizes = 8;  // `kSizes`: index of the first size
    const uint32_t instances = session_.singleInstance ? 1 : 2;
    for (uint32_t i = 0; i < kAreas * instances; ++i, end += kAreaBytes) {
        const uint32_t area = kAreas * (i % instances) + i / instances;
        layout_.scratch[area] = static_cast<uint32_t>(end);
        layout_.scratch[kSizes + area] = kAreaBytes;
    }
    uint64_t rows = AlignUp(DivideUp(end, pitch), 2);  // all in whole rows of a surface
    if (session_.keepsBlack) {
        layout_.regionBytes = static_cast<uint32_t>(rows * pitch);
        layout_.blackLuma = 2 * layout_.regionBytes;
        layout_.blackChroma = static_cast<uint32_t>(layout_.blackLuma + height * pitch);
        rows *= 3;
    }
    const Status status = CreateSurface(device_, references_, layout_.pitch, static_cast<uint32_t>(rows),
                                        SurfaceFormat::NV12, request);
    return status == Status::Ok && session_.keepsBlack ? DrawBlack(height) : status;
} catch (const std::bad_alloc&) {
    return Status::OutOfMemory;
}

/// One of the indices before the reports, which the engine accesses at the same time.
std::atomic_ref<uint32_t> RingEngine::Index(uint32_t ReportIndices::*which) const {
    return std::atomic_ref(reinterpret_cast<ReportIndices*>(feedbackBytes_)->*which);
}

void RingEngine::SetIndex(uint32_t ReportIndices::*which, uint64_t position) {
    Index(which).store(static_cast<uint32_t>(position % tasks_.size()), std::memory_order_release);
}

std::span<std::byte> RingEngine::FeedbackRecord(uint64_t position) const {
    return {feedbackBytes_ + sizeof(ReportIndices) + position % tasks_.size() * recordBytes_, recordBytes_};
}

uint32_t RingEngine::StatusOf(uint64_t position) const {
    return At<uint32_t>(FeedbackRecord(position), offsetof(Report, status));
}

void RingEngine::SetStatus(uint64_t position, uint32_t status) const {
    Put(FeedbackRecord(position), offsetof(Report, status), status);
}

uint64_t RingEngine::Completed() const {
    return CountWritten(retired_, Index(&ReportIndices::written), tasks_.size());
}

/// Whether the engine has stopped before the task. It must be submitted again.
bool RingEngine::WasNotExecuted(uint64_t position) const {
    return StatusOf(position) == Report::kNotExecuted;
}

/// Whether the task has produced data: an encoded picture.
bool RingEngine::HasData(uint64_t position) const {
    return At<uint32_t>(FeedbackRecord(position), offsetof(Report, hasPicture)) != 0;
}

/// Whether a completed task has nothing for the application. A picture without a report was lost, as the host
/// didn't submit it: the application must be told.
bool RingEngine::HasNoOutput(uint64_t position) {
    const bool isLost = !session_.playback && IsPicture(position) && StatusOf(position) == kUnwritten;
    return !WasNotExecuted(position) && !HasData(position) && !isLost;
}

/// Whether test settings or a playback change or drop tasks, so that missing reports don't mean a failure.
bool RingEngine::DiscardsWork() const {
    return session_.playback || config_.submitsNothing || config_.tossPoints != 0;
}

/// Whether tasks were lost: the engine is idle, but hasn't reported all. They count as completed then.
bool RingEngine::FindLost() {
    if (DiscardsWork() || Completed() >= submitted_ || !submitter_.IsEngineIdle()) return false;
    SetIndex(&ReportIndices::written, submitted_);
    return true;
}

/// Records that a picture was lost, and marks those that depend on it as lost, too.
void RingEngine::MarkLost(uint64_t position) {
    if (session_.playback) return;  // recorded pictures don't follow from those before them
    if (TaskAt(position).blocks.Get<engine::Picture>(kPictureSlot).isReference == 0) return;
    hasLoss_ = missesReference_ = true;
    if (std::exchange(lastIsLost_, true)) engineKnowsSession_ = false;  // two in a row
    while (++position < head_) MarkLostIfDependent(position);
}

/// Marks a picture as lost if a reference before it was. That ends with an IDR picture, and spares pictures
/// with references of their own (`Task::direct`). But after lost settings, all pictures are lost.
void RingEngine::MarkLostIfDependent(uint64_t position) {
    if (!missesReference_ || !IsPicture(position)) return;
    Task& task = TaskAt(position);
    if (!missesSettings_) {
        if (task.direct[0]) return;
        missesReference_ = task.blocks.Get<engine::Picture>(kPictureSlot).isIdr == 0;
        if (!missesReference_) return;
    }
    task.output = Output{.frameId = task.frameId};
}

/// Records that the submitted tasks from `first` on didn't reach the engine.
void RingEngine::MarkUnsent(uint64_t first) {
    const bool lastWasLost = lastIsLost_;
    for (uint64_t position = first; position < submitted_; ++position) {
        Task& task = TaskAt(position);
        if (IsPicture(position)) {
            task.output = Output{.frameId = task.frameId};
            if (task.blocks.Get<engine::Picture>(kPictureSlot).isReference == 0) continue;
            lastIsLost_ = true;
        } else {
            SetStatus(position, 0);  // so that `CheckSettings` doesn't find it again
            missesSettings_ = true;
        }
        hasLoss_ = missesReference_ = true;
    }
    for (uint64_t position = submitted_; position < head_; ++position) MarkLostIfDependent(position);
    // The engine doesn't know the session if it has missed the start. Else the reports of good pictures will
    // show whether it does. Without any, two losses in a row mean that it has forgotten the session.
    const bool hasGoodPictures = HasGoodPictures();
    if (missesStart_ || (lastWasLost && !hasGoodPictures)) {
        engineKnowsSession_ = false;
    } else if (hasGoodPictures) {
        engineKnowsSession_ = true;
    }
}

/// Finds out whether settings were lost: they have no report, though the engine reports about others.
void RingEngine::CheckSettings(uint64_t position) {
    if (IsPicture(position) || DiscardsWork()) return;
    const bool isWritten = StatusOf(position) != kUnwritten;
    reportsSettings_ |= isWritten;
    if (isWritten || !reportsSettings_ || TaskAt(position).kind != TaskKind::Settings) return;
    SetStatus(position, 0);  // so that it isn't found again
    hasLoss_ = missesReference_ = missesSettings_ = true;
    while (++position < head_) MarkLostIfDependent(position);
}

/// Releases all tasks before `end`. `keepsStatistics`: writes their reports to the file for tools.
void RingEngine::RetireUpTo(uint64_t end, bool keepsStatistics) {
    for (uint64_t position = retired_; position < end; ++position) {
        if (keepsStatistics && statistics_ && HasData(position)) {
            statistics_->Write(FeedbackRecord(position));
        }
        TaskAt(position).Reset();
    }
    SetIndex(&ReportIndices::read, end);
    retired_ = end;
}

/// Releases the oldest tasks as long as they have no output, as no application will do that.
void RingEngine::Reclaim() {
    const uint64_t completed = std::min(Completed(), submitted_);
    uint64_t end = retired_;
    for (; end < completed && HasNoOutput(end); ++end) CheckSettings(end);
    if (end != retired_) RetireUpTo(end, /*keepsStatistics=*/false);
}

uint32_t RingEngine::FreeTaskCount() {
    Reclaim();
    return MostTasks() - static_cast<uint32_t>(head_ - retired_);
}

std::vector<uint32_t> RingEngine::ListPictures() {
    std::vector<uint32_t> frameIds;
    for (uint64_t position = retired_; position != head_; ++position)
        if (IsPicture(position)) frameIds.push_back(TaskAt(position).frameId);
    return frameIds;
}

bool RingEngine::HasPictures() {
    for (uint64_t position = retired_; position != head_; ++position)
        if (IsPicture(position)) return true;
    return false;
}

bool RingEngine::HasGoodPictures() {
    for (uint64_t position = retired_; position != head_; ++position) {
        const auto& output = TaskAt(position).output;
        if (IsPicture(position) && !(output && output->status == Output::kUnknown)) return true;
    }
    return false;
}

/// Notifies the application of pictures that will never be encoded, so that it asks for them. The worker
/// calls `onPicture` for each position that the engine completes, or can't complete any more as it is idle.
void RingEngine::GiveUpWaiting(size_t unsubmitted) {
    if (!worker_) return;
    size_t calls = unsubmitted;
    for (uint64_t position = submitted_; position != head_; ++position) calls += IsPicture(position);
    for (size_t i = 1; i <= calls; ++i) worker_->Push(submitted_ + i);
}

/// Submits a picture that `ApplyForcedPairs` lets wait for a second one, as none will come.
void RingEngine::SubmitWithoutPair() {
    if (!HasWaitingTasks() || submitted_ != retired_) return;
    submitsSingly_ = true;
    if (Submit() != Status::Ok) TraceFailure(TraceCategory::Encoding);
}

Task* RingEngine::AcquireTask() {
    if (FreeTaskCount() == 0) return nullptr;
    Task& task = TaskAt(head_);
    task.Reset();
    return &task;
}

/// Submits the task at `head_`, or lets it wait with a copy of its picture.
Status RingEngine::Commit() {
    ++head_;
    Status status = Submit();
    // The application may change its picture as soon as this call returns.
    if (status == Status::Ok && submitted_ < head_) {
        Task& task = TaskAt(head_ - 1);
        // The references of such a picture can't be copied, so it can't wait.
        status = task.direct[0] ? Status::Busy : task.input.Detach();
    }
    if (status == Status::Ok) {
        // The picture depends on lost ones, unless it is an IDR picture that isn't lost itself.
        if (!TaskAt(head_ - 1).output) MarkLostIfDependent(head_ - 1);
    } else if (submitted_ < head_) {
        --head_;
    }
    return status;
}

/// Submits waiting tasks as far as the engine has space for their output.
Status RingEngine::Submit() noexcept try {
    Status status = Status::Ok;
    // Find lost pictures now: when the application asks for one, the engine may be busy with others again.
    if (worker_) FindLost();
    if (stalled_ && !Recover(status)) return status;
    while (submitted_ != head_) {
        Batch batch = ChooseBatch();
        if (batch.count == 0 && FindLost()) batch = ChooseBatch();
        if (batch.count == 0) return Status::Ok;
        status = Send(batch);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
} catch (const std::bad_alloc&) {
    return Status::OutOfMemory;
}

/// Makes an engine that has stopped execute tasks again.
Status RingEngine::SendFlush() {
    builder_->Begin(stream_.Id());
    builder_->WriteGroup({.kind = TaskKind::Flush}, nullptr);
    return submitter_.Send(builder_->Packets(), builder_->Addresses(), {});
}

/// After the engine has stopped before a task, submits everything again from there on. False if it hasn't
/// skipped all submitted tasks yet, or if that fails.
bool RingEngine::Recover(Status& status) {
    if (Completed() != submitted_) return false;
    status = SendFlush();
    if (status != Status::Ok) return false;
    submitted_ = *stalled_;
    SetIndex(&ReportIndices::written, submitted_);
    stalled_.reset();
    return true;
}

/// Finds the free space in the output buffer. Pictures that are being encoded count with the most that they
/// can take, `outputPerTask_`, as only the engine knows how large they become.
RingEngine::FreeOutput RingEngine::FindFreeOutput() {
    if (Completed() > submitted_) TraceFailure(TraceCategory::Encoding);  // a wrong report
    const uint64_t completed = std::min(Completed(), submitted_);
    FreeOutput free{
        .bytes = {buffers_.outputAreaBytes, session_.singleInstance ? 0 : buffers_.outputAreaBytes}};
    for (uint64_t position = retired_; position < submitted_; ++position) {
        const bool runs = position >= completed;
        if (runs && !IsPicture(position)) continue;
        free.pictures += runs;
        uint64_t& left = free.bytes[TaskAt(position).instance];
        const uint64_t used = runs ? outputPerTask_
                              : HasData(position)
                                  ? At<uint32_t>(FeedbackRecord(position), offsetof(Report, bytes))
                                  : 0;
        left -= std::min(left, used);
    }
    return free;
}

/// Test settings can have a range of pictures submitted in pairs, and those before it singly. False if the
/// next picture has to wait for a second one.
bool RingEngine::ApplyForcedPairs(FreeOutput& free) {
    const Settings& settings = SettingsOf(device_);
    const uint32_t first = settings.GetValue(Setting::QorForceDualTaskSubmitStart);
    const uint32_t last = settings.GetValue(Setting::QorForceDualTaskSubmitEnd);
    if (session_.singleInstance || first >= last || picturesSubmitted_ > last) return true;
    if (picturesSubmitted_ < first) {
        submitsSingly_ = true;
        return true;
    }
    uint32_t waiting = 0;
    for (uint64_t position = submitted_; position < head_; ++position) waiting += IsPicture(position);
    if (waiting >= 2 && free.bytes[0] >= outputPerTask_ && free.bytes[1] >= outputPerTask_) {
        submitsSingly_ = false;
    } else if (!IsPicture(submitted_)) {
        free.bytes = kNoPictures;  // other tasks don't wait for a pair
    } else {
        return submitsSingly_;  // else the picture waits for a second one, or for `SubmitWithoutPair`
    }
    return true;
}

/// Chooses the next tasks to submit: one, or two pictures with the tasks between them if there are two engine
/// instances. None while the engine has no space.
RingEngine::Batch RingEngine::ChooseBatch() {
    FreeOutput found = FindFreeOutput();
    constexpr uint32_t kMostRunning = 3;  // pictures that two instances work on
    if (!session_.singleInstance && found.pictures >= kMostRunning) return {};
    if (!ApplyForcedPairs(found)) return {};
    auto& free = found.bytes;
    if (submitsSingly_) free[free[0] < free[1] ? 0 : 1] = 0;  // only use the instance with more space

    Batch batch;
    uint32_t pictures = 0;
    for (uint64_t position = submitted_; position < head_ && pictures < 2; ++position) {
        if (IsPicture(position)) {
            if (free[0] < outputPerTask_ && free[1] < outputPerTask_) break;
            ++pictures;
        } else if (pictures == 0) {
            free = kNoPictures;  // after other tasks, pictures go into a batch of their own
        }
        uint32_t& instance = TaskAt(position).instance;
        instance = free[0] < free[1] ? 1 : 0;
        if (IsPicture(position)) free[instance] = 0;
        ++batch.count;
        if (session_.singleInstance) break;
    }
    // A single picture goes without the tasks after it. A second single one follows, for the instance that
    // has more space then. After that, two may go together again.
    if (pictures == 1) {
        submitsSingly_ = !submitsSingly_;
        batch.count = 1;
    }
    Pair(batch);
    return batch;
}

/// Splits the batch if its two pictures can't be encoded at the same time: the second one would overwrite the
/// first or its references, or one is disposable. Else finds out how they depend on each other.
void RingEngine::Pair(Batch& batch) {
    const Task& first = TaskAt(submitted_);
    if (batch.count < 2 || first.kind != TaskKind::Picture) return;
    const auto isDisposable = [](const Task& task) {
        return task.blocks.Get<engine::Picture>(kPictureSlot).type == engine::PictureType::Disposable;
    };
    for (uint32_t i = 1; i < batch.count; ++i) {
        const Task& second = TaskAt(submitted_ + i);
        if (second.kind != TaskKind::Picture) continue;
        const auto& needed = second.references;
        const bool needsFirst = std::ranges::find(needed, first.frameId) != needed.end();
        const uint32_t written = second.slots[0];  // the picture's own slot; the others are references
        const bool overwrites =
            !needsFirst && written != kNone && std::ranges::find(first.slots, written) != first.slots.end();
        if (overwrites || isDisposable(first) || isDisposable(second)) {
            batch = {.count = 1};
            submitsSingly_ = true;
            return;
        }
        batch.dependencies = {needsFirst, second.pFromList1 == first.frameId};
    }
}

/// Writes the packets of the batch's tasks, and clears their reports. Fails if not even the first task fits.
Status RingEngine::WriteTasks(const Batch& batch, WrittenTasks& written) {
    builder_->Begin(stream_.Id());
    for (; written.count < batch.count; ++written.count) {
        const uint64_t position = submitted_ + written.count;
        Task& task = TaskAt(position);
        const bool isPicture = task.kind == TaskKind::Picture;
        if (isPicture && task.input.Prepare() != Status::Ok) return Status::Failed;
        PacketBuilder::Group group{.kind = task.kind,
                                   .ringPosition = static_cast<uint32_t>(position % tasks_.size()),
                                   .instance = task.instance};
        if (written.count == 0) {
            group.dependencies = batch.dependencies;
        } else if (isPicture) {
            // In the second picture's group, 2 stands for yes.
            group.dependencies = {2 * batch.dependencies[0], 2 * batch.dependencies[1]};
        }
        if (!builder_->WriteGroup(group, &task)) break;
        SetStatus(position, kUnwritten);
        Put(FeedbackRecord(position), offsetof(Report, hasPicture), 0u);
        written.hasStart |= task.kind == TaskKind::Start;
        if (!isPicture) continue;
        ++written.pictures;
        for (const Ref<VideoSurface>& target : {task.reconstructed, task.direct[0], task.direct[1]})
            if (target) target->MarkWritten();
        for (VideoSurface* const surface :
             {task.input.Surface(), task.reconstructed.Get(), task.direct[0].Get(), task.direct[1].Get()})
            written.surfaces.Add(surface);
    }
    return written.count != 0 ? Status::Ok : Status::Failed;
}

/// Submits the tasks of a batch. If not all fit into the packets, the rest stays for the next batch.
Status RingEngine::Send(const Batch& batch) {
    const std::scoped_lock turn(device_.GraphicsLock());  // keeps surfaces from ending: see `EndSurface`
    WrittenTasks written;
    if (const Status status = WriteTasks(batch, written); status != Status::Ok) return status;
    if (worker_) worker_->Reserve();  // now, as it mustn't fail after the submission
    // An engine that doesn't know the session can't use the tasks.
    bool isMissed = missesStart_ && !written.hasStart;
    if (!isMissed && ReachesEngine(config_, TaskAt(submitted_).kind)) {
        std::function<bool()> isReported;
        if (!DiscardsWork()) isReported = [&] { return Completed() >= submitted_ + written.count; };
        const Status status =
            submitter_.Send(builder_->Packets(), builder_->Addresses(), written.surfaces.All(), isReported);
        if (status != Status::Ok) return status;
        isMissed = submitter_.MissesLast();
        if (written.hasStart) missesStart_ = isMissed;
    } else if (!isMissed && config_.tossPoints & Config::kTossOutputs) {
        ReportAsDone(written.count);
    }

    submitted_ += written.count;
    picturesSubmitted_ += written.pictures;
    if (isMissed) MarkUnsent(submitted_ - written.count);
    if (written.pictures == 0) return Status::Ok;
    stream_.SignalFence(lastFence_);
    if (worker_) worker_->Push(submitted_);
    return Status::Ok;
}

/// Reports the next tasks as done, to measure the library's own time without an engine.
void RingEngine::ReportAsDone(uint32_t count) {
    for (uint64_t position = submitted_; position < submitted_ + count; ++position) {
        const std::span<std::byte> bytes = FeedbackRecord(position);
        std::ranges::fill(bytes, std::byte{0});
        Put(bytes, offsetof(Report, hasPicture), uint32_t{IsPicture(position)});
    }
    SetIndex(&ReportIndices::written, submitted_ + count);
}

/// Data from an instance's output area: a copy in `joined` if it wraps around; empty if the report is wrong.
std::optional<std::span<std::byte>> RingEngine::ReadRegion(uint32_t instance, uint32_t offset, uint32_t size,
                                                           std::vector<std::byte>& joined) {
    const uint32_t areaBytes = buffers_.outputAreaBytes;
    const uint32_t instances = session_.singleInstance ? 1 : 2;
    if (instance >= instances || offset >= areaBytes || size > areaBytes) return {};
    const auto area = outputBytes_.subspan(uint64_t{instance} * areaBytes, areaBytes);
    return ReadRing(area, offset, size, joined);
}

/// Makes the output of a task from the engine's report. Empty if that makes no sense.
std::optional<Output> RingEngine::ReadOutput(uint64_t position) {
    Task& task = TaskAt(position);
    const auto report = At<Report>(FeedbackRecord(position), 0);
    // `Output::Status` by `Report::status`, and `Output::pictureType` by `engine::PictureType`.
    constexpr std::array<uint32_t, 4> kStatuses{Output::kDone, Output::kFirstClass, Output::kSecondClass,
                                                Output::kThirdClass};
    constexpr std::array<uint32_t, 4> kTypes{3, 4, 2, 1};  // of P, B, I and IDR pictures
    const auto type = static_cast<size_t>(report.type);
    Output output{.frameId = task.frameId};
    if (report.instance != task.instance) TraceFailure(TraceCategory::Encoding);
    if (report.status < kStatuses.size()) output.status = kStatuses[report.status];
    const uint32_t unused = std::min(report.unusedBytes, report.bytes);
    const auto data = ReadRegion(task.instance, report.start, report.bytes - unused, task.joined);
    const auto second = ReadRegion(task.instance, report.secondStart, report.secondBytes, task.joinedSecond);
    if (!data || !second || type >= kTypes.size()) {
        TraceFailure(TraceCategory::Encoding);
        return {};
    }
    output.data = *data;
    output.secondRegion = *second;
    if (report.isInParts != 0) output.data = RemovePadding(output.data, report.lastParts);
    WriteFiller(output.data, report.fillerBytes);
    output.pictureType = kTypes[type];
    // What the flags mean isn't known, but for two: the long-term values are valid.
    output.flags = report.flags & 7;
    if (report.flags >> 4 & 1) output.longTermMask = report.longTermMask;
    if (report.flags >> 5 & 1) output.longTermIndex = static_cast<uint16_t>(report.longTermIndex);
    output.statistics = report.statistics;
    output.feedback = FeedbackRecord(position);
    return output;
}

/// The output of a completed picture, which is read from its report the first time. Without a report, or with
/// a wrong one, the picture is lost. It is listed all the same, so that the application can release it and
/// get those after it.
const Output& RingEngine::OutputOf(uint64_t position) {
    Task& task = TaskAt(position);
    if (task.output) return *task.output;
    if (HasData(position)) {
        engineKnowsSession_ = true;
        lastIsLost_ = false;
        task.output = ReadOutput(position);
    }
    if (!task.output) task.output = Output{.frameId = task.frameId};
    if (task.output->status == Output::kUnknown) MarkLost(position);
    return *task.output;
}

/// Waits for the engine's fence, then for an output: many hosts have no fences, and pictures may be queued.
void RingEngine::WaitForOutput() {
    const auto hasOutput = [this] {
        FindLost();
        const uint64_t completed = std::min(Completed(), submitted_);
        for (uint64_t position = retired_; position < completed; ++position)
            if (!HasNoOutput(position)) return true;
        return false;
    };
    stream_.WaitForFence(lastFence_);
    const auto isOver = [&] {
        if (config_.submitsNothing || !HasPictures() || hasOutput()) return true;
        Reclaim();
        SubmitWithoutPair();
        return false;
    };
    if (!platform::WaitUntil(isOver, kLongestWait)) TraceFailure(TraceCategory::Encoding);
}

/// Goes through the completed tasks. Outputs stay listed until `Retire`.
Status RingEngine::QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) {
    const size_t capacity = outputs.data() ? std::min(outputs.size(), tasks_.size()) : tasks_.size();
    count = 0;
    if (waits) WaitForOutput();
    FindLost();
    const uint64_t completed = std::min(Completed(), submitted_);
    for (uint64_t position = retired_; position < completed && count < capacity; ++position) {
        // The engine has stopped here, and completed nothing after it.
        if (WasNotExecuted(position)) {
            if (!stalled_) {
                stalled_ = position;
                if (!session_.singleInstance) TraceFailure(TraceCategory::Encoding);
            }
            break;
        }
        if (HasNoOutput(position)) {
            CheckSettings(position);
            continue;
        }
        const Output& output = OutputOf(position);
        if (outputs.data()) outputs[count] = output;
        ++count;
    }

    // List the task before which the engine has stopped, too. `Submit` submits it again.
    if (stalled_) {
        if (count < capacity) {
            if (outputs.data()) {
                outputs[count] = {.frameId = TaskAt(*stalled_).frameId,
                                  .status = Output::kNotExecuted,
                                  .feedback = FeedbackRecord(*stalled_)};
            }
            ++count;
        }
        Submit();
    } else if (count == 0) {
        Submit();  // the engine may have space by now
    }
    return Status::Ok;
}

/// Releases all outputs up to that picture, and the tasks without output after it.
Status RingEngine::Retire(uint32_t frameId) {
    const uint64_t completed = std::min(Completed(), submitted_);
    uint64_t end = retired_;
    for (;; ++end) {
        if (end == completed || WasNotExecuted(end)) return Status::Failed;
        if (TaskAt(end).frameId == frameId) break;
    }
    for (++end; end < completed && HasNoOutput(end); ++end) CheckSettings(end);
    RetireUpTo(end, /*keepsStatistics=*/true);
    if (Submit() != Status::Ok) TraceFailure(TraceCategory::Encoding);
    return Status::Ok;
}

/// Drops waiting tasks, and waits for the engine to complete the others.
void RingEngine::Flush(bool waits) {
    while (head_ != submitted_) TaskAt(--head_).Reset();
    const auto isIdle = [&] { return config_.submitsNothing || Completed() >= submitted_ || FindLost(); };
    hasHung_ = !platform::WaitUntil(isIdle, waits && !hasHung_ ? kLongestWait : platform::ms{0});
    if (hasHung_) TraceFailure(TraceCategory::Encoding);
    const uint64_t completed = std::min(Completed(), submitted_);
    bool isStalled = stalled_.has_value();
    for (uint64_t position = retired_; position < completed; ++position)
        isStalled |= WasNotExecuted(position);
    // A stopped engine has to execute the session's end, which comes next.
    if (isStalled && SendFlush() != Status::Ok) TraceFailure(TraceCategory::Encoding);
    stalled_.reset();
    RetireUpTo(completed, /*keepsStatistics=*/false);
}

}  // namespace mmd::first
