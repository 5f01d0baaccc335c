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

/// Writes a file with statistics of a stream, in which each picture has a record with the size of its
/// bitstream and, from the engine's report, the time that decoding took. `Begin` starts the record when the
/// picture is submitted, and `Complete` adds the report. Complete records are collected, and written many at
/// a time. If the file can't be made, all functions do nothing.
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

    /// `target` identifies the surface that the picture is decoded into.
    void Begin(Ticket target, const Picture& picture);
    /// Completes the oldest record of `target` with the engine's report, a whole feedback buffer.
    void Complete(Ticket target, std::span<const std::byte> feedback);

private:
    /// The fields of `Picture`, then words of the engine's report. Tools expect this layout.
    using Record = std::array<uint32_t, 38>;

    /// A record that still lacks the engine's report.
    struct Entry {
        Ticket target = Ticket::None;  ///< `None`: the entry is free
        Record record{};
    };

    Entry* Find(Ticket target);
    void Keep(Record record);
    void Write();

    std::optional<platform::File> file_;
    std::array<Entry, 64> entries_;
    std::vector<Record> complete_;  ///< records for the file, scrambled, as tools expect them
    uint32_t key_;                  ///< scrambles the next word, by XOR
};

}  // namespace mmd
