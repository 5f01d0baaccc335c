#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "platform/files.h"
#include "platform/sync.h"
#include "platform/timer.h"

namespace mmd {

/// Counts what the library does. Once a second, the counts are written to a table in the temporary folder,
/// and start from 0 again. Any thread may count.
class SoftwareCounters {
public:
    /// Frames of video processors, and pictures for decoders. `kSpare` never counts; its table is empty.
    enum Counter : size_t { kSpare, kFrames, kPictures };

    /// Returns null if a file can't be created. With `listsEvents`, each counter also gets a table of all its
    /// events.
    static std::unique_ptr<SoftwareCounters> Create(bool listsEvents);
    SoftwareCounters(const SoftwareCounters&) = delete;
    SoftwareCounters& operator=(const SoftwareCounters&) = delete;
    /// Writes the last row.
    ~SoftwareCounters();

    void Increment(Counter counter);

private:
    static constexpr size_t kCounters = 3;
    struct State {
        uint32_t count = 0;                    ///< since the last row
        std::optional<platform::File> events;  ///< the counter's own table
    };

    SoftwareCounters();

    bool OpenFiles(bool listsEvents);
    void WriteRow();
    double Seconds() const;

    const int64_t start_;
    platform::Mutex lock_;  ///< guards the two below
    std::array<State, kCounters> states_;
    std::optional<platform::File> table_;
    std::unique_ptr<platform::Timer> timer_;
};

/// The counters that all devices of the process share.
class SharedCounters {
public:
    /// Returns the counters, which are created for the first user and destroyed with the last one. Null if
    /// that fails.
    std::shared_ptr<SoftwareCounters> Get(bool listsEvents);

private:
    void Release();

    platform::Mutex lock_;
    std::unique_ptr<SoftwareCounters> counters_;
    uint32_t users_ = 0;
};

}  // namespace mmd
