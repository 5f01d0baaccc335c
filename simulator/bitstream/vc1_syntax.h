#pragma once

#include <cstdint>

#include "simulator/bitstream/bits.h"

/// The headers of a VC-1 stream, and of its forerunner's in the simple and the main profile.
namespace sim::vc1 {

/// The byte behind 00 00 01, in the advanced profile.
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
    uint8_t rangeMapping = 0;  // of luma, then of chroma samples: whether there is one, and its number
};

/// Four bytes, which such streams carry outside.
void WriteShort(ByteList& header, const Sequence& sequence);
/// With start codes.
void WriteSequence(ByteList& stream, const Sequence& sequence);
void WriteEntryPoint(ByteList& stream, const Sequence& sequence);

}  // namespace sim::vc1
