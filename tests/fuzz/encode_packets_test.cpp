#include <cstddef>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <span>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/gpu/work.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

// What the simulated encode engines make of packets that no driver should write: faults, and nothing worse.

namespace mmd::encode_packets_test {
namespace {

/// Gets one wrong word with each job while it is told to.
template <typename Engine>
class Confused final : public Engine {
public:
    void Run(sim::Work& work) override {
        const size_t count = work.GetDwords().size();
        if (!isOn || count == 0) return Engine::Run(work);
        const std::span<std::byte> stream = work.Resolve(work.GetSubmission().address, 4 * count);
        const auto word = stream.subspan(4 * dice.Up(static_cast<uint32_t>(count) - 1), 4);
        uint32_t right = 0;
        std::memcpy(&right, word.data(), 4);
        const uint32_t wrong = dice.Chance(50) ? dice.Up(UINT32_MAX) : right + dice.Up(64) - 32;
        std::memcpy(word.data(), &wrong, 4);
        Engine::Run(work);
        std::memcpy(word.data(), &right, 4);
    }

    bool isOn = false;
    encode_test::Dice dice{1};
};

constexpr int kJobs = 400;

TEST(EncodePackets, MayHaveAnyNumbersOnTheFirstEngine) {
    sim::Testbed bed;
    auto& engine = encode_test::ReplaceEngine<Confused<sim::FirstEncodeEngine>>(bed);
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const sim::SurfaceHandle picture = dx9.CreateSurface({.width = 64, .height = 64});
    for (int i = 0; i < kJobs; ++i) {
        SCOPED_TRACE(i);
        sim::VideoEncoder encoder(dx9, {.width = 64, .height = 64, .longTerm = 2});
        engine.isOn = true;
        encoder.Encode(picture, {.keepAs = 1});
        encoder.Encode(picture, {.useOnly = 2});
        encoder.Take();
        engine.isOn = false;
        bed.gpu.TakeFaults();
    }
}

}  // namespace
}  // namespace mmd::encode_packets_test
