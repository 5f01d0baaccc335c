#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <iterator>
#include <span>
#include <utility>
#include <vector>

#include "module/gpu_job_context.h"
#include "simulator/host/testbed.h"

/// Records the engine and memory clocks that the library requests from the driver, in units of 10 kHz. The
/// driver answers the first request with 500 and 600 MHz.
class ClockRequests {
public:
    using Clocks = std::vector<std::pair<uint32_t, uint32_t>>;

    /// `onEach` is called for each request, before the driver answers.
    explicit ClockRequests(sim::Testbed& bed, std::function<void()> onEach = {}) {
        constexpr uint32_t kClockRequest = 0x00400160;
        bed.faults.Reply(kClockRequest, [this, onEach = std::move(onEach)](std::span<const std::byte> request,
                                                                           std::span<std::byte> answer) {
            // Indexes of 32-bit values in the request and the answer.
            constexpr size_t kEngineClock = 13, kMemoryClock = 14;
            constexpr size_t kResult = 5, kOfferedEngineClock = 7, kOfferedMemoryClock = 8;
            constexpr uint32_t kOffersOthers = 20;
            const auto* words = reinterpret_cast<const uint32_t*>(request.data());
            auto* answers = reinterpret_cast<uint32_t*>(answer.data());
            seen_.emplace_back(words[kEngineClock], words[kMemoryClock]);
            if (onEach) onEach();
            if (seen_.size() > 1) return 0u;
            answers[kResult] = kOffersOthers;
            answers[kOfferedEngineClock] = 50'000;
            answers[kOfferedMemoryClock] = 60'000;
            return 0u;
        });
    }
    ClockRequests(const ClockRequests&) = delete;
    ClockRequests& operator=(const ClockRequests&) = delete;

    const Clocks& Seen() const { return seen_; }

private:
    Clocks seen_;
};

/// The clock requests that are expected when a context of this engine is opened. The second request accepts
/// what the driver has offered.
struct ClockCase {
    sim::Chip chip;
    mmd::EngineKind engine;
    ClockRequests::Clocks requests;  ///< none: the GPU's driver takes no requests
};

/// Opens a context of each case's engine, which `contextOf(bed, engine)` finds, and expects the clock
/// requests of the case. Adds cases that are the same for all hosts. The driver reports 1,200 and 1,750 MHz
/// as its highest clocks, and a quarter of them as the lowest.
template <typename ContextOf>
void ExpectClockRequests(std::vector<ClockCase> cases, const ContextOf& contextOf,
                         const std::function<void(const sim::Testbed&, mmd::EngineKind)>& onEach = {}) {
    // The first encoder wants at least 850 MHz, and 1 GHz for the memory. The second one, a decode engine
    // that also encodes, wants at most 700 MHz and 1 GHz.
    constexpr mmd::EngineKind kFirstEncoder{4}, kSecondEncoder{12};
    const ClockCase all[] = {
        {sim::ChipFor(120, 40), kFirstEncoder, {{85'000, 100'000}, {50'000, 60'000}}},
        {sim::ChipFor(120, 20), kFirstEncoder, {}},  // an older revision
        {sim::ChipFor(130, 80), kSecondEncoder, {{70'000, 100'000}, {50'000, 60'000}}},
        {sim::ChipFor(110, 0), mmd::EngineKind::Decode, {}},
    };
    cases.insert(cases.end(), std::begin(all), std::end(all));
    for (const auto& [chip, engine, expected] : cases) {
        SCOPED_TRACE(testing::Message() << chip.family << ", " << static_cast<uint32_t>(engine));
        sim::Testbed bed({.chip = chip});
        const ClockRequests requests(bed, [&] {
            if (onEach) onEach(bed, engine);
        });
        mmd::GpuJobContext& context = contextOf(bed, engine);
        mmd::EngineStream stream;
        EXPECT_EQ(context.Open({}, stream), mmd::Status::Ok);
        EXPECT_EQ(requests.Seen(), expected);
        context.Close(stream);
    }
}
