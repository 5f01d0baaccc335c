#pragma once

#include <cstdint>

/// Numbers of the sections that `PerfScope` marks. Tools and the setting ThreadTracingFilters use them. Where
/// older GPUs draw what newer ones compute, the drawn form has a number of its own (`kDrawn...`).
namespace mmd::perf_section {

// Copies, and pictures for two eyes.
inline constexpr uint32_t kUnpackSample = 3;
inline constexpr uint32_t kAnaglyph = 4;
inline constexpr uint32_t kInterleaveViews = 7;

// Deinterlacing and cadence detection. MA1, MA2 (motion adaptive) and EdgeAdaptive are modes of `DeintMode`.
inline constexpr uint32_t kCadence = 59;
inline constexpr uint32_t kFiveFields = 9;
inline constexpr uint32_t kBob = 63, kDrawnBob = 21;
inline constexpr uint32_t kMA1 = 64, kDrawnMA1 = 20;
inline constexpr uint32_t kMA2 = 65, kDrawnMA2 = 29;
inline constexpr uint32_t kCAF7Y = 66, kDrawnCAF7Y = 34;

// Noise.
inline constexpr uint32_t kDenoise = 24;
inline constexpr uint32_t kTemporalBlend = 28;
inline constexpr uint32_t kDenoiseBlocks = 41;
inline constexpr uint32_t kNoiseLevel = 49;
inline constexpr uint32_t kMosquitoNoise = 57;
inline constexpr uint32_t kAdaptation = 45;
inline constexpr uint32_t kFilterEdgeNoise = 48, kRemoveEdgeNoise = 51;
inline constexpr uint32_t kSmoothBlocks = 37;
inline constexpr uint32_t kFalseContours = 38, kSmoothContours = 46;

// Detail and colours.
inline constexpr uint32_t kDetail = 56, kDrawnDetail = 8, kDrawnEdges = 25;
inline constexpr uint32_t kSuperResolution = 19;
inline constexpr uint32_t kDynamicContrast = 39;
inline constexpr uint32_t kHistogramContrastStage = 11, kHistogramContrast = 10, kHistogramCurve = 26;
inline constexpr uint32_t kProcAmp = 30;
inline constexpr uint32_t kRemapChroma = 35;
inline constexpr uint32_t kEnhanceColors = 44;
inline constexpr uint32_t kCorrectChroma = 54;
inline constexpr uint32_t kSceneChange = 53;

// Motion.
inline constexpr uint32_t kFindBorders = 5;
inline constexpr uint32_t kKeepBars = 6;
inline constexpr uint32_t kCameraPath = 12;
inline constexpr uint32_t kSmoothPath = 40;
inline constexpr uint32_t kLogo = 13;
inline constexpr uint32_t kStabilizeByOlder = 14, kStabilizeByNewer = 15;
inline constexpr uint32_t kSearchBlocks = 42, kSearchBlocksByOlder = 16;
inline constexpr uint32_t kRefineMotion = 43;
inline constexpr uint32_t kStabilizationOverlay = 17;
inline constexpr uint32_t kStabilize = 18;
inline constexpr uint32_t kPostWarp = 52;
inline constexpr uint32_t kFrameRate = 60;
inline constexpr uint32_t kEstimateMotion = 61;

// Scaling and blending.
inline constexpr uint32_t kSharpScaling = 27;
inline constexpr uint32_t kScalingBlit = 50;
inline constexpr uint32_t kPolyphaseScaler = 55;
inline constexpr uint32_t kDirectionalScaler = 62;
inline constexpr uint32_t kConvertFormat = 36;
inline constexpr uint32_t kPackNv12 = 33;
inline constexpr uint32_t kSubstream = 32;
inline constexpr uint32_t kBlendToRgb = 58, kDrawnBlendToRgb = 31;

}  // namespace mmd::perf_section
