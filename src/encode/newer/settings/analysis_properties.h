#pragma once

#include "encode/newer/settings/property_graph.h"

namespace mmd {

/// What an application can choose about looking at pictures.
struct AnalysisProperty {
    enum Id : uint8_t {
        kWidth = 0,
        kHeight = 1,
        kGranularity = 2,
        kSessionLevel = 3,
        kOutputParts = 4,  ///< a bit for each
        kInputPicture = 5,
        kSecondPicture = 6,
        kOutputBuffer = 7,
        kStandard = 8,
        kQp = 9,
        kMode = 10,
        kSessionFlag11 = 11,
        kEncodeFlag12 = 12,
        kSessionFlag13 = 13,
        kSessionFlag14 = 14,
        // Settings of the engine's search, for HEVC and for H.264.
        kHevcTuning19 = 19,
        kHevcTuning28 = 28,
        kHevcFlag37 = 37,
        kHevcFlag38 = 38,
        kH264Tuning39 = 39,
        kCount = 55,
    };
    enum Standard : uint32_t { kH264 = 0, kHevc = 1 };

    static const PropertyGraph::Description kDescription;
};

}  // namespace mmd
