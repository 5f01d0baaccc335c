/*
 * Gives tests constant tables, so that one check can run over several encoder interfaces instead
 * of being written once for each. One table pairs an interface that encodes pictures with its ids
 * for width, height and input, and with the decoder that turns its stream back into pictures. The
 * other describes four interfaces, including analysis, through the properties that a general test
 * must treat differently, and through lists of values to set before given pictures. Bed takes one
 * such description and builds the simulated machine for it, then a device on that machine, then a
 * surface on that device.
 */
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
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"

// A table of the encoder interfaces that are configured by properties.

namespace mmd::encode_test {

using H264 = H264Property;
using Hevc102 = Hevc102Property;
using Hevc106 = Hevc106Property;
using Analysis = AnalysisProperty;
using Interface = sim::PropertyEncoder::Interface;

/// The interfaces that encode pictures.
inline constexpr PropertyFilm::Codec kCodecs[] = {
    {Interface::Hevc, Hevc102::kWidth, Hevc102::kHeight, Hevc102::kInputPicture, sim::DecodeHevc},
    {Interface::H264, H264::kWidth, H264::kHeight, H264::kInputPicture, sim::DecodeH264},
    {Interface::DecodeEngineHevc, Hevc106::kWidth, Hevc106::kHeight, Hevc106::kInputPicture,
     sim::DecodeHevc}};
// These names are bound by position, so inserting or reordering entries in kCodecs would make them
// refer to other codecs without an error. The order isn't that of kSubjects, where H.264 comes
// first and HEVC second.
inline constexpr const PropertyFilm::Codec &kHevcCodec = kCodecs[0], &kH264Codec = kCodecs[1],
                                           &kDecodeEngineCodec = kCodecs[2];

/// A property that an application sets before a picture, counted from 1; 0 is before the start of the
/// session.
struct Step {
    // Entries are written by position and both members have the same type, so a swapped pair would
    // still compile. For example, {3, H264::kPictureNumber, 2} sets the picture number to 2 before
    // the third picture, while {0, H264::kWidth, 192} belongs before the start of the session.
    uint32_t picture, id;
    // A list can set one property several times: the steps for kLongTermMask set kMarkLongTerm to
    // 1 before picture 2 and to 0 before picture 4. It can also contain the very property that it
    // is listed for, as with kKeyNumberPeriod, which starts at 9.
    uint64_t value;
};
using Steps = std::vector<Step>;

/// An interface, and what tests need to know about its properties.
struct Subject {
    // Points to a string literal in each entry, so it stays valid for the whole program and
    // nothing has to free it.
    const char* name;
    // Decides which property list the ids in the other members come from. They are kept as plain
    // integers, so an id of a different interface would be accepted here unnoticed.
    Interface interface;
    // The GPU on which Bed offers the interface. The decode engine's interface needs family 141,
    // which encodes HEVC on that engine; the other entries use family 146.
    sim::Chip chip;
    /// number of readable properties, as the interface has always had; those that hold surfaces can't be read
    size_t readable;
    // Empty if the interface has no such property, as for the decode engine and analysis. An
    // optional keeps that case apart from a property with the id 0.
    std::optional<uint32_t> readOnly;           ///< a property that applications can't set
    // These are property ids, not handles. Analysis needs three: the input, a second picture and
    // an output buffer; the others need only the input.
    std::vector<uint32_t> surfaces;             ///< surfaces that each picture needs
    // The steps are all for picture 0. H.264 uses 192 x 128, which is 12 x 8 = 96 macroblocks, and
    // also asks for 16 reference frames, together 1536 macroblocks of reference pictures. The
    // other entries use 256 x 144 and set nothing else.
    Steps size;                                 ///< width and height, with what they need
    // Only H.264 has entries here. Width, height and the number of reference frames are among
    // them, so the values in its `size` have to be permitted in combination, not just one by one.
    std::set<uint32_t> limitedByOthers;         ///< properties whose limits depend on others
    // Setting it changes what later settings act on, so the order matters when it is combined with
    // other properties. Empty for analysis, which has no layers to select.
    std::optional<uint32_t> layerSelect;        ///< selects the layer to which other properties apply
    // Not only reserved ids belong here: H.264 lists two chroma offsets, and the decode engine
    // lists kIdrInterval, which does have an effect in the other HEVC interface once a key period
    // is set. Analysis gives plain numbers.
    std::set<uint32_t> withoutEffect;           ///< properties that are stored, but never used
    // Has a default, so that entries without special values can leave it out, as HEVC and analysis
    // do.
    std::map<uint32_t, uint64_t> testValues{};  ///< values to test with, where others might have no effect
    /// Other properties that must be set for a property to have an effect.
    std::map<uint32_t, Steps> needs;
};

/// Steps are written as {picture, property, value}. Many properties need others: an index for long-term
/// references, for example, has an effect only if the stream has some, and a picture is marked as one.
inline const Subject kSubjects[] = {
    {.name = "H.264",
     .interface = Interface::H264,
     .chip = sim::kChip146,
     .readable = 104,
     .readOnly = H264::kFeedbackRingSize,
     .surfaces = {H264::kInputPicture},
     .size = {{0, H264::kWidth, 192}, {0, H264::kHeight, 128}, {0, H264::kNumRefFrames, 16}},
     .limitedByOthers = {H264::kWidth, H264::kHeight, H264::kLevel, H264::kNumRefFrames,
                         H264::kTemporalLayerCount, H264::kLongTermCount},
     .layerSelect = H264::kLayerSelect,
     .withoutEffect = {H264::kReserved17, H264::kReserved39, H264::kChromaQpOffset,
                       H264::kSecondChromaQpOffset, H264::kReserved95, H264::kReserved125,
                       H264::kReserved126},
     .testValues = {{H264::kConstraintFlags, 12}},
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
     .readOnly = Hevc102::kBlockRateLimit,
     .surfaces = {Hevc102::kInputPicture},
     .size = {{0, Hevc102::kWidth, 256}, {0, Hevc102::kHeight, 144}},
     .limitedByOthers = {},
     .layerSelect = Hevc102::kLayerSelect,
     .withoutEffect = {Hevc102::kReserved6, Hevc102::kReserved19, Hevc102::kReserved23, Hevc102::kReserved24,
                       Hevc102::kReserved46, Hevc102::kReserved99},
     .needs = {{Hevc102::kKeyNumberPeriod,
                {{0, Hevc102::kPeriodsByNumber, 1},
                 {0, Hevc102::kKeyNumberPeriod, 9},
                 {3, Hevc102::kPictureNumber, 2}}},
               {Hevc102::kPictureNumber,
                {{0, Hevc102::kPeriodsByNumber, 1},
                 {0, Hevc102::kKeyNumberPeriod, 2},
                 {3, Hevc102::kPictureNumber, 2}}},
               {Hevc102::kIdrInterval, {{0, Hevc102::kKeyPeriod, 3}}},
               {Hevc102::kHeaderRepeatMode, {{0, Hevc102::kKeyPeriod, 2}}},
               {Hevc102::kInputDepth, {{0, Hevc102::kInputKind, 1}, {0, Hevc102::kInputOption, 1}}},
               {Hevc102::kActiveTemporalLayers, {{0, Hevc102::kTemporalLayerCount, 2}}},
               {Hevc102::kMarkLongTerm, {{0, Hevc102::kLongTermCount, 2}}},
               {Hevc102::kLongTermIndex,
                {{0, Hevc102::kLongTermCount, 2},
                 {2, Hevc102::kMarkLongTerm, 1},
                 {3, Hevc102::kLongTermIndex, 1}}},
               {Hevc102::kLongTermMask,
                {{0, Hevc102::kLongTermCount, 2},
                 {2, Hevc102::kMarkLongTerm, 1},
                 {4, Hevc102::kMarkLongTerm, 0},
                 {5, Hevc102::kUseLongTermOnly, 1}}},
               {Hevc102::kLongTermMode,
                {{0, Hevc102::kLongTermCount, 2},
                 {2, Hevc102::kMarkLongTerm, 1},
                 {3, Hevc102::kMarkLongTerm, 0},
                 {4, Hevc102::kUseLongTermOnly, 1},
                 {5, Hevc102::kLongTermMask, 1}}},
               {Hevc102::kRefreshPeriod, {{0, Hevc102::kRefreshMode, 2}}},
               {Hevc102::kAdaptiveQpStrength, {{0, Hevc102::kAdaptiveQp, 1}}},
               {Hevc102::kQpMapBuffer, {{0, Hevc102::kQpMapMode, 1}}},
               {Hevc102::kWrittenBuffer, {{0, Hevc102::kWritesBuffer, 1}}}}},
    {.name = "HEVC, decode engine's own interface",
     .interface = Interface::DecodeEngineHevc,
     .chip = sim::kChip141,
     .readable = 98,
     .readOnly = {},
     .surfaces = {Hevc106::kInputPicture},
     .size = {{0, Hevc106::kWidth, 256}, {0, Hevc106::kHeight, 144}},
     .limitedByOthers = {},
     .layerSelect = Hevc106::kLayerSelect,
     .withoutEffect = {Hevc106::kReserved6, Hevc106::kIdrInterval, Hevc106::kReserved18, Hevc106::kReserved22,
                       Hevc106::kReserved23, Hevc106::kReserved95},
     .testValues = {{Hevc106::kLevel, 93}},
     .needs = {{Hevc106::kKeyNumberPeriod,
                {{0, Hevc106::kPeriodsByNumber, 1},
                 {0, Hevc106::kKeyNumberPeriod, 9},
                 {3, Hevc106::kPictureNumber, 2}}},
               {Hevc106::kPictureNumber,
                {{0, Hevc106::kPeriodsByNumber, 1},
                 {0, Hevc106::kKeyNumberPeriod, 2},
                 {3, Hevc106::kPictureNumber, 2}}},
               {Hevc106::kHeaderRepeatMode, {{0, Hevc106::kKeyPeriod, 2}}},
               {Hevc106::kActiveTemporalLayers, {{0, Hevc106::kTemporalLayerCount, 2}}},
               {Hevc106::kMarkLongTerm, {{0, Hevc106::kLongTermCount, 2}}},
               {Hevc106::kLongTermIndex,
                {{0, Hevc106::kLongTermCount, 2},
                 {2, Hevc106::kMarkLongTerm, 1},
                 {3, Hevc106::kLongTermIndex, 1}}},
               {Hevc106::kLongTermMask,
                {{0, Hevc106::kLongTermCount, 2},
                 {2, Hevc106::kMarkLongTerm, 1},
                 {4, Hevc106::kMarkLongTerm, 0},
                 {5, Hevc106::kUseLongTermOnly, 1}}},
               {Hevc106::kRefreshPeriod, {{0, Hevc106::kRefreshMode, 2}}},
               {Hevc106::kFrameRateDenominator, {{0, Hevc106::kFrameRateDenominator, 2}}}}},
    {.name = "analysis",
     .interface = Interface::Analysis,
     .chip = sim::kChip146,
     .readable = 52,
     .readOnly = {},
     .surfaces = {Analysis::kInputPicture, Analysis::kSecondPicture, Analysis::kOutputBuffer},
     .size = {{0, Analysis::kWidth, 256}, {0, Analysis::kHeight, 144}},
     .limitedByOthers = {},
     .layerSelect = {},
     .withoutEffect = {35, 36},
     .needs = {{Analysis::kSessionFlag13, {{0, Analysis::kStandard, Analysis::kHevc}}},
               {Analysis::kSessionFlag14, {{0, Analysis::kStandard, Analysis::kHevc}}}}},
};
// Bound by position like the names for kCodecs, so a new entry belongs at the end of the table.
// Index 2, the decode engine's interface, has no short name. The entries own vectors, sets and
// maps, so the table is filled when the program starts and not during compilation.
inline const Subject &kH264Subject = kSubjects[0], &kHevcSubject = kSubjects[1],
                     &kAnalysisSubject = kSubjects[3];

/// A simulated GPU that has the interface of `subject`, with a Direct3D 9 device and a surface for all
/// purposes.
struct Bed {
    // Members are initialised in the order of their declaration, and each of the last three is
    // made from the one before or from the argument, so that order must stay. Both settings are
    // passed for every subject, whether or not it encodes HEVC.
    explicit Bed(const Subject& of)
        : subject(of),
          bed({.chip = of.chip, .settings = {{"HevcEncEnable", "1"}, {"KelEnableAsw", "1"}}}),
          dx9(bed.OpenDx9()),
          surface(dx9.CreateSurface({.width = 512, .height = 512})) {}

    // Only a reference is kept, so the description must outlive the Bed. Entries of kSubjects do;
    // a temporary would not.
    const Subject& subject;
    // Must be declared before `dx9` and `surface`, which are created through it.
    sim::Testbed bed;
    // Refers to the device that `bed` opened. A copy of a Bed would still refer to the device of
    // the first one.
    sim::Dx9Device& dx9;
    // At 512 x 512 it is larger than the picture size of each entry in kSubjects, so the same
    // handle can be used for any of them.
    const sim::SurfaceHandle surface;
};

}  // namespace mmd::encode_test
