#include "decode/feedback_queue.h"

#include <algorithm>
#include <cstring>

#include "decode/decode_stats_writer.h"
#include "gpu/gpu_hang_watch.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"

namespace mmd {
namespace {

struct FeedbackItem {
    uint32_t type;
    uint32_t bytes;
};
/// In the order that the engine expects. The library uses only items whose type has a name.
constexpr FeedbackItem kItems[] = {{kFeedbackTimes, 140},
                                   {kFeedbackExtra, 12},
                                   {2, 8800},
                                   {3, 65536},
                                   {4, 1024},
                                   {5, 4192},
                                   {6, 36},
                                   {kFeedbackLog, 512},
                                   {8, 1072}};

// Blocks begin with their size. Only the small one has the log level, at this offset in bytes.
constexpr uint32_t kLargeBytes = 131072, kSmallBytes = 2048;
constexpr size_t kSmallLogLevel = 184;
// A list of items begins with a header and a directory, which has an entry for each item. A gap follows, then
// the items. These are the sizes in bytes.
constexpr uint32_t kFeedbackHeader = 28, kFeedbackEntry = 16, kFeedbackGap = 16;
constexpr uint32_t kFeedbackMark = 44;  // the header's first word, which distinguishes lists from blocks

void Put(std::vector<std::byte>& bytes, size_t offset, std::initializer_list<uint32_t> words) {
    std::memcpy(&bytes[offset], words.begin(), words.size() * sizeof(uint32_t));
}

}  // namespace

FeedbackLayout::FeedbackLayout(const DecodeCaps& caps) {
    if (caps.Has(DecodeFeature::LargeFeedback)) {
        template_.resize(kLargeBytes);
        Put(template_, 0, {kLargeBytes});
        return;
    }
    if (!caps.Has(DecodeFeature::ItemFeedback)) {
        template_.resize(kSmallBytes);
        Put(template_, 0, {kSmallBytes});
        logLevel_ = kSmallLogLevel;
        return;
    }
    // Make a list with an empty item for each type that the engine reports on this GPU.
    report_ = kReportInItems;
    const auto isReported = [&](const FeedbackItem& item) { return caps.HasFeedbackItem(item.type); };
    const auto count = static_cast<uint32_t>(std::ranges::count_if(kItems, isReported));
    template_.resize(kFeedbackHeader + kFeedbackEntry * count + kFeedbackGap);
    size_t entry = kFeedbackHeader;
    for (const FeedbackItem& item : kItems) {
        if (!isReported(item)) continue;
        const auto offset = static_cast<uint32_t>(template_.size());
        template_.resize(offset + item.bytes);
        Put(template_, entry, {item.type, offset, item.bytes, 0});
        if (item.type == kFeedbackLog) logLevel_ = offset;  // the log's first word asks for a level
        entry += kFeedbackEntry;
    }
    Put(template_, 0, {kFeedbackMark, static_cast<uint32_t>(template_.size()), count});
}

void FeedbackLayout::SetLogLevel(uint32_t level) {
    constexpr uint32_t kHighestLevel = 4;
    if (logLevel_ != 0) Put(template_, logLevel_, {std::min(level, kHighestLevel)});
}

void FeedbackLayout::RequestStatistics() {
    constexpr size_t kStatisticsSwitch = 16;  // offset in blocks of either size, in bytes
    if (report_ == kReportInBlock) Put(template_, kStatisticsSwitch, {1});
}

PictureReport FeedbackLayout::Read(std::span<const std::byte> feedback) const {
    std::array<uint32_t, 3> words;
    std::memcpy(words.data(), feedback.subspan(report_, sizeof words).data(), sizeof words);
    return {.feedbackNumber = words[0], .status = words[1], .affectedBlocks = words[2]};
}

FeedbackQueue::FeedbackQueue(const DecodeEnvironment& environment)
    : environment_(environment), layout_(environment.caps) {}

Status FeedbackQueue::Create(uint32_t length) {
    Release();
    std::vector<Slot> slots(length);
    for (Slot& slot : slots) {
        const Status status = AllocateDecodeBuffer(environment_, Request(), slot.buffer);
        if (status != Status::Ok) return status;
    }
    slots_ = std::move(slots);
    return Status::Ok;
}

void FeedbackQueue::Release() {
    slots_.clear();
    first_ = 0;
    count_ = 0;
    open_ = false;
}

bool FeedbackQueue::HoldsTarget(Ticket target) const {
    for (size_t i = 0; i < count_; ++i) {
        if (slots_[IndexOf(i)].picture.target == target) return true;
    }
    return false;
}

Status FeedbackQueue::TakeOldest(bool wait, Picture& picture, PictureReport& report) {
    if (IsEmpty()) return Status::Failed;
    OwnedSurface& buffer = slots_[first_].buffer;
    // `LockDecodeBuffer` notices if the engine hangs. After it has waited, the second lock succeeds at once.
    if (wait) {
        const Status status = LockDecodeBuffer(environment_, Request(), buffer);
        if (status != Status::Ok) return status;
        buffer->Unlock();
    }
    const SurfaceLock lock(*buffer,
                           VideoSurface::kDoNotFlush | (wait ? 0 : uint32_t{VideoSurface::kDoNotWait}));
    if (lock.Result() != Status::Ok) return lock.Result();
    const std::span<const std::byte> feedback = lock.Bytes().first(layout_.Template().size());
    report = layout_.Read(feedback);
    if (statistics_) statistics_->Complete(slots_[first_].picture.target, feedback);
    picture = slots_[first_].picture;
    DropOldest();
    return Status::Ok;
}

void FeedbackQueue::DropOldest() {
    if (IsEmpty()) return;
    first_ = IndexOf(1);
    --count_;
}

Status FeedbackQueue::Open() {
    if (IsFull()) return Status::Failed;
    if (open_) return Status::Ok;
    const Status status = LockDecodeBuffer(environment_, Request(), slots_[IndexOf(count_)].buffer);
    open_ = status == Status::Ok;
    return status;
}

Status FeedbackQueue::Push(const Picture& picture, uint32_t logLevel) {
    if (!open_) return Status::Failed;
    Slot& slot = slots_[IndexOf(count_)];
    layout_.SetLogLevel(logLevel);
    CopyToBuffer(environment_, slot.buffer->MainPlane()->cpuAddress, layout_.Template());
    if (const Status status = slot.buffer->Unlock(); status != Status::Ok) return status;
    open_ = false;
    slot.picture = picture;
    ++count_;
    return Status::Ok;
}

VideoSurface* FeedbackQueue::NewestBuffer() const {
    return IsEmpty() ? nullptr : slots_[IndexOf(count_ - 1)].buffer.get();
}

void FeedbackQueue::SetStatistics(DecodeStatsWriter* statistics) {
    statistics_ = statistics;
    if (statistics) layout_.RequestStatistics();
}

void FeedbackQueue::FlushStatistics(DecodeStatsWriter& statistics) {
    for (size_t i = 0; i < count_; ++i) {
        const Slot& slot = slots_[IndexOf(i)];
        // Wait for the engine, unless it is known to hang.
        const SurfaceLock lock(*slot.buffer,
                               environment_.device.Get<GpuHangWatch>().LockFlags(SyncSide::VideoEngines));
        if (lock.Result() != Status::Ok) return;
        statistics.Complete(slot.picture.target, lock.Bytes().first(layout_.Template().size()));
    }
}

void FeedbackQueue::DropNewest() {
    if (!IsEmpty()) --count_;
}

}  // namespace mmd
