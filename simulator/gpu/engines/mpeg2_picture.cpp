/*
 * Rebuilds an MPEG-2 stream from the fields of a message and its slices, and has the decoder
 * program turn it into planes. Decode validates the fields, finds out whether a field completes
 * the previous one, and compares the named references with those it has recorded; Run then writes
 * the headers and sends the data. The program and the members keep state from picture to picture,
 * so calls must come in decoding order. The records of references are changed partly before and
 * partly after decoding, and that order matters.
 */
#include "simulator/gpu/engines/mpeg2_picture.h"

namespace sim {
namespace {

constexpr uint32_t k420 = 1;

/// Offsets in the picture record.
constexpr size_t kMpeg2Target = 0, kMpeg2Forward = 4, kMpeg2Backward = 8, kMpeg2HasMatrices = 12,
                 kMpeg2IntraMatrix = 16, kMpeg2InterMatrix = 80, kMpeg2ChromaFormat = 145, kMpeg2Type = 146,
                 kMpeg2FCodes = 148, kMpeg2Tools = 152;

std::optional<mpeg2::Matrix> ReadMpeg2Matrix(ByteView record, bool isThere, size_t offset) {
    if (!isThere) return {};
    mpeg2::Matrix matrix;
    for (size_t i = 0; i < matrix.size(); ++i) matrix[i] = static_cast<uint8_t>(ReadU8(record, offset + i));
    return matrix;
}

mpeg2::Picture ReadMpeg2Picture(ByteView record) {
    mpeg2::Picture picture;
    picture.type = static_cast<mpeg2::PictureType>(ReadU8(record, kMpeg2Type));
    for (size_t i = 0; i < 4; ++i) {
        picture.fCodes[i] = static_cast<uint8_t>(ReadU8(record, kMpeg2FCodes + i));
    }
    picture.intraDcPrecision = static_cast<uint8_t>(ReadU8(record, kMpeg2Tools));
    picture.structure = static_cast<mpeg2::Structure>(ReadU8(record, kMpeg2Tools + 1));
    // The flags are consecutive bytes from 154 on, so the order of the pointers below must be that
    // of the record.
    size_t offset = kMpeg2Tools + 2;
    for (bool* flag : {&picture.topFieldFirst, &picture.framePredictionAndDct, &picture.concealmentVectors,
                       &picture.nonlinearQuantizer, &picture.intraVlcFormat, &picture.alternateScan}) {
        *flag = ReadU8(record, offset++) != 0;
    }
    return picture;
}

/// An empty frame, after which the decoder no longer waits for the second field of the last picture.
ByteList MakeEmptyFrame() {
    ByteList stream;
    mpeg2::Write(stream, mpeg2::Picture{});
    return stream;
}

/// Rounds up to whole macroblocks, so that frames and fields of a stream have the same size, whatever part
/// their targets show.
uint32_t InMacroblocks(uint32_t samples) { return (samples + 15) / 16 * 16; }

}  // namespace

std::optional<PlanarPicture> Mpeg2Picture::Decode(const MessageView& message, ByteView bitstream,
                                                  Complaints& complaints) {
    const ByteView record = message.Record();
    const mpeg2::Picture picture = ReadMpeg2Picture(record);
    const bool isFrame = picture.structure == mpeg2::Structure::Frame;
    // Both values are cast from raw bytes. They are checked before any member changes, so a
    // refused picture leaves the pairing of fields and the references as they were.
    if (picture.structure < mpeg2::Structure::TopField || picture.structure > mpeg2::Structure::Frame ||
        picture.type < mpeg2::PictureType::Intra || picture.type > mpeg2::PictureType::Bidirectional) {
        complaints.push_back("the picture has no known type or structure");
        return {};
    }
    const uint32_t rows = message.Height();
    // A message for a field gives the height of the field, so it is doubled before rounding: 540
    // rows become 1080, then 1088, the same as for a frame of 1080 rows.
    const mpeg2::Sequence sequence{
        .width = InMacroblocks(message.Width()),
        .height = InMacroblocks(isFrame ? rows : 2 * rows),
        .chromaFormat = static_cast<uint8_t>(ReadU8(record, kMpeg2ChromaFormat)),
        .matrices = {ReadMpeg2Matrix(record, ReadU8(record, kMpeg2HasMatrices), kMpeg2IntraMatrix),
                     ReadMpeg2Matrix(record, ReadU8(record, kMpeg2HasMatrices + 1), kMpeg2InterMatrix)}};
    if (sequence.width == 0 || sequence.height == 0) return {};
    if (sequence.chromaFormat != k420) {
        complaints.push_back("the engine decodes only 4:2:0 pictures of MPEG-2");
        return {};
    }

    const uint32_t target = ReadU32(record, kMpeg2Target);
    // A second field must directly follow the first one, on the same surface and with the other
    // parity. With the same parity, it starts a new frame.
    const bool isSecondField =
        !isFrame && firstField_ && firstField_->first == target && firstField_->second != picture.structure;
    // False if a first field was waiting and this picture is not its partner. This has to be
    // worked out before the reset below. After a complete pair nothing is waiting, so a third
    // field starts a new frame.
    const bool endsInTime = !firstField_ || isSecondField;
    firstField_.reset();
    if (!isFrame && !isSecondField) firstField_ = {target, picture.structure};

    const LastReferences::Names names{ReadU32(record, kMpeg2Forward), ReadU32(record, kMpeg2Backward)};
    const bool isBidirectional = picture.type == mpeg2::PictureType::Bidirectional;
    // The second field of a P picture may refer to the first one only; that of a B picture needs other
    // frames.
    const bool needsNone = picture.type == mpeg2::PictureType::Intra || (isSecondField && !isBidirectional);
    const bool hasReferences =
        needsNone || (isBidirectional ? references_.AreBoth(names) : references_.IsLast(names));
    // A missing reference withholds the result at the end, whereas one that is there but damaged
    // only marks this picture as damaged.
    const bool areWhole = needsNone || references_.AreWhole(names);
    // Comes after the checks above, so that they see the references from before this picture. A
    // second field skips it, as its first field may already be recorded under the same target.
    if (!isSecondField) references_.Lose(target);
    // Must go out before the new picture's headers; the images it yields are dropped.
    if (!endsInTime) program_.Decode({.kind = DecoderRequest::Mpeg2Picture}, MakeEmptyFrame());
    // Decode it even if a reference is missing, as later pictures refer to it.
    const bool isDecoded = Run(sequence, picture, isSecondField, bitstream);
    const bool isWhole = hasReferences && areWhole && program_.Trouble().empty();
    if (!isWhole) complaints.damage = program_.IsDamaged() ? program_.Trouble() : kLacksReference;
    // A frame or first field adds the surface, and a second field can only spoil that entry, so a
    // surface is whole only if both fields are. Bidirectional pictures are never added.
    if (!isBidirectional && !isSecondField) references_.Add(target, isWhole);
    if (!isBidirectional && isSecondField && !isWhole) references_.SpoilLast();
    if (!isDecoded || !hasReferences) return {};
    // The image is the whole frame, even for a field. The parity is picked before cropping,
    // because the message's height counts lines of the field: 1088 lines become 544, then 540.
    PlanarPicture frame = images_[0].Planes();
    if (!isFrame) frame = frame.Field(picture.structure == mpeg2::Structure::BottomField);
    return frame.Crop(message.Width(), rows);
}

bool Mpeg2Picture::Run(const mpeg2::Sequence& sequence, const mpeg2::Picture& picture, bool isSecondField,
                       ByteView bitstream) {
    ByteList stream;
    // The two fields of a frame must follow each other without a sequence or group header between
    // them, so only a frame or a first field gets these.
    if (!isSecondField) {
        mpeg2::Write(stream, sequence);
        mpeg2::WriteClosedGroup(stream);
    }
    mpeg2::Write(stream, picture);
    stream.insert(stream.end(), bitstream.begin(), bitstream.end());
    images_ = program_.Decode({.kind = DecoderRequest::Mpeg2Picture, .isSecondField = isSecondField}, stream);
    // Decode uses the first image only if this is true, so no image and several images both count
    // as failure.
    return images_.size() == 1;
}

}  // namespace sim
