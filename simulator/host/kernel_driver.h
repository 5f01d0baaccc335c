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

/// What a user makes of a row of the control panel. Which parts count depends on the row.
struct UserChoice {
    bool isOn = false;
    uint32_t level = 0;
    float value = 0;
    uint32_t option = 0;  ///< a bit
};

/// The kernel-mode half of the display driver. Both front ends' escapes end here.
class KernelDriver {
public:
    /// Without displays none has flipped anything.
    KernelDriver(const HostDescription& description, Journal& journal, FaultPlan& faults,
                 Displays* displays = nullptr);
    ~KernelDriver();

    /// Answers an escape or the driver request that it carries; 0 is success. What the driver doesn't know,
    /// and a block of a wrong size or frame, is refused and noted as a misuse.
    uint32_t Answer(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    const EscapeExtras& extras = {});

    /// The same for a block that holds the input and, behind it, the output. Only the driver knows where.
    uint32_t Answer(uint32_t code, std::span<std::byte> block, const EscapeExtras& extras);

    /// Displays come and go.
    void SetDisplays(const std::vector<mmd::platform::DisplayMode>& modes,
                     const std::vector<uint32_t>& turns);

    /// The user chooses. The library hears of it with the host's next event about video settings.
    void Choose(std::string_view row, const UserChoice& choice);
    /// What the control panel shows of a row, if the library offered it.
    std::optional<mmd::FeatureEntry> FindFeature(std::string_view row);

private:
    uint32_t Respond(uint32_t code, uint32_t command, HostHandle stream, std::span<const std::byte> input,
                     std::span<std::byte> output);

    std::unique_ptr<DriverState> state_;
    Journal& journal_;
    FaultPlan& faults_;
    std::mutex lock_;
};

}  // namespace sim
