#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "mmd/host_handle.h"
#include "platform/files.h"

namespace mmd {

/// Keeps a file with a record of each picture that a stream decodes, among them the time that it took. A
/// record begins with the picture's submission and is complete when the engine has reported on it. Complete
/// ones are written many at a time. Without a file nothing happens.
class DecodeStatsWriter {
public:
    struct Picture {
        uint32_t number = 0;
        uint32_t bitstreamBytes = 0;
        uint32_t streamHandle = 0;
    };

    /// Starts a new file in the log folder.
    explicit DecodeStatsWriter(uint32_t streamHandle);
    DecodeStatsWriter(const DecodeStatsWriter&) = delete;
    DecodeStatsWriter& operator=(const DecodeStatsWriter&) = delete;
    ~DecodeStatsWriter() { Write(); }

    void Begin(Ticket target, const Picture& picture);
    /// `feedback` is all that the engine says about the oldest picture that was begun for `target`.
    void Complete(Ticket target, std::span<const std::byte> feedback);

private:
    using Record = std::array<uint32_t, 38>;

    struct Entry {
        Ticket target = Ticket::None;  ///< `None`: the entry is free
        Record record{};
    };

    Entry* Find(Ticket target);
    void Keep(Record record);
    void Write();

    std::optional<platform::File> file_;
    std::array<Entry, 64> entries_;
    std::vector<Record> complete_;  ///< as they will stand in the file
    uint32_t key_;
};

}  // namespace mmd
