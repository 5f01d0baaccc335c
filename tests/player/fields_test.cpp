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

constexpr uint32_t kWidth = 64, kHeight = 64;                   // of a frame
constexpr uint32_t kBlocks = kWidth / 16 * (kHeight / 2 / 16);  // macroblocks of a field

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
        sim::BitWriter out = Begin(kIntra, isBottom, /*changesList=*/false);
        for (uint32_t block = 0; block < kBlocks; ++block) {
            constexpr uint32_t kUncompressed = 25;  // mb_type I_PCM
            out.Unsigned(kUncompressed);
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
        sim::BitWriter out = Begin(kPredicted, isBottom, ownFrame);
        out.Unsigned(kBlocks);  // mb_skip_run: all macroblocks are copied
        Finish(out);
    }

    ByteList stream;

private:
    static constexpr uint32_t kIntra = 7, kPredicted = 5;  // slice_type

    bool IsFirst() const { return fields_ == 0; }

    /// Writes a slice header.
    sim::BitWriter Begin(uint32_t type, bool isBottom, bool changesList) {
        sim::BitWriter out;
        out.Bits(IsFirst() ? 0x65 : 0x61, 8);  // an IDR slice, or another one that is a reference
        out.Unsigned(0);                       // first_mb_in_slice
        out.Unsigned(type);
        out.Unsigned(0);                 // pic_parameter_set_id
        out.Bits(fields_ / 2, 4);        // frame_num
        out.Flag(true);                  // field_pic_flag
        out.Flag(isBottom);              // bottom_field_flag
        if (IsFirst()) out.Unsigned(0);  // idr_pic_id
        out.Bits(fields_, 4);            // pic_order_cnt_lsb
        if (type == kPredicted) {
            out.Flag(false);        // num_ref_idx_active_override_flag
            out.Flag(changesList);  // ref_pic_list_modification_flag_l0
            if (changesList) {
                for (const uint32_t code : {0u, 0u, 3u})
                    out.Unsigned(code);  // the field just before this one
            }
        }
        out.Bits(0, IsFirst() ? 2 : 1);  // dec_ref_pic_marking
        out.Signed(0);                   // slice_qp_delta
        out.Unsigned(1);                 // disable_deblocking_filter_idc
        return out;
    }
    void Finish(sim::BitWriter& out) {
        out.Close();
        sim::AppendUnit(stream, out.Bytes());
        ++fields_;
    }

    uint32_t fields_ = 0;
};

/// Draws a frame. Chroma is the same in all lines: the two fields have different chroma siting, so copying
/// one field to the other would shift the chroma.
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

TEST(InterlacedDecoding, PredictsH264FieldsFromEarlierFields) {
    TestVideo video;
    FieldCoder coder;
    const Frame first = Draw(1), third = Draw(2);
    constexpr bool kTop = false, kBottom = true, kFromOwnFrame = true;
    // Both fields are intra.
    coder.CodeSamples(first, kTop);
    coder.CodeSamples(first, kBottom);
    video.frames.push_back(first);

    // The top field copies that of the last frame, and the bottom field copies the new top field.
    coder.Repeat(kTop, !kFromOwnFrame);
    coder.Repeat(kBottom, kFromOwnFrame);
    video.frames.push_back(first);
    CopyField(video.frames.back(), first, /*toBottom=*/true, /*fromBottom=*/false);

    // The top field is intra, and the bottom field copies that of the last frame.
    coder.CodeSamples(third, kTop);
    coder.Repeat(kBottom, !kFromOwnFrame);
    video.frames.push_back(third);
    CopyField(video.frames.back(), video.frames[1], /*toBottom=*/true, /*fromBottom=*/true);

    video.clip = sim::OpenClip("fields.h264", coder.stream);
    video.clip.stream.report = {};  // don't read reports, as they mark bottom fields
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        sim::Testbed bed({.chip = chip});
        ExpectCorrectPlayback(bed.OpenDx9(), video);
        ExpectCorrectPlayback(bed.OpenDx11(), video);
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

    /// Codes an intra field of frame `frame` in output order. Luma must change by 64 to 127, or not at all,
    /// from 128 to the left half, and from there to the right one, as the coder has only one code length for
    /// differences.
    void CodeLuma(Structure structure, uint32_t frame, Halves luma) {
        Code(structure, PictureType::Intra, frame, [&](sim::BitWriter& out, uint32_t column) {
            // A block is coded by its difference from the one to its left. A row begins with that from 128.
            const std::array<uint32_t, 5> values{128, luma.left, luma.left, luma.right, luma.right};
            const uint32_t last = values[column], value = values[column + 1];
            out.Flag(true);  // macroblock_type: intra
            if (value == last) {
                out.Bits(0b100, 3);  // the DC coefficient is that of the last block
            } else {
                out.Bits(0b111110, 6);  // a DC difference of seven bits
                out.Bits(value > last ? value - last : value + 127 - last, 7);
            }
            out.Bits(0b10, 2);  // no AC coefficients
            // The other blocks, luma and chroma, have neither a DC difference nor AC coefficients.
            for (int block = 1; block < 4; ++block) out.Bits(0b100'10, 5);
            for (int block = 4; block < 6; ++block) out.Bits(0b00'10, 4);
        });
    }
    /// Copies each half from the previous top or bottom field.
    void Predict(Structure structure, uint32_t frame, std::array<bool, 2> fromBottom) {
        Code(structure, PictureType::Predicted, frame, [&](sim::BitWriter& out, uint32_t column) {
            // macroblock_type (a motion vector, no coefficients) and field_motion_type
            out.Bits(0b001'01, 5);
            out.Flag(fromBottom[column >= kWidth / 32]);
            out.Bits(0b11, 2);  // a motion vector of 0, 0
        });
    }
    /// Codes the mean of two fields, one of the previous frame and one of the next.
    void Mix(Structure structure, uint32_t frame, bool isFirstBottom, bool isSecondBottom) {
        Code(structure, PictureType::Bidirectional, frame, [&](sim::BitWriter& out, uint32_t) {
            // The same for two motion vectors, one forward and one backward.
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
        // Each direction of motion vectors has two f_codes: predicted pictures have one direction, and
        // bidirectional ones two.
        const size_t directions = type == PictureType::Intra ? 0 : type == PictureType::Predicted ? 1 : 2;
        std::fill_n(picture.fCodes.begin(), 2 * directions, uint8_t{1});
        sim::mpeg2::Write(stream, picture);
        for (uint32_t row = 0; row < kHeight / 32; ++row) {
            sim::mpeg2::AppendCode(stream, static_cast<sim::mpeg2::StartCode>(sim::mpeg2::kFirstSlice + row));
            sim::BitWriter out;
            out.Bits(0b000010, 6);  // quantiser_scale_code 1
            for (uint32_t column = 0; column < kWidth / 16; ++column) {
                out.Flag(true);  // macroblock_address_increment 1
                writeBlock(out, column);
            }
            stream.insert(stream.end(), out.Bytes().begin(), out.Bytes().end());
        }
    }
};

/// The frame of two fields.
Frame Weave(Halves top, Halves bottom) {
    Frame frame{kWidth, kHeight, {}};
    for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
        const Halves& field = i / kWidth % 2 == 0 ? top : bottom;
        frame.planes[0].push_back(static_cast<uint16_t>(i % kWidth < kWidth / 2 ? field.left : field.right));
    }
    for (const size_t plane : {1, 2}) frame.planes[plane].assign(kWidth * kHeight / 4, 128);
    return frame;
}

TEST(InterlacedDecoding, PredictsMpeg2FieldsFromEarlierFields) {
    using enum sim::mpeg2::Structure;
    Mpeg2FieldCoder coder;
    coder.CodeLuma(TopField, 0, {40, 110});
    coder.CodeLuma(BottomField, 0, {60, 130});
    coder.CodeLuma(TopField, 2, {200, 120});
    // The left half copies the first field of this frame, and the right half the second field of the last
    // frame.
    coder.Predict(BottomField, 2, {false, true});
    // Frame 1 lies between them. Its top field is the mean of the last bottom field and the next top field,
    // and its bottom field that of the other two.
    coder.Mix(TopField, /*frame=*/1, /*isFirstBottom=*/true, /*isSecondBottom=*/false);
    coder.Mix(BottomField, /*frame=*/1, /*isFirstBottom=*/false, /*isSecondBottom=*/true);
    // In frame 3, the bottom field comes first. Its left half copies the bottom field of frame 2, and its
    // right half the top field. The top field then copies the top field of frame 2, and the new bottom field.
    coder.Predict(BottomField, 3, {true, false});
    coder.Predict(TopField, 3, {false, true});

    // The four frames in output order: luma of the left and right half, for the top and the bottom field. The
    // means in the second one are, from the left: (60 + 200) / 2, (130 + 120) / 2, (40 + 200) / 2 and
    // (110 + 130) / 2.
    TestVideo video;
    video.frames = {Weave({40, 110}, {60, 130}), Weave({130, 125}, {120, 120}), Weave({200, 120}, {200, 130}),
                    Weave({200, 120}, {200, 120})};
    video.clip = sim::OpenClip("fields.m2v", coder.stream);
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142}) {
        sim::Testbed bed({.chip = chip});
        ExpectCorrectPlayback(bed.OpenDx9(), video);
        ExpectCorrectPlayback(bed.OpenDx11(), video);
    }
}

/// The simulated encode engine codes blocks as copies where an earlier field has the same contents.
TEST(InterlacedDecoding, DecodesFieldsFromTheLibrarysOwnH264Encoder) {
    using H264 = H264Property;
    using encode_test::DrawPicture;
    TestVideo video;
    ByteList stream;
    {
        sim::Testbed bed({.chip = sim::kChip146});
        sim::Dx9Device& device = bed.OpenDx9();
        sim::PropertyEncoder encoder(device, sim::PropertyEncoder::Interface::H264);
        // Each picture that the encoder gets is a field, with half the height of a frame.
        ASSERT_EQ(encoder.Set(H264::kWidth, encode_test::kWidth), 0u);
        ASSERT_EQ(encoder.Set(H264::kHeight, encode_test::kHeight / 2), 0u);
        ASSERT_EQ(encoder.Set(H264::kFieldCoding, 1), 0u);
        ASSERT_EQ(encoder.Set(H264::kNumRefFrames, 4), 0u);
        ASSERT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        const sim::SurfaceHandle surface =
            device.CreateSurface({.width = encode_test::kWidth, .height = encode_test::kHeight});
        // Eight frames of two fields each, which are different pictures.
        for (uint32_t i = 0; i < 8; ++i) {
            Frame frame = DrawPicture(2 * i);
            CopyField(frame, DrawPicture(2 * i + 1), /*toBottom=*/true, /*fromBottom=*/true);
            sim::DrawFrame(device.View(surface), frame);
            video.frames.push_back(frame);
            // Encode both fields of the surface.
            for (const bool isBottom : {false, true}) {
                encoder.Set(H264::kIsBottomField, isBottom);
                encoder.SetSurface(H264::kInputPicture, surface);
                ASSERT_EQ(encoder.Encode(), 0u);
                encoder.Collect(stream);
            }
        }
    }
    video.clip = sim::OpenClip("fields.h264", stream);
    video.clip.stream.report = {};  // don't read reports, as they mark bottom fields
    sim::Testbed bed;
    ExpectCorrectPlayback(bed.OpenDx9(), video);
    ExpectCorrectPlayback(bed.OpenDx11(), video);
}

/// Applications may ask for copies of decoded frames in YUY2, where each line has its own chroma samples.
/// These must lie between the two nearest chroma lines of the same field.
TEST(InterlacedDecoding, InterpolatesChromaWithinEachFieldForYuy2Copies) {
    constexpr uint32_t kConfigureCopies = 150;  // the decoder function for CPU-readable copies
    constexpr uint32_t kYuy2Copies = 2;         // its last argument: the format
    for (const ClipOfCodec& codec : {ClipOfCodec{"h264_interlaced.h264"},
                                     {"h264_interlaced.h264", sim::kChip143},
                                     {"h264_interlaced.h264", sim::kChip110},
                                     {"mpeg2_interlaced.m2v"},
                                     {"mpeg4_interlaced.m4v"},
                                     {"vc1_fields.vc1"}}) {
        SCOPED_TRACE(codec.name);
        const TestVideo& video = TestVideo::Get(codec.name);
        sim::Testbed bed({.chip = codec.chip});
        sim::Dx9Device& device = bed.OpenDx9();
        sim::ClipPlayer player(device, video.clip);
        // Ask for copies in YUY2.
        std::array<uint32_t, 10> in{};  // but for the format, all zeros: copies like the targets
        in.back() = kYuy2Copies;
        std::array<uint32_t, 2> out{};
        const HostPrivateData input{in.data(), sizeof(in)}, output{out.data(), sizeof(out)};
        ASSERT_EQ(device.Call<DeviceEntry::DecodeExtensionExecute>(
                      HostDecodeExtension{.decoder = player.Decoder().Handle(),
                                          .function = kConfigureCopies,
                                          .input = &input,
                                          .output = &output}),
                  0u);
        // Decode some frames, with both of their fields if these are separate pictures, and lock the targets
        // to get the copies.
        for (int i = 0; i < 4 && player.HasNext(); ++i) {
            const sim::Clip::Picture& picture = player.Next();
            const sim::SurfaceHandle target = player.NextTarget();
            ASSERT_EQ(player.DecodeNext(), 0u);
            while (player.HasNext() && player.Next().shown == picture.shown) player.DecodeNext();
            const Frame& frame = video.frames[picture.shown];
            const Ticket ticket = device.Facts(target).library;
            HostLockArguments lock;
            ASSERT_EQ(bed.Entries().LockSurface(device.Library(), ticket, &lock), 0u);
            const uint32_t columns = frame.width / 2, rows = frame.height / 4;  // of a field's chroma
            // Each Cb sample must lie between those of the nearest two chroma lines of its field. Line y is
            // line y / 2 of the field y % 2, which has a chroma line for two of its lines: `above` and
            // `below` are the nearest ones.
            int worst = 0;  // the most by which a sample lies outside this range
            for (uint32_t y = 0; y < frame.height; ++y) {
                const auto* const line = static_cast<const uint8_t*>(lock.data) + size_t{y} * lock.pitch;
                const uint32_t below = std::min((y / 2 + 1) / 2, rows - 1), above = below - (below != 0);
                for (uint32_t x = 0; x < columns; ++x) {
                    const auto at = [&](uint32_t row) {  // Cb in this row of the field's chroma
                        return int{frame.planes[1][(2 * row + y % 2) * columns + x]};
                    };
                    const auto [least, most] = std::minmax({at(above), at(below)});
                    const uint8_t cb = line[4 * x + 1];  // two pixels of YUY2 are Y0 Cb Y1 Cr
                    worst = std::max({worst, least - cb, cb - most});
                }
            }
            EXPECT_LE(worst, /*rounding*/ 1 + video.mayDiffer) << "picture " << picture.shown;
            EXPECT_EQ(bed.Entries().UnlockSurface(device.Library(), ticket, &lock), 0u);
        }
    }
}

}  // namespace
}  // namespace mmd::fields_test
