#include "simulator/gpu/engines/h264_coder.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

constexpr uint32_t kBlock = 16, kCountBits = 16;

/// The samples of one macroblock in the order in which streams store them.
using Macroblock = std::array<uint8_t, 384>;

uint8_t SampleAt(std::span<const std::byte> plane, size_t offset) {
    return offset < plane.size() ? std::to_integer<uint8_t>(plane[offset]) : uint8_t{0};
}

/// What lies behind the picture's edge repeats it.
Macroblock Load(const PictureMemory& picture, uint32_t column, uint32_t row, uint32_t width,
                uint32_t height) {
    Macroblock block;
    uint8_t* next = block.data();
    for (uint32_t y = 0; y < kBlock; ++y) {
        const size_t line = std::min(row * kBlock + y, height - 1) * picture.lumaPitch;
        for (uint32_t x = 0; x < kBlock; ++x) {
            *next++ = SampleAt(picture.luma, line + std::min(column * kBlock + x, width - 1));
        }
    }
    for (uint32_t plane = 0; plane < 2; ++plane) {
        for (uint32_t y = 0; y < kBlock / 2; ++y) {
            const size_t line = std::min(row * kBlock / 2 + y, height / 2 - 1) * picture.chromaPitch;
            for (uint32_t x = 0; x < kBlock / 2; ++x) {
                const uint32_t at = std::min(column * kBlock / 2 + x, width / 2 - 1);
                *next++ = SampleAt(picture.chroma, line + 2 * at + plane);
            }
        }
    }
    return block;
}

void Store(const Macroblock& block, const PictureMemory& picture, uint32_t column, uint32_t row) {
    const uint8_t* next = block.data();
    const auto put = [&](std::span<std::byte> plane, size_t offset) {
        if (offset < plane.size()) plane[offset] = std::byte{*next};
        ++next;
    };
    for (uint32_t y = 0; y < kBlock; ++y) {
        for (uint32_t x = 0; x < kBlock; ++x) {
            put(picture.luma, (row * kBlock + y) * picture.lumaPitch + column * kBlock + x);
        }
    }
    for (uint32_t plane = 0; plane < 2; ++plane) {
        for (uint32_t y = 0; y < kBlock / 2; ++y) {
            for (uint32_t x = 0; x < kBlock / 2; ++x) {
                put(picture.chroma,
                    (row * kBlock / 2 + y) * picture.chromaPitch + column * kBlock + 2 * x + plane);
            }
        }
    }
}

void WriteHeaders(ByteList& out, const H264Coder::Stream& stream) {
    const uint32_t columns = (stream.width + kBlock - 1) / kBlock,
                   rows = (stream.height + kBlock - 1) / kBlock;
    h264::SequenceSet sequence;
    sequence.profile = std::min(stream.profile, 77u);
    sequence.level = stream.level;
    sequence.log2MaxFrameNumMinus4 = sequence.log2MaxOrderCountLsbMinus4 = kCountBits - 4;
    sequence.referenceFrames = stream.references;
    sequence.widthInMbs = columns;
    sequence.heightInMapUnits = rows;
    sequence.cropRight = columns * kBlock - stream.width;
    sequence.cropBottom = rows * kBlock - stream.height;
    h264::WriteSequenceSet(out, sequence);
    BitWriter set;
    set.Bits(0x68, 8);
    set.Unsigned(0);
    set.Unsigned(0);
    set.Bits(0, 2);  // no arithmetic coding
    set.Unsigned(0);
    set.Unsigned(0);
    set.Unsigned(0);
    set.Bits(0, 3);  // no weights
    for (int i = 0; i < 3; ++i) set.Signed(0);
    set.Bits(0b100, 3);  // slices say that nothing is filtered
    set.Close();
    AppendUnit(out, set.Bytes());
}

void WriteSliceHeader(BitWriter& out, const H264Coder::Picture& picture) {
    out.Bits((picture.isReference ? 0x60 : 0) | (picture.isIdr ? 5 : 1), 8);
    out.Unsigned(0);
    out.Unsigned(static_cast<uint32_t>(picture.type));
    out.Unsigned(0);
    out.Bits(picture.frameNumber % (1 << kCountBits), kCountBits);
    if (picture.isIdr) out.Unsigned(picture.idrId);
    out.Bits(2 * picture.order % (1 << kCountBits), kCountBits);  // each field counts
    const size_t lists = picture.type == H264Coder::Type::I ? 0 : picture.type == H264Coder::Type::B ? 2 : 1;
    if (lists == 2) out.Flag(true);   // vectors follow from the neighbours
    if (lists != 0) out.Flag(false);  // one reference in each list
    for (size_t list = 0; list < lists; ++list) {
        out.Flag(!picture.lists[list].empty());
        if (picture.lists[list].empty()) continue;
        for (const auto& [kind, value] : picture.lists[list]) {
            out.Unsigned(kind == 1 ? 0 : 2);
            out.Unsigned(value);
        }
        out.Unsigned(3);
    }
    constexpr uint32_t kForget = 1, kForgetLongTerm = 2, kKeep = 3, kLimit = 4, kKeepThis = 6;
    if (picture.isIdr) {
        out.Flag(false);
        out.Flag(
            std::ranges::any_of(picture.markings, [](const auto& m) { return m.operation == kKeepThis; }));
    } else if (picture.isReference) {
        out.Flag(!picture.markings.empty());
        for (const auto& [operation, first, second] : picture.markings) {
            out.Unsigned(operation);
            if (operation == kForget || operation == kKeep) out.Unsigned(first);
            if (operation == kForgetLongTerm || operation == kKeep || operation == kLimit ||
                operation == kKeepThis) {
                out.Unsigned(second);
            }
        }
        if (!picture.markings.empty()) out.Unsigned(0);
    }
    out.Signed(0);
    out.Unsigned(1);
}

}  // namespace

ByteList H264Coder::Code(const Stream& stream, const Picture& picture) {
    ByteList units;
    if (picture.insertsHeaders) WriteHeaders(units, stream);
    BitWriter out;
    WriteSliceHeader(out, picture);
    const uint32_t columns = (stream.width + kBlock - 1) / kBlock,
                   rows = (stream.height + kBlock - 1) / kBlock;
    constexpr std::array<uint32_t, 3> kStoredSamples{30, 48, 25};  // by `Type`
    uint32_t skipped = 0;
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t column = 0; column < columns; ++column) {
            const Macroblock block = Load(picture.input, column, row, stream.width, stream.height);
            Store(block, picture.coded, column, row);
            const auto reference = [&](size_t list) {
                return Load(picture.references[list], column, row, columns * kBlock, rows * kBlock);
            };
            if (picture.type != Type::I) {
                Macroblock prediction = reference(0);
                if (picture.type == Type::B) {
                    std::ranges::transform(prediction, reference(1), prediction.begin(), [](int a, int b) {
                        return static_cast<uint8_t>((a + b + 1) / 2);
                    });
                }
                if (prediction == block) {
                    ++skipped;
                    continue;
                }
                out.Unsigned(std::exchange(skipped, 0));
            }
            out.Unsigned(kStoredSamples[static_cast<size_t>(picture.type)]);
            while (out.Position() % 8 != 0) out.Bits(0, 1);
            for (const uint8_t sample : block) out.Bits(sample, 8);
        }
    }
    if (skipped != 0) out.Unsigned(skipped);
    out.Close();
    AppendUnit(units, out.Bytes());
    return units;
}

}  // namespace sim
