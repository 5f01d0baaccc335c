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

constexpr uint32_t kSecondOutputPerTask = 512'000;
/// The last bit only means something to the host.
constexpr uint32_t kDisplayMemory = SurfaceRequest::kUseHeapType | SurfaceRequest::kPhysicalAccess | 0x800;

using engine::DisplayReport, engine::ReportIndices;

/// What the engine's two outputs hold, by the kind of stream; 0: it hasn't got that output.
struct OutputTypes {
    uint32_t first, second;
};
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
    // What the engine still writes needs its place.
    constexpr platform::ms kLongestWait{2000}, kStep{60};
    const auto isOver = [this] {
        if (WrittenIndex() == read_) return true;
        SetRead(WrittenIndex());
        return false;
    };
    platform::WaitUntil(isOver, kLongestWait, kStep);
    platform::Sleep(kStep);  // the last record may still be on its way
}

bool DisplayEngine::CreateRing(Ring& ring, uint64_t bytes, uint32_t width) const {
    const Status status = CreateSurface(
        device_, ring.buffer, width, static_cast<uint32_t>(DivideUp(bytes, width)), SurfaceFormat::X8,
        {.heapType = HeapType::Cached, .flags = kDisplayMemory, .extra = 8, .cpuUse = CpuUse::Reads});
    // The engine and the CPU share it from now on.
    if (status != Status::Ok || ring.buffer->Lock(0) != Status::Ok) return false;
    std::byte* const address = ring.buffer->MainPlane()->cpuAddress;
    if (!address) return false;
    ring.bytes = {address, bytes};
    return true;
}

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

Status DisplayEngine::CreateReferencesWithAreas() {
    const auto width = static_cast<uint32_t>(AlignUp(session_.width, 16));
    const auto height = static_cast<uint32_t>(AlignUp(session_.height, 32));
    {
        OwnedSurface sample;  // tells how far apart rows are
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

Status DisplayEngine::Init() {
    // What the settings say comes first.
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

Status DisplayEngine::Send(const Task& task) {
    if (!builder_) return Status::Failed;
    builder_->Begin(stream_.Id());
    if (!builder_->WriteGroup({.kind = task.kind}, &task)) return Status::Failed;
    if (!ReachesEngine(config_, task.kind)) return Status::Ok;
    if (task.blocks.Has(kRateControlSlot)) {
        constexpr uint32_t kBitsPerByte = 8;
        const auto rates = task.blocks.Get<engine::Rates>(kRateControlSlot);
        const uint64_t usual = std::max(rates.bitsPerPicture, rates.peakBitsPerPicture) / kBitsPerByte;
        // What is on its way keeps the size that it was asked for with.
        first_.usual = onTheirWay_ == 0 ? usual : std::max(first_.usual, usual);
    }
    if (task.kind != TaskKind::End && !HasRoom()) return Status::Busy;
    const Progress told{nextFrameId_, WrittenIndex()};
    ++onTheirWay_;  // even a host that refuses may run it later
    const Status status = submitter_.Send(builder_->Packets(), builder_->Addresses(), {});
    if (status != Status::Ok) return status;
    if (task.kind == TaskKind::PictureParameters) toldBefore_ = told;
    if (task.kind == TaskKind::Start) toldBefore_.reset();
    return Status::Ok;
}

bool DisplayEngine::HasRoom() {
    const auto isThere = [this] {
        const auto count = [this](uint32_t from, uint32_t to) { return (to + records_ - from) % records_; };
        const uint32_t written = WrittenIndex();
        onTheirWay_ -= std::min(onTheirWay_, count(counted_, written));
        counted_ = written;
        SkipEmpty(written);
        // A full ring would look like an empty one.
        return count(read_, written) + onTheirWay_ < records_ - 1 &&
               HasRoom(first_, &DisplayReport::hasFirst, &DisplayReport::first, kOutputPerTask) &&
               HasRoom(second_, &DisplayReport::hasSecond, &DisplayReport::second, kSecondOutputPerTask);
    };
    if (isThere()) return true;
    // The engine needn't report settings, and hosts drop commands without a word.
    if (!submitter_.IsEngineIdle()) return false;
    onTheirWay_ = 0;
    return isThere();
}

/// Whether an output of any size fits behind those that are unread and, as far as can be told, to come.
bool DisplayEngine::HasRoom(const Ring& ring, uint32_t DisplayReport::*isThere,
                            DisplayReport::Data DisplayReport::*data, uint64_t most) const {
    if (ring.bytes.empty()) return true;
    uint64_t used = onTheirWay_ * std::max(ring.largest, ring.usual);
    for (uint32_t index = read_; index != counted_; index = (index + 1) % records_) {
        const DisplayReport report = Report(index);
        if (report.*isThere != 0) used += (report.*data).bytes;
    }
    return used + most <= ring.bytes.size();
}

/// Nobody will release records without outputs.
void DisplayEngine::SkipEmpty(uint32_t written) {
    while (read_ != written && !HasOutput(read_)) {
        if (Report(read_).fault != 0) TracePoint(TraceCategory::Encoding);
        SetRead((read_ + 1) % records_);
    }
}

bool DisplayEngine::MissesStart() {
    const auto hasReported = [this] { return Progress(nextFrameId_, WrittenIndex()) != toldBefore_; };
    if (!toldBefore_) return false;
    const bool isDone = hasReported() || submitter_.IsEngineIdle();
    if (hasReported()) lostInTurn_ = 0;
    if (!isDone || hasReported()) return false;
    return ++lostInTurn_ > 1 || toldBefore_ == Progress(1, 0);
}

std::span<std::byte> DisplayEngine::Record(uint32_t index) const {
    return feedback_.bytes.subspan(sizeof(ReportIndices) + index * recordBytes_, recordBytes_);
}

DisplayReport DisplayEngine::Report(uint32_t index) const { return At<DisplayReport>(Record(index), 0); }

/// The engine uses them meanwhile.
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

bool DisplayEngine::HasFirst(uint32_t index) const {
    return Report(index).hasFirst != 0 && !(firstIsGone_ && index == read_);
}

bool DisplayEngine::HasSecond(uint32_t index) const { return Report(index).hasSecond != 0; }

std::optional<std::span<std::byte>> DisplayEngine::ReadOutput(Ring& ring, uint32_t index,
                                                              const DisplayReport::Data& data,
                                                              uint32_t unused) const {
    const uint64_t most = ring.bytes.size();
    if (data.start >= most || unused > data.bytes || data.bytes - unused > most) return {};
    ring.largest = std::max(ring.largest, uint64_t{data.bytes - unused});
    return ReadRing(ring.bytes, data.start, data.bytes - unused, ring.joined[index]);
}

bool DisplayEngine::ReadFirst(uint32_t index, Output& output) {
    const DisplayReport report = Report(index);
    const auto data = ReadOutput(first_, index, report.first, report.firstUnused);
    if (!data) return false;
    output.type = kOutputTypes[session_.streamKind].first;
    output.data = *data;
    output.display.word = std::bit_cast<uint64_t>(report.firstWord);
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

bool DisplayEngine::ReadSecond(uint32_t index, Output& output) {
    const DisplayReport report = Report(index);
    const auto data = ReadOutput(second_, index, report.second, report.secondUnused);
    if (!data) return false;
    output.type = kOutputTypes[session_.streamKind].second;
    output.data = *data;
    output.display.word = std::bit_cast<uint64_t>(report.secondWord);
    return true;
}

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

/// Measures the way of an output without an engine.
void DisplayEngine::PretendOutput() {
    platform::Sleep(platform::ms(1));
    const uint32_t written = WrittenIndex(), next = (written + 1) % records_;
    if (next == read_) return;
    const std::span<std::byte> record = Record(written);
    std::ranges::fill(record, std::byte{0});
    Put(record, 0, DisplayReport{.hasFirst = 1, .first = {.bytes = 1}, .type = engine::PictureType::Idr});
    Put(feedback_.bytes, offsetof(ReportIndices, written), next);
}

Status DisplayEngine::QueryOutputs(size_t& count, std::span<Output> outputs) {
    count = 0;
    if (!builder_) return Status::Failed;
    if (config_.tossPoints & Config::kTossOutputs) PretendOutput();
    const uint32_t written = WrittenIndex();
    SkipEmpty(written);
    const size_t capacity = outputs.data() ? outputs.size() : SIZE_MAX;
    uint32_t frameId = nextFrameId_;
    if (outputs.data()) divided_.reset();
    for (uint32_t index = read_; index != written && count < capacity; index = (index + 1) % records_) {
        if (Report(index).fault != 0) TracePoint(TraceCategory::Encoding);
        if (!HasOutput(index)) continue;
        const auto add = [&](bool (DisplayEngine::*read)(uint32_t, Output&)) {
            const size_t at = count++;
            if (!outputs.data()) return;
            const Output empty{.frameId = frameId, .feedback = Record(index)};
            Output& output = outputs[at] = empty;
            output.status = Output::kDone;
            if ((this->*read)(index, output)) return;
            output = empty;  // the application learns that it has lost this one
            TracePoint(TraceCategory::Encoding);
        };
        if (HasFirst(index)) add(&DisplayEngine::ReadFirst);
        if (HasSecond(index)) {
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

void DisplayEngine::Retire(uint32_t frameId) {
    const uint32_t written = WrittenIndex();
    while (read_ != written && (frameId >= nextFrameId_ || !HasOutput(read_))) {
        if (frameId == nextFrameId_ && divided_ == frameId) {
            firstIsGone_ = true;  // the second output has the same number, and comes next
            divided_.reset();
            break;
        }
        nextFrameId_ += HasOutput(read_);
        firstIsGone_ = false;
        first_.joined.erase(read_);
        second_.joined.erase(read_);
        SetRead((read_ + 1) % records_);
    }
    std::erase_if(filled_, [&](const Filled& filled) { return filled.frameId < nextFrameId_; });
}

}  // namespace mmd::first
