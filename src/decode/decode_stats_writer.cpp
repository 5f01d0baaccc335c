#include "decode/decode_stats_writer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "decode/decode_caps.h"
#include "services/log_folder.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr size_t kRecordsOfAWrite = 21'600;  // six minutes of 60 pictures a second

/// Tools expect each word of the records to be combined (XOR) with a key, which grows by `kKeyStep` per word.
constexpr uint32_t kFirstKey = 0x9E3779B9, kKeyStep = 0x7F4A7C15;

/// Returns the word at an offset, or 0 past the end.
uint32_t ReadStatsWord(std::span<const std::byte> bytes, uint64_t offset) {
    uint32_t word = 0;
    if (offset + sizeof word <= bytes.size()) std::memcpy(&word, bytes.data() + offset, sizeof word);
    return word;
}

/// Finds an item by its type in a report that is a list of items: the last one, if engines should ever repeat
/// a type. Returns the report from that item on, or nothing if there is none.
std::span<const std::byte> FindFeedbackItem(std::span<const std::byte> report, uint32_t type) {
    // In bytes: where the report has the number of items, and where the directory begins. Each item has an
    // entry there, which begins with its type and its offset in the report.
    constexpr size_t kCount = 8, kDirectory = 28, kEntryBytes = 16;
    std::span<const std::byte> item;
    const auto count = static_cast<int32_t>(ReadStatsWord(report, kCount));
    for (int32_t i = 0; i < count; ++i) {
        const size_t entry = kDirectory + kEntryBytes * static_cast<size_t>(i);
        if (entry >= report.size()) break;
        const uint32_t offset = ReadStatsWord(report, entry + sizeof(uint32_t));
        if (ReadStatsWord(report, entry) == type && offset < report.size()) item = report.subspan(offset);
    }
    return item;
}

/// Successive words that are copied from the engine's report to a record.
struct CommonWords {
    size_t index;   ///< of the first word in the record
    size_t offset;  ///< of the first word in the report, or in an item of the report, in bytes
    size_t count;
};

void CopyWords(std::span<const std::byte> report, std::span<const CommonWords> parts,
               std::span<uint32_t> record) {
    for (const auto& [index, offset, count] : parts) {
        for (size_t i = 0; i < count; ++i) record[index + i] = ReadStatsWord(report, offset + 4 * i);
    }
}

/// Copies the engine's report, a block or a list of items, into a record. Only tools know all its words.
void TakeFeedback(std::span<const std::byte> feedback, std::span<uint32_t> record) {
    // Indices in the record. Words 3 to 5 are the picture's feedback number, the time for decoding, and that
    // time with the overhead. Words 24 and 25 stay 0. Both forms of the report have all others up to 35.
    constexpr size_t kNumber = 3, kTimes = 4, kMore = 26, kLast = 35, kExtra = 36;
    constexpr CommonWords kInBlock[] = {{.index = kNumber, .offset = 4, .count = 1},
                                        {.index = kTimes, .offset = 20, .count = 20},
                                        {.index = kMore, .offset = 100, .count = 10}};
    // A list of items has some words in its header, and others in two of the items.
    constexpr CommonWords kNumberInHeader[] = {{.index = kNumber, .offset = 12, .count = 1}};
    constexpr CommonWords kLastInHeader[] = {{.index = kLast, .offset = 24, .count = 1}};
    constexpr CommonWords kInTimesItem[] = {{.index = kTimes, .offset = 4, .count = 20},
                                            {.index = kMore, .offset = 84, .count = 9}};
    constexpr CommonWords kInExtraItem[] = {{.index = kExtra, .offset = 4, .count = 2}};
    constexpr uint32_t kItemsMark = 44;  // the first word of a list of items
    if (ReadStatsWord(feedback, 0) != kItemsMark) return CopyWords(feedback, kInBlock, record);

    CopyWords(feedback, kNumberInHeader, record);
    const std::span<const std::byte> times = FindFeedbackItem(feedback, kFeedbackTimes);
    if (times.empty()) return;
    CopyWords(times, kInTimesItem, record);
    CopyWords(feedback, kLastInHeader, record);
    const std::span<const std::byte> extra = FindFeedbackItem(feedback, kFeedbackExtra);
    if (!extra.empty()) CopyWords(extra, kInExtraItem, record);
}

}  // namespace

DecodeStatsWriter::DecodeStatsWriter(uint32_t streamHandle) : key_(kFirstKey) {
    complete_.reserve(kRecordsOfAWrite);
    std::array<char, 32> name;
    std::snprintf(name.data(), name.size(), "/WimStats.%08X.bin", streamHandle);
    file_ = platform::File::Open(GetLogFolder() + name.data(), platform::Mode::Create);
    // Tools expect "STAT", two numbers whose meaning isn't known, and zeros.
    constexpr std::array<uint32_t, 8> kHeader{'S' | 'T' << 8 | 'A' << 16 | 'T' << 24, 8, 0x3FFFFFFF};
    if (file_) file_->Write(std::as_bytes(std::span(kHeader)));
}

/// Returns the target's first entry, or null. If the target got several pictures, that is for the oldest one.
DecodeStatsWriter::Entry* DecodeStatsWriter::Find(Ticket target) {
    const auto entry = std::ranges::find(entries_, target, &Entry::target);
    return entry == entries_.end() ? nullptr : &*entry;
}

/// Uses a free entry after that of the target's oldest picture, so that `Find` still returns the oldest. If
/// the target has no entry, the search begins after entry 0. That one is used if the search finds none.
void DecodeStatsWriter::Begin(Ticket target, const Picture& picture) {
    if (!file_) return;
    if (target == Ticket::None) return TraceFailure(TraceCategory::Decoding);
    const Entry* const oldest = Find(target);
    const auto after = entries_.begin() + (oldest ? oldest - entries_.data() : 0) + 1;
    const auto free = std::ranges::find(after, entries_.end(), Ticket::None, &Entry::target);
    if (free == entries_.end()) {
        // No later entry is free: use the first one, without the picture's values.
        entries_[0] = {target, {}};
    } else {
        *free = {target, {picture.number, picture.bitstreamBytes, picture.streamHandle}};
    }
}

void DecodeStatsWriter::Complete(Ticket target, std::span<const std::byte> feedback) {
    if (!file_) return;
    if (target == Ticket::None) return TraceFailure(TraceCategory::Decoding);
    Entry* const entry = Find(target);
    if (!entry) return;
    TakeFeedback(feedback, entry->record);
    Keep(entry->record);
    entry->target = Ticket::None;
}

/// Scrambles a complete record, and keeps it until enough are there for a write.
void DecodeStatsWriter::Keep(Record record) {
    for (uint32_t& word : record) {
        word ^= key_;
        key_ += kKeyStep;
    }
    complete_.push_back(record);
    if (complete_.size() == kRecordsOfAWrite) Write();
}

void DecodeStatsWriter::Write() {
    if (file_ && !complete_.empty()) file_->Write(std::as_bytes(std::span(complete_)));
    complete_.clear();
}

}  // namespace mmd
