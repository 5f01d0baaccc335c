#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "platform/files.h"
#include "platform/sync.h"
#include "platform/timer.h"

namespace mmd {

/// Counts what the library does. Once a second the counts go into a table in the temporary folder, and begin
/// anew. Any thread may count.
class SoftwareCounters {
public:
    enum Counter : size_t { kSpare, kFrames, kPictures };

    /// Null when a file can't be made. With `listsEvents` each counter also gets a table of all its events.
    static std::unique_ptr<SoftwareCounters> Create(bool listsEvents);
    SoftwareCounters(const SoftwareCounters&) = delete;
    SoftwareCounters& operator=(const SoftwareCounters&) = delete;
    /// Writes the last row.
    ~SoftwareCounters();

    void Increment(Counter counter);

private:
    static constexpr size_t kCounters = 3;
    struct State {
        uint32_t count = 0;
        std::optional<platform::File> events;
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

/// The counters of the process, which all of its devices share.
class SharedCounters {
public:
    /// Makes them for the first user. They end with the last one.
    std::shared_ptr<SoftwareCounters> Get(bool listsEvents);

private:
    void Release();

    platform::Mutex lock_;
    std::unique_ptr<SoftwareCounters> counters_;
    uint32_t users_ = 0;
};

}  // namespace mmd
