#include "power/video_load_tracker.h"

#include <algorithm>
#include <mutex>
#include <span>

#include "gpu/packet_writer.h"
#include "mmd/driver_codes.h"
#include "mmd/power_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/computer_state.h"
#include "services/bytes.h"
#include "services/escape_block.h"
#include "services/trace.h"

namespace mmd {
namespace {

using Level = VideoLoadTracker::Level;

/// The group of engines whose clocks rise and fall together. Empty for engines that aren't managed here.
std::optional<size_t> GroupOf(EngineKind engine) {
    switch (engine) {
        case EngineKind::FastFirstEncode: return 1;
        case EngineKind::FirstEncode:
        case EngineKind::OldDisplayEncode:
        case EngineKind::DisplayEncode:
        case EngineKind::Encode10:
        case EngineKind::Encode11: return 0;
        default: return {};
    }
}

/// Whether the engine encodes what a display shows, and so has to keep up with the display.
bool EncodesDisplay(EngineKind engine) {
    return engine == EngineKind::OldDisplayEncode || engine == EngineKind::DisplayEncode ||
           engine == EngineKind::Encode11;
}

/// The driver's number for an engine in clock requests. To it, `OldDisplayEncode` is the first encoder, too.
uint32_t DriverCodeOf(EngineKind engine) {
    enum DriverEngine : uint32_t { kFirstEncoder = 9, kFastFirstEncoder = 10, kDisplayEncoder = 24 };
    switch (engine) {
        case EngineKind::FastFirstEncode: return kFastFirstEncoder;
        case EngineKind::DisplayEncode:
        case EngineKind::Encode11: return kDisplayEncoder;
        default: return kFirstEncoder;
    }
}

/// Chooses six levels, from low to high, from a driver's, from high to low: the three lowest and the three
/// highest. With fewer than six, the middle one fills the gaps. For example, four levels from A (high) to D
/// become D, C, C, C, B, A.
std::array<Level, 6> ChooseLevels(std::span<const Level> offered) {
    std::array<Level, 6> levels{};
    const size_t count = offered.size(), middle = count / 2;
    if (count == 0) return levels;  // requests without clocks leave the choice to the driver
    for (size_t i = 0; i < 3; ++i) {
        levels[i] = offered[i < middle ? count - 1 - i : middle];
        levels[5 - i] = offered[std::min(i, middle)];
    }
    for (Level& level : levels) level.lowestEngine = level.lowestMemory = 0;  // encoders have no lower limit
    return levels;
}

/// Reads the clock levels from the table that the host passed when it opened the adapter. Each level has two
/// entries there: the lowest clocks, then those to request.
std::array<Level, 9> CachedLevels(const AdapterCore& adapter) {
    std::array<Level, 9> levels;
    for (size_t i = 0; i < levels.size(); ++i) {
        const auto [lowestEngine, lowestMemory] = adapter.CachedClocks(2 * i);
        const auto [engine, memory] = adapter.CachedClocks(2 * i + 1);
        levels[i] = {engine, memory, lowestEngine, lowestMemory};
    }
    return levels;
}

/// Asks the driver how many clock levels it has, then for the levels. Empty if it refuses either.
std::optional<std::vector<Level>> QueryLevels(GpuDevice& device) {
    const DriverRequest<20> countRequest(driver_request::kCountClockLevels);  // 20 bytes: no parameters
    ClockLevelCount offered;
    if (device.EscapeCommand(countRequest.Bytes(), WritableBytes(offered)) != 0) return {};
    constexpr uint32_t kMostLevels = 256;
    const uint32_t count = std::clamp(offered.count, 1u, kMostLevels);  // the second answer has the true one

    const DriverRequest<20> request(driver_request::kClockLevels);
    std::vector<std::byte> answer(sizeof(ClockLevelList) + count * sizeof(ClockLevel));
    Put(std::span(answer), 0, ClockLevelList{});
    if (device.EscapeCommand(request.Bytes(), answer) != 0) return {};
    std::vector<Level> levels(std::min(At<ClockLevelList>(answer, 0).count, count));
    for (size_t i = 0; i < levels.size(); ++i) {
        const auto level = At<ClockLevel>(answer, sizeof(ClockLevelList) + i * sizeof(ClockLevel));
        levels[i] = {level.engine, level.memory, level.lowestEngine, level.lowestMemory};
    }
    return levels;
}

}  // namespace

/// Adds a stream with this demand, opens the engine's context for it, and requests the clocks that the group
/// of engines now needs. A failure removes the stream again.
Status VideoLoadTracker::Open(GpuDevice& device, EngineKind engine, uint32_t demand, const LoadPolicy& policy,
                              EngineStream& stream) {
    if (!device.GetContext(engine) || demand > kHighestDemand) return Status::Failed;
    const std::scoped_lock lock(lock_);
    if (streams_.size() == kMaxStreams) return Status::Failed;
    if (!levels_ && policy.isManaged && LoadLevels(device) != Status::Ok) return Status::Failed;

    const std::optional<size_t> group = GroupOf(engine);
    streams_.push_back({&device, engine, 0, demand, policy});
    const bool asks = group && policy.isManaged;
    // Clocks for a group are requested first, because the context is opened with the handle of their power
    // state. Those for a single engine are requested last, because the request goes through the open context.
    Status status = asks && !policy.perEngine ? ApplyHighestLevel(device, *group) : Status::Ok;
    if (status == Status::Ok) {
        // Sizes for the host to begin with: command buffers that need more ask for it themselves.
        constexpr uint32_t kCommandSize = 4096, kAllocations = 5;
        const uint32_t level = group ? handles_[*group] : 0;
        status = device.GetEngineWriter(engine)->Context().Open({kCommandSize, kAllocations, level}, stream);
        if (status == Status::Ok && asks && policy.perEngine) {
            status = ApplyHighestLevel(device, *group);
            if (status != Status::Ok) device.GetEngineWriter(engine)->Context().Close(stream);
        }
    }
    if (status != Status::Ok) {
        streams_.pop_back();
        return status;
    }
    streams_.back().handle = stream.handle;
    return Status::Ok;
}

/// Removes a stream, adapts the clocks of its group, and closes the engine's context.
void VideoLoadTracker::Close(GpuDevice& device, EngineKind engine, const EngineStream& stream) {
    const std::scoped_lock lock(lock_);
    const auto found = std::ranges::find_if(streams_, [&](const Stream& other) {
        return other.device == &device && other.engine == engine && other.handle == stream.handle;
    });
    if (found == streams_.end()) {
        TraceFailure(TraceCategory::Commands);
        return;
    }
    // The group's other streams may need lower clocks. After its last one, the driver's power state isn't
    // used again: the next stream gets a new one.
    const bool isManaged = found->policy.isManaged;
    streams_.erase(found);
    if (const std::optional<size_t> group = GroupOf(engine)) {
        const auto isInGroup = [&](const Stream& other) { return GroupOf(other.engine) == group; };
        if (std::ranges::none_of(streams_, isInGroup)) {
            handles_[*group] = 0;
        } else if (isManaged && ApplyHighestLevel(device, *group) != Status::Ok) {
            TraceFailure(TraceCategory::Commands);
        }
    }
    if (const auto writer = device.GetEngineWriter(engine)) writer->Context().Close(stream);
}

/// Changes a stream's demand, and adapts the clocks of its group of engines.
Status VideoLoadTracker::SetDemand(GpuDevice& device, const EngineStream& stream, uint32_t demand) {
    if (demand > kHighestDemand) return Status::Failed;
    const std::scoped_lock lock(lock_);
    const auto found = std::ranges::find_if(streams_, [&](const Stream& other) {
        return other.device == &device && other.handle == stream.handle;
    });
    if (found == streams_.end()) return Status::Failed;
    found->demand = demand;
    const std::optional<size_t> group = GroupOf(found->engine);
    return group && found->policy.isManaged ? ApplyHighestLevel(device, *group) : Status::Ok;
}

/// Requests the clocks of both groups again, as they depend on the power state.
void VideoLoadTracker::Refresh(GpuDevice& device) {
    const std::scoped_lock lock(lock_);
    for (const size_t group : {1, 0}) {  // only drivers know whether the order matters
        const auto isManaged = [&](const Stream& stream) {
            return GroupOf(stream.engine) == group && stream.policy.isManaged;
        };
        if (std::ranges::any_of(streams_, isManaged)) ApplyHighestLevel(device, group);
    }
}

std::optional<std::array<Level, 6>> VideoLoadTracker::Levels(GpuDevice& device) {
    const std::scoped_lock lock(lock_);
    if (!levels_) LoadLevels(device);
    return levels_;
}

/// Fills `levels_` from the host's table or from the driver's answer. A list has one of two forms: levels
/// with lower limits (`lowestEngine`), in any order, of which the first six are used; or levels
/// without, from high to low, of which `ChooseLevels` picks six.
Status VideoLoadTracker::LoadLevels(GpuDevice& device) {
    std::vector<Level> offered;
    if (device.UsesHostClockTable()) {
        const auto cached = CachedLevels(device.Adapter());
        const auto isUsed = [](const Level& level) { return level.engine != 0; };  // others are all 0
        const auto used = static_cast<size_t>(std::ranges::count_if(cached, isUsed));
        constexpr size_t kMost = 8;  // the table's ninth level is never used
        offered.assign(cached.begin(), cached.begin() + std::min(used, kMost));
    } else {
        auto answer = QueryLevels(device);
        if (!answer) return Status::Failed;
        offered = std::move(*answer);
    }
    if (!offered.empty() && offered[0].lowestEngine != 0 && offered[0].lowestMemory != 0) {
        std::array<Level, 6>& levels = levels_.emplace();
        // Many drivers have fewer than six, in any order. The highest one stands for the missing ones.
        levels.fill(std::ranges::max(offered, {}, [](const Level& level) {
            return std::pair{level.engine, level.memory};
        }));
        std::copy_n(offered.begin(), std::min(offered.size(), levels.size()), levels.begin());
        return Status::Ok;
    }
    levels_ = ChooseLevels(offered);
    return Status::Ok;
}

/// Requests the clocks of the group's most demanding stream; if the driver refuses, without lower limits.
/// Requests nothing for a device whose clocks come from the host's table.
Status VideoLoadTracker::ApplyHighestLevel(GpuDevice& device, size_t group) {
    const bool hasFullPower = device.Adapter().Computer().HasFullPower();
    const Stream* most = nullptr;
    Level highest;
    for (const Stream& stream : streams_) {
        if (GroupOf(stream.engine) != group || !levels_) continue;
        // With full power, engines request the first level, usually the lowest, unless they encode a display.
        const bool usesFirst = hasFullPower && !EncodesDisplay(stream.engine);
        const Level& level = (*levels_)[usesFirst ? 0 : stream.demand + 1];  // levels 1 to 5: demands 0 to 4
        if (most && level.memory <= highest.memory && level.engine <= highest.engine) continue;
        most = &stream;
        highest = level;
    }
    if (!most || device.UsesHostClockTable()) return Status::Ok;
    Status status = RequestLevel(device, *most, highest);
    if (status != Status::Ok) {
        TraceFailure(TraceCategory::Commands);
        highest.lowestEngine = highest.lowestMemory = 0;
        status = RequestLevel(device, *most, highest);
    }
    return status;
}

/// Sends a request for these clocks to the driver, for the stream's group of engines or for its engine alone.
Status VideoLoadTracker::RequestLevel(GpuDevice& device, const Stream& stream, const Level& level) {
    return stream.policy.perEngine ? RequestForEngine(stream, level)
                                   : RequestForGroup(device, *GroupOf(stream.engine), level);
}

Status VideoLoadTracker::RequestForGroup(GpuDevice& device, size_t group, const Level& level) {
    const PowerStateRequest state{.kind = PowerStateRequest::kFirstGroup + static_cast<uint32_t>(group),
                                  .handle = handles_[group],
                                  .lowestEngineClock = level.lowestEngine,
                                  .lowestMemoryClock = level.lowestMemory,
                                  .engineClock = level.engine,
                                  .memoryClock = level.memory};
    const auto request = RequestWith(driver_request::kPowerState, state);
    PowerStateAnswer answer;
    if (device.EscapeCommand(request.Bytes(), WritableBytes(answer)) != 0 || answer.result != 0)
        return Status::Failed;
    handles_[group] = answer.handle;
    return Status::Ok;
}

Status VideoLoadTracker::RequestForEngine(const Stream& stream, const Level& level) {
    // Drivers expect 2 for two of the three engines that encode displays, and 0 for others.
    const bool needsTwo =
        stream.engine == EngineKind::OldDisplayEncode || stream.engine == EngineKind::Encode11;
    // They also expect the lowest engine clock twice.
    const EngineClockRequest<EncoderClocks> message{.engine = DriverCodeOf(stream.engine),
                                                    .reserved20 = needsTwo ? 2u : 0u,
                                                    .clocks = {.lowestEngine = level.lowestEngine,
                                                               .lowestMemory = level.lowestMemory,
                                                               .engine = level.engine,
                                                               .memory = level.memory,
                                                               .lowestEngineAgain = level.lowestEngine}};
    const auto request = RequestWith(driver_request::kEngineClocks, message);
    EngineClockAnswer answer;
    // The message goes through the engine's context, which belongs to the stream's device.
    const GpuJobContext* const context = stream.device->GetContext(stream.engine);
    const bool isSent = context && context->SendEscape(DriverEscapes::kDriverRequest, request.Bytes(),
                                                       WritableBytes(answer)) == 0;
    return isSent && answer.result == answer.kDone ? Status::Ok : Status::Failed;
}

}  // namespace mmd
