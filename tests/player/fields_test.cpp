#include <gtest/gtest.h>

#include "encode/film.h"
#include "encode/newer/settings/h264_properties.h"
#include "player/film.h"
#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/mpeg2_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/player/property_encoder.h"

namespace mmd::fields_test {
namespace {

using sim::ByteList;
using sim::Frame;

constexpr uint32_t kWidth = 64, kHeight = 64, kBlocks = kWidth / 16 * (kHeight / 2 / 16);

/// Encodes the fields of H.264 frames one by one, with references that usual encoders don't choose. A field
/// is either coded as plain samples, or each block copies an earlier field.
class FieldCoder {
public:
    FieldCoder() {
        sim::h264::SequenceSet sequence;
        sequence.referenceFrames = 2;
        sequence.widthInMbs = kWidth / 16;
        sequence.heightInMapUnits = kHeight / 32;
        sequence.frameMbsOnly = false;
        sim::h264::WriteSequenceSet(stream, sequence);
        sim::h264::PictureSet set;
        set.deblockingControlPresent = true;
        sim::h264::WritePictureSet(stream, set);
    }

    /// Codes one field of the frame as plain samples.
    void CodeSamples(const Frame& frame, bool isBottom) {
        sim::BitWriter out = Begin(7, isBottom, false);
        for (uint32_t block = 0; block < kBlocks; ++block) {
            constexpr uint32_t kAsTheyAre = 25;
            out.Unsigned(kAsTheyAre);
            out.Bits(0, static_cast<uint32_t>(-out.Position() % 8));
            for (size_t plane = 0; plane < 3; ++plane) {
                const uint32_t side = plane == 0 ? 16 : 8, columns = plane == 0 ? kWidth : kWidth / 2;
                const uint32_t left = block % (kWidth / 16) * side, top = block / (kWidth / 16) * side;
                for (uint32_t i = 0; i < side * side; ++i) {
                    const uint32_t row = 2 * (top + i / side) + isBottom;
                    out.Bits(frame.planes[plane][row * columns + left + i % side], 8);
                }
            }
        }
        Finish(out);
    }
    /// Copies the last field of the same parity, or the first field of the same frame if `ownFrame`.
    void Repeat(bool isBottom, bool ownFrame) {
        sim::BitWriter out = Begin(5, isBottom, ownFrame);
        out.Unsigned(kBlocks);
        Finish(out);
    }

    ByteList stream;

private:
    bool IsFirst() const { return fields_ == 0; }

    sim::BitWriter Begin(uint32_t type, bool isBottom, bool changesList) {
        sim::BitWriter out;
        out.Bits(IsFirst() ? 0x65 : 0x61, 8);
        out.Unsigned(0);
        out.Unsigned(type);
        out.Unsigned(0);
        out.Bits(fields_ / 2, 4);
        out.Flag(true);
        out.Flag(isBottom);
        if (IsFirst()) out.Unsigned(0);
        out.Bits(fields_, 4);  // pic_order_cnt_lsb
        if (type == 5) {
            out.Flag(false);
            out.Flag(changesList);
            if (changesList) {
                for (const uint32_t code : {0u, 0u, 3u})
                    out.Unsigned(code);  // the field just before this one
            }
        }
        out.Bits(0, IsFirst() ? 2 : 1);
        out.Signed(0);
        out.Unsigned(1);  // disable_deblocking_filter_idc
        return out;
    }
    void Finish(sim::BitWriter& out) {
        out.Close();
        sim::AppendUnit(stream, out.Bytes());
        ++fields_;
    }

    uint32_t fields_ = 0;
};

/// Chroma is the same in all lines: the two fields have different chroma siting, so copying one field to the
/// other would shift the chroma.
Frame Draw(uint32_t seed) {
    Frame frame{kWidth, kHeight, {}};
    for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
        frame.planes[0].push_back(static_cast<uint16_t>(16 + (i * (seed + 3) + i / kWidth * 7) % 200));
    }
    for (uint32_t i = 0; i < kWidth * kHeight / 4; ++i) {
        frame.planes[1].push_back(static_cast<uint16_t>(60 + i % (kWidth / 2) * (seed + 1)));
        frame.planes[2].push_back(static_cast<uint16_t>(200 - i % (kWidth / 2) * (seed + 1)));
    }
    return frame;
}

/// Copies one field of `from` into one field of `to`.
void CopyField(Frame& to, const Frame& from, bool toBottom, bool fromBottom) {
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t half = plane > 0, columns = to.width >> half, rows = to.height >> half;
        for (uint32_t y = 0; y < rows; y += 2) {
            std::copy_n(&from.planes[plane][(y + fromBottom) * columns], columns,
                        &to.planes[plane][(y + toBottom) * columns]);
        }
    }
}

TEST(Fields, OfH264ReferToEachOther) {
    Film film;
    FieldCoder coder;
    const Frame first = Draw(1), third = Draw(2);
    coder.CodeSamples(first, false);
    coder.CodeSamples(first, true);
    film.frames.push_back(first);

    coder.Repeat(false, false);
    coder.Repeat(true, true);
    film.frames.push_back(first);
    CopyField(film.frames.back(), first, true, false);

    coder.CodeSamples(third, false);
    coder.Repeat(true, false);
    film.frames.push_back(third);
    CopyField(film.frames.back(), film.frames[1], true, true);

    film.clip = sim::OpenClip("fields.h264", coder.stream);
    film.clip.stream.report = {};  // don't read reports, as they mark bottom fields
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        sim::Testbed bed({.chip = chip});
        ExpectFilm(bed.OpenDx9(), film);
        ExpectFilm(bed.OpenDx11(), film);
    }
}

/// Luma of a field's left and right half; chroma is grey.
struct Halves {
    uint32_t left, right;
};

/// Encodes MPEG-2 fields whose blocks each have a single luma value, or copy earlier fields.
class Mpeg2FieldCoder {
public:
    using Structure = sim::mpeg2::Structure;
    using PictureType = sim::mpeg2::PictureType;

    Mpeg2FieldCoder() {
        sim::mpeg2::Write(stream, sim::mpeg2::Sequence{.width = kWidth, .height = kHeight, .matrices = {}});
        sim::mpeg2::WriteClosedGroup(stream);
    }

    /// Codes an intra field. Luma must change by 64 to 127, or not at all, from 128 to the left half, and
    /// from there to the right one, as the coder has only one code length for differences.
    void CodeLuma(Structure structure, uint32_t frame, Halves luma) {
        Code(structure, PictureType::Intra, frame, [&](sim::BitWriter& out, uint32_t column) {
            const std::array<uint32_t, 5> values{128, luma.left, luma.left, luma.right, luma.right};
            const uint32_t last = values[column], value = values[column + 1];
            out.Flag(true);
            if (value == last) {
                out.Bits(0b100, 3);
            } else {
                out.Bits(0b111110, 6);
                out.Bits(value > last ? value - last : value + 127 - last, 7);
            }
            out.Bits(0b10, 2);
            for (int block = 1; block < 4; ++block) out.Bits(0b100'10, 5);
            for (int block = 4; block < 6; ++block) out.Bits(0b00'10, 4);
        });
    }
    /// Copies each half from the previous top or bottom field.
    void Predict(Structure structure, uint32_t frame, std::array<bool, 2> fromBottom) {
        Code(structure, PictureType::Predicted, frame, [&](sim::BitWriter& out, uint32_t column) {
            out.Bits(0b001'01, 5);
            out.Flag(fromBottom[column >= kWidth / 32]);
            out.Bits(0b11, 2);  // a motion vector of 0
        });
    }
    /// Codes the mean of two fields, one of the previous frame and one of the next.
    void Mix(Structure structure, uint32_t frame, bool isFirstBottom, bool isSecondBottom) {
        Code(structure, PictureType::Bidirectional, frame, [&](sim::BitWriter& out, uint32_t) {
            out.Bits(0b10'01, 4);
            for (const bool isBottom : {isFirstBottom, isSecondBottom}) {
                out.Flag(isBottom);
                out.Bits(0b11, 2);
            }
        });
    }

    ByteList stream;

private:
    void Code(Structure structure, PictureType type, uint32_t frame, auto writeBlock) {
        sim::mpeg2::Picture picture{.temporalReference = frame, .type = type, .structure = structure};
        const auto codes = 2 * (static_cast<size_t>(type) - 1);
        std::fill_n(picture.fCodes.begin(), codes, uint8_t{1});
        sim::mpeg2::Write(stream, picture);
        for (uint32_t row = 0; row < kHeight / 32; ++row) {
            sim::mpeg2::AppendCode(stream, static_cast<sim::mpeg2::StartCode>(sim::mpeg2::kFirstSlice + row));
            sim::BitWriter out;
            out.Bits(0b000010, 6);
            for (uint32_t column = 0; column < kWidth / 16; ++column) {
                out.Flag(true);
                writeBlock(out, column);
            }
            stream.insert(stream.end(), out.Bytes().begin(), out.Bytes().end());
        }
    }
};

Frame Weave(Halves top, Halves bottom) {
    Frame frame{kWidth, kHeight, {}};
    for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
        const Halves& field = i / kWidth % 2 == 0 ? top : bottom;
        frame.planes[0].push_back(static_cast<uint16_t>(i % kWidth < kWidth / 2 ? field.left : field.right));
    }
    for (const size_t plane : {1, 2}) frame.planes[plane].assign(kWidth * kHeight / 4, 128);
    return frame;
}

TEST(Fields, OfMpeg2ReferToEachOther) {
    using enum sim::mpeg2::Structure;
    Mpeg2FieldCoder coder;
    coder.CodeLuma(TopField, 0, {40, 110});
    coder.CodeLuma(BottomField, 0, {60, 130});
    coder.CodeLuma(TopField, 2, {200, 120});
    // the first field of this frame, and the second one of the last frame
    coder.Predict(BottomField, 2, {false, true});
    coder.Mix(TopField, 1, true, false);
    coder.Mix(BottomField, 1, false, true);
    coder.Predict(BottomField, 3, {true, false});
    coder.Predict(TopField, 3, {false, true});

    Film film;
    film.frames = {Weave({40, 110}, {60, 130}), Weave({130, 125}, {120, 120}), Weave({200, 120}, {200, 130}),
                   Weave({200, 120}, {200, 120})};
    film.clip = sim::OpenClip("fields.m2v", coder.stream);
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142}) {
        sim::Testbed bed({.chip = chip});
        ExpectFilm(bed.OpenDx9(), film);
        ExpectFilm(bed.OpenDx11(), film);
    }
}

/// The library's own encoder writes the fields. Its simulated engine codes blocks as copies where an earlier
/// field has the same contents.
TEST(Fields, OfH264ComeBackFromTheEncoder) {
    using H264 = H264Property;
    using encode_test::DrawPicture;
    Film film;
    ByteList stream;
    {
        sim::Testbed bed({.chip = sim::kChip146});
        sim::Dx9Device& device = bed.OpenDx9();
        sim::PropertyEncoder encoder(device, sim::PropertyEncoder::Interface::H264);
        ASSERT_EQ(encoder.Set(H264::kWidth, encode_test::kWidth), 0u);
        ASSERT_EQ(encoder.Set(H264::kHeight, encode_test::kHeight / 2), 0u);
        ASSERT_EQ(encoder.Set(H264::kFieldCoding, 1), 0u);
        ASSERT_EQ(encoder.Set(H264::kNumRefFrames, 4), 0u);
        ASSERT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        const sim::SurfaceHandle surface =
            device.CreateSurface({.width = encode_test::kWidth, .height = encode_test::kHeight});
        for (uint32_t i = 0; i < 8; ++i) {
            Frame frame = DrawPicture(2 * i);
            CopyField(frame, DrawPicture(2 * i + 1), true, true);
            sim::DrawFrame(device.View(surface), frame);
            film.frames.push_back(frame);
            for (const bool isBottom : {false, true}) {
                encoder.Set(H264::kIsBottomField, isBottom);
                encoder.SetSurface(H264::kInputPicture, surface);
                ASSERT_EQ(encoder.Encode(), 0u);
                encoder.Collect(stream);
            }
        }
    }
    film.clip = sim::OpenClip("fields.h264", stream);
    film.clip.stream.report = {};  // don't read reports, as they mark bottom fields
    sim::Testbed bed;
    ExpectFilm(bed.OpenDx9(), film);
    ExpectFilm(bed.OpenDx11(), film);
}

/// Applications may read decoded frames in a packed format, where each line has chroma samples of its own:
/// they must come from the nearest chroma line of the same field.
TEST(Fields, KeepTheirColorsInCopiesForTheCpu) {
    constexpr uint32_t kConfigureCopies = 150, kYuy2Copies = 2;
    for (const FilmOfCodec& codec : {FilmOfCodec{"h264_interlaced.h264"},
                                     {"h264_interlaced.h264", sim::kChip143},
                                     {"h264_interlaced.h264", sim::kChip110},
                                     {"mpeg2_interlaced.m2v"},
                                     {"mpeg4_interlaced.m4v"},
                                     {"vc1_fields.vc1"}}) {
        SCOPED_TRACE(codec.name);
        const Film& film = Film::Get(codec.name);
        sim::Testbed bed({.chip = codec.chip});
        sim::Dx9Device& device = bed.OpenDx9();
        sim::ClipPlayer player(device, film.clip);
        std::array<uint32_t, 10> in{};
        in.back() = kYuy2Copies;
        std::array<uint32_t, 2> out{};
        const HostPrivateData input{in.data(), sizeof(in)}, output{out.data(), sizeof(out)};
        ASSERT_EQ(device.Call<DeviceEntry::DecodeExtensionExecute>(
                      HostDecodeExtension{.decoder = player.Decoder().Handle(),
                                          .function = kConfigureCopies,
                                          .input = &input,
                                          .output = &output}),
                  0u);
        for (int i = 0; i < 4 && player.HasNext(); ++i) {
            const sim::Clip::Picture& picture = player.Next();
            const sim::SurfaceHandle target = player.NextTarget();
            ASSERT_EQ(player.DecodeNext(), 0u);
            while (player.HasNext() && player.Next().shown == picture.shown) player.DecodeNext();
            const Frame& frame = film.frames[picture.shown];
            const Ticket ticket = device.Facts(target).library;
            HostLockArguments lock;
            ASSERT_EQ(bed.Entries().LockSurface(device.Library(), ticket, &lock), 0u);
            const uint32_t columns = frame.width / 2, rows = frame.height / 4;  // of a field's chroma
            int worst = 0;
            for (uint32_t y = 0; y < frame.height; ++y) {
                const auto* const line = static_cast<const uint8_t*>(lock.data) + size_t{y} * lock.pitch;
                const uint32_t below = std::min((y / 2 + 1) / 2, rows - 1), above = below - (below != 0);
                for (uint32_t x = 0; x < columns; ++x) {
                    const auto at = [&](uint32_t row) {
                        return int{frame.planes[1][(2 * row + y % 2) * columns + x]};
                    };
                    const auto [least, most] = std::minmax({at(above), at(below)});
                    worst = std::max({worst, least - line[4 * x + 1], line[4 * x + 1] - most});
                }
            }
            EXPECT_LE(worst, 1 + film.mayDiffer) << "picture " << picture.shown;
            EXPECT_EQ(bed.Entries().UnlockSurface(device.Library(), ticket, &lock), 0u);
        }
    }
}

}  // namespace
}  // namespace mmd::fields_test
