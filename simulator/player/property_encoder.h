#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "simulator/bitstream/bits.h"
#include "simulator/player/encoder_channel.h"

namespace sim {

/// An application that encodes with one of the newer interfaces, which are set up by numbered properties.
/// Functions return the status in the command's record; 0 is success.
class PropertyEncoder {
public:
    enum class Interface : uint32_t { Hevc = 102, H264 = 103, DecodeEngineHevc = 106, Analysis = 108 };
    enum Status : uint32_t {
        kNothingYet = 1,
        kUnknown = 0x40000000,
        kFailed = 0x80000000,
        kInvalid = 0x80000002,
        kBusy = 0x80000005,
        kNotAllowed = 0x80000009,
    };
    enum State : uint32_t { kIdle = 0, kRunning = 1, kHeld = 2 };
    /// A property's value as the interfaces pass it.
    struct Value {
        uint32_t type = 0, reserved = 0;
        uint64_t value = 0, extra = 0;
    };
    static constexpr uint32_t kHandle = 3;
    struct Callback {
        void* context = nullptr;
        void (*function)(void* context) = nullptr;
    };
    struct Output {
        uint32_t picture = 0;
        bool isFirst = false, isLast = false;
        ByteList data;
    };

    PropertyEncoder(Dx9Device& device, Interface number, int32_t mode = 0,
                    const Callback* callback = nullptr);
    PropertyEncoder(Dx11Device& device, Interface number, int32_t mode = 0,
                    const Callback* callback = nullptr);
    PropertyEncoder(const PropertyEncoder&) = delete;
    PropertyEncoder& operator=(const PropertyEncoder&) = delete;

    explicit operator bool() const { return session_ != 0; }
    /// Status of the session's creation.
    uint32_t Result() const { return result_; }

    /// Sends any command to the session. `arguments` follow the fields that all commands have.
    template <typename T>
    uint32_t Command(uint32_t number, const T& arguments, std::span<const SurfaceHandle> surfaces = {}) {
        return Send(number, std::as_bytes(std::span(&arguments, 1)), surfaces);
    }
    uint32_t Command(uint32_t number) { return Command(number, uint64_t{0}); }

    uint32_t Get(uint32_t property, Value& value);
    uint32_t Set(uint32_t property, const Value& value);
    /// Sets a value, with the type that the property has.
    uint32_t Set(uint32_t property, uint64_t value);
    uint32_t SetSurface(uint32_t property, SurfaceHandle surface);
    uint32_t SetState(uint32_t state) { return Command(kSetState, state); }

    uint32_t Encode(uint32_t* picture = nullptr);
    std::optional<Output> Poll();
    /// Appends all output that is ready to `stream`.
    void Collect(ByteList& stream);
    /// Returns the status of the next output, and skips it.
    uint32_t PollStatus();

private:
    static constexpr uint32_t kSetState = 3;

    void Open(int32_t mode, const Callback* callback);
    uint32_t Send(uint32_t number, std::span<const std::byte> arguments,
                  std::span<const SurfaceHandle> surfaces);
    /// HEVC interfaces have an additional command before this one.
    uint32_t NumberOf(uint32_t ofH264) const { return ofH264 + (interface_ != Interface::H264); }

    const EncoderChannel channel_;
    const Interface interface_;
    uint64_t session_ = 0;
    uint32_t result_ = kFailed;
};

}  // namespace sim
