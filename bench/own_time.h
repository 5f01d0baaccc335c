#pragma once

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstddef>
#include <vector>

#include "bench/measured_call.h"
#include "simulator/gpu/command/packet.h"
#include "simulator/gpu/command/skipped_programs.h"
#include "simulator/host/instruction_count.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"

namespace mmd {

/// Measures the library's own CPU time for a picture (the median), and how many allocations, callbacks, draws
/// and kernel launches it takes. Time that the host's callbacks and the GPU take is subtracted. The simulated
/// GPU skips its programs, so the CPU's caches stay warm. --benchmark_filter=OwnTime prints all of these
/// benchmarks as one table.
class OwnTime {
public:
    OwnTime(benchmark::State& state, sim::Testbed& bed) : state_(state), bed_(bed) {}

    /// `call` processes a picture; `after` runs after each one and isn't measured.
    template <typename Call, typename After>
    void Measure(const Call& call, const After& after) {
        const auto work = [&] { Works(state_, call); };
        constexpr int kUntilSteady = 40;
        constexpr size_t kMostPictures = 2000;
        constexpr Seconds kLongest(0.5);
        bed_.journal.recording = false;
        for (int i = 0; i < kUntilSteady; ++i) {
            work();
            after();
        }
        Count(work);
        after();
        CountInstructions(work, after);

        const Seconds unseen = CallbackTime();
        std::vector<Seconds> times;
        times.reserve(kMostPictures);
        size_t allocations = 0;
        const auto begin = Clock::now();
        while (times.size() < kMostPictures && Clock::now() - begin < kLongest) {
            const auto outside = bed_.journal.TimeInCallbacks();
            const size_t allocated = CountedAllocations();
            const auto start = Clock::now();
            work();
            const Seconds total = Clock::now() - start;
            allocations += CountedAllocations() - allocated;
            times.push_back(total - (bed_.journal.TimeInCallbacks() - outside) - unseen);
            after();
        }
        const Seconds median = MedianOf(times);
        for (auto _ : state_) state_.SetIterationTime(median.count());
        state_.counters["allocations"] = static_cast<double>(allocations) / static_cast<double>(times.size());
    }
    template <typename Work>
    void Measure(const Work& work) {
        Measure(work, [] {});
    }
    /// Like `Measure`, for work that goes through an application, whose own time is subtracted as well.
    template <typename Work, typename After>
    void MeasureCalls(const Work& work, const After& after) {
        const auto use = [&] {
            const sim::CallbackScope application(bed_.journal, sim::Callback{});
            return work();
        };
        Measure(use, after);
    }
    template <typename Work>
    void MeasureCalls(const Work& work) {
        MeasureCalls(work, [] {});
    }

private:
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;

    /// Counts CPU instructions under Valgrind. The script bench/count_instructions relies on the number of
    /// pictures here.
    template <typename Work, typename After>
    static void CountInstructions(const Work& work, const After& after) {
        constexpr int kPictures = 12;
        CALLGRIND_ZERO_STATS;
        for (int i = 0; i < kPictures; ++i) {
            CALLGRIND_TOGGLE_COLLECT;
            work();
            CALLGRIND_TOGGLE_COLLECT;
            after();
        }
        CALLGRIND_DUMP_STATS_AT("OwnTime");
    }

    /// Counts the callbacks, draws and commands of a picture.
    template <typename Work>
    void Count(const Work& work) {
        sim::Journal& journal = bed_.journal;
        journal.calls.clear();
        journal.submissions.clear();
        journal.recording = true;
        work();
        journal.recording = false;
        callbacks_ = journal.calls.size();
        size_t dwords = 0, draws = 0, named = 0;
        for (const sim::SentWork& sent : journal.submissions) {
            named += sent.references.size();
            dwords += sent.dwords.size();
            if (sent.engine == sim::Engine::Graphics) draws += CountDraws(sent.dwords);
        }
        if (dwords == 0) state_.SkipWithError("Nothing is sent to the GPU");
        state_.counters["callbacks"] = static_cast<double>(callbacks_);
        state_.counters["dwords"] = static_cast<double>(dwords);
        state_.counters["draws"] = static_cast<double>(draws);
        state_.counters["named"] = static_cast<double>(named);
    }
    static size_t CountDraws(const std::vector<uint32_t>& dwords) {
        size_t count = 0;
        for (size_t at = 0; at < dwords.size(); at += sim::PacketLength(dwords[at])) {
            const sim::Packet packet{{&dwords[at], 1}};
            if (packet.GetType() != sim::Packet::Type::Command) continue;
            const sim::Opcode opcode = packet.GetOpcode();
            count += opcode == sim::Opcode::DrawIndex2 || opcode == sim::Opcode::DrawIndexAuto ||
                     opcode == sim::Opcode::DispatchDirect;
        }
        return count;
    }

    /// The overhead of timing a picture's callbacks, which the simulated host's own measurement doesn't
    /// include.
    Seconds CallbackTime() {
        constexpr int kCalls = 100;
        std::vector<Seconds> times(200);
        for (Seconds& time : times) {
            const auto outside = bed_.journal.TimeInCallbacks();
            const auto start = Clock::now();
            for (int i = 0; i < kCalls; ++i) const sim::CallbackScope call(bed_.journal, sim::Callback{});
            time = Clock::now() - start - (bed_.journal.TimeInCallbacks() - outside);
        }
        return MedianOf(times) * (static_cast<double>(callbacks_) / kCalls);
    }
    static Seconds MedianOf(std::vector<Seconds>& times) {
        const auto middle = times.begin() + std::ssize(times) / 2;
        std::ranges::nth_element(times, middle);
        return *middle;
    }

    const sim::SkippedPrograms skipped_;
    benchmark::State& state_;
    sim::Testbed& bed_;
    size_t callbacks_ = 0;
};

/// Settings for these benchmarks, which repeat the picture themselves.
inline void MeasurePictures(benchmark::internal::Benchmark* row) {
    row->UseManualTime()->Iterations(1)->Unit(benchmark::kMicrosecond);
}

}  // namespace mmd
