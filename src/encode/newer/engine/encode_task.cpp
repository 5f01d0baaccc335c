#include "encode/newer/engine/encode_task.h"

#include <algorithm>
#include <mutex>

namespace mmd {
namespace {

bool HasData(const packet::ReportedPiece& piece) { return piece.hasData == 1 && piece.bytes != 0; }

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
    isLost_ = isBroken_ = false;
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

bool EncodeTask::IsComplete() const { return !records_.empty() && records_.back().Piece().isLast == 1; }

bool EncodeTask::IsDropped() const {
    // The report may have come just before the engine was done.
    return context_.submitter.IsEngineIdle() && !context_.rings.Peek();
}

void EncodeTask::Collect() {
    while (!isLost_ && !IsComplete()) {
        const std::optional<FeedbackRecord> record = context_.rings.Peek();
        if (!record && !IsDropped()) return;
        const auto age = record ? static_cast<int32_t>(record->Piece().task - number_) : 1;
        // The engine works in order: nothing more will come about this one.
        isLost_ = age > 0;
        if (isLost_) {
            // A report about a task that there never was can only be this one's.
            const bool isWrong = record && static_cast<int32_t>(record->Piece().task - context_.lastSent) > 0;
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
        if (HasData(record.Piece())) heldBytes_ += record.Piece().bytes;
    }
}

std::span<std::byte> EncodeTask::DataOf(const packet::ReportedPiece& piece) {
    return HasData(piece) ? context_.rings.Piece(piece.start, piece.bytes, joined_) : std::span<std::byte>();
}

TaskProgress EncodeTask::PollOutput(EncodeOutput& output) {
    Collect();
    const bool hasData = std::ranges::any_of(records_, HasData, &FeedbackRecord::Piece);
    output = {
        .task = number_, .isLeftOut = IsComplete() && !hasData, .isBroken = isBroken_, .picture = picture};
    if (isLost_ && (nextRecord_ == records_.size() || !hasData)) {
        const bool isNews = kind_ == Kind::Picture || (kind_ == Kind::Start && !isBroken_);
        return isNews ? TaskProgress::Failed : TaskProgress::Done;
    }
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
    const packet::ReportedPiece piece = record.Piece();
    std::span<std::byte> data = DataOf(piece);
    if (data.empty() && HasData(piece)) return TaskProgress::Failed;  // such a place the ring doesn't have
    const auto leaveOut = [&](uint32_t bytes) {
        data = data.first(data.size() - std::min<size_t>(bytes, data.size()));
    };
    if (dialect.IsDecodeEngine()) {
        const auto report = record.As<packet::DecodeReport>();
        leaveOut(report.unusedBytes);
        constexpr uint32_t kLeastFiller = 8;
        const uint32_t filler = report.fillerBytes;
        if (report.filler == packet::DecodeReport::kWanted && filler >= kLeastFiller &&
            filler <= data.size()) {
            WriteFiller(data.last(filler));
        }
    } else {
        const auto report = record.As<packet::Report>();
        leaveOut(report.unusedBytes);
        if (report.hasStatistics == 1) output.statistics = report.statistics;
    }
    output.data = data;
    output.isFirst = !headerIsOut_ && (isInterface106 ? nextRecord_ == 0 : piece.isFirst == 1);
    output.isLast = piece.isLast == 1;
    output.tag = 1;
    if (isInterface106) {
        const auto report = record.As<packet::Report106>();
        output.encodeTime = report.microseconds;
        output.mode = report.mode == 1;
    }
    if (context_.log && (isInterface106 || !data.empty())) context_.log->Write(record);
    ++nextRecord_;
    return TaskProgress::Output;
}

bool EncodeTask::IsIdle() {
    Collect();
    return isLost_ || IsComplete();
}

void EncodeTask::GiveUp() {
    isLost_ = isBroken_ = true;
    heldBytes_ = heldRecords_ = 0;
}

void EncodeTask::Release() {
    copies.clear();
    inPlace.clear();
    input = nullptr;
    isConverted = false;
}

}  // namespace mmd
