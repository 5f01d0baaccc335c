#include "encode/newer/engine/encode_task.h"

#include <algorithm>
#include <mutex>

#include "gpu/surface_lock.h"

namespace mmd {
namespace {

// Words of a report whose place depends on the engine.
constexpr size_t kFillerMode = 7, kFillerBytes = 8;  // of the decode engine
constexpr size_t kKelUnusedBytes = 8, kDecodeUnusedBytes = 9;
constexpr size_t kHasStatistics = 9, kStatistics = 10;
constexpr size_t kEncodeTime = 78, kMode = 79;

bool HasData(const FeedbackRecord& record) {
    return record[FeedbackRecord::kHasData] == 1 && record[FeedbackRecord::kBytes] != 0;
}

/// Ends a piece with a unit of HEVC that means nothing.
void WriteFiller(std::span<std::byte> unit) {
    constexpr std::array<std::byte, 6> kBegin{{{}, {}, {}, std::byte{1}, std::byte{0x4C}, std::byte{1}}};
    std::ranges::fill(unit, std::byte{0xFF});
    std::ranges::copy(kBegin, unit.begin());
    unit.back() = std::byte{0x80};
}

}  // namespace

Status EncodeTask::Prepare(uint32_t number, Kind kind) {
    const EncodeRings::Sizes& sizes = context_.rings.GetSizes();
    const bool isPicture = kind == Kind::Picture;
    kind_ = kind;
    number_ = number;
    picture = {};
    header_.clear();
    headerIsOut_ = false;
    expectedRecords_ = heldRecords_ = isPicture ? sizes.recordsPerPicture : 1;
    heldBytes_ = isPicture ? sizes.pictureBytes : 0;
    records_.clear();
    records_.reserve(expectedRecords_);
    nextRecord_ = 0;
    isLost_ = false;
    packets_.Begin({.sessionBuffer = context_.sessionBuffer.MainPlane(),
                    .streamId = context_.streamId,
                    .task = number,
                    .records = expectedRecords_});
    return packets_.Result();
}

bool EncodeTask::MayDispatch(std::span<const std::unique_ptr<EncodeTask>> inFlight) const {
    uint64_t bytes = heldBytes_, records = heldRecords_;
    for (const std::unique_ptr<EncodeTask>& task : inFlight) {
        bytes += task->heldBytes_;
        records += task->heldRecords_;
    }
    // A full ring of reports would look empty.
    return bytes <= context_.rings.OutputBytes() && records < context_.rings.GetSizes().records;
}

bool EncodeTask::IsComplete() const {
    return !records_.empty() && records_.back()[FeedbackRecord::kIsLast] == 1;
}

bool EncodeTask::Context::IsEngineIdle() const {
    constexpr uint32_t kAsks = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    const std::scoped_lock lock(sessionBufferLock);
    return SurfaceLock(sessionBuffer, kAsks).Result() == Status::Ok;
}

bool EncodeTask::IsDropped() const {
    // The report may have come just before the engine was done.
    return context_.IsEngineIdle() && !context_.rings.Peek();
}

void EncodeTask::Collect() {
    while (!isLost_ && !IsComplete()) {
        const std::optional<FeedbackRecord> record = context_.rings.Peek();
        if (!record && !IsDropped()) return;
        const auto age = record ? static_cast<int32_t>((*record)[FeedbackRecord::kTask] - number_) : 1;
        // The engine works in order: nothing more will come about this one.
        isLost_ = age > 0;
        if (isLost_) {
            // A report about a task that there never was can only be this one's.
            const bool isWrong =
                record && static_cast<int32_t>((*record)[FeedbackRecord::kTask] - context_.lastSent) > 0;
            if (isWrong) context_.rings.Take();
            break;
        }
        context_.rings.Take();
        // Reports about forgotten tasks, and more than were asked for, only stand in the way.
        if (age == 0 && records_.size() < expectedRecords_) records_.push_back(*record);
    }
    heldRecords_ = 0;
    heldBytes_ = 0;
    for (const FeedbackRecord& record : records_) {
        if (HasData(record)) heldBytes_ += record[FeedbackRecord::kBytes];
    }
}

std::span<std::byte> EncodeTask::PieceOf(const FeedbackRecord& record) {
    if (!HasData(record)) return {};
    return context_.rings.Piece(record[FeedbackRecord::kOffset], record[FeedbackRecord::kBytes], joined_);
}

TaskProgress EncodeTask::PollOutput(EncodeOutput& output) {
    Collect();
    const bool hasData = std::ranges::any_of(records_, HasData);
    output = {.task = number_, .isLeftOut = IsComplete() && !hasData, .picture = picture};
    if (isLost_ && (nextRecord_ == records_.size() || !hasData))
        return kind_ == Kind::End ? TaskProgress::Done : TaskProgress::Failed;
    if (records_.empty()) return TaskProgress::Waiting;
    if (kind_ != Kind::Picture) return IsComplete() ? TaskProgress::Done : TaskProgress::Waiting;
    // Headers of pictures that are left out would stand alone.
    if (!hasData && !output.isLeftOut) return TaskProgress::Waiting;
    const PacketDialect& dialect = context_.dialect;
    const bool isInterface106 = dialect.Engine() == PacketEngine::Interface106;
    if (!headerIsOut_ && !header_.empty() && hasData) {
        headerIsOut_ = true;
        output.data = header_;
        output.isFirst = true;
        output.tag = isInterface106 ? 1 : 0;
        return TaskProgress::Output;
    }
    if (nextRecord_ == records_.size()) return IsComplete() ? TaskProgress::Done : TaskProgress::Waiting;

    const FeedbackRecord& record = records_[nextRecord_];
    std::span<std::byte> piece = PieceOf(record);
    if (piece.empty() && HasData(record)) return TaskProgress::Failed;  // such a place the ring doesn't have
    const uint32_t unused = record[dialect.IsDecodeEngine() ? kDecodeUnusedBytes : kKelUnusedBytes];
    piece = piece.first(piece.size() - std::min<size_t>(unused, piece.size()));
    if (dialect.IsDecodeEngine()) {
        constexpr uint32_t kHasFiller = 2, kLeastFiller = 8;
        const uint32_t filler = record[kFillerBytes];
        if (record[kFillerMode] == kHasFiller && filler >= kLeastFiller && filler <= piece.size()) {
            WriteFiller(piece.last(filler));
        }
    }
    output.data = piece;
    output.isFirst =
        !headerIsOut_ && (isInterface106 ? nextRecord_ == 0 : record[FeedbackRecord::kIsFirst] == 1);
    output.isLast = record[FeedbackRecord::kIsLast] == 1;
    output.tag = 1;
    if (!dialect.IsDecodeEngine() && record[kHasStatistics] == 1) {
        output.statistics = {record[kStatistics], record[kStatistics + 1]};
    }
    if (isInterface106) {
        output.encodeTime = record[kEncodeTime];
        output.mode = record[kMode] == 1;
    }
    if (context_.log && (isInterface106 || !piece.empty())) context_.log->Write(record);
    ++nextRecord_;
    return TaskProgress::Output;
}

bool EncodeTask::IsIdle() {
    Collect();
    return isLost_ || IsComplete();
}

void EncodeTask::GiveUp() {
    isLost_ = true;
    heldBytes_ = heldRecords_ = 0;
}

void EncodeTask::Release() {
    copies.clear();
    inPlace.clear();
    input = nullptr;
    isConverted = false;
}

}  // namespace mmd
