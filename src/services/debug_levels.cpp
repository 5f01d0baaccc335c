#include "services/debug_levels.h"

#include <atomic>
#include <mutex>

#include "services/settings.h"

namespace mmd {
namespace {

constinit std::atomic<DebugLevels*> currentLevels = nullptr;

/// Whether one of the levels in `mask` is set in an entry that exists.
template <size_t kSize>
bool IsAnySet(const std::array<uint8_t, kSize>& levels, size_t index, uint8_t mask) {
    return index < kSize && (levels[index] & mask) != 0;
}

}  // namespace

DebugLevels::DebugLevels() {
    levels_.SetDefaults();
    currentLevels.store(this, std::memory_order_release);
}

DebugLevels::~DebugLevels() { currentLevels.store(nullptr, std::memory_order_release); }

/// Reads the levels from those settings that exist.
DebugLevels::Use DebugLevels::Apply(const Settings& settings) {
    const std::scoped_lock lock(lock_);
    const auto parse = [&settings](TextSetting id, std::span<uint8_t> levels) {
        if (const auto text = settings.GetText(id)) ParseHexLevelString(*text, levels);
    };
    parse(TextSetting::DebugLogLevels, levels_.general);
    parse(TextSetting::VQDebugLogLevels, levels_.perCategory);
    parse(TextSetting::WimDebugLogLevels, levels_.decoder);
    parse(TextSetting::QorDebugLogLevels, levels_.encoder);
    parse(TextSetting::VpDebugLogLevels, levels_.videoProcessing);
    ++users_;
    return Use(this);
}

/// Returns to the defaults when the last adapter is closed.
void DebugLevels::Release() {
    const std::scoped_lock lock(lock_);
    if (--users_ > 0) return;
    levels_ = {};
    levels_.SetDefaults();
}

LogLevelTable DebugLevels::Levels() const {
    const std::scoped_lock lock(lock_);
    return levels_;
}

LogLevelTable GetGlobalLogLevels() {
    if (const DebugLevels* levels = currentLevels.load(std::memory_order_acquire)) return levels->Levels();
    LogLevelTable defaults;
    defaults.SetDefaults();
    return defaults;
}

bool IsWimLogLevelEnabled(size_t index, uint8_t mask) {
    return IsAnySet(GetGlobalLogLevels().decoder, index, mask);
}

bool IsVpLogLevelEnabled(size_t index, uint8_t mask) {
    return IsAnySet(GetGlobalLogLevels().videoProcessing, index, mask);
}

}  // namespace mmd
