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
#include "power/decode_power_queue.h"
#include "services/bytes.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

constexpr uint32_t kSecondOutputPerTask = 512'000;  // bytes that the second output can have at most
/// What 0x800 means is only known to the host.
constexpr uint32_t kDisplayMemory = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess | 0x800;

using engine::DisplayReport, engine::ReportIndices;

/// Types of the engine's two outputs; 0: there is none.
struct OutputTypes {
    uint32_t first, second;
};
/// By `EncodeDisplayRequest::Kind`.
constexpr std::array<OutputTypes, 7> kOutputTypes{{{0, 0}, {1, 0}, {4, 5}, {2, 0}, {4, 0}, {3, 0}, {0, 5}}};

bool IsInPackets(uint32_t type) { return type == Output::kPackets || type == Output::kOtherPackets; }

}  // namespace

DisplayEngine::DisplayEngine(GpuDevice& device, const Session& session, const EncodeStream& stream)
    : device_(device),
      config_(device.Get<Config>()),
      session_(session),
      stream_(stream),
      recordBytes_(AlignUp(sizeof(DisplayReport) + uint64_t{config_.extraFeedbackBytes}, 4)),
      submitter_(device, stream.Engine()) {}

DisplayEngine::~DisplayEngine() {
    if (feedback_.bytes.empty()) return;
    // The engine may still write: wait until no more reports come. Releasing them lets it go on.
    constexpr platform::ms kLongestWait{2000}, kStep{60};
    const auto isOver = [this] {
        if (WrittenIndex() == read_) return true;
        SetRead(WrittenIndex());
        return false;
    };
    platform::WaitUntil(isOver, kLongestWait, kStep);
    platform::Sleep(kStep);  // it may still write the last report
}

/// Creates a buffer in rows of `width` bytes, which stays mapped for the CPU.
bool DisplayEngine::CreateRing(Ring& ring, uint64_t bytes, uint32_t width) const {
    const Status status = CreateSurface(
        device_, ring.buffer, width, static_cast<uint32_t>(DivideUp(bytes, width)), SurfaceFormat::X8,
        {.heapType = HeapType::Cached, .flags = kDisplayMemory, .extra = 8, .cpuUse = CpuUse::Reads});
    if (status != Status::Ok || ring.buffer->Lock(0) != Status::Ok) return false;
    std::byte* const address = ring.buffer->MainPlane()->cpuAddress;
    if (!address) return false;
    ring.bytes = {address, bytes};
    return true;
}

/// Creates the reference buffer, for two pictures.
Status DisplayEngine::CreateReferences() {
    if (driverBuffer_) return CreateReferencesWithAreas();
    const auto width = static_cast<uint32_t>(AlignUp(session_.width, 16));
    const auto height = static_cast<uint32_t>(2 * AlignUp(session_.height, 32));
    const Status status =
        CreateSurface(device_, references_, width, height, SurfaceFormat::NV12,
                      {.heapType = HeapType::Dynamic, .flags = kDisplayMemory, .extra = 256});
    if (status != Status::Ok || !references_->MainPlane()) return Status::Failed;
    referencePitch_ = references_->MainPlane()->GetPitchInFormat(HwFormat::R8);
    return Status::Ok;
}

/// Creates the reference buffer for an engine that shares memory with the driver: three pictures, and four
/// areas after them, which only that engine knows the use of.
Status DisplayEngine::CreateReferencesWithAreas() {
    const auto width = static_cast<uint32_t>(AlignUp(session_.width, 16));
    const auto height = static_cast<uint32_t>(AlignUp(session_.height, 32));
    {
        OwnedSurface sample;  // only to find out the pitch
        const Status status = CreateSurface(device_, sample, width, height, SurfaceFormat::NV12,
                                            {.heapType = HeapType::Visible, .extra = 256});
        if (status != Status::Ok || !sample->MainPlane()) return Status::Failed;
        referencePitch_ = sample->MainPlane()->GetPitchInFormat(HwFormat::R8);
    }
    constexpr uint32_t kAreaBytes = 27'904, kAreas = 4;
    const auto begin = static_cast<uint32_t>(AlignUp(uint64_t{3} * referencePitch_ * height, 256));
    const auto areaAt = [begin](uint32_t index) {
        return engine::DriverAreas::Area{begin + index * kAreaBytes, kAreaBytes};
    };
    areas_ = {.first = {areaAt(0), areaAt(1)}, .last = {areaAt(2), areaAt(3)}};
    const uint64_t rows = AlignUp(DivideUp(begin + kAreas * kAreaBytes, referencePitch_), 2);
    return CreateSurface(device_, references_, referencePitch_, static_cast<uint32_t>(rows),
                         SurfaceFormat::NV12,
                         {.heapType = HeapType::GpuOnly,
                          .flags = kDisplayMemory & ~uint32_t{SurfaceRequest::kPhysicalAccess},
                          .extra = 256});
}

/// Creates the rings and the reference buffer.
Status DisplayEngine::Init() {
    // The number of reports: from the settings, the application, or the defaults.
    const Settings& settings = SettingsOf(device_);
    const bool isForced = OverrideOf(settings, Setting::QorNumFeedbackH264Display).has_value();
    records_ = std::max(config_.display.feedback, 2u);
    if (session_.records != 0 && !isForced) {
        constexpr uint32_t kLeastOfOneInstance = 4;
        records_ = std::max(session_.records, config_.instances == 1 ? kLeastOfOneInstance : 2);
    }
    const uint64_t outputs = config_.display.outputs;
    const uint64_t feedbackBytes = sizeof(ReportIndices) + records_ * recordBytes_;
    const OutputTypes& types = kOutputTypes[session_.streamKind];
    constexpr uint32_t kOutputRow = 1024, kRecordRow = 256;
    if (outputs == 0 || outputs > UINT32_MAX / kOutputPerTask || feedbackBytes > UINT32_MAX ||
        (types.first != 0 && !CreateRing(first_, outputs * kOutputPerTask, kOutputRow)) ||
        (types.second != 0 && !CreateRing(second_, outputs * kSecondOutputPerTask, kOutputRow)) ||
        !CreateRing(feedback_, feedbackBytes, kRecordRow)) {
        return Status::Failed;
    }
    std::ranges::fill(feedback_.bytes, std::byte{0});
    if (config_.hasDriverBuffer) {
        driverBuffer_.emplace(device_);
        if (!driverBuffer_->Share(kDisplayMemory)) return Status::Failed;
    }
    if (const Status status = CreateReferences(); status != Status::Ok) return status;

    const auto planeOf = [](const Ring& ring) { return ring.buffer ? ring.buffer->MainPlane() : nullptr; };
    buffers_ = {.references = references_->MainPlane(),
                .output = planeOf(first_),
                .outputAreaBytes = static_cast<uint32_t>(first_.bytes.size()),
                .feedback = planeOf(feedback_),
                .feedbackRecords = records_,
                .secondOutput = planeOf(second_),
                .secondOutputBytes = static_cast<uint32_t>(second_.bytes.size())};
    PacketBuilder::Options options{.reservesCache = !config_.reservedCacheDisabled};
    if (config_.power.isManaged) options.levels = LoadsOf(device_).Levels(device_);
    builder_.emplace(buffers_, options);
    return Status::Ok;
}

/// Submits a task, unless the rings lack space for what the engine will write.
Status DisplayEngine::Send(const Task& task) {
    if (!builder_) return Status::Failed;
    builder_->Begin(stream_.Id());
    if (!builder_->WriteGroup({.kind = task.kind}, &task)) return Status::Failed;
    if (!ReachesEngine(config_, task.kind)) return Status::Ok;
    const bool isPicture = task.kind == TaskKind::PictureParameters;
    if (task.kind != TaskKind::End && !(isPicture ? HasRoom() : HasRecord())) return Status::Busy;
    ++tasksOnTheirWay_;  // also if `Send` fails, as the host may run the task later
    const Status status = submitter_.Send(builder_->Packets(), builder_->Addresses(), {});
    if (status != Status::Ok) return status;
    picturesOnTheirWay_ += isPicture;
    if (task.kind == TaskKind::Start) {
        lostInTurn_ = 0;
        knowsSession_ = false;
    }
    return Status::Ok;
}

bool DisplayEngine::HasRoom() {
    return HasRecord() && HasRoom(first_, &DisplayReport::hasFirst, &DisplayReport::first, kOutputPerTask) &&
           HasRoom(second_, &DisplayReport::hasSecond, &DisplayReport::second, kSecondOutputPerTask);
}

/// Whether the ring has space for another report.
bool DisplayEngine::HasRecord() {
    FindPictures();
    // One report stays free, as a full ring would look like an empty one.
    return (known_ + records_ - read_) % records_ + tasksOnTheirWay_ + 1 < records_;
}

/// Whether `ring` has space for another output of `most` bytes. Only the engine knows how large pending
/// outputs become, as no rate limits a single picture: each counts with `most` bytes. `isThere` and `data`
/// are the members of a report for this ring.
bool DisplayEngine::HasRoom(const Ring& ring, uint32_t DisplayReport::*isThere,
                            DisplayReport::Data DisplayReport::*data, uint64_t most) const {
    if (ring.bytes.empty()) return true;
    uint64_t used = picturesOnTheirWay_ * most;
    for (const std::optional<uint32_t>& record : pictures_) {
        if (!record) continue;
        const DisplayReport report = Report(*record);
        if (report.*isThere != 0) used += (report.*data).bytes;
    }
    return used + most <= ring.bytes.size();
}

/// Releases reports up to the oldest picture that the application still has. Reports without outputs are
/// released with those before them.
void DisplayEngine::ReleaseRecords() {
    const auto oldest =
        std::ranges::find_if(pictures_, [](const auto& record) { return record.has_value(); });
    SetRead(oldest == pictures_.end() ? known_ : **oldest);
}

/// Reads new reports, and adds those with outputs to `pictures_`.
void DisplayEngine::TakeReports() {
    const uint32_t type = kOutputTypes[session_.streamKind].first;
    const bool hasVideo = type != 0 && type != Output::kPacketsWithoutPictures;
    for (const uint32_t written = WrittenIndex(); known_ != written; known_ = (known_ + 1) % records_) {
        const DisplayReport report = Report(known_);
        if (report.fault != 0) TracePoint(TraceCategory::Encoding);
        const bool hasOutput = report.hasFirst != 0 || report.hasSecond != 0;
        if (hasOutput) pictures_.push_back(known_);
        // A report without output is of settings, or of sound while that is silent. It counts as a picture in
        // streams without video, or if no other task can be meant.
        const bool isSilent = report.fault == 0 && (!hasVideo || tasksOnTheirWay_ <= picturesOnTheirWay_);
        if (hasOutput || isSilent) {
            picturesOnTheirWay_ -= std::min(picturesOnTheirWay_, 1u);
            lostInTurn_ = 0;
            knowsSession_ = true;
        }
        // After a fault, `FindPictures` finds out which task has failed once the engine is idle.
        if (hasOutput || report.fault == 0) tasksOnTheirWay_ -= std::min(tasksOnTheirWay_, 1u);
    }
    ReleaseRecords();
}

/// Finds all pictures that are ready or lost.
void DisplayEngine::FindPictures() {
    TakeReports();
    // If the engine is idle, no more reports will come: it needn't report settings, and Direct3D 9 hosts can
    // drop commands silently. Pictures without a report are lost.
    if (tasksOnTheirWay_ + picturesOnTheirWay_ == 0 || !submitter_.IsEngineIdle()) return;
    TakeReports();  // the last ones may have come since
    pictures_.insert(pictures_.end(), picturesOnTheirWay_, std::nullopt);
    lostInTurn_ += picturesOnTheirWay_;
    tasksOnTheirWay_ = picturesOnTheirWay_ = 0;
}

std::span<std::byte> DisplayEngine::Record(uint32_t index) const {
    return feedback_.bytes.subspan(sizeof(ReportIndices) + index * recordBytes_, recordBytes_);
}

DisplayReport DisplayEngine::Report(uint32_t index) const { return At<DisplayReport>(Record(index), 0); }

std::atomic_ref<uint32_t> DisplayEngine::Index(uint32_t ReportIndices::*which) const {
    return std::atomic_ref(reinterpret_cast<ReportIndices*>(feedback_.bytes.data())->*which);
}

uint32_t DisplayEngine::WrittenIndex() const {
    return Index(&ReportIndices::written).load(std::memory_order_acquire) % records_;
}

void DisplayEngine::SetRead(uint32_t index) {
    read_ = index;
    Index(&ReportIndices::read).store(index, std::memory_order_release);
}

/// The bytes that `data` describes, without the `unused` last ones. Empty if the report makes no sense.
std::optional<std::span<std::byte>> DisplayEngine::ReadOutput(Ring& ring, uint32_t index,
                                                              const DisplayReport::Data& data,
                                                              uint32_t unused) const {
    const uint64_t most = ring.bytes.size();
    if (data.start >= most || unused > data.bytes || data.bytes - unused > most) return {};
    return ReadRing(ring.bytes, data.start, data.bytes - unused, ring.joined[index]);
}

/// Fills `output` with the first output of a report. False if that is invalid.
bool DisplayEngine::ReadFirst(uint32_t index, Output& output) {
    const DisplayReport report = Report(index);
    const auto data = ReadOutput(first_, index, report.first, report.firstUnused);
    if (!data) return false;
    output.type = kOutputTypes[session_.streamKind].first;
    output.data = *data;
    output.display.word = std::bit_cast<uint64_t>(report.firstWord);
    // `Output::pictureType` by `engine::PictureType`. 0: displays have no B pictures.
    constexpr std::array<uint32_t, 5> kTypes{3, 0, 2, 1, 5};
    const auto type = static_cast<size_t>(report.type);
    if (output.type != Output::kPacketsWithoutPictures) {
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

/// Does the same with the second output.
bool DisplayEngine::ReadSecond(uint32_t index, Output& output) {
    const DisplayReport report = Report(index);
    const auto data = ReadOutput(second_, index, report.second, report.secondUnused);
    if (!data) return false;
    output.type = kOutputTypes[session_.streamKind].second;
    output.data = *data;
    output.display.word = std::bit_cast<uint64_t>(report.secondWord);
    return true;
}

/// Adds `size` bytes of filling to the output, which keep its rate constant.
void DisplayEngine::Fill(Output& output, uint32_t size) {
    constexpr uint32_t kMostIgnored = 16;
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

/// Adds a report with an output of one byte, to measure the library's own time without an engine.
void DisplayEngine::PretendOutput() {
    platform::Sleep(platform::ms(1));
    const uint32_t written = WrittenIndex(), next = (written + 1) % records_;
    if (next == read_) return;
    const std::span<std::byte> record = Record(written);
    std::ranges::fill(record, std::byte{0});
    Put(record, 0, DisplayReport{.hasFirst = 1, .first = {.bytes = 1}, .type = engine::PictureType::Idr});
    Put(feedback_.bytes, offsetof(ReportIndices, written), next);
}

/// Lists the outputs of all pictures that are ready or lost; without `outputs`, only counts them.
Status DisplayEngine::QueryOutputs(size_t& count, std::span<Output> outputs) {
    count = 0;
    if (!builder_) return Status::Failed;
    if (config_.tossPoints & Config::kTossOutputs) PretendOutput();
    FindPictures();
    const size_t capacity = outputs.data() ? outputs.size() : SIZE_MAX;
    uint32_t frameId = nextFrameId_;
    if (outputs.data()) divided_.reset();
    for (const std::optional<uint32_t>& record : pictures_) {
        if (count == capacity) break;
        // Adds an output, which `read` fills. It is lost if that fails or there is no report.
        const auto add = [&](bool (DisplayEngine::*read)(uint32_t, Output&)) {
            const size_t at = count++;
            if (!outputs.data()) return;
            const Output lost{.frameId = frameId,
                              .feedback = record ? Record(*record) : std::span<std::byte>{}};
            Output& output = outputs[at] = lost;
            output.status = Output::kDone;
            if (record && (this->*read)(*record, output)) return;
            output = lost;
            TracePoint(TraceCategory::Encoding);
        };
        const DisplayReport report = record ? Report(*record) : DisplayReport{.hasFirst = 1};
        if (report.hasFirst != 0 && !(firstIsGone_ && frameId == nextFrameId_))
            add(&DisplayEngine::ReadFirst);
        if (report.hasSecond != 0) {
            if (count == capacity) {
                divided_ = frameId;
                break;
            }
            add(&DisplayEngine::ReadSecond);
        }
        ++frameId;
    }
    return Status::Ok;
}

/// Releases the pictures up to `frameId`. If the application could only take the first output of the last
/// one, the second one stays.
void DisplayEngine::Retire(uint32_t frameId) {
    while (!pictures_.empty() && frameId >= nextFrameId_) {
        if (frameId == nextFrameId_ && divided_ == frameId) {
            firstIsGone_ = true;  // only that was released; the second output has the same number
            divided_.reset();
            break;
        }
        if (const std::optional<uint32_t> record = pictures_.front()) {
            first_.joined.erase(*record);
            second_.joined.erase(*record);
        }
        pictures_.pop_front();
        ++nextFrameId_;
        firstIsGone_ = false;
    }
    ReleaseRecords();
    std::erase_if(filled_, [&](const Filled& filled) { return filled.frameId < nextFrameId_; });
}

}  // namespace mmd::first
