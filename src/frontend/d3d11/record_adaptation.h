#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstring>

namespace mmd {

// The host may know an older or a newer form of a record, which then has another size. The library always
// works with its own form.

template <typename Record>
Record ZeroedRecord() {
    auto record = std::bit_cast<Record>(std::array<std::byte, sizeof(Record)>{});
    record.size = sizeof(Record);
    return record;
}

/// A record from the host: its own where the sizes agree, else a copy whose new fields are 0.
template <typename Record>
class AdaptedInput {
public:
    explicit AdaptedInput(const Record& record) : record_(&record) {
        if (record.size == sizeof(Record)) return;
        copy_ = ZeroedRecord<Record>();
        std::memcpy(static_cast<void*>(&copy_), &record, std::min<size_t>(record.size, sizeof(Record)));
        copy_.size = sizeof(Record);
        record_ = &copy_;
    }
    AdaptedInput(const AdaptedInput&) = delete;
    AdaptedInput& operator=(const AdaptedInput&) = delete;

    const Record& operator*() const { return *record_; }
    const Record* operator->() const { return record_; }

private:
    const Record* record_;
    Record copy_;
};

/// A record for the host. In the end it gets as much of it as it knows, and keeps its own size word.
template <typename Record>
class AdaptedOutput {
public:
    explicit AdaptedOutput(Record& record) : host_(record), record_(&record) {
        if (record.size == sizeof(Record)) return;
        copy_ = ZeroedRecord<Record>();
        record_ = &copy_;
    }
    AdaptedOutput(const AdaptedOutput&) = delete;
    AdaptedOutput& operator=(const AdaptedOutput&) = delete;
    ~AdaptedOutput() {
        if (record_ == &host_) return;
        copy_.size = host_.size;
        std::memcpy(static_cast<void*>(&host_), &copy_, std::min<size_t>(host_.size, sizeof(Record)));
    }

    Record& operator*() const { return *record_; }
    Record* operator->() const { return record_; }

private:
    Record& host_;
    Record* record_;
    Record copy_;
};

}  // namespace mmd
