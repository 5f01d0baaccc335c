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

/// The words of all records are scrambled by a key, which grows by `kKeyStep` from word to word.
constexpr uint32_t kFirstKey = 0x9E3779B9, kKeyStep = 0x7F4A7C15;

/// Returns the word at an offset, or 0 past the end.
uint32_t ReadStatsWord(std::span<const std::byte> bytes, uint64_t offset) {
    uint32_t word = 0;
    if (offset + sizeof word <= bytes.size()) std::memcpy(&word, bytes.data() + offset, sizeof word);
    return word;
}

/// Returns a report, which is a list of items, from the last item of a type on; nothing without one.
std::span<const std::byte> FindFeedbackItem(std::span<const std::byte> block, uint32_t type) {
    // Offsets of the number of items, and of the directory with the type and the offset of each.
    constexpr size_t kCount = 8, kDirectory = 28, kEntryBytes = 16;
    std::span<const std::byte> item;
    const auto count = static_cast<int32_t>(ReadStatsWord(block, kCount));
    for (int32_t i = 0; i < count; ++i) {
        const size_t entry = kDirectory + kEntryBytes * static_cast<size_t>(i);
        if (entry >= block.size()) break;
        const uint32_t offset = ReadStatsWord(block, entry + 4);
        if (ReadStatsWord(block, entry) == type && offset < block.size()) item = block.subspan(offset);
    }
    return item;
}

/// Words of the engine's report that a record has, too.
struct CommonWords {
    size_t index;   ///< of the first one in the record
    size_t offset;  ///< its offset in the report, or in an item of that, in bytes
    size_t count;
};

void CopyWords(std::span<const std::byte> report, std::span<const CommonWords> parts,
               std::span<uint32_t> record) {
    for (const auto& [index, offset, count] : parts) {
        for (size_t i = 0; i < count; ++i) record[index + i] = ReadStatsWord(report, offset + 4 * i);
    }
}

/// Copies the engine's report into a record. Word 3 is the picture's feedback number, word 4 the time that
/// decoding took, and word 5 that time with the engine's overhead; tools know the others.
void TakeFeedback(std::span<const std::byte> feedback, std::span<uint32_t> record) {
    // Index in the record, offset in the report and count, if the report is a block ...
    constexpr CommonWords kInBlock[] = {{3, 4, 1}, {4, 20, 20}, {26, 100, 10}};
    // ... or a list of items: from its header, and from two of the items.
    constexpr CommonWords kFeedbackNumber[] = {{3, 12, 1}}, kInHeader[] = {{35, 24, 1}};
    constexpr CommonWords kInTimes[] = {{4, 4, 20}, {26, 84, 9}}, kInExtra[] = {{36, 4, 2}};
    constexpr uint32_t kItemsMark = 44;  // what a list of items begins with
    if (ReadStatsWord(feedback, 0) != kItemsMark) return CopyWords(feedback, kInBlock, record);

    CopyWords(feedback, kFeedbackNumber, record);
    const std::span<const std::byte> times = FindFeedbackItem(feedback, kFeedbackTimes);
    if (times.empty()) return;
    CopyWords(times, kInTimes, record);
    CopyWords(feedback, kInHeader, record);
    const std::span<const std::byte> extra = FindFeedbackItem(feedback, kFeedbackExtra);
    if (!extra.empty()) CopyWords(extra, kInExtra, record);
}

}  // namespace

DecodeStatsWriter::DecodeStatsWriter(uint32_t streamHandle) : key_(kFirstKey) {
    complete_.reserve(kRecordsOfAWrite);
    std::array<char, 32> name;
    std::snprintf(name.data(), name.size(), "/WimStats.%08X.bin", streamHandle);
    file_ = platform::File::Open(GetLogFolder() + name.data(), platform::Mode::Create);
    // A mark, and two numbers that tools expect. What these mean isn't known.
    constexpr std::array<uint32_t, 8> kHeader{'S' | 'T' << 8 | 'A' << 16 | 'T' << 24, 8, 0x3FFFFFFF};
    if (file_) file_->Write(std::as_bytes(std::span(kHeader)));
}

DecodeStatsWriter::Entry* DecodeStatsWriter::Find(Ticket target) {
    const auto entry = std::ranges::find(entries_, target, &Entry::target);
    return entry == entries_.end() ? nullptr : &*entry;
}

/// Uses the first free entry after the oldest one for the same target, so that `Find` gets that one first.
void DecodeStatsWriter::Begin(Ticket target, const Picture& picture) {
    if (!file_) return;
    if (target == Ticket::None) return TracePoint(TraceCategory::Decoding);
    const Entry* const earliest = Find(target);
    const auto behind = entries_.begin() + (earliest ? earliest - entries_.data() : 0) + 1;
    const auto free = std::ranges::find(behind, entries_.end(), Ticket::None, &Entry::target);
    if (free == entries_.end()) {
        // The table is full: overwrite the first entry. Why it gets no values of the picture isn't known.
        entries_[0] = {target, {}};
    } else {
        *free = {target, {picture.number, picture.bitstreamBytes, picture.streamHandle}};
    }
}

void DecodeStatsWriter::Complete(Ticket target, std::span<const std::byte> feedback) {
    if (!file_) return;
    if (target == Ticket::None) return TracePoint(TraceCategory::Decoding);
    Entry* const entry = Find(target);
    if (!entry) return;
    TakeFeedback(feedback, entry->record);
    Keep(entry->record);
    entry->target = Ticket::None;
}

/// Scrambles a complete record and keeps it for the file.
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
