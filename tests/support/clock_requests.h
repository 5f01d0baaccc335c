#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "simulator/host/testbed.h"

/// The clocks of engine and memory that the driver was asked for, in units of 10 kHz. It offers 500 and 600
/// MHz in place of the first ones.
class ClockRequests {
public:
    using Clocks = std::vector<std::pair<uint32_t, uint32_t>>;

    /// `onEach` sees each request before the driver answers.
    explicit ClockRequests(sim::Testbed& bed, std::function<void()> onEach = {}) {
        constexpr uint32_t kClockRequest = 0x00400160;
        bed.faults.Reply(kClockRequest, [this, onEach = std::move(onEach)](std::span<const std::byte> request,
                                                                           std::span<std::byte> answer) {
            const auto* words = reinterpret_cast<const uint32_t*>(request.data());
            auto* answers = reinterpret_cast<uint32_t*>(answer.data());
            seen_.emplace_back(words[13], words[14]);
            if (onEach) onEach();
            if (seen_.size() > 1) return 0u;
            answers[5] = 20;
            answers[7] = 50'000;
            answers[8] = 60'000;
            return 0u;
        });
    }
    ClockRequests(const ClockRequests&) = delete;
    ClockRequests& operator=(const ClockRequests&) = delete;

    const Clocks& Seen() const { return seen_; }

private:
    Clocks seen_;
};
