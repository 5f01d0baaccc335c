#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

/// What an escape carries besides its blocks. The host passes it on; the library gives it no meaning.
struct EscapeOptions {
    bool flag = false;
    std::optional<uint32_t> word = std::nullopt;
    std::optional<uint64_t> longWord = std::nullopt;
};

/// The way to the GPU's kernel-mode driver: escapes that the host forwards. Devices provide it.
class DriverEscapes {
public:
    virtual ~DriverEscapes() = default;

    /// Sends `input` and lets the driver fill `output`, whose first words the caller has preset. 0 is
    /// success.
    virtual uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                            EscapeOptions options = {}) = 0;

    /// A driver request, which the escape with this code carries.
    static constexpr uint32_t kDriverRequest = 0x03000000;
    uint32_t EscapeCommand(std::span<const std::byte> input, std::span<std::byte> output) {
        return Escape(kDriverRequest, input, output);
    }
};

}  // namespace mmd
