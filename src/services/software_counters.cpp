#include "services/software_counters.h"

#include <charconv>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "platform/clock.h"

namespace mmd {
namespace {

constexpr std::array<std::string_view, 3> kNames{"Spare", "Frames", "Pictures"};
constexpr platform::ms kPeriod{1000};

/// A row of a table: a time, and then counts. Numbers look the same in all languages of the system.
class Row {
public:
    explicit Row(double seconds) {
        constexpr int kDecimals = 6;
        end_ = std::to_chars(end_, text_.end(), seconds, std::chars_format::fixed, kDecimals).ptr;
    }
    void Add(uint32_t count) {
        *end_++ = ',';
        end_ = std::to_chars(end_, text_.end(), count).ptr;
    }
    void WriteTo(platform::File& file) {
        *end_++ = '\r';
        *end_++ = '\n';
        file.Write(std::as_bytes(std::span(text_.begin(), end_)));
    }

private:
    std::array<char, 64> text_;
    char* end_ = text_.begin();
};

/// Creates a file for a table in the temporary folder, with a first line that names the columns.
std::optional<platform::File> CreateTable(const std::string& name, std::string heading) {
    auto file =
        platform::File::Open(platform::PathOf(platform::Place::Temporary) + name, platform::Mode::Create);
    heading = "Timestamp" + heading + "\r\n";
    if (file) file->Write(std::as_bytes(std::span(heading)));
    return file;
}

}  // namespace

SoftwareCounters::SoftwareCounters() : start_(platform::Ticks()) {}

/// Opens the tables, and starts a timer that writes a row each second.
std::unique_ptr<SoftwareCounters> SoftwareCounters::Create(bool listsEvents) {
    std::unique_ptr<SoftwareCounters> counters(new SoftwareCounters);
    if (!counters->OpenFiles(listsEvents)) return nullptr;
    auto timer = std::make_unique<platform::Timer>([counters = counters.get()] { counters->WriteRow(); });
    if (!timer->Start(kPeriod, kPeriod)) return nullptr;
    counters->timer_ = std::move(timer);
    return counters;
}

SoftwareCounters::~SoftwareCounters() {
    timer_.reset();
    WriteRow();
}

/// Creates the table of all counters and, with `listsEvents`, one for each.
bool SoftwareCounters::OpenFiles(bool listsEvents) {
    for (size_t i = 0; listsEvents && i < kCounters; ++i) {
        const std::string name(kNames[i]);
        states_[i].events = CreateTable("Counter" + name + ".csv", "," + name);
        // Nothing is counted, as the other tables would be incomplete, too.
        if (!states_[i].events) return false;
    }
    std::string heading;
    for (const Counter counter : {kFrames, kPictures}) heading.append(",").append(kNames[counter]);
    table_ = CreateTable("mmd.csv", heading);
    return table_.has_value();
}

double SoftwareCounters::Seconds() const {
    return static_cast<double>(platform::Ticks() - start_) / platform::kTicksPerSecond;
}

/// Counts an event, and adds it to the counter's own table if there is one.
void SoftwareCounters::Increment(Counter counter) {
    const std::scoped_lock lock(lock_);
    State& state = states_[counter];
    ++state.count;
    if (!state.events) return;
    Row row(Seconds());
    row.Add(state.count);
    row.WriteTo(*state.events);
}

/// Writes the counts since the last row, and starts from 0 again.
void SoftwareCounters::WriteRow() {
    const std::scoped_lock lock(lock_);
    if (!table_) return;
    Row row(Seconds());
    for (const Counter counter : {kFrames, kPictures}) row.Add(std::exchange(states_[counter].count, 0));
    row.WriteTo(*table_);
}

std::shared_ptr<SoftwareCounters> SharedCounters::Get(bool listsEvents) {
    const std::scoped_lock lock(lock_);
    if (users_ == 0) counters_ = SoftwareCounters::Create(listsEvents);
    if (!counters_) return nullptr;
    ++users_;
    return {counters_.get(), [this](SoftwareCounters*) { Release(); }};
}

/// Closes the files with the last user, so that they can be created again.
void SharedCounters::Release() {
    const std::scoped_lock lock(lock_);
    if (--users_ == 0) counters_.reset();
}

}  // namespace mmd
