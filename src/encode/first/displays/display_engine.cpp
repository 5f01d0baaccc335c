#include "encode/first/displays/display_engine.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>

#include "encode/first/engine/stream_filling.h"
#include "encode/framework/shared_ring.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/bytes.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

constexpr uint32_t kSecondOutputPerTask = 512'000;  // bytes that the second output can have at most
/// For the engine's buffers. Only the host knows what 0x800 means.
constexpr uint32_t kDisplayMemory = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess | 0x800;

using engine::DisplayReport, engine::ReportIndices;

constexpr uint32_t kNoOutput = 0;
/// The `Output::Type`s of the engine's two outputs.
struct OutputTypes {
    uint32_t first, second;
};
/// By `EncodeDisplayRequest::Kind`, which begins with 1.
constexpr OutputTypes kOutputTypes[] = {{kNoOutput, kNoOutput},           {Output::kPackets, kNoOutput},
                                        {Output::kVideo, Output::kSound}, {Output::kVideoPackets, kNoOutput},
                                        {Output::kVideo, kNoOutput},      {Output::kSoundPackets, kNoOutput},
                                        {kNoOutput, Output::kSound}};

bool IsInPackets(uint32_t type) { return type == Output::kPackets || type == Output::kVideoPackets; }

}  // namespace

DisplayEngine::DisplayEngine(GpuDevice& device, const Session& session, const EncodeStream& stream)
    : device_(device),
      config_(device.Get<Config>()),
      session_(session),
      stream_(stream),
      reportSize_(AlignUp(sizeof(DisplayReport) + uint64_t{config_.extraFeedbackBytes}, 4)),
      submitter_(device, stream.Engine()) {}

DisplayEngine::~DisplayEngine() {
    if (reports_.bytes.empty()) return;
    // The engine may still write: release reports until no more come, as it would wait for space in the ring.
    constexpr platform::ms kLongestWait{2000}, kStep{60};
    const auto isOver = [this] {
        if (WrittenIndex() == oldestReport_) return true;
        SetOldestReport(WrittenIndex());
        return false;
    };
    platform::WaitUntil(isOver, kLongestWait, kStep);
    platform::Sleep(kStep);  // it may still write the last report
}

/// Creates a ring of that many `bytes`, in rows of `width` bytes. It stays mapped for the CPU.
bool DisplayEngine::CreateRing(Ring& ring, uint64_t bytes, uint32_t width) const {
    const Status status = CreateSurface(
        device_, ring.buffer, width, static_cast<uint32_t>(DivideUp(bytes, width)), SurfaceFormat::X8,
        {.heapType = HeapType::Cached, .flags = kDisplayMemory, .cpuUse = CpuUse::Reads});
    if (status != Status::Ok || ring.buffer->Lock(0) != Status::Ok) return false;
    std::byte* const address = ring.buffer->MainPlane()->cpuAddress;
    if (!address) return false;
    ring.bytes = {address, bytes};
    return true;
}

/// Creates the reference buffer, for two pictures.
Status DisplayEngine::CreateReferences() {
    if (driverBuffer_) return CreateReferencesWithDriverAreas();
    const auto width = static_cast<uint32_t>(AlignUp(session_.width, 16));
    const auto height = static_cast<uint32_t>(2 * AlignUp(session_.height, 32));
    const Status status = CreateSurface(device_, references_, width, height, SurfaceFormat::NV12,
                                        {.heapType = HeapType::Dynamic, .flags = kDisplayMemory});
    if (status != Status::Ok || !references_->MainPlane()) return Status::Failed;
    referencePitch_ = references_->MainPlane()->GetPitchInFormat(HwFormat::R8);
    return Status::Ok;
}

/// Creates the reference buffer for an engine that shares memory with the driver: it needs space for three
/// pictures, and for the four areas in `DriverAreas`.
Status DisplayEngine::CreateReferencesWithDriverAreas() {
    const auto width = static_cast<uint32_t>(AlignUp(session_.width, 16));
    const auto height = static_cast<uint32_t>(AlignUp(session_.height, 32));
    {
        OwnedSurface sample;  // only to find out the pitch
        const Status status = CreateSurface(device_, sample, width, height, SurfaceFormat::NV12,
                                            {.heapType = HeapType::Visible});
        if (status != Status::Ok || !sample->MainPlane()) return Status::Failed;
        referencePitch_ = sample->MainPlane()->GetPitchInFormat(HwFormat::R8);
    }
    constexpr uint32_t kAreaBytes = 27'904, kAreas = 4;
    const auto begin = static_cast<uint32_t>(AlignUp(uint64_t{3} * referencePitch_ * height, 256));
    const auto areaAt = [begin](uint32_t index) {
        return engine::DriverAreas::Area{begin + index * kAreaBytes, kAreaBytes};
    };
    driverAreas_ = {.first = {areaAt(0), areaAt(1)}, .last = {areaAt(2), areaAt(3)}};
    const uint64_t rows = AlignUp(DivideUp(begin + kAreas * kAreaBytes, referencePitch_), 2);
    return CreateSurface(device_, references_, referencePitch_, static_cast<uint32_t>(rows),
                         SurfaceFormat::NV12,
                         {.heapType = HeapType::GpuOnly,
                          .flags = kDisplayMemory & ~uint32_t{SurfaceRequest::kPhysicalAccess}});
}

/// Creates the rings and the reference buffer.
Status DisplayEngine::Init() {
    // The number of reports: from the settings, the application, or the defaults.
    const Settings& settings = SettingsOf(device_);
    const bool isForced = OverrideOf(settings, Setting::QorNumFeedbackH264Display).has_value();
    reportCount_ = std::max(config_.display.feedback, 2u);
    if (session_.records != 0 && !isForced) {
        constexpr uint32_t kLeastOfOneInstance = 4;
        reportCount_ = std::max(session_.records, config_.instances == 1 ? kLeastOfOneInstance : 2);
    }
    const uint64_t outputs = config_.display.outputs;
    const uint64_t feedbackBytes = sizeof(ReportIndices) + reportCount_ * reportSize_;
    const OutputTypes& types = kOutputTypes[session_.streamKind];
    constexpr uint32_t kOutputRow = 1024, kRecordRow = 256;
    if (outputs == 0 || outputs > UINT32_MAX / kOutputPerTask || feedbackBytes > UINT32_MAX ||
        (types.first != kNoOutput && !CreateRing(firstOutputs_, outputs * kOutputPerTask, kOutputRow)) ||
        (types.second != kNoOutput &&
         !CreateRing(secondOutputs_, outputs * kSecondOutputPerTask, kOutputRow)) ||
        !CreateRing(reports_, feedbackBytes, kRecordRow)) {
        return Status::Failed;
    }
    std::ranges::fill(reports_.bytes, std::byte{0});
    if (config_.hasDriverBuffer) {
        driverBuffer_.emplace(device_);
        if (!driverBuffer_->Share(kDisplayMemory)) return Status::Failed;
    }
    if (const Status status = CreateReferences(); status != Status::Ok) return status;

    const auto planeOf = [](const Ring& ring) { return ring.buffer ? ring.buffer->MainPlane() : nullptr; };
    buffers_ = {.references = references_->MainPlane(),
                .output = planeOf(firstOutputs_),
                .outputAreaBytes = static_cast<uint32_t>(firstOutputs_.bytes.size()),
                .feedback = planeOf(reports_),
                .feedbackRecords = reportCount_,
                .secondOutput = planeOf(secondOutputs_),
                .secondOutputBytes = static_cast<uint32_t>(secondOutputs_.bytes.size())};
    PacketBuilder::Options options{.reservesCache = !config_.reservedCacheDisabled};
    if (config_.power.isManaged) options.levels = LoadsOf(device_).Levels(device_);
    builder_.emplace(buffers_, options);
    return Status::Ok;
}

/// Submits a task, unless the rings lack space for its report and data. The end of a session has neither.
Status DisplayEngine::Send(const Task& task) {
    if (!builder_) return Status::Failed;
    builder_->Begin(stream_.Id());
    if (!builder_->WriteGroup({.kind = task.kind}, &task)) return Status::Failed;
    if (!ReachesEngine(config_, task.kind)) return Status::Ok;
    const bool isPicture = task.kind == TaskKind::PictureParameters;
    if (task.kind != TaskKind::End && !(isPicture ? HasRoom() : HasFreeReport())) return Status::Busy;
    ++unreportedTasks_;  // also if `Send` fails, as the host may run the task later
    const Status status = submitter_.Send(builder_->Packets(), builder_->Addresses(), {});
    if (status != Status::Ok) return status;
    unreportedPictures_ += isPicture;
    if (task.kind == TaskKind::Start) {
        lostInARow_ = 0;
        knowsSession_ = false;
    }
    return Status::Ok;
}

bool DisplayEngine::HasRoom() {
    return HasFreeReport() &&
           HasRoom(firstOutputs_, &DisplayReport::hasFirst, &DisplayReport::first, kOutputPerTask) &&
           HasRoom(secondOutputs_, &DisplayReport::hasSecond, &DisplayReport::second, kSecondOutputPerTask);
}

/// Whether the ring of reports has space for another one.
bool DisplayEngine::HasFreeReport() {
    FindPictures();
    // One report stays free, as a full ring would look like an empty one.
    return (nextReport_ + reportCount_ - oldestReport_) % reportCount_ + unreportedTasks_ + 1 < reportCount_;
}

/// Whether `ring` has space for another output of `most` bytes. Pending outputs count with `most` bytes each,
/// as only the engine knows how large they become. `isThere` and `data` are the members of a report that say
/// whether the picture has data in this ring, and where.
bool DisplayEngine::HasRoom(const Ring& ring, uint32_t DisplayReport::*isThere,
                            DisplayReport::Data DisplayReport::*data, uint64_t most) const {
    if (ring.bytes.empty()) return true;
    uint64_t used = unreportedPictures_ * most;
    for (const std::optional<uint32_t>& record : pictures_) {
        if (!record) continue;
        const DisplayReport report = Report(*record);
        if (report.*isThere != 0) used += (report.*data).bytes;
    }
    return used + most <= ring.bytes.size();
}

/// Lets the engine overwrite all reports before that of the oldest picture that the application still has.
void DisplayEngine::ReleaseReports() {
    const auto oldest =
        std::ranges::find_if(pictures_, [](const auto& record) { return record.has_value(); });
    SetOldestReport(oldest == pictures_.end() ? nextReport_ : **oldest);
}

/// Reads new reports, and adds those with outputs to `pictures_`.
void DisplayEngine::TakeReports() {
    const uint32_t type = kOutputTypes[session_.streamKind].first;
    const bool hasVideo = type != kNoOutput && type != Output::kSoundPackets;
    for (const uint32_t written = WrittenIndex(); nextReport_ != written;
         nextReport_ = (nextReport_ + 1) % reportCount_) {
        const DisplayReport report = Report(nextReport_);
        if (report.fault != 0) TraceFailure(TraceCategory::Encoding);
        const bool hasOutput = report.hasFirst != 0 || report.hasSecond != 0;
        if (hasOutput) pictures_.push_back(nextReport_);
        // Reports without output are about settings, or about a picture's sound while there is none. They
        // count as a picture's if only pictures are left to report, and always in streams without video.
        const bool onlyPicturesAreLeft = unreportedTasks_ <= unreportedPictures_;
        const bool isAboutPicture = hasOutput || (report.fault == 0 && (!hasVideo || onlyPicturesAreLeft));
        if (isAboutPicture) {
            unreportedPictures_ -= std::min(unreportedPictures_, 1u);
            lostInARow_ = 0;
            knowsSession_ = true;
        }
        // After a fault, `FindPictures` finds out which task has failed once the engine is idle.
        if (hasOutput || report.fault == 0) unreportedTasks_ -= std::min(unreportedTasks_, 1u);
    }
    ReleaseReports();
}

/// Finds all pictures that are ready or lost.
void DisplayEngine::FindPictures() {
    TakeReports();
    // If the engine is idle, no more reports will come, so that pictures without one are lost: Direct3D 9
    // hosts can drop commands silently. Settings needn't have a report.
    if (unreportedTasks_ + unreportedPictures_ == 0 || !submitter_.IsEngineIdle()) return;
    TakeReports();  // the last ones may have come since
    pictures_.insert(pictures_.end(), unreportedPictures_, std::nullopt);
    lostInARow_ += unreportedPictures_;
    unreportedTasks_ = unreportedPictures_ = 0;
}

std::span<std::byte> DisplayEngine::ReportBytes(uint32_t index) const {
    return reports_.bytes.subspan(sizeof(ReportIndices) + index * reportSize_, reportSize_);
}

DisplayReport DisplayEngine::Report(uint32_t index) const { return At<DisplayReport>(ReportBytes(index), 0); }

std::atomic_ref<uint32_t> DisplayEngine::Index(uint32_t ReportIndices::*which) const {
    return std::atomic_ref(reinterpret_cast<ReportIndices*>(reports_.bytes.data())->*which);
}

uint32_t DisplayEngine::WrittenIndex() const {
    return Index(&ReportIndices::written).load(std::memory_order_acquire) % reportCount_;
}

void DisplayEngine::SetOldestReport(uint32_t index) {
    oldestReport_ = index;
    Index(&ReportIndices::read).store(index, std::memory_order_release);
}

/// The bytes of `ring` that `data` describes, without the `unused` last ones. If they wrap around the ring's
/// end, the result is a copy. Empty if the report, which has that `index`, makes no sense.
std::optional<std::span<std::byte>> DisplayEngine::ReadOutput(Ring& ring, uint32_t index,
                                                              const DisplayReport::Data& data,
                                                              uint32_t unused) const {
    const uint64_t most = ring.bytes.size();
    if (data.start >= most || unused > data.bytes || data.bytes - unused > most) return {};
    return ReadRing(ring.bytes, data.start, data.bytes - unused, ring.joined[index]);
}

/// Fills `output` with the first output of the report with that index. False if the report is invalid.
bool DisplayEngine::ReadFirst(uint32_t index, Output& output) {
    const DisplayReport report = Report(index);
    const auto data = ReadOutput(firstOutputs_, index, report.first, report.firstUnused);
    if (!data) return false;
    output.type = kOutputTypes[session_.streamKind].first;
    output.data = *data;
    output.display.word = std::bit_cast<uint64_t>(report.firstWord);
    // `Output::pictureType` of P, B, I, IDR and disposable pictures. 0: displays have no B pictures.
    constexpr std::array<uint32_t, 5> kTypes{3, 0, 2, 1, 5};
    const auto type = static_cast<size_t>(report.type);
    if (output.type != Output::kSoundPackets) {
        if (type >= kTypes.size() || kTypes[type] == 0) return false;
        output.pictureType = kTypes[type];
    }
    output.flags = report.flags & 15;
    auto& statistics = output.display.statistics;
    statistics[0] = report.firstStatistic;
    std::ranges::copy(report.statistics, statistics.begin() + 1);
    output.display.statisticsFlags = report.statisticsFlags & 3;
    Fill(output, report.fillerBytes);
    return true;
}

/// Fills `output` with the second output of the report with that index: sound without packets.
bool DisplayEngine::ReadSecond(uint32_t index, Output& output) {
    const DisplayReport report = Report(index);
    const auto data = ReadOutput(secondOutputs_, index, report.second, report.secondUnused);
    if (!data) return false;
    output.type = kOutputTypes[session_.streamKind].second;
    output.data = *data;
    output.display.word = std::bit_cast<uint64_t>(report.secondWord);
    return true;
}

/// Adds `size` bytes of filling to the output, so that its rate stays constant.
void DisplayEngine::Fill(Output& output, uint32_t size) {
    constexpr uint32_t kMostIgnored = 16;  // the engine means no filling by so few bytes
    if (size <= kMostIgnored || size > kOutputPerTask) return;
    if (output.type == Output::kVideo) return WriteFiller(output.data, size);
    if (!IsInPackets(output.type)) return;
    auto filled = std::ranges::find(filled_, output.frameId, &Filled::frameId);
    if (filled == filled_.end()) {
        std::vector<std::byte> packets = AppendStuffing(output.data, size, session_.videoPid);
        if (packets.empty() || packets.size() > kOutputPerTask) return;
        filled_.push_back({output.frameId, std::move(packets)});
        filled = filled_.end() - 1;
    }
    output.data = filled->packets;
}

/// Adds a report with one byte of output, as tests measure the library's own time with `kTossOutputs`.
void DisplayEngine::PretendOutput() {
    platform::Sleep(platform::ms(1));
    const uint32_t written = WrittenIndex(), next = (written + 1) % reportCount_;
    if (next == oldestReport_) return;
    const std::span<std::byte> record = ReportBytes(written);
    std::ranges::fill(record, std::byte{0});
    Put(record, 0, DisplayReport{.hasFirst = 1, .first = {.bytes = 1}, .type = engine::PictureType::Idr});
    Put(reports_.bytes, offsetof(ReportIndices, written), next);
}

/// Lists the outputs of all pictures that are ready or lost, the oldest first; without `outputs`, only counts
/// them. A picture has one or two outputs, with the same number.
Status DisplayEngine::QueryOutputs(size_t& count, std::span<Output> outputs) {
    count = 0;
    if (!builder_) return Status::Failed;
    if (config_.tossPoints & Config::kTossOutputs) PretendOutput();
    FindPictures();
    const size_t capacity = outputs.data() ? outputs.size() : SIZE_MAX;
    uint32_t frameId = nextFrameId_;
    if (outputs.data()) halfListed_.reset();
    for (const std::optional<uint32_t>& record : pictures_) {
        if (count == capacity) break;
        // Lists an output, which `read` fills. It is listed as lost if that fails or there is no report.
        const auto add = [&](bool (DisplayEngine::*read)(uint32_t, Output&)) {
            const size_t at = count++;
            if (!outputs.data()) return;
            const Output lost{.frameId = frameId,
                              .feedback = record ? ReportBytes(*record) : std::span<std::byte>{}};
            Output& output = outputs[at] = lost;
            output.status = Output::kDone;
            if (record && (this->*read)(*record, output)) return;
            output = lost;
            TraceFailure(TraceCategory::Encoding);
        };
        // A picture without a report is listed with one output, as lost.
        const DisplayReport report = record ? Report(*record) : DisplayReport{.hasFirst = 1};
        if (report.hasFirst != 0 && !(firstIsReleased_ && frameId == nextFrameId_))
            add(&DisplayEngine::ReadFirst);
        if (report.hasSecond != 0) {
            if (count == capacity) {
                halfListed_ = frameId;
                break;
            }
            add(&DisplayEngine::ReadSecond);
        }
        ++frameId;
    }
    return Status::Ok;
}

/// Releases the pictures up to `frameId`; only the first output of the last one if the second wasn't listed.
void DisplayEngine::Retire(uint32_t frameId) {
    // Numbers start again from 0 after 2^32 pictures, so the last of the listed ones may have lower numbers.
    const uint32_t place = frameId - nextFrameId_;
    size_t count = place < pictures_.size() ? place + 1 : frameId > nextFrameId_ ? pictures_.size() : 0;
    for (; count != 0; --count) {
        if (frameId == nextFrameId_ && halfListed_ == frameId) {
            firstIsReleased_ = true;  // only that was released; the second output has the same number
            halfListed_.reset();
            break;
        }
        if (const std::optional<uint32_t> record = pictures_.front()) {
            firstOutputs_.joined.erase(*record);
            secondOutputs_.joined.erase(*record);
        }
        pictures_.pop_front();
        ++nextFrameId_;
        firstIsReleased_ = false;
    }
    ReleaseReports();
    std::erase_if(filled_, [&](const Filled& filled) {
        return static_cast<int32_t>(filled.frameId - nextFrameId_) < 0;
    });
}

}  // namespace mmd::first
