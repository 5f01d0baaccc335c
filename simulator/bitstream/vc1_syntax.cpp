/*
 * Writes VC-1 headers from one Sequence structure. WriteShort produces a bare 32-bit header
 * without start code or escape bytes, with fields for the simple and main profiles. For the
 * advanced profile, WriteSequence and WriteEntryPoint share the work: the first writes size and
 * stream-wide properties, the second the coding tools. Both put their code byte first and pass the
 * result to AppendUnit, which adds the start code prefix and escapes the payload.
 */
#include "simulator/bitstream/vc1_syntax.h"

#include "simulator/bitstream/nal_units.h"

namespace sim::vc1 {
namespace {

// Bit 3 tells whether a range is mapped, the lower three bits how: 1101 is written as a one and
// 101, whereas 0101 leaves just a zero.
void WriteRange(BitWriter& out, uint32_t mapping) {
    const bool isMapped = mapping >> 3 & 1;
    out.Flag(isMapped);
    if (isMapped) out.Bits(mapping & 7, 3);
}

}  // namespace

void WriteShort(ByteList& header, const Sequence& sequence) {
    BitWriter out;
    // Profiles other than Main are written as 0.
    out.Bits(sequence.profile == Profile::Main ? 4 : 0, 4);
    out.Bits(0, 3 + 5);  // rates
    out.Flag(sequence.loopFilter);
    out.Flag(false);
    out.Flag(sequence.changesResolution);
    out.Flag(true);
    out.Flag(sequence.fastChromaVectors);
    out.Flag(sequence.extendedVectors);
    out.Bits(sequence.quantizerChanges, 2);
    out.Flag(sequence.variableTransform);
    out.Flag(false);
    out.Flag(sequence.overlaps);
    out.Flag(sequence.hasSyncMarkers);
    out.Flag(sequence.reducesRange);
    out.Bits(sequence.mostBFrames, 3);
    out.Bits(sequence.quantizer, 2);
    out.Flag(sequence.interpolatesFrames);
    // The fields up to this one add up to exactly 32 bits, so adding or dropping one would shift
    // the rest and break the size.
    out.Flag(true);
    header.insert(header.end(), out.Bytes().begin(), out.Bytes().end());
}

void WriteSequence(ByteList& stream, const Sequence& sequence) {
    constexpr uint32_t kAdvanced = 3, kHighestLevel = 4, k420 = 1;
    BitWriter out;
    out.Bits(kSequence, 8);
    out.Bits(kAdvanced, 2);
    out.Bits(kHighestLevel, 3);
    out.Bits(k420, 2);
    out.Bits(0, 3 + 5);  // rates
    out.Flag(sequence.postProcesses);
    // Sizes are stored in pairs of samples, minus one: 1920 becomes 959. An odd size is rounded
    // up, so 1079 and 1080 both become 539.
    out.Bits((sequence.width + 1) / 2 - 1, 12);
    out.Bits((sequence.height + 1) / 2 - 1, 12);
    out.Flag(sequence.hasPulldown);
    out.Flag(sequence.interlaced);
    out.Flag(sequence.countsFrames);
    out.Flag(sequence.interpolatesFrames);
    out.Flag(true);
    out.Flag(sequence.isSegmented);
    out.Bits(0, 2);  // nothing about the display and buffers
    out.Close();
    AppendUnit(stream, out.Bytes());
}

void WriteEntryPoint(ByteList& stream, const Sequence& sequence) {
    BitWriter out;
    out.Bits(kEntryPoint, 8);
    // The link to earlier pictures isn't broken.
    out.Flag(false);
    out.Flag(true);  // no picture refers to what was before it, or is left out
    out.Flag(sequence.hasPanScan);
    out.Flag(sequence.hasReferenceDistance);
    out.Flag(sequence.loopFilter);
    out.Flag(sequence.fastChromaVectors);
    out.Flag(sequence.extendedVectors);
    out.Bits(sequence.quantizerChanges, 2);
    out.Flag(sequence.variableTransform);
    out.Flag(sequence.overlaps);
    out.Bits(sequence.quantizer, 2);
    // No coded size of its own, so the one from the sequence header applies.
    out.Flag(false);
    // This flag exists only behind a set extendedVectors; writing it otherwise would shift the
    // range fields.
    if (sequence.extendedVectors) out.Flag(sequence.extendedDifferentialVectors);
    // Luma is in the upper four bits and comes first, chroma in the lower four. 0x9A gives 1 and
    // 001 for luma, then 1 and 010 for chroma.
    WriteRange(out, sequence.rangeMapping >> 4);
    WriteRange(out, sequence.rangeMapping & 15);
    out.Close();
    AppendUnit(stream, out.Bytes());
}

}  // namespace sim::vc1
