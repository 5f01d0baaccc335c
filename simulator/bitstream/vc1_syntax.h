#pragma once

#include <cstdint>

#include "simulator/bitstream/bits.h"

/// The headers of VC-1 streams as structures, including those of the simple and main profile, which have no
/// start codes.
namespace sim::vc1 {

/// The byte after 00 00 01, in the advanced profile.
enum StartCode : uint8_t { kField = 0x0C, kFrame = 0x0D, kEntryPoint = 0x0E, kSequence = 0x0F };

enum class Profile : uint8_t { Simple, Main, Advanced };

struct Sequence {
    Profile profile = Profile::Main;
    uint32_t width = 0, height = 0;
    bool variableTransform = false;
    uint8_t quantizerChanges = 0;
    bool extendedVectors = false, fastChromaVectors = false, loopFilter = false, overlaps = false;
    uint8_t quantizer = 0;
    bool interpolatesFrames = false;
    // Of simple and main profile.
    uint8_t mostBFrames = 0;
    bool reducesRange = false, hasSyncMarkers = false, changesResolution = false;
    // Of the advanced profile.
    bool hasReferenceDistance = false, hasPanScan = false, extendedDifferentialVectors = false;
    bool postProcesses = false, hasPulldown = false, interlaced = false, countsFrames = false;
    bool isSegmented = false;
    uint8_t rangeMapping = 0;  // for luma and for chroma: a flag and RANGE_MAPY or RANGE_MAPUV
};

/// STRUCT_C: the four bytes that containers store for the simple and main profile.
void WriteShort(ByteList& header, const Sequence& sequence);
/// Write headers of the advanced profile, with start codes.
void WriteSequence(ByteList& stream, const Sequence& sequence);
void WriteEntryPoint(ByteList& stream, const Sequence& sequence);

}  // namespace sim::vc1
