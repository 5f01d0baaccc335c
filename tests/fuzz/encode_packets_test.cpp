/*
 * Encoders of the library submit real jobs, and a wrapper around the simulated engine changes one
 * 32-bit value of a job just before the engine reads it. EncodeWithWrongValues installs the
 * wrapper, then reseeds it and turns it on for each seed while the test's callback encodes. One
 * test covers the first encode engine through VideoEncoder, the other covers newer engines through
 * PropertyEncoder.
 */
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

// The simulated encode engines must not crash on packets that no driver should write. Their faults are
// ignored.

namespace mmd::encode_packets_test {
namespace {

/// A simulated encode engine that gets one wrong value in each job while `isOn` is set.
template <typename Engine>
class EngineWithWrongValues final : public Engine {
public:
    void Run(sim::Work& work) override {
        const size_t count = work.GetDwords().size();
        // An empty job has no value to change, and count - 1 would wrap around below.
        if (!isOn || count == 0) return Engine::Run(work);
        const std::span<std::byte> stream = work.Resolve(work.GetSubmission().address, 4 * count);
        const auto word = stream.subspan(4 * dice.Up(static_cast<uint32_t>(count) - 1), 4);
        uint32_t right = 0;
        std::memcpy(&right, word.data(), 4);
        // Either any number or one close to the right one. With a roll of 10, 100 becomes 78, and
        // 0 wraps to 0xFFFFFFEA.
        const uint32_t wrong = dice.Chance(50) ? dice.Up(UINT32_MAX) : right + dice.Up(64) - 32;
        std::memcpy(word.data(), &wrong, 4);
        Engine::Run(work);
        // Restores the job's memory, so that the wrong value lasts for this run only.
        std::memcpy(word.data(), &right, 4);
    }

    // Off at first, so that jobs from opening the device and creating the surface run unchanged.
    bool isOn = false;
    encode_test::Dice dice{1};
};

/// Lets applications encode a few pictures with wrong packets, once for each seed.
template <typename Engine>
void EncodeWithWrongValues(const sim::Chip& chip, auto encode) {
    sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
    auto& engine = encode_test::ReplaceEngine<EngineWithWrongValues<Engine>>(bed);
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const sim::SurfaceHandle picture = dx9.CreateSurface({.width = 128, .height = 128});
    const auto [first, end] = encode_test::RandomSeeds(300);
    for (uint32_t seed = first; seed < end; ++seed) {
        SCOPED_TRACE(seed);
        // New dice for each seed make its changes independent of the seeds before it.
        engine.dice = encode_test::Dice(seed);
        engine.isOn = true;
        encode(dx9, picture);
        engine.isOn = false;
        // Drops the faults of this seed, so that they don't add up over the loop.
        bed.gpu.TakeFaults();
    }
}

TEST(RandomEncodePackets, DoNotCrashTheFirstEncodeEngine) {
    EncodeWithWrongValues<sim::FirstEncodeEngine>(
        sim::kChip130, [](sim::Dx9Device& device, sim::SurfaceHandle picture) {
            sim::VideoEncoder encoder(device, {.width = 128, .height = 128, .longTerm = 2});
            encoder.Encode(picture, {.keepAs = 1});
            // A P picture refers to an earlier one, so one has to be encoded before it.
            encoder.Encode(picture, {.type = sim::VideoEncoder::Type::P, .useOnly = 2});
            encoder.Take();
        });
}

TEST(RandomEncodePackets, DoNotCrashNewerEncodeEngines) {
    for (const sim::Chip& chip : {sim::kChip141, sim::kChip142, sim::kChip146}) {
        EncodeWithWrongValues<sim::PacketEncodeEngine>(
            chip, [](sim::Dx9Device& device, sim::SurfaceHandle picture) {
                for (const encode_test::PropertyFilm::Codec& codec : encode_test::kCodecs) {
                    sim::PropertyEncoder encoder(device, codec.interface);
                    // Skips codecs for which this chip opens no encoder.
                    if (!encoder) continue;
                    encoder.Set(codec.width, 128);
                    encoder.Set(codec.height, 128);
                    // The size is set before the session starts to run.
                    encoder.SetState(sim::PropertyEncoder::kRunning);
                    encoder.SetSurface(codec.input, picture);
                    for (int i = 0; i < 2; ++i) encoder.Encode();
                    // Takes finished pictures until none is left.
                    while (encoder.Poll()) {
                    }
                }
            });
    }
}

}  // namespace
}  // namespace mmd::encode_packets_test
