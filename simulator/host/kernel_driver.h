#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "mmd/vq_feature_records.h"
#include "simulator/host/description.h"
#include "simulator/host/displays.h"
#include "simulator/host/faults.h"
#include "simulator/host/journal.h"

namespace sim {

struct DriverState;

/// What the user selects in a row of the control panel. Which members count depends on the row.
struct UserChoice {
    bool isOn = false;
    uint32_t level = 0;
    float value = 0;
    uint32_t option = 0;  ///< one bit, for the selected option
};

/// The kernel-mode half of the display driver. The library reaches it through the host, by messages that are
/// called escapes, from Direct3D 9 and 11 alike. It knows clocks, displays, registry values and the control
/// panel.
class KernelDriver {
public:
    /// `displays` may be null: then no display has shown anything.
    KernelDriver(const HostDescription& description, Journal& journal, FaultPlan& faults,
                 Displays* displays = nullptr);
    ~KernelDriver();

    /// Answers an escape, or the driver request that it contains, and returns 0 for success. An escape that
    /// the driver doesn't know, or whose blocks have a wrong size or header, fails and is reported as a
    /// misuse.
    uint32_t Answer(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    const EscapeExtras& extras = {});

    /// The same for a block that holds the input and then the output, as with Direct3D 11. The driver finds
    /// where the output begins by the sizes that it knows.
    uint32_t Answer(uint32_t code, std::span<std::byte> block, const EscapeExtras& extras);

    /// Changes the connected displays. `turns`: clockwise rotation in quarter turns.
    void SetDisplays(const std::vector<mmd::platform::DisplayMode>& modes,
                     const std::vector<uint32_t>& turns);

    /// Sets what the user selects in a row of the control panel. The library asks for it after the host's
    /// next event about video settings.
    void Choose(std::string_view row, const UserChoice& choice);
    /// Returns a row of the control panel; empty if the library hasn't offered it.
    std::optional<mmd::FeatureEntry> FindFeature(std::string_view row);

private:
    /// Finds the escape or request among those that the driver knows, checks it, and answers it.
    uint32_t Respond(uint32_t code, uint32_t command, HostHandle stream, std::span<const std::byte> input,
                     std::span<std::byte> output);

    std::unique_ptr<DriverState> state_;
    Journal& journal_;
    FaultPlan& faults_;
    std::mutex lock_;
};

}  // namespace sim
