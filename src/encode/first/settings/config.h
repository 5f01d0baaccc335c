#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "decode/decode_config.h"
#include "encode/first/settings/encoder_caps.h"
#include "module/device_parts.h"
#include "module/gpu_job_context.h"
#include "power/video_load_tracker.h"

namespace mmd {
class GpuDevice;
class Settings;
}  // namespace mmd

namespace mmd::first {

/// How a device's first encode engine is used: what the GPU offers, as the settings change it.
class Config : public ForAnyThread {
public:
    /// Cuts of the pipeline, for tests: such tasks never reach the engine.
    enum TossPoint : uint32_t {
        kTossStart = 0x1,
        kTossEnd = 0x2,
        kTossPictures = 0x4,
        kTossSettings = 0x8,
        kTossOutputs = 0x10,  ///< what never reaches the engine counts as done, and displays have outputs
        kTossAll = 0x40,
    };
    /// The records and tasks of one mode.
    struct Amounts {
        uint32_t outputs = 0;  ///< pictures for which each instance has room in its output
        uint32_t feedback = 0;
    };
    /// What an application may decide for each picture. The rest is done in the usual way.
    struct Choices {
        bool twoPipes = false;
        bool offloading = false;
        bool keepsInput = false;  ///< whether the engine reads the application's own surface

        static constexpr Choices All() { return {true, true, true}; }
    };

    explicit Config(GpuDevice& device);

    /// How the engine is told whether reference pictures are tiled, and how.
    std::array<uint8_t, 2> ReferenceLayout() const {
        if (referenceTiling == 0 || referenceTiling == 2) return {};
        return {uint8_t{referenceTiling != 3}, 2};
    }

    /// Whether there are streams of what a display shows.
    bool CodesDisplays() const {
        return displayEngine && !blocksDisplays && modes >> static_cast<uint32_t>(EncodeMode::Display) & 1;
    }

    const EncoderCaps caps;
    /// What codes pictures for a wireless display, and what a display shows. Empty where the host has no way
    /// there.
    std::optional<EngineKind> wirelessEngine, displayEngine;
    uint32_t instances = 1;
    uint32_t modes = EncoderCaps::kAllModes;  ///< a bit for each `EncodeMode`
    bool submitsNothing = false;
    Amounts full{3, 16};
    Amounts display{3, 16};
    uint32_t referenceTiling = EncoderCaps::kReferenceTiling;
    uint32_t extraFeedbackBytes = 0;
    bool playsRecordings = false;
    bool makesRecordings = false;
    SharedWord tossPoints{};
    LoadPolicy power;
    bool enforcesHrd = false;
    bool copiesInput = true;
    bool copiesAllInput = false;
    bool blocksDisplays = false;
    bool twoPipesDisabled = !EncoderCaps::kAbilities.twoPipes;
    bool offloadingDisabled = !EncoderCaps::kAbilities.offloading;
    bool reservedCacheDisabled = !EncoderCaps::kAbilities.reservedCache;
    bool takesDirectPictures = EncoderCaps::kAbilities.directPictures;
    bool hasDriverBuffer = EncoderCaps::kAbilities.driverBuffer;
    Choices choicesWithLayers{};  ///< others have them all
    bool softwarePhase2 = false;
    std::string statisticsPath;

private:
    void ApplySettings(const Settings& settings);
    void ForbidAbilities(const Settings& settings);
};

}  // namespace mmd::first
