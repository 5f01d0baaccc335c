#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "decode/decode_config.h"
#include "encode/first/settings/encoder_caps.h"
#include "module/device_parts.h"
#include "power/video_load_tracker.h"

namespace mmd {
class GpuDevice;
class Settings;
}  // namespace mmd

namespace mmd::first {

/// What a device's first encode engine can do, as the settings restrict it. All sessions read it; it is
/// complete once the device has been created.
class Config : public ForAnyThread {
public:
    /// For tests: work that is dropped instead of being sent to the engine.
    enum TossPoint : uint32_t {
        kTossStart = 0x1,
        kTossEnd = 0x2,
        kTossPictures = 0x4,
        kTossSettings = 0x8,
        kTossOutputs = 0x10,  ///< dropped work counts as done, with outputs of a byte or none
        kTossAll = 0x40,
    };
    /// Sizes of a session's output buffers.
    struct Amounts {
        uint32_t outputs = 0;   ///< pictures that fit into the output area of each engine instance
        uint32_t feedback = 0;  ///< places for tasks and their reports; one always stays free
    };
    /// What applications may decide for each picture (`EncodeH264Picture`): true where they may.
    struct Choices {
        bool twoPipes = false;    ///< whether the engine's two pipes share the picture
        bool offloading = false;  ///< whether other hardware takes over macroblocks
        bool keepsInput = false;  ///< whether the engine reads the application's surface instead of a copy

        static constexpr Choices All() { return {.twoPipes = true, .offloading = true, .keepsInput = true}; }
    };

    explicit Config(GpuDevice& device);

    /// How the engine's reference buffer is tiled, for `engine::Session::tiling`: not at all if the setting
    /// is 0 or 2. How the other tilings differ is only known to the engine.
    std::array<uint8_t, 2> ReferenceLayout() const {
        if (referenceTiling == 0 || referenceTiling == 2) return {};
        return {uint8_t{referenceTiling != 3}, 2};
    }

    bool HasMode(EncodeMode mode) const { return modes >> static_cast<uint32_t>(mode) & 1; }
    /// Whether applications can encode what a display shows.
    bool EncodesDisplays() const { return displayEngine && !blocksDisplays && HasMode(EncodeMode::Display); }

    const EncoderCaps caps;
    /// Engines for streams to wireless displays, and for what a display shows. Empty if the host has none.
    std::optional<EngineKind> wirelessEngine, displayEngine;
    uint32_t instances = 1;  ///< engine instances, which encode side by side; 0: there is no encoder
    uint32_t modes = EncoderCaps::kAllModes;  ///< a bit for each `EncodeMode`
    /// A test setting: nothing reaches the engines, not even the opening of streams.
    bool submitsNothing = false;
    Amounts full{.outputs = 3, .feedback = 16};     ///< of sessions that encode the application's pictures
    Amounts display{.outputs = 3, .feedback = 16};  ///< of sessions that encode what a display shows
    uint32_t referenceTiling = 1;                   ///< 0 to 3, see `ReferenceLayout`
    uint32_t extraFeedbackBytes = 0;  ///< bytes that the engine writes after each report, for tools
    bool playsRecordings = false;     ///< sessions submit recorded packets (`PlaybackSession`)
    /// Tools record the packets. Pictures with further surfaces are refused, as these aren't recorded.
    bool makesRecordings = false;
    SharedWord tossPoints{};  ///< `TossPoint`s
    LoadPolicy power;
    bool enforcesHrd = false;     ///< streams of displays never overflow the players' buffer
    bool copiesInput = true;      ///< input is copied unless the engine can read the surface itself
    bool copiesAllInput = false;  ///< input is always copied
    /// The kernel-mode driver forbids display encoding. Sessions then also use only one engine instance.
    bool blocksDisplays = false;
    // These begin with what the engine can do (`EncoderAbilities`); settings can only take abilities away.
    bool twoPipesDisabled = !EncoderCaps::kAbilities.twoPipes;
    bool offloadingDisabled = !EncoderCaps::kAbilities.offloading;
    bool reservedCacheDisabled = !EncoderCaps::kAbilities.reservedCache;
    bool takesDirectPictures = EncoderCaps::kAbilities.directPictures;
    bool hasDriverBuffer = EncoderCaps::kAbilities.driverBuffer;
    /// What applications may decide in streams with temporal layers. In others, they may decide everything.
    Choices choicesWithLayers{};
    /// Applications can have a function called for each encoded picture.
    bool notifiesApplications = false;
    std::string statisticsPath;  ///< folder for the engine's reports, for tools; empty: none are written

private:
    void ApplySettings(const Settings& settings);
    void ForbidAbilities(const Settings& settings);
};

}  // namespace mmd::first
