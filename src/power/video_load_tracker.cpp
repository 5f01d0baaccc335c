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

/// The engines whose clocks rise and fall together. Nobody asks for other engines' clocks here.
std::optional<size_t> GroupOf(EngineKind engine) {
    switch (engine) {
        case EngineKind::FastFirstEncode:
            return 1;
        case EngineKind::FirstEncode:
        case EngineKind::OldDisplayEncode:
        case EngineKind::DisplayEncode:
        case EngineKind::Encode10:
        case EngineKind::Encode11:
            return 0;
        default:
            return {};
    }
}

/// From a driver's levels, the highest first. There are six of ours however many it has.
std::array<Level, 6> ChooseLevels(std::span<const Level> offered) {
    std::array<Level, 6> levels{};
    const size_t count = offered.size();
    if (count == 0) return levels;  // the driver chooses, and applications record all the same
    const size_t half = count / 2, middle = std::min((count + 1) / 2, count - 1);
    for (size_t i = 0; i < 3; ++i) {
        levels[i] = offered[half > i ? count - 1 - i : half];
        levels[5 - i] = offered[half > i ? i : middle];
    }
    // No encoder names a least clock.
    for (Level& level : levels) level.lowestEngine = level.lowestMemory = 0;
    return levels;
}

/// The cached table has the bounds first.
std::array<Level, 9> CachedLevels(const AdapterCore& adapter) {
    std::array<Level, 9> levels;
    for (size_t i = 0; i < levels.size(); ++i) {
        const auto [lowestEngine, lowestMemory] = adapter.CachedClocks(2 * i);
        const auto [engine, memory] = adapter.CachedClocks(2 * i + 1);
        levels[i] = {engine, memory, lowestEngine, lowestMemory};
    }
    return levels;
}

/// Empty when the driver refuses.
std::optional<std::vector<Level>> QueryLevels(GpuDevice& device) {
    const DriverRequest<20> countRequest(driver_request::kCountClockLevels);
    ClockLevelCount offered;
    if (device.EscapeCommand(countRequest.Bytes(), WritableBytes(offered)) != 0) return {};
    constexpr uint32_t kMostLevels = 256;
    const uint32_t count = std::clamp(offered.count, 1u, kMostLevels);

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

Status VideoLoadTracker::Open(GpuDevice& device, EngineKind engine, uint32_t demand, const LoadPolicy& policy,
                              EngineStream& stream) {
    if (!device.GetContext(engine) || demand > kHighestDemand) return Status::Failed;
    const std::scoped_lock lock(lock_);
    if (streams_.size() == kMaxStreams) return Status::Failed;
    if (!levels_ && policy.isManaged) {
        if (const Status status = LoadLevels(device); status != Status::Ok) return status;
    }

    const std::optional<size_t> group = GroupOf(engine);
    streams_.push_back({&device, engine, 0, demand, policy});
    const bool asks = group && policy.isManaged;
    // A group's level comes first, since the context carries its handle; an engine's goes through the
    // context.
    Status status = asks && !policy.perEngine ? ApplyHighestLevel(device, *group) : Status::Ok;
    if (status == Status::Ok) {
        // Each command buffer asks for the places that it needs. Every stream is a use of its engine's
        // context, also where others have raised the clocks of its group: they may be another device's, or
        // end first.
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

void VideoLoadTracker::Close(GpuDevice& device, EngineKind engine, const EngineStream& stream) {
    const std::scoped_lock lock(lock_);
    const auto found = std::ranges::find_if(streams_, [&](const Stream& other) {
        return other.device == &device && other.engine == engine && other.handle == stream.handle;
    });
    if (found == streams_.end()) {
        TracePoint(TraceCategory::Commands);
        return;
    }
    const bool isManaged = found->policy.isManaged;
    streams_.erase(found);
    if (const std::optional<size_t> group = GroupOf(engine)) {
        const auto isInGroup = [&](const Stream& other) { return GroupOf(other.engine) == group; };
        if (std::ranges::none_of(streams_, isInGroup)) {
            handles_[*group] = 0;
        } else if (isManaged && ApplyHighestLevel(device, *group) != Status::Ok) {
            TracePoint(TraceCategory::Commands);
        }
    }
    if (const auto writer = device.GetEngineWriter(engine)) writer->Context().Close(stream);
}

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

void VideoLoadTracker::Refresh(GpuDevice& device) {
    const std::scoped_lock lock(lock_);
    for (const size_t group : {1, 0}) {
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

Status VideoLoadTracker::LoadLevels(GpuDevice& device) {
    std::vector<Level> offered;
    if (device.UsesClockTable()) {
        const auto cached = CachedLevels(device.Adapter());
        offered.assign(cached.begin(), cached.end());
    } else {
        auto answer = QueryLevels(device);
        if (!answer) return Status::Failed;
        offered = std::move(*answer);
    }
    if (device.UsesClockTable()) {
        constexpr size_t kMost = 8;
        const auto used =
            std::ranges::count_if(offered, [](const Level& level) { return level.engine != 0; });
        offered.resize(std::min(static_cast<size_t>(used), kMost));
    }
    if (!offered.empty() && offered[0].lowestEngine != 0 && offered[0].lowestMemory != 0) {
        std::array<Level, 6>& levels = levels_.emplace();
        // Many drivers have fewer, in whatever order.
        levels.fill(std::ranges::max(offered, {}, [](const Level& level) {
            return std::pair{level.engine, level.memory};
        }));
        std::copy_n(offered.begin(), std::min(offered.size(), levels.size()), levels.begin());
        return Status::Ok;
    }
    levels_ = ChooseLevels(offered);
    return Status::Ok;
}

Status VideoLoadTracker::ApplyHighestLevel(GpuDevice& device, size_t group) {
    const bool hasFullPower = device.Adapter().Computer().HasFullPower();
    const Stream* most = nullptr;
    Level highest;
    for (const Stream& stream : streams_) {
        if (GroupOf(stream.engine) != group || !levels_) continue;
        // With full power, only displays that don't wait name what they need.
        const auto engine = static_cast<uint32_t>(stream.engine);
        const bool showsLive = engine == 6 || engine == 9 || engine == 11;
        const Level& level = (*levels_)[hasFullPower && !showsLive ? 0 : stream.demand + 1];
        if (most && level.memory <= highest.memory && level.engine <= highest.engine) continue;
        most = &stream;
        highest = level;
    }
    if (!most || device.UsesClockTable()) return Status::Ok;
    Status status = RequestLevel(device, *most, highest);
    if (status != Status::Ok) {
        TracePoint(TraceCategory::Commands);
        highest.lowestEngine = highest.lowestMemory = 0;
        status = RequestLevel(device, *most, highest);
    }
    return status;
}

Status VideoLoadTracker::RequestLevel(GpuDevice& device, const Stream& stream, const Level& level) {
    const size_t group = *GroupOf(stream.engine);
    if (!stream.policy.perEngine) {
        const PowerStateRequest state{.kind = PowerStateRequest::kFirstGroup + static_cast<uint32_t>(group),
                                      .handle = handles_[group],
                                      .lowestEngineClock = level.lowestEngine,
                                      .lowestMemoryClock = level.lowestMemory,
                                      .engineClock = level.engine,
                                      .memoryClock = level.memory};
        const auto request = RequestWith(driver_request::kPowerState, state);
        PowerStateAnswer answer;
        if (device.EscapeCommand(request.Bytes(), WritableBytes(answer)) != 0 || answer.result != 0) {
            return Status::Failed;
        }
        handles_[group] = answer.handle;
        return Status::Ok;
    }
    const auto engine = static_cast<uint32_t>(stream.engine);
    const uint32_t code = engine == 5 ? 10 : engine == 9 || engine == 11 ? 24 : 9;
    const EngineClockRequest<EncoderClocks> message{.engine = code,
                                                    .reserved20 = engine == 6 || engine == 11 ? 2u : 0u,
                                                    .clocks = {.lowestEngine = level.lowestEngine,
                                                               .lowestMemory = level.lowestMemory,
                                                               .engine = level.engine,
                                                               .memory = level.memory,
                                                               .lowestEngineAgain = level.lowestEngine}};
    const auto request = RequestWith(driver_request::kEngineClocks, message);
    EngineClockAnswer answer;
    // Whichever device asks, only the stream's own has the engine's context.
    const GpuJobContext* const context = stream.device->GetContext(stream.engine);
    const bool isSent = context && context->SendEscape(DriverEscapes::kDriverRequest, request.Bytes(),
                                                       WritableBytes(answer)) == 0;
    return isSent && answer.result == answer.kDone ? Status::Ok : Status::Failed;
}

}  // namespace mmd
