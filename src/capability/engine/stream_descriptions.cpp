#include "capability/engine/stream_descriptions.h"

#include <algorithm>

namespace mmd {
namespace {

PictureDescription PictureOf(const Dx11StreamDescriptor::Stream& stream) {
    return {WholePixels(stream.source.left, stream.source.right),
            WholePixels(stream.source.top, stream.source.bottom), stream.format};
}

}  // namespace

uint32_t WholePixels(float from, float to) {
    constexpr float kMost = 65536;
    const float length = to - from;
    return length > 0 ? static_cast<uint32_t>(std::min(length, kMost)) : 0;
}

/// Kernels may have any size in mind.
float DecisionInputs::Coverage() const {
    constexpr float kMost = 1e6f;
    if (!(mainArea > 0 && substreamArea > 0)) return 0;
    return std::min(substreamArea * 100 / mainArea, kMost);
}

void Describe(DecisionInputs& inputs, const StreamDescriptor& streams) {
    inputs.main = streams.main;
    inputs.streamField = streams.streamCount;
    inputs.others = streams.streams;
    inputs.isInterlaced = streams.deinterlaceMode != 0;
    inputs.deinterlaceMode = streams.deinterlaceMode;
    inputs.internetVideoMode = streams.isInternetVideo ? static_cast<uint32_t>(streams.outputKind) : 0;
}

void Describe(DecisionInputs& inputs, const Dx11StreamDescriptor& streams) {
    const size_t mainIndex = std::min<size_t>(streams.mainStream, kDescribedStreams - 1);
    const Dx11StreamDescriptor::Stream& main = streams.streams[mainIndex];
    inputs.main = PictureOf(main);
    inputs.streamField = streams.enabledCount - 1;
    inputs.others = {};
    size_t next = 0;
    for (size_t i = 0; i < std::min<size_t>(streams.streamTotal, kDescribedStreams); ++i) {
        const Dx11StreamDescriptor::Stream& stream = streams.streams[i];
        if (i != mainIndex && stream.isEnabled) inputs.others[next++] = PictureOf(stream);
    }
    inputs.isInterlaced = main.isInterlaced;
    inputs.deinterlaceMode = main.deinterlaceMode;
    if (streams.isInternetVideo) inputs.internetVideoMode = static_cast<uint32_t>(streams.outputKind);
}

void Describe(DecisionInputs& inputs, const ComposingReport& info) {
    inputs.isInterlaced = info.isInterlaced;
    if (!info.isInterlaced) inputs.deinterlaceMode = 0;
    inputs.usesPcom = info.usesPcom;
    inputs.mainArea = info.mainArea;
    inputs.substreamArea = info.substreamArea;
    inputs.mainTarget = info.mainTarget;
    inputs.substreamTarget = info.substreamTarget;
    inputs.frameRateConversion = info.frameRateConversion;
}

}  // namespace mmd
