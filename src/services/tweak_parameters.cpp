#include "services/tweak_parameters.h"

#include <concepts>
#include <cstring>
#include <limits>
#include <mutex>

#include "mmd/tuning_block.h"
#include "platform/shared_block.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Converts a value to an integer. If it's too low or too high for `T`, returns the lowest `T`, as x86 does.
template <std::signed_integral T>
T Truncate(float value) {
    constexpr T kSmallest = std::numeric_limits<T>::min();
    constexpr auto kLowest = static_cast<float>(kSmallest);  // `-kLowest` is the first value that is too high
    return value >= kLowest && value < -kLowest ? static_cast<T>(value) : kSmallest;
}

}  // namespace

TweakParameters::TweakParameters(const Settings& settings) {
    if (settings.GetValue(Setting::TPActive) != 1) return;
    block_ = platform::SharedBlock::Open(TuningBlock::kName, TuningBlock::kMutexName, TuningBlock::kSize);
    if (!block_) TraceFailure(TraceCategory::Objects);
}

TweakParameters::~TweakParameters() = default;

/// Searches the shared memory, which has to exist. It ends with an entry without a name.
std::optional<float> TweakParameters::Find(std::string_view name) const {
    const std::scoped_lock lock(*block_);
    TuningEntry entry;
    for (auto rest = block_->Data(); ReadRecord(rest, entry); rest = rest.subspan(sizeof(entry))) {
        const std::string_view entryName(entry.name.data(), strnlen(entry.name.data(), entry.name.size()));
        if (entryName.empty()) break;
        if (entryName == name) return entry.value;
    }
    return std::nullopt;
}

/// Negative values count from 2^32 down: -1 becomes 0xFFFFFFFF. Values that `int32_t` can't hold become 2^31.
uint32_t TweakParameters::FindUInt(std::string_view name, uint32_t fallback) const {
    const auto value = Find(name);
    return value ? static_cast<uint32_t>(Truncate<int32_t>(*value)) : fallback;
}

int64_t TweakParameters::FindInt64(std::string_view name, uint32_t fallback) const {
    const auto value = Find(name);
    return value ? Truncate<int64_t>(*value) : fallback;
}

}  // namespace mmd
