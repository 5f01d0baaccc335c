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
    {Interface::Hevc, Kel::kWidth, Kel::kHeight, Kel::kInputPicture, sim::DecodeHevc},
    {Interface::H264, H264::kWidth, H264::kHeight, H264::kInputPicture, sim::DecodeH264},
    {Interface::DecodeEngineHevc, Own::kWidth, Own::kHeight, Own::kInputPicture, sim::DecodeHevc}};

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
     .silent = H264::kFeedbackRingSize,
     .surfaces = {H264::kInputPicture},
     .size = {{0, H264::kWidth, 192}, {0, H264::kHeight, 128}, {0, H264::kNumRefFrames, 16}},
     .tied = {H264::kWidth, H264::kHeight, H264::kLevel, H264::kNumRefFrames, H264::kTemporalLayerCount,
              H264::kLongTermCount},
     .layerSelect = H264::kLayerSelect,
     .unread = {H264::kReserved17, H264::kReserved39, H264::kChromaQpOffset, H264::kSecondChromaQpOffset,
                H264::kReserved95, H264::kReserved125, H264::kReserved126},
     .telling = {{H264::kConstraintFlags, 12}},
     .needs =
         {{H264::kKeyNumberPeriod,
           {{0, H264::kPeriodsByNumber, 1}, {0, H264::kKeyNumberPeriod, 9}, {3, H264::kPictureNumber, 2}}},
          {H264::kPictureNumber,
           {{0, H264::kPeriodsByNumber, 1}, {0, H264::kKeyNumberPeriod, 2}, {3, H264::kPictureNumber, 2}}},
          {H264::kHeaderRepeatMode, {{0, H264::kKeyPeriod, 2}}},
          {H264::kInputDepth, {{0, H264::kInputKind, 1}, {0, H264::kInputOption, 1}}},
          {H264::kMarkLongTerm, {{0, H264::kLongTermCount, 2}}},
          {H264::kLongTermIndex, {{0, H264::kLongTermCount, 2}, {2, H264::kMarkLongTerm, 1}}},
          {H264::kLongTermMask,
           {{0, H264::kLongTermCount, 2},
            {2, H264::kMarkLongTerm, 1},
            {4, H264::kMarkLongTerm, 0},
            {5, H264::kUseLongTermOnly, 1}}},
          {H264::kLongTermMode,
           {{0, H264::kLongTermCount, 2},
            {2, H264::kMarkLongTerm, 1},
            {3, H264::kMarkLongTerm, 0},
            {4, H264::kUseLongTermOnly, 1},
            {5, H264::kLongTermMask, 1}}},
          {H264::kRefreshPeriod, {{0, H264::kRefreshMode, 2}}},
          {H264::kAdaptiveQpStrength, {{0, H264::kAdaptiveQp, 1}}},
          {H264::kIsBottomField, {{0, H264::kFieldCoding, 1}}},
          {H264::kQpMapBuffer, {{0, H264::kQpMapMode, 1}}},
          {H264::kWrittenBuffer, {{0, H264::kWritesBuffer, 1}}}}},
    {.name = "HEVC",
     .interface = Interface::Hevc,
     .chip = sim::kChip146,
     .readable = 117,
     .silent = Kel::kBlockRateLimit,
     .surfaces = {Kel::kInputPicture},
     .size = {{0, Kel::kWidth, 256}, {0, Kel::kHeight, 144}},
     .tied = {},
     .layerSelect = Kel::kLayerSelect,
     .unread = {Kel::kReserved6, Kel::kReserved19, Kel::kReserved23, Kel::kReserved24, Kel::kReserved46,
                Kel::kReserved99},
     .needs = {{Kel::kKeyNumberPeriod,
                {{0, Kel::kPeriodsByNumber, 1}, {0, Kel::kKeyNumberPeriod, 9}, {3, Kel::kPictureNumber, 2}}},
               {Kel::kPictureNumber,
                {{0, Kel::kPeriodsByNumber, 1}, {0, Kel::kKeyNumberPeriod, 2}, {3, Kel::kPictureNumber, 2}}},
               {Kel::kIdrInterval, {{0, Kel::kKeyPeriod, 3}}},
               {Kel::kHeaderRepeatMode, {{0, Kel::kKeyPeriod, 2}}},
               {Kel::kInputDepth, {{0, Kel::kInputKind, 1}, {0, Kel::kInputOption, 1}}},
               {Kel::kActiveTemporalLayers, {{0, Kel::kTemporalLayerCount, 2}}},
               {Kel::kMarkLongTerm, {{0, Kel::kLongTermCount, 2}}},
               {Kel::kLongTermIndex,
                {{0, Kel::kLongTermCount, 2}, {2, Kel::kMarkLongTerm, 1}, {3, Kel::kLongTermIndex, 1}}},
               {Kel::kLongTermMask,
                {{0, Kel::kLongTermCount, 2},
                 {2, Kel::kMarkLongTerm, 1},
                 {4, Kel::kMarkLongTerm, 0},
                 {5, Kel::kUseLongTermOnly, 1}}},
               {Kel::kLongTermMode,
                {{0, Kel::kLongTermCount, 2},
                 {2, Kel::kMarkLongTerm, 1},
                 {3, Kel::kMarkLongTerm, 0},
                 {4, Kel::kUseLongTermOnly, 1},
                 {5, Kel::kLongTermMask, 1}}},
               {Kel::kRefreshPeriod, {{0, Kel::kRefreshMode, 2}}},
               {Kel::kAdaptiveQpStrength, {{0, Kel::kAdaptiveQp, 1}}},
               {Kel::kQpMapBuffer, {{0, Kel::kQpMapMode, 1}}},
               {Kel::kWrittenBuffer, {{0, Kel::kWritesBuffer, 1}}}}},
    {.name = "HEVC, decode engine's own interface",
     .interface = Interface::DecodeEngineHevc,
     .chip = sim::kChip141,
     .readable = 98,
     .silent = {},
     .surfaces = {Own::kInputPicture},
     .size = {{0, Own::kWidth, 256}, {0, Own::kHeight, 144}},
     .tied = {},
     .layerSelect = Own::kLayerSelect,
     .unread = {Own::kReserved6, Own::kIdrInterval, Own::kReserved18, Own::kReserved22, Own::kReserved23,
                Own::kReserved95},
     .telling = {{Own::kLevel, 93}},
     .needs = {{Own::kKeyNumberPeriod,
                {{0, Own::kPeriodsByNumber, 1}, {0, Own::kKeyNumberPeriod, 9}, {3, Own::kPictureNumber, 2}}},
               {Own::kPictureNumber,
                {{0, Own::kPeriodsByNumber, 1}, {0, Own::kKeyNumberPeriod, 2}, {3, Own::kPictureNumber, 2}}},
               {Own::kHeaderRepeatMode, {{0, Own::kKeyPeriod, 2}}},
               {Own::kActiveTemporalLayers, {{0, Own::kTemporalLayerCount, 2}}},
               {Own::kMarkLongTerm, {{0, Own::kLongTermCount, 2}}},
               {Own::kLongTermIndex,
                {{0, Own::kLongTermCount, 2}, {2, Own::kMarkLongTerm, 1}, {3, Own::kLongTermIndex, 1}}},
               {Own::kLongTermMask,
                {{0, Own::kLongTermCount, 2},
                 {2, Own::kMarkLongTerm, 1},
                 {4, Own::kMarkLongTerm, 0},
                 {5, Own::kUseLongTermOnly, 1}}},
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
