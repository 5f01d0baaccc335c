#include "simulator/gpu/engines/mpeg2_picture.h"

namespace sim {
namespace {

/// Places in the picture record.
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
    size_t offset = kMpeg2Tools + 2;
    for (bool* flag : {&picture.topFieldFirst, &picture.framePredictionAndDct, &picture.concealmentVectors,
                       &picture.nonlinearQuantizer, &picture.intraVlcFormat, &picture.alternateScan}) {
        *flag = ReadU8(record, offset++) != 0;
    }
    return picture;
}

/// Every other line, from the first or from the second on.
PlanarPicture TakeField(PlanarPicture frame, bool bottom) {
    for (PlanarPicture::Plane& plane : frame.planes) {
        if (bottom) plane.samples = static_cast<const std::byte*>(plane.samples) + plane.stride;
        plane.height = (plane.height + !bottom) / 2;
        plane.stride *= 2;
    }
    return frame;
}

}  // namespace

std::optional<PlanarPicture> Mpeg2Picture::Decode(const MessageView& message, ByteView bitstream,
                                                  Complaints& complaints) {
    const ByteView record = message.Record();
    const mpeg2::Picture picture = ReadMpeg2Picture(record);
    const bool isFrame = picture.structure == mpeg2::Structure::Frame;
    if (picture.structure < mpeg2::Structure::TopField || picture.structure > mpeg2::Structure::Frame ||
        picture.type < mpeg2::PictureType::Intra || picture.type > mpeg2::PictureType::Bidirectional) {
        complaints.push_back("the picture has no known type or structure");
        return {};
    }
    const mpeg2::Sequence sequence{
        .width = message.Width(),
        // Both fields have as many lines of chroma.
        .height = isFrame ? message.Height() : (message.Height() + 1) / 2 * 4,
        .chromaFormat = static_cast<uint8_t>(ReadU8(record, kMpeg2ChromaFormat)),
        .matrices = {ReadMpeg2Matrix(record, ReadU8(record, kMpeg2HasMatrices), kMpeg2IntraMatrix),
                     ReadMpeg2Matrix(record, ReadU8(record, kMpeg2HasMatrices + 1), kMpeg2InterMatrix)}};
    if (sequence.width == 0 || sequence.height == 0) return {};

    MpegRequest request{.kind = MpegRequest::Mpeg2Picture,
                        .target = ReadU32(record, kMpeg2Target),
                        .forward = ReadU32(record, kMpeg2Forward),
                        .backward = ReadU32(record, kMpeg2Backward)};
    request.isSecondField =
        firstField_ && request.target == target_ && !isFrame && picture.structure != *firstField_;
    // Surfaces with an odd number of lines show more of a field than of a frame.
    const auto inMacroblocks = [](uint32_t samples) { return (samples + 15) / 16; };
    const Size size{inMacroblocks(sequence.width), inMacroblocks(sequence.height)};
    const auto isThere = [&](uint32_t surface) {
        const auto frame = decoded_.find(surface);
        return frame != decoded_.end() && frame->second == size;
    };
    // A second field may refer to the first one alone.
    const bool needsForward = picture.type != mpeg2::PictureType::Intra && !request.isSecondField;
    if (picture.type == mpeg2::PictureType::Predicted) request.backward = request.forward;
    firstField_.reset();
    if (needsForward && !(isThere(request.forward) && isThere(request.backward))) {
        decoded_.erase(request.target);
        return {};
    }
    const auto decoded = Run(request, sequence, picture, bitstream);
    if (!decoded) {
        decoded_.erase(request.target);
        return {};
    }
    decoded_[request.target] = size;
    target_ = request.target;
    if (!isFrame && request.isSecondField == 0) firstField_ = picture.structure;
    return decoded;
}

std::optional<PlanarPicture> Mpeg2Picture::Run(const MpegRequest& request, const mpeg2::Sequence& sequence,
                                               const mpeg2::Picture& picture, ByteView bitstream) {
    const bool isFrame = picture.structure == mpeg2::Structure::Frame;
    ByteList stream;
    if (request.isSecondField == 0) {
        mpeg2::Write(stream, sequence);
        mpeg2::AppendCode(stream, mpeg2::kPicture);
    }
    mpeg2::WriteWithoutCode(stream, picture);
    stream.insert(stream.end(), bitstream.begin(), bitstream.end());
    // The last slice ends where the next code begins. Behind a first field that is the other one's.
    const bool isFirstField = !isFrame && request.isSecondField == 0;
    mpeg2::AppendCode(stream, isFirstField ? mpeg2::kPicture : mpeg2::kSequenceEnd);
    images_ = program_.Decode(request, stream);
    if (images_.empty()) return {};
    const PlanarPicture frame = images_[0].Planes();
    return isFrame ? frame : TakeField(frame, picture.structure == mpeg2::Structure::BottomField);
}

}  // namespace sim
