#include "mmd/video_command_records.h"
#include "power/bandwidth_model.h"

// An exported entry, which tells hosts without an adapter which level of video features a GPU can run. Hosts
// look it up by its name, so this can't change.

using mmd::VideoCommand;

/// Evaluates the model for the GPU and video in `input`, and writes the fields of `output` that belong to
/// `command`. Refuses records whose size or check value isn't that of this interface.
uint32_t TQVideoCommandDispatcher(uint32_t command, const mmd::TQVideoCommandInput* input,
                                  mmd::TQVideoCommandOutput* output) {
    constexpr uint32_t kDone = 0, kRefused = 1, kUnknownCommand = 2;
    if (!input || !output || input->size != sizeof *input || output->size != sizeof *output ||
        input->check != mmd::kVideoCommandCheck)
        return kRefused;

    const mmd::BandwidthModel model(input->family, input->revision);
    switch (VideoCommand{command}) {
        case VideoCommand::NativeMaxLevel:
            output->nativeMaxLevel = static_cast<uint32_t>(model.GetNativeMaxLevel());
            return kDone;
        case VideoCommand::CheckLevel:
            output->levelPasses = model.CheckLevel(input->level, input->inputs, output->totals);
            return kDone;
        case VideoCommand::BestLevel: {
            const auto [level, passed] = model.FindBestLevel(input->inputs, output->totals);
            output->bestLevel = static_cast<uint32_t>(level);
            output->bestLevelPasses = passed;
            return kDone;
        }
        case VideoCommand::BestStabilizationLevel: {
            const auto [level, passed] = model.FindBestSvLevel(input->inputs, output->stabilizationTotals);
            output->bestStabilizationLevel = static_cast<uint32_t>(level);
            output->bestStabilizationLevelPasses = passed;
            return kDone;
        }
    }
    return kUnknownCommand;
}
