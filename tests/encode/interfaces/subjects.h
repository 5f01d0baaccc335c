#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "encode/film.h"
#include "encode/newer/settings/analysis_properties.h"
#include "encode/newer/settings/h264_properties.h"
#include "encode/newer/settings/hevc102_properties.h"
#include "encode/newer/settings/hevc106_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"

// The interfaces whose sessions have properties, in one table.

namespace mmd::encode_test {

using H264 = H264Property;
using Kel = Hevc102Property;
using Own = Hevc106Property;
using Analysis = AnalysisProperty;
using Interface = sim::PropertyEncoder::Interface;

/// The interfaces that encode.
inline constexpr PropertyFilm::Codec kCodecs[] = {
    {Interface::Hevc, Kel::kPictureWidth, Kel::kPictureHeight, Kel::kInputPicture, sim::DecodeHevc},
    {Interface::H264, H264::kWidth, H264::kHeight, H264::kInputSurface, sim::DecodeH264},
    {Interface::DecodeEngineHevc, Own::kPictureWidth, Own::kPictureHeight, Own::kInputPicture,
     sim::DecodeHevc}};

/// What an application sets before a picture, counted from 1; 0: before the session starts.
struct Step {
    uint32_t picture, id;
    uint64_t value;
};
using Steps = std::vector<Step>;

/// An interface, and what the tests need to know about its properties.
struct Subject {
    const char* name;
    Interface interface;
    sim::Chip chip;
    size_t readable;                 ///< properties; those that hold surfaces can't be read
    std::optional<uint32_t> silent;  ///< tells the application something and can't be set
    std::vector<uint32_t> surfaces;  ///< that each picture needs
    Steps size;
    std::set<uint32_t> tied;                 ///< to others, besides their own bounds
    std::optional<uint32_t> layerSelect;     ///< says whose values others are
    std::set<uint32_t> unread;               ///< which nobody asks for
    std::map<uint32_t, uint64_t> telling{};  ///< values that matter, where the first ones don't
    /// What has to be set for a property to matter.
    std::map<uint32_t, Steps> needs;
};

inline const Subject kSubjects[] = {
    {.name = "H.264",
     .interface = Interface::H264,
     .chip = sim::kChip146,
     .readable = 104,
     .silent = H264::kFeedbackRingSize108,
     .surfaces = {H264::kInputSurface},
     .size = {{0, H264::kWidth, 192}, {0, H264::kHeight, 128}, {0, H264::kNumRefFrames, 16}},
     .tied = {H264::kWidth, H264::kHeight, H264::kLevelIdc, H264::kNumRefFrames, H264::kTemporalLayerCount,
              H264::kLongTermRefCount},
     .layerSelect = H264::kLayerSelect,
     .unread = {H264::kSequenceOption17, H264::kOption39, H264::kChromaQpOffset, H264::kSecondChromaQpOffset,
                H264::kPictureFlag95, H264::kLayerSetupOption125, H264::kLayerSetupFlag126},
     .telling = {{H264::kConstraintFlags, 12}},
     .needs = {{H264::kIdrFrameNumberPeriod,
                {{0, H264::kIdrPeriodMode, 1},
                 {0, H264::kIdrFrameNumberPeriod, 9},
                 {3, H264::kInputFrameNumber, 2}}},
               {H264::kInputFrameNumber,
                {{0, H264::kIdrPeriodMode, 1},
                 {0, H264::kIdrFrameNumberPeriod, 2},
                 {3, H264::kInputFrameNumber, 2}}},
               {H264::kHeaderRepeatMode, {{0, H264::kIdrPicturePeriod, 2}}},
               {H264::kTableOption112, {{0, H264::kUsageMode, 1}, {0, H264::kTableOption109, 1}}},
               {H264::kMarkLongTermRef, {{0, H264::kLongTermRefCount, 2}}},
               {H264::kLongTermRefIndex, {{0, H264::kLongTermRefCount, 2}, {2, H264::kMarkLongTermRef, 1}}},
               {H264::kLongTermRefMask,
                {{0, H264::kLongTermRefCount, 2},
                 {2, H264::kMarkLongTermRef, 1},
                 {4, H264::kMarkLongTermRef, 0},
                 {5, H264::kDropReferences, 1}}},
               {H264::kLongTermRefMode,
                {{0, H264::kLongTermRefCount, 2},
                 {2, H264::kMarkLongTermRef, 1},
                 {3, H264::kMarkLongTermRef, 0},
                 {4, H264::kDropReferences, 1},
                 {5, H264::kLongTermRefMask, 1}}},
               {H264::kIntraRefreshPeriod, {{0, H264::kIntraRefreshMode, 2}}},
               {H264::kRateControlOption122, {{0, H264::kRateControlOption50, 1}}},
               {H264::kPictureFlag90, {{0, H264::kFieldCoding, 1}}},
               {H264::kPictureBuffer106, {{0, H264::kPictureOption107, 1}}},
               {H264::kPictureBuffer129, {{0, H264::kPictureOption130, 1}}}}},
    {.name = "HEVC",
     .interface = Interface::Hevc,
     .chip = sim::kChip146,
     .readable = 117,
     .silent = Kel::kEngineInfoWord,
     .surfaces = {Kel::kInputPicture},
     .size = {{0, Kel::kPictureWidth, 256}, {0, Kel::kPictureHeight, 144}},
     .tied = {},
     .layerSelect = Kel::kLayerSelect,
     .unread = {Kel::kReserved6, Kel::kReserved19, Kel::kReserved23, Kel::kReserved24, Kel::kReserved46,
                Kel::kPictureFlag99},
     .needs =
         {{Kel::kFrameNumberPeriod,
           {{0, Kel::kIntraByFrameNumber, 1}, {0, Kel::kFrameNumberPeriod, 9}, {3, Kel::kFrameNumber, 2}}},
          {Kel::kFrameNumber,
           {{0, Kel::kIntraByFrameNumber, 1}, {0, Kel::kFrameNumberPeriod, 2}, {3, Kel::kFrameNumber, 2}}},
          {Kel::kIdrInterval, {{0, Kel::kIntraPeriod, 3}}},
          {Kel::kHeaderRepeatMode, {{0, Kel::kIntraPeriod, 2}}},
          {Kel::kFormatDepthA, {{0, Kel::kFormatCode, 1}, {0, Kel::kFormatSelectA, 1}}},
          {Kel::kActiveTemporalLayers, {{0, Kel::kTemporalLayerCount, 2}}},
          {Kel::kMarkLongTerm, {{0, Kel::kLongTermSlotCount, 2}}},
          {Kel::kLongTermSlotIndex,
           {{0, Kel::kLongTermSlotCount, 2}, {2, Kel::kMarkLongTerm, 1}, {3, Kel::kLongTermSlotIndex, 1}}},
          {Kel::kLongTermReferenceMask,
           {{0, Kel::kLongTermSlotCount, 2},
            {2, Kel::kMarkLongTerm, 1},
            {4, Kel::kMarkLongTerm, 0},
            {5, Kel::kUseLongTermReference, 1}}},
          {Kel::kLongTermMode,
           {{0, Kel::kLongTermSlotCount, 2},
            {2, Kel::kMarkLongTerm, 1},
            {3, Kel::kMarkLongTerm, 0},
            {4, Kel::kUseLongTermReference, 1},
            {5, Kel::kLongTermReferenceMask, 1}}},
          {Kel::kRefreshPeriod, {{0, Kel::kRefreshMode, 2}}},
          {Kel::kAdaptiveQpStrength, {{0, Kel::kAdaptiveQp, 1}}},
          {Kel::kQpMapBuffer, {{0, Kel::kQpMapMode, 1}}},
          {Kel::kPictureHandle129, {{0, Kel::kPictureFlag130, 1}}}}},
    {.name = "HEVC, decode engine's own interface",
     .interface = Interface::DecodeEngineHevc,
     .chip = sim::kChip141,
     .readable = 98,
     .silent = {},
     .surfaces = {Own::kInputPicture},
     .size = {{0, Own::kPictureWidth, 256}, {0, Own::kPictureHeight, 144}},
     .tied = {},
     .layerSelect = Own::kLayerSelect,
     .unread = {Own::kReserved6, Own::kIdrControl, Own::kReserved18, Own::kReserved22, Own::kReserved23,
                Own::kPictureFlag95},
     .telling = {{Own::kLevel, 93}},
     .needs =
         {{Own::kIntraPeriodTime,
           {{0, Own::kIntraPeriodByTime, 1}, {0, Own::kIntraPeriodTime, 9}, {3, Own::kPictureTimestamp, 2}}},
          {Own::kPictureTimestamp,
           {{0, Own::kIntraPeriodByTime, 1}, {0, Own::kIntraPeriodTime, 2}, {3, Own::kPictureTimestamp, 2}}},
          {Own::kHeaderInsertionMode, {{0, Own::kIntraPeriodFrames, 2}}},
          {Own::kActiveTemporalLayers, {{0, Own::kTemporalLayerCount, 2}}},
          {Own::kMarkLongTerm, {{0, Own::kLongTermSlotCount, 2}}},
          {Own::kLongTermSlotIndex,
           {{0, Own::kLongTermSlotCount, 2}, {2, Own::kMarkLongTerm, 1}, {3, Own::kLongTermSlotIndex, 1}}},
          {Own::kLongTermKeepMask,
           {{0, Own::kLongTermSlotCount, 2},
            {2, Own::kMarkLongTerm, 1},
            {4, Own::kMarkLongTerm, 0},
            {5, Own::kApplyLongTermKeepMask, 1}}},
          {Own::kRefreshPeriod, {{0, Own::kRefreshMode, 2}}},
          {Own::kFrameRateDenominator, {{0, Own::kFrameRateDenominator, 2}}}}},
    {.name = "analysis",
     .interface = Interface::Analysis,
     .chip = sim::kChip146,
     .readable = 52,
     .silent = {},
     .surfaces = {Analysis::kInputPicture, Analysis::kSecondPicture, Analysis::kOutputBuffer},
     .size = {{0, Analysis::kWidth, 256}, {0, Analysis::kHeight, 144}},
     .tied = {},
     .layerSelect = {},
     .unread = {35, 36},
     .needs = {{Analysis::kSessionFlag13, {{0, Analysis::kStandard, Analysis::kHevc}}},
               {Analysis::kSessionFlag14, {{0, Analysis::kStandard, Analysis::kHevc}}}}},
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
