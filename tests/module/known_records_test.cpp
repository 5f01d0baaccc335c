#include <bit>
#include <cstddef>
#include <gtest/gtest.h>
#include <initializer_list>

#include "mmd/av1_records.h"
#include "mmd/dxx_interface.h"
#include "mmd/dxx_processor_records.h"
#include "mmd/extension_records.h"
#include "mmd/h264_encoder_settings.h"
#include "mmd/h264_records.h"
#include "mmd/hevc_records.h"
#include "mmd/host_interface.h"
#include "mmd/mpeg2_records.h"
#include "mmd/mpeg4_records.h"
#include "mmd/overlay_records.h"
#include "mmd/vc1_records.h"
#include "mmd/vp9_records.h"
#include "mmd/vq_feature_records.h"

// The offsets and values of records that hosts, applications and the kernel-mode driver share with the
// library. The simulated ones use the library's own declarations, so only the numbers in this file show an
// error in these.

namespace mmd::known_records_test {
namespace {

/// The offset of a field in the library's declaration, and the published one, in bytes. The tests list only
/// some fields of each record: a field of wrong size would move all that follow.
struct Offset {
    size_t is, published;
};
void ExpectOffsets(const char* record, std::initializer_list<Offset> offsets) {
    for (const Offset& field : offsets) EXPECT_EQ(field.is, field.published) << record;
}

TEST(HostRecords, HaveDecoderParametersAtPublishedOffsets) {
    using H264 = HostH264Parameters;
    ExpectOffsets("H.264", {{offsetof(H264, referenceFrames), 5},
                            {offsetof(H264, initQsMinus26), 168},
                            {offsetof(H264, chromaQpOffset), 169},
                            {offsetof(H264, secondChromaQpOffset), 170},
                            {offsetof(H264, initQpMinus26), 172},
                            {offsetof(H264, nonExistingFrames), 212},
                            {offsetof(H264, frameNum), 214},
                            {offsetof(H264, log2MaxFrameNumMinus4), 216},
                            {offsetof(H264, orderCountType), 217},
                            {offsetof(H264, log2MaxOrderCountLsbMinus4), 218},
                            {offsetof(H264, direct8x8Inference), 220},
                            {offsetof(H264, entropyCoding), 221},
                            {offsetof(H264, orderPresent), 222},
                            {offsetof(H264, deblockingControlPresent), 225}});
    using Hevc = HostHevcParameters;
    ExpectOffsets("HEVC", {{offsetof(Hevc, log2MinCodingBlockMinus3), 8},
                           {offsetof(Hevc, log2MinTransformBlockMinus2), 10},
                           {offsetof(Hevc, transformDepthInter), 12},
                           {offsetof(Hevc, transformDepthIntra), 13},
                           {offsetof(Hevc, initQpMinus26), 18},
                           {offsetof(Hevc, referenceSetBits), 20},
                           {offsetof(Hevc, cbQpOffset), 32},
                           {offsetof(Hevc, columnWidthsMinus1), 36},
                           {offsetof(Hevc, rowHeightsMinus1), 74},
                           {offsetof(Hevc, betaOffsetDiv2), 117},
                           {offsetof(Hevc, orderCount), 120},
                           {offsetof(Hevc, usedReferences), 200}});
    using Vp9 = HostVp9Parameters;
    ExpectOffsets("VP9", {{offsetof(Vp9, interpolation), 14},
                          {offsetof(Vp9, slotWidths), 24},
                          {offsetof(Vp9, filterLevel), 95},
                          {offsetof(Vp9, referenceDeltas), 98},
                          {offsetof(Vp9, lumaDcDelta), 106},
                          {offsetof(Vp9, chromaAcDelta), 108},
                          {offsetof(Vp9, treeProbabilities), 110},
                          {offsetof(Vp9, log2TileColumns), 192},
                          {offsetof(Vp9, headerBytes), 194}});
    using Av1 = HostAv1Parameters;
    ExpectOffsets("AV1", {{offsetof(Av1, superResolution), 17},
                          {offsetof(Av1, orderHint), 286},
                          {offsetof(Av1, quantization) + offsetof(Av1::Quantization, chromaDcDeltas), 579},
                          {offsetof(Av1, quantization) + offsetof(Av1::Quantization, chromaAcDeltas), 581},
                          {offsetof(Av1, cdef) + offsetof(Av1::Cdef, chroma), 597},
                          {offsetof(Av1, segmentation) + offsetof(Av1::Segmentation, features), 618},
                          {offsetof(Av1, filmGrain) + offsetof(Av1::FilmGrain, crPointCount), 820},
                          {offsetof(Av1, filmGrain) + offsetof(Av1::FilmGrain, cbLumaMult), 896}});
    ExpectOffsets("VC-1", {{offsetof(HostVc1Parameters, feedbackNumberHigh), 24},
                           {offsetof(HostVc1Parameters, quantizerAndFrames), 29},
                           {offsetof(HostVc1Parameters, filters), 31},
                           {offsetof(HostVc1Parameters, rangeMapping), 34},
                           {offsetof(HostVc1Parameters, lumaShift), 40}});
    ExpectOffsets("MPEG", {{offsetof(HostMpeg2Parameters, forwardReference), 4},
                           {offsetof(HostMpeg2Parameters, isIntra), 19},
                           {offsetof(HostSlice, row), 2},
                           {offsetof(HostSlice, firstMacroblockBit), 14},
                           {offsetof(HostSlice, quantizerScale), 18},
                           {offsetof(HostMpeg4Parameters, timeResolution), 11},
                           {offsetof(HostMpeg4Parameters, referenceDistances), 21}});
}

/// Each record has some of its bit fields set; the value on the right has the same bits at their published
/// positions.
TEST(HostRecords, HaveBitFieldsAtPublishedPositions) {
    const auto valueOf = [](const auto& bits) {
        if constexpr (sizeof bits == 1)
            return uint32_t{std::bit_cast<uint8_t>(bits)};
        else if constexpr (sizeof bits == 2)
            return uint32_t{std::bit_cast<uint16_t>(bits)};
        else
            return std::bit_cast<uint32_t>(bits);
    };
    using H264 = HostH264Parameters;
    // Bits 6, 8 and 12; then 2 from bit 9 on, 13 and 15.
    EXPECT_EQ(valueOf(H264::Flags{.isReference = 1, .weightedPrediction = 1, .frameMbsOnly = 1}), 0x1140u);
    EXPECT_EQ(valueOf(H264::Flags{.weightedBipredIdc = 2, .transform8x8 = 1, .isIntra = 1}), 0xA400u);
    using Hevc = HostHevcParameters;
    // Bits 2, 17 and 25; then 2, 8 and 13.
    EXPECT_EQ(valueOf(Hevc::Tools{.sampleAdaptiveOffset = 1, .longTermPresent = 1, .signHiding = 1}),
              0x2020004u);
    EXPECT_EQ(valueOf(Hevc::Coding{.qpDelta = 1, .entropySync = 1, .deblockingDisabled = 1}), 0x2104u);
    // Bits 0, 9 and 13. 3 and 4 are set by default: the usual 4:2:0 subsampling.
    using Vp9 = HostVp9Parameters;
    EXPECT_EQ(
        valueOf(Vp9::Flags{.interFrame = 1, .showFrame = 0, .contextIndex = 1, .highPrecisionVectors = 1}),
        0x2219u);
    // Bits 9 and 19, and 2 from bit 22 on.
    using Av1 = HostAv1Parameters;
    EXPECT_EQ(valueOf(Av1::Coding{.cdef = 1, .skipMode = 1, .transformMode = 2}), 0x880200u);
    using Mpeg2 = HostMpeg2Parameters;
    // Four bits for each code, which are 15 by default.
    EXPECT_EQ(valueOf(Mpeg2::FCodes{.backwardVertical = 1, .forwardVertical = 3, .forwardHorizontal = 4}),
              0x43F1u);
    // Bits 7 and 11, and 2 from bit 14 on. 12 and 13 are set by default: the picture is a frame.
    EXPECT_EQ(valueOf(Mpeg2::Coding{.intraVlcFormat = 1, .topFieldFirst = 1, .intraDcPrecision = 2}),
              0xB880u);
    // Bits 4 and 10. Bit 9 would be set by default.
    EXPECT_EQ(valueOf(HostMpeg4Parameters::Flags{.quarterSample = 1, .coded = 0, .roundingType = 1}), 0x410u);
}

TEST(HostRecords, HaveCallbacksAndEntriesAtPublishedOffsets) {
    using Host = MmdllHostRecord;
    ExpectOffsets("Direct3D 9 callbacks", {{offsetof(Host, HostLockAllocation), 88},
                                           {offsetof(Host, HostAcquireCommandBuffer), 144},
                                           {offsetof(Host, HostReleaseCommandBuffer), 152},
                                           {offsetof(Host, HostDestroyOverlay), 176},
                                           {offsetof(Host, HostFlipOverlay), 192},
                                           {offsetof(Host, HostReleaseObject), 248},
                                           {offsetof(Host, HostAddAllocationRefEx2), 368}});
    using Calls = DxxRuntimeCallbacks;
    ExpectOffsets("Direct3D 11 callbacks", {{offsetof(Calls, CreateResource), 80},
                                            {offsetof(Calls, ReleaseCommandBuffer), 128},
                                            {offsetof(Calls, CommitCommandBuffer), 152},
                                            {offsetof(Calls, MakeResident), 248},
                                            {offsetof(Calls, WaitSyncObject), 296},
                                            {offsetof(Calls, SendEngineValues), 336}});
    using Table = DxxFunctionTable;
    ExpectOffsets("Direct3D 11 entries", {{offsetof(Table, GetDecoderConfig), 232},
                                          {offsetof(Table, DecoderEndFrame), 296},
                                          {offsetof(Table, GetFilterRange), 368},
                                          {offsetof(Table, SetSourceRect), 488},
                                          {offsetof(Table, SetDestinationRect), 496},
                                          {offsetof(Table, SetFilter), 552},
                                          {offsetof(Table, SetRotation), 832},
                                          {offsetof(Table, SetColorSpace), 920}});
    ExpectOffsets("references", {{offsetof(HostAllocationRef, value), 24},
                                 {offsetof(HostAllocationRef, kind), 28},
                                 {offsetof(HostAllocationRef, lastValue), 32},
                                 {offsetof(HostAllocationRef, dword), 36},
                                 {offsetof(DxxAllocationRef, lastValue), 24},
                                 {offsetof(DxxAllocationRef, lowKind), 32},
                                 {offsetof(DxxAllocationRef, highDword), 48}});
}

TEST(HostRecords, HaveVideoProcessingFieldsAtPublishedOffsets) {
    ExpectOffsets("Direct3D 9", {{offsetof(HostProcessorCaps, futureSamples), 4},
                                 {offsetof(HostProcessorCaps, pastSamples), 8},
                                 {offsetof(HostControlRange, usual), 8},
                                 {offsetof(HostVideoSample, source), 36},
                                 {offsetof(HostVideoSample, alpha), 132},
                                 {offsetof(HostExtensionBlit, format), 52}});
    ExpectOffsets("Direct3D 11", {{offsetof(DxxProcessorCaps, filters), 8},
                                  {offsetof(DxxProcessorCaps, automatic), 16},
                                  {offsetof(DxxRateConversion, futureFrames), 4},
                                  {offsetof(DxxCustomRate, inputFrames), 16},
                                  {offsetof(DxxFilterRange, usual), 8},
                                  {offsetof(DxxProcessorStream, pastFrames), 12},
                                  {offsetof(DxxProcessorStream, future), 40},
                                  {offsetof(DxxLightData, white), 12},
                                  {offsetof(DxxLightData, leastLuminance), 20}});
    ExpectOffsets("overlays", {{offsetof(HostOverlayPicture, destination), 12},
                               {offsetof(HostOverlayPicture, sourceKey), 52},
                               {offsetof(OverlayDescription, sourceKeyHigh), 8},
                               {offsetof(OverlayDescription, destinationKeyLow), 24},
                               {offsetof(OverlayDescription, pitch), 40}});
    ExpectOffsets("features", {{offsetof(FeatureEntry, flags), 36},
                               {offsetof(FeatureEntry, maximum), 80},
                               {offsetof(FeatureEntry, value), 88},
                               {offsetof(FeatureState, value), 28}});
    using Rates = EncodeH264RateSettings;
    ExpectOffsets("rates", {{offsetof(Rates, peakBitrate), 16},
                            {offsetof(Rates, period), 28},
                            {offsetof(Rates, qpOfB), 40},
                            {offsetof(Rates, fullness), 52},
                            {offsetof(Rates, keepsBitsPerPicture), 84}});
}

}  // namespace
}  // namespace mmd::known_records_test
