#include "encode/newer/engine/encode_task.h"

#include <algorithm>

namespace mmd {
namespace {

bool HasData(const packet::ReportedPiece& piece) { return piece.hasData == 1 && piece.bytes != 0; }

/// Fills the end of a picture's data with an HEVC filler data unit (type 38), which decoders skip.
void WriteFiller(std::span<std::byte> unit) {
    // Start code and unit header.
    constexpr std::array<std::byte, 6> kBegin{{{}, {}, {}, std::byte{1}, std::byte{0x4C}, std::byte{1}}};
    std::ranges::fill(unit, std::byte{0xFF});
    std::ranges::copy(kBegin, unit.begin());
    unit.back() = std::byte{0x80};
}

}  // namespace

/// Resets the task, which may have been used before, and begins its packets. Until the engine has reported
/// about it, the task holds as much space in the rings as its results may take.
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

/// Whether the rings have space for this task's results beside those of the tasks that the engine has.
bool EncodeTask::MayDispatch(std::span<const std::unique_ptr<EncodeTask>> inFlight) const {
    uint64_t bytes = heldBytes_, records = heldRecords_;
    for (const std::unique_ptr<EncodeTask>& task : inFlight) {
        bytes += task->heldBytes_;
        records += task->heldRecords_;
    }
    // One report always stays free: a full ring would look empty.
    return bytes <= context_.rings.OutputBytes() && records < context_.rings.GetSizes().records;
}

bool EncodeTask::IsComplete() const { return !records_.empty() && records_.back().Piece().isLast == 1; }

/// Whether the engine is idle without a report about the task: hosts can drop commands silently.
bool EncodeTask::IsDropped() const {
    // Look for a report only after the engine is idle: it may come at the last moment.
    return context_.submitter.IsEngineIdle() && !context_.rings.Peek();
}

/// Takes the reports about this task that are in the ring, and finds out whether the engine has lost it.
void EncodeTask::Collect() {
    while (!isLost_ && !IsComplete()) {
        const std::optional<FeedbackRecord> record = context_.rings.Peek();
        if (!record) {
            isLost_ = IsDropped();
            if (!isLost_) return;
            break;
        }
        const uint32_t reportedTask = record->Piece().task;
        const auto isAfter = [reportedTask](uint32_t task) {
            return static_cast<int32_t>(reportedTask - task) > 0;
        };
        // The engine works in order: after a report about a later task, none will come about this one.
        isLost_ = isAfter(number_);
        // Leave that report to the later task, unless no task with its number was submitted: then the number
        // is wrong, and the report can only be about this task.
        if (!isLost_ || isAfter(context_.lastSent)) context_.rings.Take();
        // Drop reports about earlier tasks, which are forgotten, and more reports than were asked for.
        if (reportedTask == number_ && records_.size() < expectedRecords_) records_.push_back(*record);
    }
    // The task's reports are out of their ring. Their data stays in the other one until the application has
    // polled it.
    heldRecords_ = 0;
    heldBytes_ = 0;
    for (const FeedbackRecord& record : records_) {
        if (HasData(record.Piece())) heldBytes_ += record.Piece().bytes;
    }
}

/// The coded data that a report refers to.
std::span<std::byte> EncodeTask::DataOf(const packet::ReportedPiece& piece) {
    return HasData(piece) ? context_.rings.Piece(piece.start, piece.bytes, joined_) : std::span<std::byte>();
}

/// Gets the data and the values of a report for the application. False if the report's data would lie outside
/// the ring.
bool EncodeTask::ReadReport(const FeedbackRecord& record, EncodeOutput& output) {
    const PacketDialect& dialect = context_.dialect;
    const packet::ReportedPiece piece = record.Piece();
    std::span<std::byte> data = DataOf(piece);
    if (data.empty() && HasData(piece)) return false;
    // Engines write whole blocks: cut off the end that they report as unused. The decode engine may also want
    // the library to turn the last bytes into filler data.
    const auto cutOff = [&](uint32_t bytes) {
        data = data.first(data.size() - std::min<size_t>(bytes, data.size()));
    };
    if (dialect.IsDecodeEngine()) {
        const auto report = record.As<packet::DecodeReport>();
        cutOff(report.unusedBytes);
        constexpr uint32_t kSmallestFillerUnit = 8;
        const uint32_t filler = report.fillerBytes;
        if (report.filler == packet::DecodeReport::kWanted && filler >= kSmallestFillerUnit &&
            filler <= data.size()) {
            WriteFiller(data.last(filler));
        }
    } else {
        const auto report = record.As<packet::Report>();
        cutOff(report.unusedBytes);
        if (report.hasStatistics == 1) output.statistics = report.statistics;
    }

    output.data = data;
    // Reports through interface 106 don't say which one is the first.
    output.isFirst = !headerIsOut_ && (dialect.IsInterface106() ? nextRecord_ == 0 : piece.isFirst == 1);
    output.isLast = piece.isLast == 1;
    output.tag = EncodeOutput::kFromEngine;
    if (dialect.IsInterface106()) {
        const auto report = record.As<packet::Report106>();
        output.encodeTime = report.microseconds;
        output.isMode1 = report.mode == 1;
    }
    // The log of interface 106 has a line for each report, the others only for reports with data.
    if (context_.log && (dialect.IsInterface106() || !data.empty())) context_.log->Write(record);
    return true;
}

/// Gets the next piece of the task's output: first the library's headers, then the data of each report.
TaskProgress EncodeTask::PollOutput(EncodeOutput& output) {
    Collect();
    const bool hasData = std::ranges::any_of(records_, HasData, &FeedbackRecord::Piece);
    output = {
        .task = number_, .isSkipped = IsComplete() && !hasData, .isBroken = isBroken_, .picture = picture};
    // A lost task fails once the data that the engine had written before is out. The loss of a session's end
    // doesn't matter, nor that of a start which the session has marked as broken, as it knows of the loss.
    if (isLost_ && (nextRecord_ == records_.size() || !hasData)) {
        const bool matters = kind_ == Kind::Picture || (kind_ == Kind::Start && !isBroken_);
        return matters ? TaskProgress::Failed : TaskProgress::Done;
    }
    if (records_.empty()) return TaskProgress::Waiting;
    if (kind_ != Kind::Picture) return IsComplete() ? TaskProgress::Done : TaskProgress::Waiting;
    // Wait for data before the headers go out: a picture that rate control skips has none.
    if (!hasData && !output.isSkipped) return TaskProgress::Waiting;
    if (!headerIsOut_ && !header_.empty() && hasData) {
        headerIsOut_ = true;
        output.data = header_;
        output.isFirst = true;
        output.tag = context_.dialect.IsInterface106() ? EncodeOutput::kFromEngine : EncodeOutput::kHeaders;
        return TaskProgress::Output;
    }
    if (nextRecord_ == records_.size()) return IsComplete() ? TaskProgress::Done : TaskProgress::Waiting;
    if (!ReadReport(records_[nextRecord_], output)) return TaskProgress::Failed;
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
