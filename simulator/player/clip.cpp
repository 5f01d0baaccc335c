/*
 * Turns a coded stream into pictures in decoding order, each with the bytes of the buffers that go
 * to the decoder. OpenClip picks an opening function by the extension of the name; that function
 * parses the stream, describes each picture it keeps and copies the descriptions into a Clip.
 * While a clip is filled, the number of pictures already in it serves as the index of the current
 * one, so where descriptions are fetched by index, exactly one picture must be added per parsed
 * picture. An output order comes from the codec's reader where it supplies one, and otherwise is
 * derived at the end of OpenClip.
 */
#include "simulator/player/clip.h"

#include <algorithm>
#include <stdexcept>

#include "mmd/decoder_names.h"
#include "mmd/guid.h"
#include "mmd/mjpeg_records.h"
#include "mmd/vc1_records.h"
#include "simulator/bitstream/jpeg_syntax.h"
#include "simulator/bitstream/vc1_syntax.h"
#include "simulator/player/av1_clip.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/h264_records.h"
#include "simulator/player/hevc_records.h"
#include "simulator/player/mpeg_frames.h"
#include "simulator/player/mpeg_records.h"
#include "simulator/player/vp9_clip.h"

namespace sim {
namespace {

constexpr ReportLayout kH264Report{.bytes = 12, .surface = 4, .status = 8};
constexpr ReportLayout kHevcReport{.bytes = 8, .surface = 2, .status = 4};

constexpr VideoStream kH264{.profile = mmd::profile::kH264, .report = kH264Report, .hasShortSlices = true};
constexpr VideoStream kHevc{.profile = mmd::profile::kHevc, .report = kHevcReport, .hasShortSlices = true};
constexpr VideoStream kTenBitHevc{
    .profile = mmd::profile::kHevcMain10, .format = kP010, .report = kHevcReport, .hasShortSlices = true};
constexpr ReportLayout kVp9Report{.bytes = 10, .surface = 4, .status = 6};
// With `mayGrow`, ClipPlayer creates the decoder for the greatest width and height in the clip;
// without it, the first picture's size is taken.
constexpr VideoStream kVp9{
    .profile = mmd::profile::kVp9, .report = kVp9Report, .mayGrow = true, .hasShortSlices = true};
constexpr VideoStream kTenBitVp9{.profile = mmd::profile::kVp9Profile2,
                                 .format = kP010,
                                 .report = kVp9Report,
                                 .mayGrow = true,
                                 .hasShortSlices = true};
constexpr VideoStream kAv1{
    .profile = mmd::profile::kAv1, .report = {.bytes = 45, .surface = 37, .status = 41}, .mayGrow = true};
constexpr VideoStream kJpeg{.profile = mmd::profile::kMotionJpeg};

constexpr VideoStream kMpeg2{.profile = mmd::profile::kMpeg2};
constexpr VideoStream kVc1{.profile = mmd::profile::kVc1, .report = {.bytes = 12, .surface = 2, .status = 8}};
constexpr VideoStream kMpeg4{.profile = mmd::profile::kMpeg4};

// Replaces kMpeg4 in OpenPrivateMpeg4Clip once the clip is open, since the pictures themselves
// stay the same and just their buffers differ.
constexpr VideoStream kPrivateMpeg4{.profile = mmd::profile::kMpeg4Vendor,
                                    .report = {.bytes = 10, .surface = 2, .status = 6}};

// Copies the records as they lie in memory, so they must be contiguous and already have the layout
// that the decoder expects. The result owns its bytes, which lets callers pass temporaries.
ByteList BytesOf(const auto& records) {
    const ByteView bytes = std::as_bytes(std::span(records));
    return {bytes.begin(), bytes.end()};
}
ByteList BytesOfOne(const auto& record) { return BytesOf(std::span(&record, 1)); }

/// The buffers of a picture that consists of slices.
PictureBuffers BuffersOf(const auto& records) {
    // Works for any record type with these four members, here those of H.264 and HEVC. The
    // matrices are passed with each picture, unlike in OpenMpeg2 and OpenMpeg4, which leave them
    // out if none is new.
    return {{BufferKind::Parameters, BytesOfOne(records.parameters)},
            {BufferKind::Matrices, BytesOfOne(records.matrices)},
            {BufferKind::Bitstream, records.bitstream},
            {BufferKind::SliceControl, BytesOf(records.slices)}};
}

/// Surfaces have an even width and height.
Clip::Picture Place(const PlannedPicture& place, uint32_t width, uint32_t height, PictureBuffers buffers) {
    // Just the coded size is rounded up: a width of 175 gives a surface of 176 and a shown width
    // of 175.
    return {place, width + width % 2, height + height % 2, width, height, std::move(buffers)};
}

/// Applies the cropping of the stream.
template <typename Sequence>
Clip::Picture Crop(Clip::Picture picture, const Sequence& sequence) {
    // Expects the shown size to be the full size still, as Place leaves it, and keeps the coded
    // size. A height of 1088 with 8 lines cropped at the bottom is shown as 1080. The numbers are
    // unsigned, so the cropping must not exceed the picture.
    picture.shownLeft = sequence.cropLeft;
    picture.shownTop = sequence.cropTop;
    picture.shownWidth -= sequence.cropLeft + sequence.cropRight;
    picture.shownHeight -= sequence.cropTop + sequence.cropBottom;
    return picture;
}

/// Throws unless the stream is 4:2:0, with at most `mostBits` bits.
template <typename Sequence>
void ExpectSamples(const Sequence& sequence, uint32_t mostBits, bool mayBeGrey = false) {
    // Format 1 is 4:2:0. Format 0 has no chroma and passes just for callers that allow it, which
    // OpenH264 does and OpenHevc doesn't.
    const bool isGrey = sequence.chromaFormat == 0;
    if (sequence.chromaFormat != 1 && !(isGrey && mayBeGrey))
        throw std::runtime_error("no engine decodes this chroma format");
    // The deeper of luma and chroma counts: luma with 2 and chroma with 0 extra bits make 10,
    // which is too much if `mostBits` is 8.
    if (8 + std::max(sequence.bitDepthLumaMinus8, sequence.bitDepthChromaMinus8) > mostBits) {
        throw std::runtime_error("no engine decodes so many bits");
    }
}

Clip OpenH264(ByteView stream) {
    Clip clip{kH264, {}, {}};
    const H264Clip film(stream);
    for (const H264Clip::Picture& picture : film.Pictures()) {
        // The size of the clip so far is the index of `picture` in the film, because each round
        // adds exactly one picture. Skipping one in this loop would shift the descriptions of the
        // later ones.
        const H264Records records = DescribePicture(film, clip.pictures.size());
        const h264::SequenceSet& sequence = picture.sequence;
        ExpectSamples(sequence, 8, true);
        clip.pictures.push_back(
            Crop(Place(picture, sequence.Width(), sequence.Height(), BuffersOf(records)), sequence));
    }
    return clip;
}

Clip OpenHevc(ByteView stream) {
    const HevcClip film(stream);
    const auto isDeep = [](const HevcClip::Picture& picture) {
        return std::max(picture.sequence.bitDepthLumaMinus8, picture.sequence.bitDepthChromaMinus8) > 0;
    };
    // The first picture decides for the whole clip, because profile and surface format belong to
    // the stream and not to a picture. If it has 8 bits, a deeper picture later on makes
    // ExpectSamples throw.
    Clip clip{isDeep(film.Pictures()[0]) ? kTenBitHevc : kHevc, {}, {}};
    for (const HevcClip::Picture& picture : film.Pictures()) {
        const HevcRecords records = DescribePicture(film, clip.pictures.size());
        const hevc::SequenceSet& sequence = picture.sequence;
        ExpectSamples(sequence, clip.stream.format == kP010 ? 10 : 8);
        clip.pictures.push_back(
            Crop(Place(picture, sequence.width, sequence.height, BuffersOf(records)), sequence));
    }
    return clip;
}

Clip OpenJpeg(ByteView stream) {
    // Images don't refer to each other, so they share surface 0 and are shown in the order in
    // which they are stored.
    Clip clip{kJpeg, {}, {}};
    for (const ByteView image : jpeg::SplitImages(stream)) {
        const auto header = jpeg::ReadFrameHeader(image);
        // An image without a readable header is left out before it gets a number, so the output
        // positions stay without gaps.
        if (!header) continue;
        // The format applies to the whole clip: a single image whose chroma isn't halved switches
        // it for the others too.
        if (!header->HalvesChroma()) clip.stream.format = kYuy2;
        const mmd::HostMjpegParameters parameters{.widthMinus1 = static_cast<uint16_t>(header->width - 1),
                                                  .heightMinus1 = static_cast<uint16_t>(header->height - 1)};
        // The bitstream is the whole image with its headers, and there is no slice control buffer.
        clip.pictures.push_back(Place({.shown = clip.pictures.size(), .surface = 0}, header->width,
                                      header->height,
                                      {{BufferKind::Parameters, BytesOfOne(parameters)},
                                       {BufferKind::Bitstream, {image.begin(), image.end()}}}));
    }
    if (clip.pictures.empty()) throw std::runtime_error("no JPEG image that could be read");
    return clip;
}

Clip OpenMpeg2(ByteView stream) {
    Clip clip{kMpeg2, {}, {}};
    const Mpeg2Clip film(stream);
    for (const Mpeg2Clip::Picture& picture : film.Pictures()) {
        const Mpeg2Records records = DescribePicture(film, clip.pictures.size());
        PictureBuffers buffers{{BufferKind::Parameters, BytesOfOne(records.parameters)}};
        // The matrices are passed just when at least one of the four flags is set. They go between
        // parameters and bitstream, the order that the other codecs with matrices use too.
        if (records.matrices.isNew != std::array<uint8_t, 4>{}) {
            buffers.push_back({BufferKind::Matrices, BytesOfOne(records.matrices)});
        }
        buffers.push_back({BufferKind::Bitstream, records.bitstream});
        buffers.push_back({BufferKind::SliceControl, BytesOf(records.slices)});
        clip.pictures.push_back(
            Place(picture, picture.sequence.width, picture.sequence.height, std::move(buffers)));
    }
    return clip;
}

Clip OpenMpeg4(ByteView stream) {
    const Mpeg4Clip film(stream);
    // The film's own output order is taken, so OpenClip derives one just if this is empty.
    Clip clip{kMpeg4, {}, film.Order()};
    for (const Mpeg4Clip::Picture& picture : film.Pictures()) {
        const Mpeg4Records records = DescribePicture(film, clip.pictures.size());
        PictureBuffers buffers{{BufferKind::Parameters, BytesOfOne(records.parameters)},
                               {BufferKind::Bitstream, records.bitstream}};
        if (records.matrices.isNew != std::array<uint8_t, 4>{}) {
            // Inserting at position 1 puts the matrices after the parameters and before the
            // bitstream.
            buffers.insert(buffers.begin() + 1, {BufferKind::Matrices, BytesOfOne(records.matrices)});
        }
        clip.pictures.push_back(
            Place(picture, picture.layer.width, picture.layer.height, std::move(buffers)));
    }
    return clip;
}

// One decoder call. The two fields of a frame are two of these with the same `frame`, and the
// second takes its type flags from the first.
struct Vc1Packet {
    ByteView data;
    // Index of the frame in `references` and in the plan of MpegFrames, not of the packet.
    size_t frame = 0;
    bool isSecondField = false, isIntra = false, isBetween = false;
};

/// Each packet contains a frame or a field of the advanced profile.
Clip OpenVc1(ByteView stream) {
    // The size isn't read from the stream: clips are taken to have this one.
    constexpr uint32_t kWidth = 320, kHeight = 192;
    const std::vector<ByteView> packets = SplitPackets(stream);
    // The first 32 bits are the start code, whose last byte tells the kind of packet.
    const auto isSecondField = [](ByteView packet) {
        return (BitReader(packet).Bits(32) & 0xFF) == vc1::kField;
    };
    // Must be known before the first header is read, because frames and pairs of fields have
    // different headers. One field packet is enough for the whole clip to be read as fields.
    const bool inFields = std::ranges::any_of(packets, isSecondField);
    MpegFrames frames;
    std::vector<MpegFrames::References> references;
    std::vector<Vc1Packet> pictures;
    for (const ByteView packet : packets) {
        if (isSecondField(packet)) {
            // A second field has no picture to belong to if the first fields before it were all
            // left out.
            if (pictures.empty()) continue;
            if (pictures.back().isSecondField) {
                pictures.back().data = packet;  // a skipped frame; decoders repeat the last one
                continue;
            }
            // The header of the first field gives the types of both, so the second field copies
            // the flags and the frame index, and just its data differs.
            Vc1Packet second = pictures.back();
            second.data = packet;
            second.isSecondField = true;
            pictures.push_back(second);
            continue;
        }
        BitReader in(packet);
        in.Skip(32);
        // The index that the frame gets if it is kept. If it is dropped below, nothing is added to
        // `references`, and the next frame takes the same number.
        Vc1Packet picture{packet, references.size()};
        bool needsNone = false;  // needs no reference frames
        if (inFields) {
            in.Skip(2);
            const uint32_t types = in.Bits(3);  // types of both fields
            // Intra means that both fields are. With type 1 the flag stays false, and `needsNone`
            // lets the pair pass without references.
            picture.isIntra = types == 0;
            picture.isBetween = types > 3;
            needsNone = types == 1;  // I and P: the second field may refer to the first one only
        } else if (in.Flag()) {
            // The type has a variable length: a first bit of 0 leaves both flags false, for
            // prediction from earlier frames; 10 means prediction between frames, and 11 an intra
            // picture.
            picture.isIntra = in.Flag();
            picture.isBetween = !picture.isIntra;
        }
        MpegFrames::References needed;
        // References must be asked for before the frame itself is added below, or it could be
        // counted among its own references.
        if (!picture.isIntra) needed = frames.ReferencesOf(picture.isBetween);
        // Drops pictures at the start of a stream that was cut before their reference.
        if (!picture.isIntra && !needsNone && !needed.forward) continue;
        // This and `frames.Add` must stay paired, so that one index fits both the references and
        // the plan.
        references.push_back(needed);
        frames.Add(picture.isBetween);
        pictures.push_back(picture);
    }
    if (pictures.empty()) throw std::runtime_error("no VC-1 picture that could be read");

    Clip clip{kVc1, {}, {}};
    // Surfaces are planned once the whole sequence of frames is known, which is why the buffers
    // are written in a second loop.
    const std::vector<PlannedPicture> places = frames.Plan();
    const auto surfaceOf = [&places](std::optional<size_t> frame) {
        return frame ? static_cast<uint16_t>(places[*frame].surface) : mmd::HostVc1Parameters::kNoPicture;
    };
    for (const Vc1Packet& picture : pictures) {
        constexpr uint8_t kInterlaced = 1 << 5;
        const ByteView packet = picture.data;
        const auto& [forward, backward] = references[picture.frame];
        // Counts decoder calls from 1, so each field has its own number, the same that
        // ClipPlayer::NextNumber gives. It is split into two bytes: 300 becomes 1 and 44.
        const size_t number = clip.pictures.size() + 1;
        // Both fields of a frame name the same surface. The structure tells what a call fills: 3
        // is a whole frame, 1 the first field and 2 the second.
        const mmd::HostVc1Parameters parameters{
            .picture = surfaceOf(picture.frame),
            .deblockedPicture = surfaceOf(picture.frame),
            .forwardReference = surfaceOf(forward),
            .backwardReference = surfaceOf(backward),
            .widthMinus1 = kWidth - 1,
            .heightMinus1 = kHeight - 1,
            .structure = static_cast<uint8_t>(!inFields               ? 3
                                              : picture.isSecondField ? 2
                                                                      : 1),
            .isSecondField = picture.isSecondField,
            .isIntra = picture.isIntra,
            .hasBackwardPrediction = picture.isBetween,
            .profile = {.isAdvanced = 1},
            .feedbackNumberHigh = static_cast<uint8_t>(number >> 8),
            .feedbackNumberLow = static_cast<uint8_t>(number),
            .display = inFields ? kInterlaced : uint8_t{}};
        // The packet is one slice, and its length is in bits: 1000 bytes make 8000.
        const mmd::HostSlice slice{.bits = static_cast<uint32_t>(8 * packet.size())};
        clip.pictures.push_back(Place(places[picture.frame], kWidth, kHeight,
                                      {{BufferKind::Parameters, BytesOfOne(parameters)},
                                       {BufferKind::Bitstream, {packet.begin(), packet.end()}},
                                       {BufferKind::SliceControl, BytesOfOne(slice)}}));
    }
    return clip;
}

Clip OpenAv1(ByteView stream) {
    // The packets are views into `stream`, which therefore must stay alive while the film is used.
    const Av1Clip film(SplitPackets(stream));
    Clip clip{kAv1, {}, film.Order()};
    // As with HEVC, the first picture sets the surface format for the whole clip.
    if (film.Pictures().at(0).sequence.bitDepth > 8) clip.stream.format = kP010;
    for (const Av1Clip::Picture& picture : film.Pictures()) {
        clip.pictures.push_back(
            Place(picture, picture.header.width, picture.header.height,
                  {{BufferKind::Parameters, BytesOfOne(film.Describe(clip.pictures.size()))},
                   {BufferKind::Bitstream, picture.tileData},
                   {BufferKind::SliceControl, BytesOf(picture.tiles)}}));
    }
    return clip;
}

Clip OpenVp9(ByteView stream) {
    const Vp9Clip film(SplitPackets(stream));
    // Any depth other than 8 is treated as 10 here, so 12 bits fail the comparison in the loop.
    // The same comparison refuses a stream that changes its depth.
    const uint32_t bitDepth = film.Pictures()[0].header.bitDepth == 8 ? 8 : 10;
    Clip clip{bitDepth == 8 ? kVp9 : kTenBitVp9, {}, film.Order()};
    for (const Vp9Clip::Picture& picture : film.Pictures()) {
        const vp9::Size size = picture.header.size;
        // Odd VP9 profiles are those with chroma formats other than 4:2:0.
        if (picture.header.bitDepth != bitDepth || picture.header.profile % 2 != 0) {
            throw std::runtime_error("no engine decodes these samples");
        }
        // The whole frame, headers included, is passed as a single slice.
        const mmd::HostShortSlice whole{.bytes = static_cast<uint32_t>(picture.frame.size())};
        clip.pictures.push_back(
            Place(picture, size.width, size.height,
                  {{BufferKind::Parameters, BytesOfOne(film.Describe(clip.pictures.size()))},
                   {BufferKind::Bitstream, {picture.frame.begin(), picture.frame.end()}},
                   {BufferKind::SliceControl, BytesOfOne(whole)}}));
    }
    return clip;
}

}  // namespace

// The loaded bytes are gone when this returns, which is why the pictures of a clip own copies and
// hold no views.
Clip OpenClip(const std::string& name) { return OpenClip(name, LoadClip(name)); }

Clip OpenClip(const std::string& name, ByteView stream) {
    // The comparison is case-sensitive and looks just at the end of the name, never at the data.
    const auto open = name.ends_with(".h264")    ? OpenH264
                      : name.ends_with(".hevc")  ? OpenHevc
                      : name.ends_with(".mjpeg") ? OpenJpeg
                      : name.ends_with(".m2v")   ? OpenMpeg2
                      : name.ends_with(".m4v")   ? OpenMpeg4
                      : name.ends_with(".vc1")   ? OpenVc1
                      : name.ends_with(".vp9")   ? OpenVp9
                      : name.ends_with(".av1")   ? OpenAv1
                                                 : nullptr;
    if (!open) throw std::runtime_error("no decoder for " + name);
    Clip clip = open(stream);
    // Unless the stream says otherwise, each picture is shown once.
    if (clip.order.empty()) {
        // Copies the planning part of each picture, without its buffers, into the list that
        // OrderOf takes.
        const std::vector<PlannedPicture> places(clip.pictures.begin(), clip.pictures.end());
        clip.order = OrderOf(places);
    }
    return clip;
}

Clip OpenPrivateMpeg4Clip(const std::string& name) {
    const ByteList stream = LoadClip(name);
    // OpenClip parses the same file again, so picture `i` of the film is picture `i` of the clip.
    const Mpeg4Clip film(stream);
    Clip clip = OpenClip(name);
    clip.stream = kPrivateMpeg4;
    for (size_t i = 0; i < clip.pictures.size(); ++i) {
        // Replaces the whole list, which also removes any matrices buffer. Sizes, surfaces and
        // output order stay as OpenClip set them.
        clip.pictures[i].buffers = {{BufferKind::Parameters, BytesOfOne(DescribePrivately(film, i))},
                                    {BufferKind::Bitstream, DescribePicture(film, i).bitstream}};
    }
    return clip;
}

}  // namespace sim
