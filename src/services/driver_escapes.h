#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

/// What the host forwards with a request, besides its data. The library doesn't know the meaning.
struct EscapeOptions {
    bool flag = false;
    std::optional<uint32_t> word = std::nullopt;
    std::optional<uint64_t> longWord = std::nullopt;
};

/// Sends requests to the GPU's kernel-mode driver. The host forwards them, as "escapes". Devices implement
/// it.
class DriverEscapes {
public:
    virtual ~DriverEscapes() = default;

    /// Sends `input`, and has the driver fill `output`, whose first dwords the caller has set. Returns 0 if
    /// it succeeds.
    virtual uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                            EscapeOptions options = {}) = 0;

    /// The code of escapes that contain a `DriverRequest`.
    static constexpr uint32_t kDriverRequest = 0x03000000;
    uint32_t EscapeCommand(std::span<const std::byte> input, std::span<std::byte> output) {
        return Escape(kDriverRequest, input, output);
    }
};

}  // namespace mmd
