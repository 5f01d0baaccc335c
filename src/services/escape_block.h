#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <span>

#include "mmd/driver_codes.h"
#include "services/bytes.h"
#include "services/driver_escapes.h"

namespace mmd {

/// The data of an escape: a block of `kSize` bytes that are 0 at first, with values at fixed offsets.
template <size_t kSize>
class EscapeBlock {
public:
    EscapeBlock() = default;
    /// Creates a block that begins with these dwords.
    EscapeBlock(std::initializer_list<uint32_t> words) {
        size_t offset = 0;
        for (uint32_t word : words) {
            Put(offset, word);
            offset += sizeof(word);
        }
    }

    template <typename T>
    T At(size_t offset) const {
        return mmd::At<T>(bytes_, offset);
    }
    template <typename T>
    void Put(size_t offset, const T& value) {
        mmd::Put(bytes_, offset, value);
    }

    std::span<std::byte> Bytes() { return bytes_; }
    std::span<const std::byte> Bytes() const { return bytes_; }

private:
    alignas(8) std::array<std::byte, kSize> bytes_{};  ///< aligned for 64-bit values, such as addresses
};

/// The data of a driver request: a header with sizes and the command, and then parameters. Of the two sizes,
/// `bytes` counts what follows it, and `parameterBytes` also counts itself.
template <size_t kSize>
class DriverRequest : public EscapeBlock<kSize> {
public:
    explicit DriverRequest(uint32_t command, std::initializer_list<uint32_t> parameters = {}) {
        using Frame = DriverRequestFrame;
        const Frame frame{.bytes = static_cast<uint32_t>(kSize - offsetof(Frame, headBytes)),
                          .command = command,
                          .parameterBytes = static_cast<uint32_t>(kSize - offsetof(Frame, parameterBytes))};
        // Requests without parameters end before the last field, `parameterBytes`.
        std::memcpy(this->Bytes().data(), &frame, std::min(kSize, sizeof frame));
        size_t offset = driver_request::kParameters;
        for (uint32_t word : parameters) {
            this->Put(offset, word);
            offset += sizeof(word);
        }
    }
};

/// Creates a driver request whose parameters are a record.
template <typename Parameters>
auto RequestWith(uint32_t command, const Parameters& parameters) {
    DriverRequest<driver_request::kParameters + sizeof(Parameters)> request(command);
    request.Put(driver_request::kParameters, parameters);
    return request;
}

/// Sends an escape and returns the driver's answer, or nothing if it refuses.
template <typename Answer, typename Question>
std::optional<Answer> Ask(DriverEscapes& driver, uint32_t code, const Question& question,
                          EscapeOptions options = {}) {
    Answer answer;
    const auto bytes = std::as_bytes(std::span(&question, 1));
    if (driver.Escape(code, bytes, WritableBytes(answer), options) != 0) return {};
    return answer;
}

/// Sends a driver request and returns the driver's answer, or nothing if it refuses.
template <typename Answer, size_t kSize>
std::optional<Answer> Ask(DriverEscapes& driver, const DriverRequest<kSize>& request) {
    Answer answer;
    if (driver.EscapeCommand(request.Bytes(), WritableBytes(answer)) != 0) return {};
    return answer;
}

}  // namespace mmd
