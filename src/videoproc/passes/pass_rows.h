#pragma once

#include "gpu/pass_tags.h"
#include "videoproc/passes/shader_pass.h"

/// The passes that draw: a `ShaderPass` for each shader and way of using it. Images and targets stand in the
/// order in which the shader numbers them. Constants are explained where they are computed. Columns:
///
///     shader, tag or 0, where the first texel is sampled, {images}, {targets}, `sourceImage`, {`pixels`}
///
/// Tags (`pass_tag`) only tell developers' tools what runs. Sources that the sampler filters are sampled at
/// the `Centre` of texels, most others at their `Corner`. `sourceImage` is the number of the image that the
/// source rectangle refers to; without it, the first one. The last image and the last target of a row also
/// stand for all further ones.
namespace mmd::passes {

using enum ComponentSelect;
using enum HwFormat;
using enum Reading;
using enum FirstTexel;

/// For `ShaderPass::pixels`: which bytes of an element of packed video belong to each of its two pixels, a
/// bit for each byte. The first pixel only has its luma, and the second one its luma and the chroma of both.
inline constexpr std::array<uint8_t, 4> kYuy2Pixels{1, 14}, kUyvyPixels{2, 13};

constexpr PassImage In(HwFormat format, Reading reading = Nearest,
                       const ComponentSelects& selects = kAllComponents) {
    return {format, reading, selects};
}
constexpr PassImage Numbers(HwFormat format, NumberClass numbers, Reading reading = Nearest) {
    return {format, reading, kAllComponents, numbers};
}
constexpr PassTarget Out(HwFormat format, ChannelOrder order = ChannelOrder::Rgba) { return {format, order}; }

// Which components of an element a shader gets as the four of its sample. `kYuy2Chroma` and `kUyvyChroma` are
// U and V in packed video, `kUyvyLuma` its luma in elements of two bytes.
inline constexpr ComponentSelects kFirst{X, Zero, Zero, Zero}, kPair{X, Y, Zero, Zero};
inline constexpr ComponentSelects kLumaOnly{X, One, Zero, Zero}, kUyvyLuma{Y, One, Zero, Zero};
inline constexpr ComponentSelects kYuy2Chroma{Y, W, Zero, Zero}, kUyvyChroma{X, Z, Zero, Zero};
inline constexpr ComponentSelects kBlueFirst{Z, Y, X, W}, kTwice{X, Y, X, Y}, kOpaque{X, Y, Z, One};

// For several shaders. `AsIs`: in the plane's own format. `Dword`: four bytes at once, which are four 8-bit
// or two 16-bit samples. `Bgr`: with bytes 0 and 2 exchanged.
inline constexpr PassImage kAsIs = In(None), kDword = In(R8G8B8A8), kByte = In(R8);
inline constexpr PassImage kDwordBgr = In(R8G8B8A8, Nearest, kBlueFirst), kWeights = In(R32G32B32A32F);
inline constexpr PassImage kChroma = In(None, Linear, kPair), kBytePairs = In(R8G8, Linear, kPair);
inline constexpr PassImage kChromaOfYuy2 = In(R8G8B8A8, Linear, kYuy2Chroma);
inline constexpr PassImage kChromaOfUyvy = In(R8G8B8A8, Linear, kUyvyChroma);
inline constexpr PassTarget kAsIsOut = Out(None), kDwordOut = Out(R8G8B8A8), kPairOut = Out(R8G8);
inline constexpr PassTarget kByteOut = Out(R8), kDwordBgrOut = Out(R8G8B8A8, ChannelOrder::Bgra);
inline constexpr PassTarget kRgbOut = Out(None, ChannelOrder::Bgra);
inline constexpr PassTarget kFloatOut{R32F, ChannelOrder::Rgba, NumberKind::Float};
inline constexpr PassTarget kCountsOut{R32G32B32A32, ChannelOrder::Rgba, NumberKind::UnsignedInteger};

/// `ShaderPass::sourceImage` of passes whose source rectangle refers to the second or the third image.
inline constexpr uint32_t kSourceIs2nd = 1, kSourceIs3rd = 2;

// Fill, copy, and combine two pictures.

inline constexpr ShaderPass kFill{Shader::Fill, 0, Corner, {}, {kAsIsOut}};  // with the colour of constant 0
inline constexpr ShaderPass kFillDwords{Shader::Fill, 0, Corner, {}, {kDwordOut}};
/// Copies or scales a plane. `selects` can reorder its components.
constexpr ShaderPass Copy(const ComponentSelects& selects = kAllComponents) {
    return {Shader::Copy, 0, Centre, {In(None, LinearIfScaled, selects)}, {kAsIsOut}};
}
inline constexpr ShaderPass kCopyDwords{Shader::Copy, 0, Corner, {kDword}, {kDwordOut}};
/// Copies a plane that moves by a fraction of a pixel.
inline constexpr ShaderPass kMove{Shader::Copy, 0, Centre, {In(None, Linear)}, {kAsIsOut}};
/// Scales with the sampler's filter of four taps. `hasBorder`: edges fade out, for pictures with alpha.
constexpr ShaderPass ScaleByTaps(bool hasBorder) {
    const PassImage image{None, Taps, kAllComponents, NumberClass::Normalized, hasBorder};
    return {Shader::Copy, pass_tag::kTaps, Centre, {image}, {kAsIsOut}};
}
/// Copies packed video, with the bytes of each element in another order.
constexpr ShaderPass CopyBytes(const ComponentSelects& selects) {
    return {Shader::Copy, 0, Corner, {In(R8G8B8A8, Nearest, selects)}, {kDwordOut}};
}
inline constexpr ShaderPass kExchangeBytes = CopyBytes({Y, X, W, Z});  // from UYVY to YUY2, and back
/// Copy pairs of pixels with the luma of the first one, or of the second one, for both.
inline constexpr ShaderPass kFirstOfYuy2 = CopyBytes({X, Y, X, W}), kSecondOfYuy2 = CopyBytes({Z, Y, Z, W}),
                            kFirstOfUyvy = CopyBytes({X, Y, Z, Y}), kSecondOfUyvy = CopyBytes({X, W, Z, W});
/// Copies only alpha (8 in `pixels`). `isGrey`: the source has none, and its first component replaces it.
constexpr ShaderPass CopyAlpha(bool isGrey) {
    const PassImage image = In(None, Nearest, isGrey ? ComponentSelects{X, X, X, X} : kAllComponents);
    return {Shader::Copy, 0, Corner, {image}, {kAsIsOut}, 0, {8}};
}
/// Weaves the upper field and the lower one into a frame.
inline constexpr ShaderPass kWeave{Shader::Weave, 0, Corner, {kDword, kDword}, {kDwordOut}};
// Stereo pictures: both show the views for the two eyes in one picture, interleaved or for coloured glasses.
inline constexpr ShaderPass kInterleaveViews{Shader::InterleaveViews, 0, Corner, {kAsIs, kAsIs}, {kAsIsOut}};
inline constexpr ShaderPass kAnaglyph{Shader::MakeAnaglyph, 0, Corner, {kAsIs, kAsIs}, {kAsIsOut}};
/// Blends the last result with the new picture. Writes it twice: to show it, and as the next "last result".
inline constexpr ShaderPass kBlendHistory{Shader::BlendHistory, 0, Corner, {kDword, kDword}, {kDwordOut}};
// Blend an overlay, image 1, with the video's plane, image 0 and the target. `Overlay` says which components
// the shader gets: X is V, the first byte in memory, Y is U, Z luma and W alpha.
// Rows: shader, tag for tools or 0, first texel, {images}, {targets}, `sourceImage`, and perhaps `pixels`.

constexpr PassImage Overlay(const ComponentSelects& selects) { return In(R8G8B8A8, Linear, selects); }
/// Blends the overlay's first two components with the plane's, luma or U and V, by the fourth one, alpha.
/// GPUs up to family 125 have a second, older shader for that.
constexpr ShaderPass OverlayOnLuma(Shader shader = Shader::OverlayOnPlane) {
    return {shader, 0, Centre, {In(None, Nearest, kFirst), Overlay({Z, Y, X, W})}, {kAsIsOut}, 1};
}
constexpr ShaderPass OverlayOnChroma(Shader shader = Shader::OverlayOnPlane) {
    return {shader, 0, Centre, {In(None, Nearest, kPair), Overlay({Y, X, Z, W})}, {kAsIsOut}, 1};
}
/// For this shader, the overlay's components are luma, U, alpha and V.
inline constexpr ShaderPass kOverlayOnYuy2{
    Shader::OverlayOnYuy2, 0, Centre, {kDword, Overlay({Z, Y, W, X})}, {kDwordOut}, 1, kYuy2Pixels};
/// Three passes that do the same for UYVY, which has no shader of its own: that for planes draws luma (the
/// second byte of each pixel), then U, then V (the first and third byte of a pair, with its second pixel). As
/// it only blends the first two bytes of an element, `Bgr` exchanges the third with the first.
inline constexpr ShaderPass kOverlayOnUyvy[] = {
    {Shader::OverlayOnPlane, 0, Centre, {In(R8G8), Overlay({Zero, Z, Zero, W})}, {kPairOut}, 1, {2}},
    {Shader::OverlayOnPlane, 0, Centre, {kDword, Overlay({Y, Zero, Zero, W})}, {kDwordOut}, 1, {0, 1}},
    {Shader::OverlayOnPlane, 0, Centre, {kDwordBgr, Overlay({X, Zero, Zero, W})}, {kDwordBgrOut}, 1, {0, 1}}};

// Convert YUV to RGB, with the matrix in constants 0 to 2. Images: luma, chroma; or packed video as both.
// Most scale bilinearly, if at all; `ByTaps` passes scale luma with the four-tap filter of the GPU's sampler.
// Rows: shader, tag for tools or 0, first texel, {images}, {targets}, and perhaps `sourceImage` and `pixels`.

inline constexpr ShaderPass kNv12ToRgb{
    Shader::VideoToRgb, 0, Centre, {In(None, Linear, kLumaOnly), kChroma}, {kRgbOut}};
inline constexpr ShaderPass kNv12ToRgbByTaps{
    Shader::VideoToRgb, pass_tag::kTaps, Centre, {In(None, Taps, kLumaOnly), kChroma}, {kRgbOut}};
inline constexpr ShaderPass kYuy2ToRgb{
    Shader::VideoToRgb, 0, Centre, {In(R8G8, Linear, kLumaOnly), kChromaOfYuy2}, {kRgbOut}};
inline constexpr ShaderPass kUyvyToRgb{
    Shader::VideoToRgb, 0, Centre, {In(R8G8, Linear, kUyvyLuma), kChromaOfUyvy}, {kRgbOut}};
/// Copies a plane between 8 and 16 bits: bound as luma and chroma, its samples are multiplied by the matrix.
constexpr ShaderPass ChangeDepth(Reading reading) {
    const PassImage luma = In(None, reading, kLumaOnly), chroma = In(None, reading, kPair);
    return {Shader::VideoToRgb, reading == Taps ? pass_tag::kTaps : 0u, Centre, {luma, chroma}, {kAsIsOut}};
}
inline constexpr PassImage kRed = In(None, Linear, kLumaOnly),
                           kGreenBlue = In(None, Linear, {Y, Z, Zero, Zero});
/// Converts RGB to other RGB with the matrix. Red is bound as luma, and green and blue as chroma.
inline constexpr ShaderPass kRgbToRgb{Shader::VideoToRgb, 0, Centre, {kRed, kGreenBlue}, {kAsIsOut}};
inline constexpr PassImage kPlaneIfScaled = In(R8, LinearIfScaled, kLumaOnly);
/// For YV12: luma, V, U, as they follow each other in memory. This shader finds the centres of texels itself.
inline constexpr ShaderPass kPlanesToRgb{
    Shader::PlanesToRgb, 0, Corner, {kPlaneIfScaled, kPlaneIfScaled, kPlaneIfScaled}, {kRgbOut}};
/// Scales with four taps, too, but the shader reads their weights from the second image, a table.
inline constexpr ShaderPass kNv12ToRgbCubic{
    Shader::VideoToRgbCubic, pass_tag::kTaps, Corner, {kAsIs, kWeights, kChroma}, {kRgbOut}};

// Convert between layouts of YUV: planar, packed 4:2:2 and AYUV, which has all of a pixel in one element. Of
// the image for luma, the shaders only use the first component. `ByTaps` and `Cubic` scale as those above.

inline constexpr ShaderPass kNv12ToAyuv{
    Shader::VideoToAyuv, 0, Centre, {In(R8, Linear, kFirst), kChroma}, {kDwordBgrOut}};
inline constexpr ShaderPass kNv12ToAyuvByTaps{
    Shader::VideoToAyuv, 0, Centre, {In(R8, Taps, kFirst), kChroma}, {kDwordBgrOut}};
inline constexpr ShaderPass kYuy2ToAyuv{
    Shader::VideoToAyuv, 0, Centre, {kBytePairs, kChromaOfYuy2}, {kDwordBgrOut}};
inline constexpr ShaderPass kUyvyToAyuv{
    Shader::VideoToAyuv, 0, Centre, {In(R8G8, Linear, {Y, X, Zero, Zero}), kChromaOfUyvy}, {kDwordBgrOut}};
inline constexpr PassImage kFilteredPlane = In(R8, Linear, kFirst);
inline constexpr ShaderPass kPlanesToAyuv{
    Shader::PlanesToAyuv, 0, Centre, {kFilteredPlane, kFilteredPlane, kFilteredPlane}, {kDwordBgrOut}};
inline constexpr ShaderPass kNv12ToAyuvCubic{
    Shader::VideoToAyuvCubic, 0, Corner, {kByte, kWeights, kChroma}, {kDwordBgrOut}};
inline constexpr ShaderPass kYuy2ToLuma{
    Shader::Copy, 0, Centre, {In(R8G8, LinearIfScaled, kFirst)}, {kByteOut}};
inline constexpr ShaderPass kYuy2ToChroma{
    Shader::Copy, 0, Centre, {In(R8G8B8A8, LinearIfScaled, kYuy2Chroma)}, {kPairOut}};
inline constexpr ShaderPass kUyvyToLuma{
    Shader::Copy, 0, Centre, {In(R8G8, LinearIfScaled, {Y, Zero, Zero, Zero})}, {kByteOut}};
inline constexpr ShaderPass kUyvyToChroma{
    Shader::Copy, 0, Centre, {In(R8G8B8A8, LinearIfScaled, kUyvyChroma)}, {kPairOut}};
/// Divides U and V of NV12 into the planes of YV12: V, then U. Each of the four bytes in a target's element
/// is a pixel of its own, so the masks of the pixels' components are 1, 2, 4 and 8.
inline constexpr ShaderPass kDivideChroma{Shader::DivideChroma, 0, Centre,      {kBytePairs},
                                          {kDwordOut},          0, {1, 2, 4, 8}};
inline constexpr ShaderPass kNv12ToYuy2{
    Shader::Nv12ToYuy2, 0, Centre, {kFilteredPlane, kChroma}, {kDwordOut}, /*sourceImage=*/0, kYuy2Pixels};

// Scale by a table of weights, the second image: four taps or, for `Phases`, six taps at 64 positions between
// two pixels, read byte by byte. Rows: shader, tag for tools or 0, first texel, {images}, {targets}.

inline constexpr ShaderPass kScalePlane{
    Shader::ScalePlaneByWeights, pass_tag::kTaps, Corner, {kAsIs, kWeights}, {kAsIsOut}};
inline constexpr ShaderPass kScaleRgb{
    Shader::ScaleRgbByWeights, pass_tag::kTaps, Corner, {kAsIs, kWeights}, {kAsIsOut}};
inline constexpr ShaderPass kScaleLumaByPhases{
    Shader::ScaleLumaByPhases, 0, Corner, {kByte, kWeights}, {kByteOut}};
inline constexpr ShaderPass kScaleChromaByPhases{
    Shader::ScaleChromaByPhases, 0, Corner, {kByte, kWeights}, {kPairOut}};
/// Sharpen luma after the `Phases` passes. The second one also packs it with their chroma.
inline constexpr ShaderPass kSharpen{Shader::Sharpen, 0, Corner, {kByte}, {kByteOut}};
inline constexpr ShaderPass kSharpenToYuy2{
    Shader::SharpenToYuy2, 0, Corner, {kByte, In(R8G8, Linear)}, {kDwordOut}, /*sourceImage=*/0, kYuy2Pixels};

// Adjust brightness, contrast, hue and saturation. Chroma is bound twice, as hue changes U by V and V by U.

inline constexpr PassImage kLinearIfScaled = In(None, LinearIfScaled);
inline constexpr ShaderPass kAdjustLuma{Shader::AdjustLuma, 0, Centre, {kLinearIfScaled}, {kAsIsOut}};
inline constexpr ShaderPass kAdjustChroma{
    Shader::AdjustChroma, 0, Centre, {kLinearIfScaled, kLinearIfScaled}, {kAsIsOut}};
/// The same for four bytes at once, and for packed video.
inline constexpr ShaderPass kAdjustLumaDwords{Shader::AdjustLuma, 0, Corner, {kDword}, {kDwordOut}};
inline constexpr ShaderPass kAdjustChromaDwords{
    Shader::AdjustChroma, 0, Corner, {kDword, kDword}, {kDwordOut}};
inline constexpr ShaderPass kAdjustDwords{Shader::AdjustYuy2, 0, Corner, {kDword}, {kDwordOut}};
/// Replaces chroma by a table (`RemapChroma`), makes whites bluer (`TouchWhites`, which finds them by luma),
/// or does both (`RemapChromaAndWhites`). Each shader has its own order of images.
constexpr ShaderPass RemapChroma(Shader shader) {
    const PassImage table = In(R8G8, Nearest, kTwice);  // U and V, for both chroma samples of a dword
    if (shader == Shader::RemapChroma)
        return {shader, pass_tag::kColorTable, Corner, {/*chroma=*/kDword, table}, {kDwordOut}};
    if (shader == Shader::TouchWhites)
        return {shader, 0, Corner, {/*chroma=*/kDword, /*luma=*/kDword, table}, {kDwordOut}};
    return {shader, 0, Corner, {/*chroma=*/kDword, table, /*luma=*/kDword}, {kDwordOut}};
}

// Deinterlace a field: the first target gets the lines that it lacks, the second one its own lines. The
// images are two maps of where the picture moved, then the present field (number 2, the source), the last one
// and the next one. `kDeintPrevious` only has the last field and the present one, and `kUpdateMotion`, which
// only writes a new map, a map and the last and next field. Shaders with maps write the new one last.
// Rows: shader, tag for tools, first texel, {how images are read}, {how targets are written}, `sourceImage`.

inline constexpr ShaderPass kBob{Shader::Bob, pass_tag::kBob, Corner, {kDword}, {kDwordOut}};
inline constexpr ShaderPass kDeintPrevious{Shader::DeintPrevious, pass_tag::kOneField, Corner,
                                           {kDword, kDword},      {kDwordOut},         kSourceIs2nd};
inline constexpr ShaderPass kDeintMotion{
    Shader::DeintMotion, pass_tag::kMotionAdaptive, Corner, {kDword}, {kDwordOut}, kSourceIs3rd};
inline constexpr ShaderPass kDeintMotionChroma{
    Shader::DeintMotionChroma, pass_tag::kMotionAdaptive, Corner, {kDwordBgr}, {kDwordBgrOut}, kSourceIs3rd};
inline constexpr ShaderPass kDeintEdges{Shader::DeintEdges, pass_tag::kByEdges, Corner,
                                        {kDwordBgr},        {kDwordBgrOut},     kSourceIs3rd};
inline constexpr ShaderPass kUpdateMotion{Shader::UpdateMotionMap, pass_tag::kMotionMap, Corner, {kDwordBgr},
                                          {kDwordBgrOut},          kSourceIs2nd};

// The same with all lines in one target, a whole frame, and a single map, for GPUs up to family 125. The bob
// just scales the field to the frame's height, bilinearly.

inline constexpr ShaderPass kBobToFrame{
    Shader::Copy, pass_tag::kBob, Centre, {In(R8G8B8A8, Linear)}, {kDwordOut}};
inline constexpr ShaderPass kDeintPreviousToFrame{
    Shader::DeintPreviousToFrame, pass_tag::kOneField, Corner, {kDword, kDword}, {kDwordOut}, kSourceIs2nd};
inline constexpr ShaderPass kDeintMotionToFrame{
    Shader::DeintMotionToFrame, pass_tag::kMotionAdaptive, Corner, {kDword}, {kDwordOut}, kSourceIs2nd};
inline constexpr ShaderPass kDeintMotionChromaToFrame{Shader::DeintMotionChromaToFrame,
                                                      pass_tag::kMotionAdaptive,
                                                      Corner,
                                                      {kDwordBgr},
                                                      {kDwordBgrOut},
                                                      kSourceIs2nd};
inline constexpr ShaderPass kDeintEdgesToFrame{
    Shader::DeintEdgesToFrame, pass_tag::kByEdges, Corner, {kDwordBgr}, {kDwordBgrOut}, kSourceIs2nd};
inline constexpr ShaderPass kUpdateFrameMotion{
    Shader::UpdateFrameMotionMap, pass_tag::kMotionMap, Corner, {kDwordBgr}, {kDwordBgrOut}, kSourceIs2nd};

// Remove noise and artefacts, enhance detail. Rows: shader, tag for tools, first texel, {images}, {targets}.

/// Images: the picture, and the last result, which is blended in where little has changed. Targets: the new
/// result, to show it and for the next picture. `kDenoise` only writes the latter.
inline constexpr ShaderPass kDenoiseWithHistory{
    Shader::DenoiseWithHistory, pass_tag::kDenoise, Corner, {kDword, kDword}, {kDwordOut}};
inline constexpr ShaderPass kDenoise{
    Shader::Denoise, pass_tag::kDenoise, Corner, {kDword, kDword}, {kDwordOut}};
/// Both sharpen luma alike. Video is always drawn with the old shader; only tools run its successor.
inline constexpr ShaderPass kEnhanceDetail{
    Shader::EnhanceDetail, pass_tag::kDetail, Corner, {kDwordBgr}, {kDwordBgrOut}};
inline constexpr ShaderPass kEnhanceDetailOld{
    Shader::EnhanceDetailOld, pass_tag::kDetail, Corner, {kDwordBgr}, {kDwordBgrOut}};
// Ringing and blocking go in five passes: luma is halved, without ringing, and smoothed; the steps between
// 8x8 blocks are found and limited; and the last pass adds both to luma. Its images: luma, half luma, steps.
inline constexpr ShaderPass kHalveLuma{Shader::HalveLuma, pass_tag::kRinging, Corner, {kAsIs}, {kAsIsOut}};
inline constexpr ShaderPass kSmoothHalfLuma{
    Shader::SmoothSmallLuma, pass_tag::kRinging, Corner, {kAsIs}, {kAsIsOut}};
inline constexpr ShaderPass kFindBlockEdges{
    Shader::FindSteps, pass_tag::kBlockEdges, Corner, {kAsIs}, {kFloatOut}};
inline constexpr ShaderPass kLimitBlockEdges{
    Shader::LimitSteps, pass_tag::kBlockEdges, Corner, {In(R32F)}, {kAsIsOut}};
inline constexpr ShaderPass kAddHalfLumaAndSteps{Shader::JoinSmallLuma, 0, Corner, {kAsIs}, {kAsIsOut}};
// The noise filter of large pictures works on a smaller copy. What it changes there is found by subtracting
// the copy before and after it, scaled, and added to the large picture.
inline constexpr ShaderPass kSubtractSmall{
    Shader::FindFiltered, pass_tag::kFilmNoise, Corner, {kAsIs, kAsIs}, {kAsIsOut}};
inline constexpr ShaderPass kAddFiltered{
    Shader::AddFiltered, pass_tag::kFilmNoise, Corner, {kDword, kDword}, {kDwordOut}};

// Measure luma, apply curves. Rows: shader, tag for tools, first texel, {images}, {targets}, `sourceImage`.
// The last image and the last target of a row also stand for all further ones.

inline constexpr PassImage kDwordNumbers = Numbers(R8G8B8A8, NumberClass::Scaled);
/// Images: last, present, next frame. Targets: maps of scratches (in the present one only) and of motion.
inline constexpr ShaderPass kCompareThreeFrames{
    Shader::CompareThreeFrames, pass_tag::kCadence, Corner, {kDwordNumbers}, {kDwordOut}};
// Measure blocks of 4x4 lumas: mean (byte or float), range, and how many neighbours differ by over a limit.
inline constexpr ShaderPass kBlockMeans{
    Shader::FindBlockMeans, pass_tag::kCadence, Corner, {kDword}, {kByteOut}};
inline constexpr ShaderPass kBlockMeanFloats{
    Shader::FindBlockMeans, pass_tag::kCadence, Corner, {kDword}, {kFloatOut}};
inline constexpr ShaderPass kBlockRanges{
    Shader::FindBlockRanges, pass_tag::kCadence, Corner, {kDword}, {kByteOut}};
inline constexpr ShaderPass kBlockSteps{
    Shader::FindBlockSteps, pass_tag::kCadence, Corner, {kDword}, {kByteOut}};
// Measure a picture in several passes. The first measures blocks of luma, and each `Next` one joins results
// of several blocks, until few are left for the CPU: the darkest and brightest luma, sums of lumas and
// squares, or counts. These begin as bytes; `Next` adds them up to 32-bit counts, and `Last` adds up those.
inline constexpr ShaderPass kBlockLimits{
    Shader::FindBlockLimits, pass_tag::kDrawnContrast, Corner, {kDword}, {kByteOut, kByteOut}};
inline constexpr ShaderPass kBlockLimitsNext{
    Shader::JoinBlockLimits, pass_tag::kDrawnContrast, Corner, {kDword, kDword}, {kByteOut, kByteOut}};
inline constexpr ShaderPass kBlockSums{
    Shader::SumBlockSquares, pass_tag::kDrawnContrast, Corner, {kDword}, {kFloatOut}};
inline constexpr ShaderPass kBlockSumsNext{
    Shader::JoinBlockSquares, pass_tag::kDrawnContrast, Corner, {In(R32G32B32A32F)}, {kFloatOut}};
inline constexpr PassImage kCounts = Numbers(R32, NumberClass::Integer);
inline constexpr PassImage kLumaNumbers = Numbers(None, NumberClass::Integer);
inline constexpr ShaderPass kCountLuma{
    Shader::CountBlockLumas, pass_tag::kDrawnContrast, Corner, {kLumaNumbers}, {kCountsOut}};
inline constexpr ShaderPass kCountLumaNext{
    Shader::JoinBlockCounts, pass_tag::kDrawnContrast, Corner, {kCounts}, {kCountsOut}};
inline constexpr ShaderPass kCountLumaLast{
    Shader::SumBlockCounts, pass_tag::kDrawnContrast, Corner, {kCounts}, {kCountsOut}};
// Replace each of 256 lumas by a curve's. Images: the picture, the curve, and perhaps dither to hide its
// steps. `Rgb` curves keep hues: they apply to RGB, made of luma and chroma, and are read between entries.
inline constexpr PassImage kCurve = Numbers(R32F, NumberClass::Scaled);
inline constexpr ShaderPass kApplyCurve{
    Shader::ApplyLumaCurve, pass_tag::kDrawnContrast, Corner, {kDword, kCurve}, {kDwordOut}};
inline constexpr PassImage kDither = Numbers(R32G32B32A32F, NumberClass::Scaled);
inline constexpr ShaderPass kApplyCurveWithDither{
    Shader::ApplyLumaCurve, pass_tag::kDrawnContrast, Corner, {kDword, kCurve, kDither}, {kDwordOut}};
/// Multiplies chroma by a gain, to go with the new contrast of luma.
inline constexpr ShaderPass kScaleChromaGain{
    Shader::ApplyChromaGain, pass_tag::kDrawnContrast, Corner, {kDword}, {kDwordOut}};
inline constexpr PassImage kRgbCurve = Numbers(R32F, NumberClass::Scaled, Linear);
inline constexpr ShaderPass kApplyRgbCurveToLuma{
    Shader::ApplyRgbCurveToLuma, pass_tag::kDrawnContrast, Corner, {kDword, kDword, kRgbCurve}, {kDwordOut}};
inline constexpr ShaderPass kApplyRgbCurveToChroma{Shader::ApplyRgbCurveToChroma,
                                                   pass_tag::kDrawnContrast,
                                                   Corner,
                                                   {kDword, kDword, kRgbCurve},
                                                   {kDwordOut},
                                                   kSourceIs2nd};
inline constexpr PassImage kLuma = In(None, Nearest, kFirst), kVThenU = In(None, Nearest, {Y, X, Zero, Zero});
/// Blends an RGB logo with NV12. Images: luma, chroma, logo. Targets: even rows of luma, odd ones, chroma.
inline constexpr ShaderPass kBlendLogo{Shader::BlendLogo, 0, Corner, {kLuma, kVThenU, kAsIs}, {kPairOut}};

}  // namespace mmd::passes
