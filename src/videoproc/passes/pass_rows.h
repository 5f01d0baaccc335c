#pragma once

#include "gpu/pass_tags.h"
#include "videoproc/passes/shader_pass.h"

/// The passes that draw. A row tells how its program wants its planes, in the program's order; what constants
/// mean is known where they are computed. A "word" is four bytes of a plane, whatever they hold.
namespace mmd::passes {

using enum ComponentSelect;
using enum HwFormat;
using enum Reading;
using enum FirstTexel;

/// In a word of packed video, one pixel has its luma alone, the next one all else.
inline constexpr std::array<uint8_t, 4> kYuy2Pixels{1, 14}, kUyvyPixels{2, 13};

constexpr PassImage In(HwFormat format, Reading reading = Nearest,
                       const ComponentSelects& selects = kAllComponents) {
    return {format, reading, selects};
}
constexpr PassImage Numbers(HwFormat format, NumberClass numbers, Reading reading = Nearest) {
    return {format, reading, kAllComponents, numbers};
}
constexpr PassTarget Out(HwFormat format, ChannelOrder order = ChannelOrder::Rgba) { return {format, order}; }

inline constexpr ComponentSelects kFirst{X, Zero, Zero, Zero}, kPair{X, Y, Zero, Zero};
inline constexpr ComponentSelects kLumaOnly{X, One, Zero, Zero}, kUyvyLuma{Y, One, Zero, Zero};
inline constexpr ComponentSelects kYuy2Chroma{Y, W, Zero, Zero}, kUyvyChroma{X, Z, Zero, Zero};
inline constexpr ComponentSelects kBlueFirst{Z, Y, X, W}, kTwice{X, Y, X, Y}, kOpaque{X, Y, Z, One};

inline constexpr PassImage kOwn = In(None), kWord = In(R8G8B8A8), kPlane = In(R8);
inline constexpr PassImage kWordBgr = In(R8G8B8A8, Nearest, kBlueFirst), kWeights = In(R32G32B32A32F);
inline constexpr PassImage kChroma = In(None, Linear, kPair), kBytePairs = In(R8G8, Linear, kPair);
inline constexpr PassTarget kOwnOut = Out(None), kWordOut = Out(R8G8B8A8), kPairOut = Out(R8G8);
inline constexpr PassTarget kByteOut = Out(R8), kWordBgrOut = Out(R8G8B8A8, ChannelOrder::Bgra);
inline constexpr PassTarget kRgbOut = Out(None, ChannelOrder::Bgra);
inline constexpr PassTarget kFloatOut{R32F, ChannelOrder::Rgba, NumberKind::Float};
inline constexpr PassTarget kCountsOut{R32G32B32A32, ChannelOrder::Rgba, NumberKind::UnsignedInteger};

// Whole surfaces.

inline constexpr ShaderPass kFill{Shader::Fill, 0, Corner, {}, {kOwnOut}};  // with the colour of constant 0
inline constexpr ShaderPass kFillWords{Shader::Fill, 0, Corner, {}, {kWordOut}};
/// Components may change their places on the way.
constexpr ShaderPass Copy(const ComponentSelects& selects = kAllComponents) {
    return {Shader::Copy, 0, Centre, {In(None, LinearIfScaled, selects)}, {kOwnOut}};
}
inline constexpr ShaderPass kCopyWords{Shader::Copy, 0, Corner, {kWord}, {kWordOut}};  // whatever they hold
/// By parts of a pixel, too.
inline constexpr ShaderPass kMove{Shader::Copy, 0, Centre, {In(None, Linear)}, {kOwnOut}};
/// Scaled by the sampler. Pictures with a border fade out at their edges.
constexpr ShaderPass ScaleByTaps(bool hasBorder) {
    return {Shader::Copy,
            pass_tag::kTaps,
            Centre,
            {{None, Taps, kAllComponents, NumberClass::Normalized, hasBorder}},
            {kOwnOut}};
}
/// Of packed pairs.
constexpr ShaderPass CopyBytes(const ComponentSelects& selects) {
    return {Shader::Copy, 0, Corner, {In(R8G8B8A8, Nearest, selects)}, {kWordOut}};
}
inline constexpr ShaderPass kExchangeBytes = CopyBytes({Y, X, W, Z});  // from UYVY to YUY2, and back
/// The luma of the first pixel for both, or that of the second.
inline constexpr ShaderPass kFirstOfYuy2 = CopyBytes({X, Y, X, W}), kSecondOfYuy2 = CopyBytes({Z, Y, Z, W}),
                            kFirstOfUyvy = CopyBytes({X, Y, Z, Y}), kSecondOfUyvy = CopyBytes({X, W, Z, W});
/// The colours stay. Grey pictures have their first one for alpha.
constexpr ShaderPass CopyAlpha(bool isGrey) {
    return {
        Shader::Copy, 0, Corner, {In(None, Nearest, isGrey ? ComponentSelects{X, X, X, X} : kAllComponents)},
        {kOwnOut},    0, {8}};
}
inline constexpr ShaderPass kWeave{
    Shader::Weave, 0, Corner, {kWord, kWord}, {kWordOut}};  // two fields into a frame
inline constexpr ShaderPass kInterleaveViews{Shader::InterleaveViews, 0, Corner, {kOwn, kOwn}, {kOwnOut}};
inline constexpr ShaderPass kAnaglyph{Shader::MakeAnaglyph, 0, Corner, {kOwn, kOwn}, {kOwnOut}};
inline constexpr ShaderPass kBlendHistory{
    Shader::BlendHistory, 0, Corner, {kWord, kWord}, {kWordOut, kWordOut}};
/// An overlay with alpha over what the target holds. GPUs up to family 125 have two programs for it.
constexpr ShaderPass OverlayOnLuma(Shader shader = Shader::OverlayOnPlane) {
    return {shader, 0, Centre, {In(None, Nearest, kFirst), In(R8G8B8A8, Linear, kBlueFirst)}, {kOwnOut}, 1};
}
constexpr ShaderPass OverlayOnChroma(Shader shader = Shader::OverlayOnPlane) {
    return {shader, 0, Centre, {In(None, Nearest, kPair), In(R8G8B8A8, Linear, {Y, X, Z, W})}, {kOwnOut}, 1};
}
inline constexpr ShaderPass kOverlayOnYuy2{Shader::OverlayOnYuy2,
                                           0,
                                           Centre,
                                           {kWord, In(R8G8B8A8, Linear, {Z, Y, W, X})},
                                           {kWordOut},
                                           1,
                                           kYuy2Pixels};
/// No program knows UYVY, so those for planes draw luma, U and V by turns. Exchanged components bring V to
/// the place of U.
inline constexpr ShaderPass kOverlayOnUyvy[] = {
    {Shader::OverlayOnPlane,
     0,
     Centre,
     {In(R8G8, Nearest), In(R8G8B8A8, Linear, {Zero, Z, Zero, W})},
     {kPairOut},
     1,
     {2}},
    {Shader::OverlayOnPlane,
     0,
     Centre,
     {kWord, In(R8G8B8A8, Linear, {Y, Zero, Zero, W})},
     {kWordOut},
     1,
     {0, 1}},
    {Shader::OverlayOnPlane,
     0,
     Centre,
     {kWordBgr, In(R8G8B8A8, Linear, {X, Zero, Zero, W})},
     {kWordBgrOut},
     1,
     {0, 1}},
};

// From YUV to RGB, by the matrix in constants 0 to 2.

inline constexpr ShaderPass kNv12ToRgb{
    Shader::VideoToRgb, 0, Centre, {In(None, Linear, kLumaOnly), kChroma}, {kRgbOut}};
inline constexpr ShaderPass kNv12ToRgbByTaps{
    Shader::VideoToRgb, pass_tag::kTaps, Centre, {In(None, Taps, kLumaOnly), kChroma}, {kRgbOut}};
/// Filtered like planes, packed pixels are read from the middle of the first one on, too.
inline constexpr ShaderPass kYuy2ToRgb{Shader::VideoToRgb,
                                       0,
                                       Centre,
                                       {In(R8G8, Linear, kLumaOnly), In(R8G8B8A8, Linear, kYuy2Chroma)},
                                       {kRgbOut}};
inline constexpr ShaderPass kUyvyToRgb{Shader::VideoToRgb,
                                       0,
                                       Centre,
                                       {In(R8G8, Linear, kUyvyLuma), In(R8G8B8A8, Linear, kUyvyChroma)},
                                       {kRgbOut}};
/// One plane is both, and the matrix keeps its values, but for a factor.
constexpr ShaderPass ChangeDepth(Reading reading) {
    return {Shader::VideoToRgb,
            reading == Taps ? pass_tag::kTaps : 0u,
            Centre,
            {In(None, reading, kLumaOnly), In(None, reading, kPair)},
            {kOwnOut}};
}
/// Of other RGB, whose colours stay in their places.
inline constexpr ShaderPass kRgbToRgb{Shader::VideoToRgb,
                                      0,
                                      Centre,
                                      {In(None, Linear, kLumaOnly), In(None, Linear, {Y, Z, Zero, Zero})},
                                      {kOwnOut}};
inline constexpr PassImage kPlaneIfScaled = In(R8, LinearIfScaled, kLumaOnly);
/// Chroma planes come in their order in memory, V first. The program finds the middles of texels by itself.
inline constexpr ShaderPass kPlanesToRgb{
    Shader::PlanesToRgb, 0, Corner, {kPlaneIfScaled, kPlaneIfScaled, kPlaneIfScaled}, {kRgbOut}};
/// The weights of four taps, in a surface of their own, come second.
inline constexpr ShaderPass kNv12ToRgbCubic{
    Shader::VideoToRgbCubic, pass_tag::kTaps, Corner, {kOwn, kWeights, kChroma}, {kRgbOut}};

// Between YUV layouts.

inline constexpr ShaderPass kNv12ToAyuv{
    Shader::VideoToAyuv, 0, Centre, {In(R8, Linear, kFirst), kChroma}, {kWordBgrOut}};
inline constexpr ShaderPass kNv12ToAyuvByTaps{
    Shader::VideoToAyuv, 0, Centre, {In(R8, Taps, kFirst), kChroma}, {kWordBgrOut}};
inline constexpr ShaderPass kYuy2ToAyuv{
    Shader::VideoToAyuv, 0, Centre, {kBytePairs, In(R8G8B8A8, Linear, kYuy2Chroma)}, {kWordBgrOut}};
inline constexpr ShaderPass kUyvyToAyuv{
    Shader::VideoToAyuv,
    0,
    Centre,
    {In(R8G8, Linear, {Y, X, Zero, Zero}), In(R8G8B8A8, Linear, kUyvyChroma)},
    {kWordBgrOut}};
inline constexpr PassImage kFilteredPlane = In(R8, Linear, kFirst);
inline constexpr ShaderPass kPlanesToAyuv{
    Shader::PlanesToAyuv, 0, Centre, {kFilteredPlane, kFilteredPlane, kFilteredPlane}, {kWordBgrOut}};
inline constexpr ShaderPass kNv12ToAyuvCubic{
    Shader::VideoToAyuvCubic, 0, Corner, {kPlane, kWeights, kChroma}, {kWordBgrOut}};
inline constexpr ShaderPass kYuy2ToLuma{
    Shader::Copy, 0, Centre, {In(R8G8, LinearIfScaled, kFirst)}, {kByteOut}};
inline constexpr ShaderPass kYuy2ToChroma{
    Shader::Copy, 0, Centre, {In(R8G8B8A8, LinearIfScaled, kYuy2Chroma)}, {kPairOut}};
inline constexpr ShaderPass kUyvyToLuma{
    Shader::Copy, 0, Centre, {In(R8G8, LinearIfScaled, {Y, Zero, Zero, Zero})}, {kByteOut}};
inline constexpr ShaderPass kUyvyToChroma{
    Shader::Copy, 0, Centre, {In(R8G8B8A8, LinearIfScaled, kUyvyChroma)}, {kPairOut}};
/// Into planes in their order in memory, too.
inline constexpr ShaderPass kDivideChroma{Shader::DivideChroma, 0, Centre,      {kBytePairs},
                                          {kWordOut, kWordOut}, 0, {1, 2, 4, 8}};
inline constexpr ShaderPass kNv12ToYuy2{Shader::Nv12ToYuy2, 0, Centre,     {kFilteredPlane, kChroma},
                                        {kWordOut},         0, kYuy2Pixels};

// Scaling by weights that lie in a surface.

inline constexpr ShaderPass kScalePlane{
    Shader::ScalePlaneByWeights, pass_tag::kTaps, Corner, {kOwn, kWeights}, {kOwnOut}};
inline constexpr ShaderPass kScaleRgb{
    Shader::ScaleRgbByWeights, pass_tag::kTaps, Corner, {kOwn, kWeights}, {kOwnOut}};
inline constexpr ShaderPass kScaleLumaByPhases{
    Shader::ScaleLumaByPhases, 0, Corner, {kPlane, kWeights}, {kByteOut}};
inline constexpr ShaderPass kScaleChromaByPhases{
    Shader::ScaleChromaByPhases, 0, Corner, {kPlane, kWeights}, {kPairOut}};
inline constexpr ShaderPass kSharpen{Shader::Sharpen, 0, Corner, {kPlane}, {kByteOut}};
inline constexpr ShaderPass kSharpenToYuy2{
    Shader::SharpenToYuy2, 0, Corner, {kPlane, In(R8G8, Linear)}, {kWordOut}, 0, kYuy2Pixels};

// Colour adjustment: of luma, of chroma, of packed pictures.

inline constexpr PassImage kOwnIfScaled = In(None, LinearIfScaled);
inline constexpr ShaderPass kAdjustLuma{Shader::AdjustLuma, 0, Centre, {kOwnIfScaled}, {kOwnOut}};
inline constexpr ShaderPass kAdjustChroma{
    Shader::AdjustChroma, 0, Centre, {kOwnIfScaled, kOwnIfScaled}, {kOwnOut}};
/// The same for four bytes at a time.
inline constexpr ShaderPass kAdjustLumaWords{Shader::AdjustLuma, 0, Corner, {kWord}, {kWordOut}};
inline constexpr ShaderPass kAdjustChromaWords{Shader::AdjustChroma, 0, Corner, {kWord, kWord}, {kWordOut}};
inline constexpr ShaderPass kAdjustWords{Shader::AdjustYuy2, 0, Corner, {kWord}, {kWordOut}};
constexpr ShaderPass RemapChroma(Shader shader) {  // or `TouchWhites`, or both in one
    const PassImage table = In(R8G8, Nearest, kTwice);
    if (shader == Shader::RemapChroma)
        return {shader, pass_tag::kColorTable, Corner, {kWord, table}, {kWordOut}};
    if (shader == Shader::TouchWhites) return {shader, 0, Corner, {kWord, kWord, table}, {kWordOut}};
    return {shader, 0, Corner, {kWord, table, kWord}, {kWordOut}};
}

// Deinterlacing. The fields are the present one, the one before and the next one; a map of motion, or two,
// lie before them.

inline constexpr ShaderPass kBob{Shader::Bob, pass_tag::kBob, Corner, {kWord}, {kWordOut, kWordOut}};
inline constexpr ShaderPass kDeintPrevious{Shader::DeintPrevious, pass_tag::kOneField,  Corner,
                                           {kWord, kWord},        {kWordOut, kWordOut}, 1};
inline constexpr ShaderPass kDeintMotion{Shader::DeintMotion,
                                         pass_tag::kMotionAdaptive,
                                         Corner,
                                         {kWord, kWord, kWord, kWord, kWord},
                                         {kWordOut, kWordOut, kWordOut},
                                         2};
inline constexpr ShaderPass kDeintMotionChroma{Shader::DeintMotionChroma,
                                               pass_tag::kMotionAdaptive,
                                               Corner,
                                               {kWordBgr, kWordBgr, kWordBgr, kWordBgr, kWordBgr},
                                               {kWordBgrOut, kWordBgrOut, kWordBgrOut},
                                               2};
inline constexpr ShaderPass kDeintEdges{Shader::DeintEdges,
                                        pass_tag::kByEdges,
                                        Corner,
                                        {kWordBgr, kWordBgr, kWordBgr, kWordBgr, kWordBgr},
                                        {kWordBgrOut, kWordBgrOut, kWordBgrOut},
                                        2};
inline constexpr ShaderPass kUpdateMotion{Shader::UpdateMotionMap,        pass_tag::kMotionMap, Corner,
                                          {kWordBgr, kWordBgr, kWordBgr}, {kWordBgrOut},        1};

// The same into whole frames.

inline constexpr ShaderPass kBobToFrame{
    Shader::Copy, pass_tag::kBob, Centre, {In(R8G8B8A8, Linear)}, {kWordOut}};
inline constexpr ShaderPass kDeintPreviousToFrame{
    Shader::DeintPreviousToFrame, pass_tag::kOneField, Corner, {kWord, kWord}, {kWordOut}, 1};
inline constexpr ShaderPass kDeintMotionToFrame{
    Shader::DeintMotionToFrame,   pass_tag::kMotionAdaptive, Corner,
    {kWord, kWord, kWord, kWord}, {kWordOut, kWordOut},      1};
inline constexpr ShaderPass kDeintMotionChromaToFrame{
    Shader::DeintMotionChromaToFrame,         pass_tag::kMotionAdaptive,  Corner,
    {kWordBgr, kWordBgr, kWordBgr, kWordBgr}, {kWordBgrOut, kWordBgrOut}, 1};
inline constexpr ShaderPass kDeintEdgesToFrame{Shader::DeintEdgesToFrame,
                                               pass_tag::kByEdges,
                                               Corner,
                                               {kWordBgr, kWordBgr, kWordBgr, kWordBgr},
                                               {kWordBgrOut, kWordBgrOut},
                                               1};
inline constexpr ShaderPass kUpdateFrameMotion{Shader::UpdateFrameMotionMap,   pass_tag::kMotionMap, Corner,
                                               {kWordBgr, kWordBgr, kWordBgr}, {kWordBgrOut},        1};

// Noise and detail.

inline constexpr ShaderPass kDenoiseWithHistory{
    Shader::DenoiseWithHistory, pass_tag::kDenoise, Corner, {kWord, kWord}, {kWordOut, kWordOut}};
inline constexpr ShaderPass kDenoise{Shader::Denoise, pass_tag::kDenoise, Corner, {kWord, kWord}, {kWordOut}};
inline constexpr ShaderPass kEnhanceDetail{
    Shader::EnhanceDetail, pass_tag::kDetail, Corner, {kWordBgr}, {kWordBgrOut}};
inline constexpr ShaderPass kEnhanceDetailOld{
    Shader::EnhanceDetailOld, pass_tag::kDetail, Corner, {kWordBgr}, {kWordBgrOut}};
inline constexpr ShaderPass kSmallLuma{Shader::HalveLuma, pass_tag::kRinging, Corner, {kOwn}, {kOwnOut}};
inline constexpr ShaderPass kSmallLumaNext{
    Shader::SmoothSmallLuma, pass_tag::kRinging, Corner, {kOwn}, {kOwnOut}};
inline constexpr ShaderPass kAddSmallLuma{Shader::JoinSmallLuma, 0, Corner, {kOwn, kOwn, kOwn}, {kOwnOut}};
inline constexpr ShaderPass kFindBlockEdges{
    Shader::FindSteps, pass_tag::kBlockEdges, Corner, {kOwn}, {kFloatOut}};
inline constexpr ShaderPass kLimitBlockEdges{
    Shader::LimitSteps, pass_tag::kBlockEdges, Corner, {In(R32F)}, {kOwnOut}};
inline constexpr ShaderPass kSubtractSmall{
    Shader::FindFiltered, pass_tag::kFilmNoise, Corner, {kOwn, kOwn}, {kOwnOut}};
inline constexpr ShaderPass kAddFiltered{
    Shader::AddFiltered, pass_tag::kFilmNoise, Corner, {kWord, kWord}, {kWordOut}};

// Statistics and curves.

inline constexpr PassImage kWordNumbers = Numbers(R8G8B8A8, NumberClass::Scaled);
inline constexpr ShaderPass kCompareThreeFrames{Shader::CompareThreeFrames,
                                                pass_tag::kCadence,
                                                Corner,
                                                {kWordNumbers, kWordNumbers, kWordNumbers},
                                                {kWordOut, kWordOut}};
inline constexpr ShaderPass kBlockMeans{
    Shader::FindBlockMeans, pass_tag::kCadence, Corner, {kWord}, {kByteOut}};
inline constexpr ShaderPass kBlockMeanFloats{
    Shader::FindBlockMeans, pass_tag::kCadence, Corner, {kWord}, {kFloatOut}};
inline constexpr ShaderPass kBlockRanges{
    Shader::FindBlockRanges, pass_tag::kCadence, Corner, {kWord}, {kByteOut}};
inline constexpr ShaderPass kBlockSteps{
    Shader::FindBlockSteps, pass_tag::kCadence, Corner, {kWord}, {kByteOut}};
inline constexpr ShaderPass kBlockLimits{
    Shader::FindBlockLimits, pass_tag::kDrawnContrast, Corner, {kWord}, {kByteOut, kByteOut}};
inline constexpr ShaderPass kBlockLimitsNext{
    Shader::JoinBlockLimits, pass_tag::kDrawnContrast, Corner, {kWord, kWord}, {kByteOut, kByteOut}};
inline constexpr ShaderPass kBlockSums{
    Shader::SumBlockSquares, pass_tag::kDrawnContrast, Corner, {kWord}, {kFloatOut}};
inline constexpr ShaderPass kBlockSumsNext{
    Shader::JoinBlockSquares, pass_tag::kDrawnContrast, Corner, {kWeights}, {kFloatOut}};
inline constexpr PassImage kCounts = Numbers(R32, NumberClass::Integer);
inline constexpr ShaderPass kCountLuma{Shader::CountBlockLumas,
                                       pass_tag::kDrawnContrast,
                                       Corner,
                                       {Numbers(None, NumberClass::Integer)},
                                       {kCountsOut}};
inline constexpr ShaderPass kCountLumaNext{
    Shader::JoinBlockCounts, pass_tag::kDrawnContrast, Corner, {kCounts}, {kCountsOut}};
inline constexpr ShaderPass kCountLumaLast{
    Shader::SumBlockCounts, pass_tag::kDrawnContrast, Corner, {kCounts}, {kCountsOut}};
inline constexpr PassImage kCurve = Numbers(R32F, NumberClass::Scaled);
inline constexpr ShaderPass kApplyCurve{
    Shader::ApplyLumaCurve, pass_tag::kDrawnContrast, Corner, {kWord, kCurve}, {kWordOut}};
inline constexpr ShaderPass kApplyCurveWithDither{
    Shader::ApplyLumaCurve,
    pass_tag::kDrawnContrast,
    Corner,
    {kWord, kCurve, Numbers(R32G32B32A32F, NumberClass::Scaled)},
    {kWordOut}};
inline constexpr ShaderPass kScaleChromaGain{
    Shader::ApplyChromaGain, pass_tag::kDrawnContrast, Corner, {kWord}, {kWordOut}};
inline constexpr PassImage kFilteredCurve = Numbers(R32F, NumberClass::Scaled, Linear);
inline constexpr ShaderPass kApplyRgbCurveToLuma{Shader::ApplyRgbCurveToLuma,
                                                 pass_tag::kDrawnContrast,
                                                 Corner,
                                                 {kWord, kWord, kFilteredCurve},
                                                 {kWordOut}};
inline constexpr ShaderPass kApplyRgbCurveToChroma{Shader::ApplyRgbCurveToChroma,
                                                   pass_tag::kDrawnContrast,
                                                   Corner,
                                                   {kWord, kWord, kFilteredCurve},
                                                   {kWordOut},
                                                   1};
inline constexpr ShaderPass kBlendLogo{
    Shader::BlendLogo,
    0,
    Corner,
    {In(None, Nearest, kFirst), In(None, Nearest, {Y, X, Zero, Zero}), kOwn},
    {kPairOut, kPairOut, kPairOut}};

}  // namespace mmd::passes
