#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "encode/analysis/analysis_properties.h"
#include "encode/h264second/h264_properties.h"
#include "encode/hevc/hevc_enc_properties.h"
#include "encode/hevc/kel_hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"

// The interfaces whose sessions have properties, in one table.

namespace mmd::encode_test {

/// What an application sets before a picture, counted from 1; 0: before the session starts.
struct Step {
    uint32_t picture, id;
    uint64_t value;
};
using Steps = std::vector<Step>;

/// An interface, and what the tests need to know about its properties.
struct Subject {
    const char* name;
    sim::PropertyEncoder::Interface interface;
    sim::Chip chip;
    size_t readable;                 ///< properties; those that hold surfaces can't be read
    std::optional<uint32_t> silent;  ///< tells the application something and can't be set
    std::vector<uint32_t> surfaces;  ///< that each picture needs
    Steps size;
    std::set<uint32_t> tied;              ///< to others, besides their own bounds
    std::optional<uint32_t> layerSelect;  ///< says whose values others are
    std::set<uint32_t> unread;            ///< which nobody asks for
    /// What has to be set for a property to matter.
    std::map<uint32_t, Steps> needs;
};

inline const Subject kSubjects[] = {
    {.name = "H.264",
     .interface = sim::PropertyEncoder::Interface::KelH264,
     .chip = sim::kChip146,
     .readable = 104,
     .silent = H264Property::kFeedbackRingSize108,
     .surfaces = {H264Property::kInputSurface},
     .size = {{0, H264Property::kWidth, 192},
              {0, H264Property::kHeight, 128},
              {0, H264Property::kNumRefFrames, 16}},
     .tied = {H264Property::kWidth, H264Property::kHeight, H264Property::kLevelIdc,
              H264Property::kNumRefFrames, H264Property::kTemporalLayerCount,
              H264Property::kLongTermRefCount},
     .layerSelect = H264Property::kLayerSelect,
     .unread = {H264Property::kSequenceOption17, H264Property::kOption39, H264Property::kChromaQpOffset,
                H264Property::kSecondChromaQpOffset, H264Property::kPictureFlag95,
                H264Property::kLayerSetupOption125, H264Property::kLayerSetupFlag126},
     .needs = {{H264Property::kIdrFrameNumberPeriod,
                {{0, H264Property::kIdrPeriodMode, 1},
                 {0, H264Property::kIdrFrameNumberPeriod, 9},
                 {3, H264Property::kInputFrameNumber, 2}}},
               {H264Property::kInputFrameNumber,
                {{0, H264Property::kIdrPeriodMode, 1},
                 {0, H264Property::kIdrFrameNumberPeriod, 2},
                 {3, H264Property::kInputFrameNumber, 2}}},
               {H264Property::kHeaderRepeatMode, {{3, H264Property::kPictureTypeRequest, 1}}},
               {H264Property::kMarkLongTermRef, {{0, H264Property::kLongTermRefCount, 2}}},
               {H264Property::kLongTermRefIndex,
                {{0, H264Property::kLongTermRefCount, 2}, {2, H264Property::kMarkLongTermRef, 1}}},
               {H264Property::kLongTermRefMask,
                {{0, H264Property::kLongTermRefCount, 2},
                 {2, H264Property::kMarkLongTermRef, 1},
                 {4, H264Property::kMarkLongTermRef, 0},
                 {5, H264Property::kDropReferences, 1}}},
               {H264Property::kLongTermRefMode,
                {{0, H264Property::kLongTermRefCount, 2},
                 {2, H264Property::kMarkLongTermRef, 1},
                 {3, H264Property::kMarkLongTermRef, 0},
                 {4, H264Property::kDropReferences, 1},
                 {5, H264Property::kLongTermRefMask, 1}}},
               {H264Property::kIntraRefreshPeriod, {{0, H264Property::kIntraRefreshMode, 2}}},
               {H264Property::kRateControlOption122, {{0, H264Property::kRateControlOption50, 1}}},
               {H264Property::kPictureFlag90, {{0, H264Property::kFieldCoding, 1}}},
               {H264Property::kPictureBuffer106, {{0, H264Property::kPictureOption107, 1}}},
               {H264Property::kPictureBuffer129, {{0, H264Property::kPictureOption130, 1}}}}},
    {.name = "HEVC",
     .interface = sim::PropertyEncoder::Interface::KelHevc,
     .chip = sim::kChip146,
     .readable = 117,
     .silent = KelHevcProperty::kEngineInfoWord,
     .surfaces = {KelHevcProperty::kInputPicture},
     .size = {{0, KelHevcProperty::kPictureWidth, 256}, {0, KelHevcProperty::kPictureHeight, 144}},
     .tied = {},
     .layerSelect = KelHevcProperty::kLayerSelect,
     .unread = {KelHevcProperty::kReserved6, KelHevcProperty::kReserved19, KelHevcProperty::kReserved23,
                KelHevcProperty::kReserved24, KelHevcProperty::kReserved46, KelHevcProperty::kPictureFlag99},
     .needs = {{KelHevcProperty::kFrameNumberPeriod,
                {{0, KelHevcProperty::kIntraByFrameNumber, 1},
                 {0, KelHevcProperty::kFrameNumberPeriod, 9},
                 {3, KelHevcProperty::kFrameNumber, 2}}},
               {KelHevcProperty::kFrameNumber,
                {{0, KelHevcProperty::kIntraByFrameNumber, 1},
                 {0, KelHevcProperty::kFrameNumberPeriod, 2},
                 {3, KelHevcProperty::kFrameNumber, 2}}},
               {KelHevcProperty::kHeaderRepeatMode, {{3, KelHevcProperty::kPictureTypeRequest, 1}}},
               {KelHevcProperty::kActiveTemporalLayers, {{0, KelHevcProperty::kTemporalLayerCount, 2}}},
               {KelHevcProperty::kMarkLongTerm, {{0, KelHevcProperty::kLongTermSlotCount, 2}}},
               {KelHevcProperty::kLongTermSlotIndex,
                {{0, KelHevcProperty::kLongTermSlotCount, 2},
                 {2, KelHevcProperty::kMarkLongTerm, 1},
                 {3, KelHevcProperty::kLongTermSlotIndex, 1}}},
               {KelHevcProperty::kLongTermReferenceMask,
                {{0, KelHevcProperty::kLongTermSlotCount, 2},
                 {2, KelHevcProperty::kMarkLongTerm, 1},
                 {4, KelHevcProperty::kMarkLongTerm, 0},
                 {5, KelHevcProperty::kUseLongTermReference, 1}}},
               {KelHevcProperty::kLongTermMode,
                {{0, KelHevcProperty::kLongTermSlotCount, 2},
                 {2, KelHevcProperty::kMarkLongTerm, 1},
                 {3, KelHevcProperty::kMarkLongTerm, 0},
                 {4, KelHevcProperty::kUseLongTermReference, 1},
                 {5, KelHevcProperty::kLongTermReferenceMask, 1}}},
               {KelHevcProperty::kRefreshPeriod, {{0, KelHevcProperty::kRefreshMode, 2}}},
               {KelHevcProperty::kAdaptiveQpStrength, {{0, KelHevcProperty::kAdaptiveQp, 1}}},
               {KelHevcProperty::kQpMapBuffer, {{0, KelHevcProperty::kQpMapMode, 1}}},
               {KelHevcProperty::kPictureHandle129, {{0, KelHevcProperty::kPictureFlag130, 1}}}}},
    {.name = "HEVC, decode engine's own interface",
     .interface = sim::PropertyEncoder::Interface::DecodeEngineHevc,
     .chip = sim::kChip141,
     .readable = 98,
     .silent = {},
     .surfaces = {HevcEncProperty::kInputPicture},
     .size = {{0, HevcEncProperty::kPictureWidth, 256}, {0, HevcEncProperty::kPictureHeight, 144}},
     .tied = {},
     .layerSelect = HevcEncProperty::kLayerSelect,
     .unread = {HevcEncProperty::kReserved6, HevcEncProperty::kReserved18, HevcEncProperty::kReserved22,
                HevcEncProperty::kReserved23, HevcEncProperty::kPictureFlag95},
     .needs = {{HevcEncProperty::kIntraPeriodTime,
                {{0, HevcEncProperty::kIntraPeriodByTime, 1},
                 {0, HevcEncProperty::kIntraPeriodTime, 9},
                 {3, HevcEncProperty::kPictureTimestamp, 2}}},
               {HevcEncProperty::kPictureTimestamp,
                {{0, HevcEncProperty::kIntraPeriodByTime, 1},
                 {0, HevcEncProperty::kIntraPeriodTime, 2},
                 {3, HevcEncProperty::kPictureTimestamp, 2}}},
               {HevcEncProperty::kHeaderInsertionMode, {{3, HevcEncProperty::kPictureTypeRequest, 1}}},
               {HevcEncProperty::kActiveTemporalLayers, {{0, HevcEncProperty::kTemporalLayerCount, 2}}},
               {HevcEncProperty::kMarkLongTerm, {{0, HevcEncProperty::kLongTermSlotCount, 2}}},
               {HevcEncProperty::kLongTermSlotIndex,
                {{0, HevcEncProperty::kLongTermSlotCount, 2},
                 {2, HevcEncProperty::kMarkLongTerm, 1},
                 {3, HevcEncProperty::kLongTermSlotIndex, 1}}},
               {HevcEncProperty::kLongTermKeepMask,
                {{0, HevcEncProperty::kLongTermSlotCount, 2},
                 {2, HevcEncProperty::kMarkLongTerm, 1},
                 {4, HevcEncProperty::kMarkLongTerm, 0},
                 {5, HevcEncProperty::kApplyLongTermKeepMask, 1}}},
               {HevcEncProperty::kRefreshPeriod, {{0, HevcEncProperty::kRefreshMode, 2}}},
               {HevcEncProperty::kFrameRateDenominator, {{0, HevcEncProperty::kFrameRateDenominator, 2}}}}},
    {.name = "analysis",
     .interface = sim::PropertyEncoder::Interface::Analysis,
     .chip = sim::kChip146,
     .readable = 52,
     .silent = {},
     .surfaces = {AnalysisProperty::kInputPicture, AnalysisProperty::kSecondPicture,
                  AnalysisProperty::kOutputBuffer},
     .size = {{0, AnalysisProperty::kWidth, 256}, {0, AnalysisProperty::kHeight, 144}},
     .tied = {},
     .layerSelect = {},
     .unread = {35, 36},
     .needs = {{AnalysisProperty::kSessionFlag13,
                {{0, AnalysisProperty::kStandard, AnalysisProperty::kHevc}}},
               {AnalysisProperty::kSessionFlag14,
                {{0, AnalysisProperty::kStandard, AnalysisProperty::kHevc}}}}},
};
struct Bed {
    explicit Bed(const Subject& of)
        : subject(of),
          bed({.chip = of.chip, .settings = {{"HevcEncEnable", "1"}, {"KelEnableAsw", "1"}}}),
          dx9(bed.OpenDx9()),
          surface(dx9.CreateSurface({.width = 512, .height = 512})) {}

    const Subject& subject;
    sim::Testbed bed;
    sim::Dx9Device& dx9;
    const sim::SurfaceHandle surface;
};

}  // namespace mmd::encode_test
