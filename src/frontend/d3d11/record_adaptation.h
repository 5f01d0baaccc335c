#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstring>

namespace mmd {

// A host may know an older or newer form of a record, with another size. These classes convert it to the
// library's form and back. Each record begins with its `size`.

/// A record whose fields are all 0, except its size.
template <typename Record>
Record ZeroedRecord() {
    auto record = std::bit_cast<Record>(std::array<std::byte, sizeof(Record)>{});
    record.size = sizeof(Record);
    return record;
}

/// A record from the host: the host's own if the sizes agree, else a copy whose missing fields are 0.
template <typename Record>
class VersionedInput {
public:
    explicit VersionedInput(const Record& record) : record_(&record) {
        if (record.size == sizeof(Record)) return;
        copy_ = ZeroedRecord<Record>();
        std::memcpy(static_cast<void*>(&copy_), &record, std::min<size_t>(record.size, sizeof(Record)));
        copy_.size = sizeof(Record);
        record_ = &copy_;
    }
    VersionedInput(const VersionedInput&) = delete;
    VersionedInput& operator=(const VersionedInput&) = delete;

    const Record& operator*() const { return *record_; }
    const Record* operator->() const { return record_; }

private:
    const Record* record_;
    Record copy_;
};

/// A record that the library fills in for the host. If the sizes differ, the destructor copies as much as
/// fits into the host's record, which keeps its size. What else it held is then lost: the copy begins with
/// zeros.
template <typename Record>
class VersionedOutput {
public:
    explicit VersionedOutput(Record& record) : host_(record), record_(&record) {
        if (record.size == sizeof(Record)) return;
        copy_ = ZeroedRecord<Record>();
        record_ = &copy_;
    }
    VersionedOutput(const VersionedOutput&) = delete;
    VersionedOutput& operator=(const VersionedOutput&) = delete;
    ~VersionedOutput() {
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
