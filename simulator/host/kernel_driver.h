#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "simulator/host/description.h"
#include "simulator/host/displays.h"
#include "simulator/host/faults.h"
#include "simulator/host/journal.h"

namespace sim {

struct DriverState;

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
    void SetDisplays(const std::vector<mmd::platform::DisplayMode>& modes);

private:
    uint32_t Respond(uint32_t code, uint32_t command, HostHandle stream, std::span<const std::byte> input,
                     std::span<std::byte> output);

    std::unique_ptr<DriverState> state_;
    Journal& journal_;
    FaultPlan& faults_;
    std::mutex lock_;
};

}  // namespace sim
