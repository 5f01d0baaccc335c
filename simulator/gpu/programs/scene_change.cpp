/*
 * Measures how much a picture differs from the one before. CountZones adds the picture's values to
 * one histogram for each zone, and CompareZones reduces these and the kept histograms to a single
 * number. Both expect the counts at 12, with kLevels words for each zone in turn. Neither clears
 * them, so whatever the buffer holds before counting is included.
 */
#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>

#include "programs/code_words.h"
#include "simulator/gpu/programs/histograms.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Scene change detection: histograms of nine zones, compared with those of the previous picture.

namespace sim {
namespace {

/// Adds to the histograms. `numbers`: values of the picture that are one level.
template <uint32_t numbers>
void CountZones(const Dispatch& dispatch) {
    const ShaderArguments arguments(dispatch.bindings);
    const Texture picture = arguments.Loaded(0);
    const std::span counts = WordsOf(arguments.Memory(12));
    const auto number = [&](uint32_t index) {
        return std::bit_cast<uint32_t>(arguments.Constant(index, 1)[0]);
    };
    // Width and height are those of one zone, and `across` is the number of zones side by side.
    const uint32_t width = number(3), height = number(4), across = number(5);
    if (!arguments.AreValid() || counts.size() < kZones * kLevels || across == 0) return;
    for (uint32_t zone = 0; zone < kZones; ++zone) {
        const std::span levels = counts.subspan(zone * kLevels, kLevels);
        // With three zones across, zone 5 starts at 2 * width and 1 * height.
        const uint32_t left = zone % across * width, top = zone / across * height;
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; x += kSpan) {
                const uint32_t count = std::min(kSpan, width - x);
                Texels texels;
                picture.Load({left + x, top + y, count}, texels);
                // All four components go to the same histogram. With 256 numbers to a level, 40000
                // is level 156. Values beyond the top count in the last level.
                for (const Lane* const lane : {&texels.x, &texels.y, &texels.z, &texels.w})
                    for (uint32_t i = 0; i < count; ++i)
                        ++levels[std::min(uint32_t((*lane)[i]) / numbers, kLevels - 1)];
            }
    }
}

/// Also stores the histograms for the next picture. The result starts with the mean difference, from 0 to 1.
void CompareZones(const Dispatch& dispatch) {
    const ShaderArguments arguments(dispatch.bindings);
    const std::span counts = WordsOf(arguments.Memory(12)), kept = WordsOf(arguments.Memory(13)),
                    summary = WordsOf(arguments.Memory(14)), result = WordsOf(arguments.Memory(16));
    if (!arguments.AreValid() || counts.size() < kZones * kLevels || kept.size() < kZones * kLevels ||
        summary.empty() || result.empty())
        return;
    double sum = 0;
    for (uint32_t zone = 0; zone < kZones; ++zone) {
        uint64_t difference = 0, all = 0;
        for (uint32_t i = zone * kLevels; i < (zone + 1) * kLevels; ++i) {
            // Unsigned numbers would wrap, so the smaller count is subtracted. Counts of 30 and 10
            // against 10 and 30 differ by 40 of 80, which is 0.5.
            difference += counts[i] > kept[i] ? counts[i] - kept[i] : kept[i] - counts[i];
            all += uint64_t{counts[i]} + kept[i];
        }
        // An empty zone adds nothing, but still counts in the mean.
        if (all != 0) sum += double(difference) / double(all);
    }
    summary[0] = result[0] = std::bit_cast<uint32_t>(float(sum / kZones));
    // This overwrites what the loop compares with, so it has to come last.
    std::ranges::copy(counts.first(kZones * kLevels), kept.begin());
}

constexpr ComputeProgram kScenePrograms[] = {
    {Shader::CountZones, CountZones<1>},
    {Shader::CompareZones, CompareZones},
    {Shader::CountDeepZones, CountZones<256>},
    {Shader::CompareBrightZones, CompareZones},
};

}  // namespace

const std::span<const ComputeProgram> kSceneChangePrograms = kScenePrograms;

}  // namespace sim
