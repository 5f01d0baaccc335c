#pragma once

#include <cstdint>

/// Numbers by which tools know the kinds of work in a submission, for `CommandWriter::TagPass`.
namespace mmd::pass_tag {

inline constexpr uint32_t kDecode = 4;
inline constexpr uint32_t kDecodeJpeg = 5, kDecodeJpegNewer = 6;
inline constexpr uint32_t kRegisterJob = 7;

// Fields and noise.
inline constexpr uint32_t kCadence = 12;
inline constexpr uint32_t kDenoise = 13;
inline constexpr uint32_t kBob = 14, kOneField = 15, kMotionAdaptive = 16, kByEdges = 17;
inline constexpr uint32_t kMotionMap = 29;
inline constexpr uint32_t kFiveFields = 41;
inline constexpr uint32_t kDenoiseBlocks = 34;
inline constexpr uint32_t kNoiseLevel = 36;

// Colours and detail.
inline constexpr uint32_t kDrawnContrast = 18, kContrast = 40;
inline constexpr uint32_t kColorTable = 19, kBlueWhites = 26, kColors = 42;
inline constexpr uint32_t kGamma = 25;
inline constexpr uint32_t kDetail = 20, kBands = 35;
inline constexpr uint32_t kRinging = 27, kBlockEdges = 28;
inline constexpr uint32_t kFilmNoise = 33, kEdgeNoise = 37, kSmoothBlocks = 38, kFalseContours = 39;

// Motion.
inline constexpr uint32_t kSmallBlocks = 22, kLargeBlocks = 30;
inline constexpr uint32_t kWarp = 43;
inline constexpr uint32_t kSceneChange = 44;

// Scaling and composition.
inline constexpr uint32_t kTaps = 21, kPhases = 45;
inline constexpr uint32_t kComposeOther = 23, kComposeVideo = 24;
inline constexpr uint32_t kKernelBlit = 31;

}  // namespace mmd::pass_tag
