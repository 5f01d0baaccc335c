#include "services/tweak_parameters.h"

#include <concepts>
#include <cstring>
#include <limits>
#include <mutex>

#include "platform/shared_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

// The tool fills the block with entries: a zero-padded name and a float. An empty name ends them.
constexpr size_t kBlockSize = 65536;
constexpr size_t kNameSize = 60;
constexpr size_t kEntrySize = kNameSize + sizeof(float);

/// Values that `T` can't hold become its smallest one.
template <std::signed_integral T>
T Truncate(float value) {
    constexpr T kSmallest = std::numeric_limits<T>::min();
    constexpr auto kLowest = static_cast<float>(kSmallest);
    return value >= kLowest && value < -kLowest ? static_cast<T>(value) : kSmallest;
}

}  // namespace

TweakParameters::TweakParameters(const Settings& settings) {
    if (settings.GetValue(Setting::TPActive) != 1) return;
    block_ =
        platform::SharedBlock::Open("TweakingParameterDataName", "TweakingParameterMutexName", kBlockSize);
    if (!block_) TracePoint(TraceCategory::Objects);
}

TweakParameters::~TweakParameters() = default;

std::optional<float> TweakParameters::Find(std::string_view name) const {
    if (!block_) return std::nullopt;
    const std::scoped_lock lock(*block_);
    for (auto rest = block_->Data(); rest.size() >= kEntrySize; rest = rest.subspan(kEntrySize)) {
        const char* text = reinterpret_cast<const char*>(rest.data());
        const std::string_view entryName(text, strnlen(text, kNameSize));
        if (entryName.empty()) break;
        if (entryName != name) continue;
        float value;
        std::memcpy(&value, text + kNameSize, sizeof(value));
        return value;
    }
    return std::nullopt;
}

float TweakParameters::GetFloat(std::string_view name, float fallback) const {
    return Find(name).value_or(fallback);
}

bool TweakParameters::GetBool(std::string_view name, bool fallback) const {
    const auto value = Find(name);
    return value ? *value > 0 : fallback;
}

uint32_t TweakParameters::GetUInt(std::string_view name, uint32_t fallback) const {
    const auto value = Find(name);
    return value ? static_cast<uint32_t>(Truncate<int32_t>(*value)) : fallback;
}

int64_t TweakParameters::GetInt64(std::string_view name, uint32_t fallback) const {
    const auto value = Find(name);
    return value ? Truncate<int64_t>(*value) : fallback;
}

}  // namespace mmd
