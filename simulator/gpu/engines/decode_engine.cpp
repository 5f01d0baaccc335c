/*
 * Carries out decode jobs. DecodeEngine::Run gathers the job's buffers, opens the message in one
 * of them, and creates, destroys or uses the stream that it names. A stream decodes the picture,
 * or draws a test picture if it gets none, stores it in the target and perhaps a scaled target,
 * and finally writes the feedback. Faults of the driver are reported through EngineBuffers, while
 * damage to the stream goes to reportDamage and into the status. Reference pictures last as long
 * as their Stream object, so a stream must be created before its pictures arrive.
 */
#include "simulator/gpu/engines/decode_engine.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <variant>

#include "simulator/gpu/engines/av1_picture.h"
#include "simulator/gpu/engines/h264_picture.h"
#include "simulator/gpu/engines/hevc_picture.h"
#include "simulator/gpu/engines/jpeg_picture.h"
#include "simulator/gpu/engines/macroblock_picture.h"
#include "simulator/gpu/engines/mpeg2_picture.h"
#include "simulator/gpu/engines/mpeg4_picture.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/gpu/engines/vc1_picture.h"
#include "simulator/gpu/engines/vp9_picture.h"

namespace sim {
namespace {

// Leaves out a value that wouldn't fit whole. Write relies on this, because it takes some offsets
// from the driver's own buffer. Copying the bytes also allows offsets that aren't aligned.
void WriteU32(std::span<std::byte> bytes, size_t offset, uint32_t value) {
    if (offset + sizeof value <= bytes.size()) std::memcpy(bytes.data() + offset, &value, sizeof value);
}

// For these codecs Stream::Run reads the data from the residual buffer rather than the bitstream
// buffer.
bool SendsCoefficients(Codec codec) { return codec == Codec::Mpeg2Blocks || codec == Codec::Vc1Blocks; }

/// The buffers of a decode job. Invalid addresses are reported when the job starts; those buffers are empty.
class EngineBuffers {
public:
    // Resolves the buffers in the order of the job; if a use occurs twice, the later buffer
    // replaces the earlier one. The work's position is set before each address is looked up, so
    // that it belongs to the buffer in question.
    explicit EngineBuffers(Work& job) : work(job) {
        for (const EngineBuffer& buffer : ReadDecodeJob(job)) {
            if (buffer.use == EngineBuffer::EndOfJob) continue;
            work.SetPosition(buffer.dword);
            bytes_[buffer.use] = work.ResolveRest(buffer.address);
            addresses_[buffer.use] = buffer.address;
            const Memory::Pin block = work.FindBlock(buffer.address);
            if (block && HoldsPictures(buffer.use))
                (block->isProtected ? protected_ : plain_) = buffer.address;
        }
        // Zero means that no such picture was found. The check has to wait for the whole list, as
        // the two kinds may come in either order, and it makes one report per job, however many
        // buffers are mixed.
        if (protected_ != 0 && plain_ != 0)
            work.Report(FaultKind::Unprotected, plain_, "pictures of a protected film lie there");
    }

    // A use that the job lacks gives an empty span, the same as an invalid address, so callers
    // only have to test for emptiness.
    std::span<std::byte> operator[](uint32_t use) const {
        const auto found = bytes_.find(use);
        return found == bytes_.end() ? std::span<std::byte>{} : found->second;
    }
    /// Whether the host has tiled the surface in this buffer.
    bool IsInTiles(uint32_t use) const {
        const auto found = addresses_.find(use);
        const auto plane = found == addresses_.end() ? std::nullopt : work.FindPlane(found->second);
        return plane && plane->tiledElement != 0;
    }
    /// Converts pitches to samples. Those of tiled targets may be in dwords, and that of chroma may be
    /// missing.
    PlaneFields InSamples(PlaneFields planes) const {
        // Throws if the job has no target, so call it only after IsInTiles has found the target's
        // plane. With a plane pitch of 2048 and a luma pitch of 512 in the message, 4 * 512
        // matches: luma becomes 2048 and chroma 1024. Other pitches are passed on unchanged.
        const auto plane = work.FindPlane(addresses_.at(EngineBuffer::Target));
        if (plane && 4 * planes.lumaPitch == plane->pitch) {
            planes.lumaPitch = plane->pitch;
            planes.chromaPitch = plane->pitch / 2;
        }
        return planes;
    }
    /// The first bytes of a buffer, which must have at least that many.
    ByteView Read(uint32_t use, uint32_t bytes) const {
        // Zero bytes succeed even if the buffer is missing. If it is too short, the result is
        // empty rather than cut off, and decoding goes on with no data.
        const std::span<std::byte> buffer = (*this)[use];
        if (bytes <= buffer.size()) return buffer.first(bytes);
        Report("buffer " + std::to_string(use) + " lacks some of the " + std::to_string(bytes) +
               " bytes in it");
        return {};
    }
    void Report(const std::string& complaint) const { work.Report(FaultKind::BadMessage, 0, complaint); }

    Work& work;

private:
    static bool HoldsPictures(uint32_t use) {
        return use == EngineBuffer::References || use == EngineBuffer::Target ||
               use == EngineBuffer::ScaledTarget;
    }

    std::map<uint32_t, std::span<std::byte>> bytes_;
    std::map<uint32_t, uint64_t> addresses_;
    uint64_t protected_ = 0, plain_ = 0;  ///< addresses of pictures in protected and in other memory
};

struct Feedback {
    uint32_t number, status, microseconds;
};
/// Status codes that applications get for damaged pictures: may be shown, and shouldn't be shown.
constexpr uint32_t kSpoilt = 2, kLost = 3;
// Stands for the number of affected blocks whenever the status isn't 0, since nothing here counts
// them.
constexpr uint32_t kUnknownCount = 0xFFFF;

/// Writes the report. There are three layouts; the driver states in the buffer which one it expects.
void Write(const Feedback& feedback, const EngineBuffers& buffers) {
    const std::span<std::byte> buffer = buffers[EngineBuffer::Feedback];
    const auto [number, status, microseconds] = feedback;
    const uint32_t affectedBlocks = status == 0 ? 0 : kUnknownCount;
    constexpr uint32_t kShort = 2048, kLong = 131072, kItems = 44, kTimes = 1;
    // The first dword is the driver's choice of layout and is only read, never overwritten with a
    // result.
    const uint32_t layout = ReadU32(buffer, 0);
    if (layout == kShort || layout == kLong) {
        WriteU32(buffer, 4, number);
        WriteU32(buffer, 8, status);
        WriteU32(buffer, 12, affectedBlocks);
        WriteU32(buffer, 20, microseconds);
        WriteU32(buffer, 24, microseconds);
    } else if (layout == kItems) {
        WriteU32(buffer, 12, number);
        WriteU32(buffer, 16, status);
        WriteU32(buffer, 20, affectedBlocks);
        // The list begins at byte 28 with 16 bytes an entry, and its length is at byte 8: two
        // entries lie at 28 and 44, and end is 60. The smaller limit stops a huge count from
        // running on past the buffer.
        const size_t end = std::min(28 + size_t{16} * ReadU32(buffer, 8), buffer.size());
        for (size_t entry = 28; entry < end; entry += 16) {
            if (ReadU32(buffer, entry) != kTimes) continue;
            // Offset of the item from the start of the buffer, as the driver wrote it. WriteU32
            // drops the times if it points outside.
            const size_t item = ReadU32(buffer, entry + 4);
            WriteU32(buffer, item + 4, microseconds);
            WriteU32(buffer, item + 8, microseconds);
        }
    } else {
        buffers.Report("the feedback buffer is missing or has no known layout");
    }
}

enum class Structure { Frame, TopField, BottomField };

// Tells which lines of the target the picture fills. H.264 has this in the slice header, so it is
// read from the bitstream; the others have a code in the record or the picture parameters, where 1
// is the top field, 2 the bottom field and anything else a frame.
Structure StructureOf(const MessageView& message, const EngineBuffers& buffers, ByteView data) {
    const auto fromCode = [](uint32_t code) {
        return code == 1 ? Structure::TopField : code == 2 ? Structure::BottomField : Structure::Frame;
    };
    switch (message.GetCodec()) {
        case Codec::H264:
        case Codec::H264Next: {
            // Without a readable slice header the picture counts as a frame.
            const auto slice = H264Picture::ReadSlice(message, data);
            if (!slice || !slice->field) return Structure::Frame;
            return slice->bottomField ? Structure::BottomField : Structure::TopField;
        }
        case Codec::Mpeg2: return fromCode(ReadU8(message.Record(), 153));
        case Codec::Vc1: return fromCode(ReadU32(message.Record(), 16));
        case Codec::Mpeg2Blocks:
        case Codec::Vc1Blocks: return fromCode(ReadU8(buffers[EngineBuffer::PictureParameters], 17));
        default: return Structure::Frame;
    }
}

/// MPEG-2 messages contain the height of the field, those of other codecs that of the frame.
uint32_t FrameHeight(const MessageView& message, Structure structure) {
    // The target is laid out for the whole frame before one field is picked from it, so an MPEG-2
    // field of 544 lines needs 1088 rows here.
    const Codec codec = message.GetCodec();
    const bool halved =
        structure != Structure::Frame && (codec == Codec::Mpeg2 || codec == Codec::Mpeg2Blocks);
    return message.Height() * (halved ? 2 : 1);
}

bool IsH264(Codec codec) { return codec == Codec::H264 || codec == Codec::H264Next; }

/// The engine only supports H.264 with 8 bits.
uint32_t BitDepth(const MessageView& message) { return IsH264(message.GetCodec()) ? 8 : message.BitDepth(); }

/// Checks that the driver has provided memory for the reference pictures of the stream.
void CheckReferenceMemory(const MessageView& message, const EngineBuffers& buffers) {
    constexpr uint32_t kReferences = 1;
    const std::span<std::byte> memory = buffers[kReferences];
    const Codec codec = message.GetCodec();
    const bool hasSlots = codec == Codec::Vp9 || codec == Codec::Av1;
    const bool isHevc = codec == Codec::Hevc;
    // Codecs without a known number of references aren't checked, nor is a job that has no such
    // buffer.
    if (memory.empty() || (!hasSlots && !isHevc && !IsH264(codec))) return;
    constexpr uint64_t kSlots = 8;
    // VP9 and AV1 count with all eight slots; HEVC and H.264 state their number in the record, at
    // different bytes.
    const uint64_t references = hasSlots ? kSlots : ReadU8(message.Record(), isHevc ? 12 : 22);
    // Takes 1.5 bytes per pixel for 8 bits and 2.25 for more. 1920 x 1088 with 8 bits makes
    // 3,133,440 bytes; four references and one further picture then need 15,667,200. The 64-bit
    // factor keeps large sizes from overflowing.
    const uint64_t pictureBytes =
        uint64_t{message.Width()} * message.Height() * (BitDepth(message) > 8 ? 9 : 6) / 4;
    if ((references + 1) * pictureBytes > memory.size()) {
        buffers.Report("the memory for reference pictures is too small");
    }
}

}  // namespace

void (*reportDamage)(const std::string&) = [](const std::string& reason) {
    std::fprintf(stderr, "simulated GPU: %s\n", reason.c_str());
};

/// A stream's decoder, which keeps reference pictures from one job to the next.
class DecodeEngine::Stream {
public:
    // If nothing is to be decoded, or the codec has no line here, the variant stays at monostate;
    // Decode then returns nothing and Run draws test pictures. The decoders are built in place
    // because Av1Picture, for one, can be neither copied nor moved.
    Stream(Codec codec, bool decodes) : codec_(codec) {
        if (!decodes) return;
        if (IsH264(codec)) decoder_.emplace<H264Picture>();
        if (codec == Codec::Hevc) decoder_.emplace<HevcPicture>();
        if (codec == Codec::MotionJpeg) decoder_.emplace<JpegPicture>();
        if (codec == Codec::Mpeg2) decoder_.emplace<Mpeg2Picture>();
        if (codec == Codec::Mpeg4) decoder_.emplace<Mpeg4Picture>();
        if (codec == Codec::Vc1) decoder_.emplace<Vc1Picture>();
        if (codec == Codec::Vp9) decoder_.emplace<Vp9Picture>();
        if (codec == Codec::Av1) decoder_.emplace<Av1Picture>();
        if (codec == Codec::Mpeg2Blocks) decoder_.emplace<MacroblockPicture>();
    }

    void Run(const EngineBuffers& buffers, const MessageView& message, const Answer& answer,
             const TileAddress& tileAddress) {
        const auto start = std::chrono::steady_clock::now();
        // Only reported: the decoder was chosen when the stream was created, and is used all the
        // same.
        if (message.GetCodec() != codec_) buffers.Report("the picture's codec is not the stream's");
        CheckReferenceMemory(message, buffers);
        const bool coefficients = SendsCoefficients(codec_);
        const ByteView data = buffers.Read(coefficients ? EngineBuffer::Residual : EngineBuffer::Bitstream,
                                           message.BitstreamBytes());
        Complaints complaints;
        // Fills complaints in two ways: the list blames the driver and becomes fault reports,
        // while damage describes the stream and goes to reportDamage. Both also help to decide the
        // status below.
        const auto picture = Decode(message, data, buffers, complaints);
        for (const std::string& complaint : complaints) buffers.Report(complaint);
        if (!complaints.damage.empty()) reportDamage(complaints.damage);

        // The second field of VC-1 is decoded together with the first one.
        const Structure structure =
            picture && codec_ == Codec::Vc1 ? Structure::Frame : StructureOf(message, buffers, data);
        // Narrows a target to the lines of one field, so that the other field, which another job
        // may have stored, is kept.
        const auto linesOf = [structure](const DecodeTarget& target) {
            return structure == Structure::Frame ? target : target.Field(structure == Structure::BottomField);
        };
        // The test picture is made from the codec, the picture's number and a checksum of its
        // data, so different input can be told apart in the output.
        const auto draw = [&](const DecodeTarget& target) {
            const TestPicture substitute{static_cast<uint8_t>(codec_), message.FeedbackNumber(), Crc32(data)};
            substitute.Draw(linesOf(target));
        };
        const uint32_t rows = FrameHeight(message, structure);
        const uint32_t bitDepth = message.WantsEightBits() ? 8 : BitDepth(message);
        const auto store = [&](std::span<std::byte> buffer, const PlaneFields& planes) {
            const DecodeTarget target(buffer, planes, message.Width(), rows, bitDepth);
            if (!target.HasRoomFor(message.Width(), rows)) {
                buffers.Report("the picture is larger than its target");
            }
            picture ? linesOf(target).Store(*picture) : draw(target);
        };
        const std::span<std::byte> memory = buffers[EngineBuffer::Target];
        const TilingFields tiling = message.Tiling();
        const bool isInTiles = buffers.IsInTiles(EngineBuffer::Target);
        // Message and memory must agree. A surface tiled by the host needs a tiling mode in the
        // message. Otherwise mode 0 means plain rows, and any other mode needs the address
        // function from SetTileAddress. If they disagree, the target is left untouched.
        const bool isKnown = isInTiles ? tiling.mode != 0 : tiling.mode == 0 || tileAddress;
        if (!memory.empty() && !isKnown)
            buffers.Report(isInTiles ? "rows in place of the target's tiles" : "the target is tiled");
        if (!memory.empty() && isKnown && (tiling.mode == 0 || isInTiles))
            store(memory, isInTiles ? buffers.InSamples(message.Target()) : message.Target());
        // Here a test has tiled the memory itself. The picture first goes into a copy made of
        // rows, and only tiles.Store() moves it into the tiles, so it must come after store.
        if (!memory.empty() && isKnown && tiling.mode != 0 && !isInTiles) {
            TiledTarget tiles(memory, message.Target(), tiling, rows, tileAddress);
            store(tiles.Copy(), tiles.CopyFields());
            if (!tiles.Store()) buffers.Report("some tiles lie outside of the target");
        }
        // A second, optional output. It doesn't depend on the main target, and is written even if
        // that one was refused for its tiling.
        if (const auto scaled = buffers[EngineBuffer::ScaledTarget]; !scaled.empty()) {
            const uint32_t width = message.ScaledWidth(), height = message.ScaledHeight();
            const DecodeTarget target(scaled, message.ScaledTarget(), width, height, bitDepth);
            if (!target.HasRoomFor(width, height)) {
                buffers.Report("the scaled picture is larger than its target");
            }
            picture ? target.Store(*picture, width, height) : draw(target);
        }

        const auto spent = std::chrono::steady_clock::now() - start;
        const auto microseconds = std::chrono::duration_cast<std::chrono::microseconds>(spent).count();
        // Compares the text itself, so a decoder has to use this constant for a missing reference.
        // Any other damage counts as lost, even if there is a picture.
        const bool isSpoilt = picture && complaints.damage == kLacksReference;
        // Wrong or unknown parameters may leave no picture, either.
        const bool isWhole = complaints.damage.empty() && (picture || complaints.empty());
        // A test picture without complaints gives 0, and so does a decoded picture with complaints
        // but no damage. No picture but some complaints gives 3; a picture that lacks a reference
        // gives 2.
        const uint32_t damage = isWhole ? 0 : isSpoilt ? kSpoilt : kLost;
        // Comes last, so that the time covers decoding and storing. Values from AnswerNext take
        // precedence over the real ones, each on its own.
        Write({answer.feedbackNumber.value_or(message.FeedbackNumber()), answer.status.value_or(damage),
               static_cast<uint32_t>(microseconds)},
              buffers);
    }

private:
    // Hands the picture to whichever decoder the variant holds, with the extra buffers that its
    // codec needs. At most one of the tests succeeds.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        const EngineBuffers& buffers, Complaints& complaints) {
        if (auto* h264 = std::get_if<H264Picture>(&decoder_)) {
            return h264->Decode(message, bitstream, buffers[EngineBuffer::Matrices], complaints);
        }
        if (auto* hevc = std::get_if<HevcPicture>(&decoder_)) {
            return hevc->Decode(message, bitstream, buffers[EngineBuffer::Matrices], complaints);
        }
        if (auto* jpeg = std::get_if<JpegPicture>(&decoder_)) return jpeg->Decode(bitstream, complaints);
        if (auto* mpeg2 = std::get_if<Mpeg2Picture>(&decoder_)) {
            return mpeg2->Decode(message, bitstream, complaints);
        }
        if (auto* mpeg4 = std::get_if<Mpeg4Picture>(&decoder_)) {
            return mpeg4->Decode(message, bitstream, complaints);
        }
        if (auto* vc1 = std::get_if<Vc1Picture>(&decoder_))
            return vc1->Decode(message, bitstream, complaints);
        if (auto* vp9 = std::get_if<Vp9Picture>(&decoder_)) {
            return vp9->Decode(message, bitstream, buffers[EngineBuffer::Probabilities], complaints);
        }
        if (auto* av1 = std::get_if<Av1Picture>(&decoder_)) {
            return av1->Decode(message, bitstream, buffers[EngineBuffer::Probabilities], complaints);
        }
        // This decoder takes three separate buffers, with sizes from the message; `bitstream` is
        // the residual data here, as chosen in Run.
        if (auto* macroblocks = std::get_if<MacroblockPicture>(&decoder_)) {
            return macroblocks->Decode(
                message,
                {buffers.Read(EngineBuffer::PictureParameters, message.ParameterBytes()),
                 buffers.Read(EngineBuffer::Macroblocks, message.MacroblockBytes()), bitstream},
                complaints);
        }
        // No decoder: returns nothing and adds no complaint, which is why test pictures are
        // reported as successful.
        return {};
    }

    const Codec codec_;
    std::variant<std::monostate, H264Picture, HevcPicture, JpegPicture, Mpeg2Picture, Mpeg4Picture,
                 Vc1Picture, Vp9Picture, Av1Picture, MacroblockPicture>
        decoder_;
};

DecodeEngine::DecodeEngine(bool decodes) : decodes_(decodes) {}
// Defined here because destroying the map's unique_ptrs needs the complete Stream, which the
// header only declares.
DecodeEngine::~DecodeEngine() = default;

// Replaces an answer that hasn't been used yet; answers don't queue up.
void DecodeEngine::AnswerNext(uint32_t status, std::optional<uint32_t> feedbackNumber) {
    next_ = {status, feedbackNumber};
}

void DecodeEngine::Run(Work& work) {
    const EngineBuffers buffers(work);
    const std::span<std::byte> bytes = buffers[EngineBuffer::Message];
    const auto message = MessageView::Open(bytes);
    if (!message) {
        // A buffer that is not there was reported as such.
        if (!bytes.empty()) buffers.Report("this is no message");
        return;
    }
    // Handles only need to be unique within a context, so the context is part of the key.
    const std::pair key{work.GetSubmission().context, message->StreamHandle()};
    const auto stream = streams_.find(key);
    switch (message->Type()) {
        case MessageType::Create:
            if (stream != streams_.end()) buffers.Report("the stream exists already");
            // An existing stream is replaced after the report, and its reference pictures are lost
            // with it.
            streams_[key] = std::make_unique<Stream>(message->GetCodec(), decodes_);
            break;
        case MessageType::Destroy:
            if (stream == streams_.end()) return buffers.Report("there is no such stream to destroy");
            streams_.erase(stream);
            break;
        case MessageType::Decode:
            if (stream == streams_.end()) return buffers.Report("the picture belongs to no stream");
            // Taking the answer out of next_ limits it to one picture. Messages that create or
            // destroy streams leave it waiting, and so does a picture without a stream.
            stream->second->Run(buffers, *message, std::exchange(next_, {}), tileAddress_);
            break;
        default: buffers.Report("no message has this type");
    }
}

// Removes the streams that the driver never destroyed, so that a later context with the same
// number starts without them.
void DecodeEngine::CloseContext(uint64_t context) {
    std::erase_if(streams_, [context](const auto& entry) { return entry.first.first == context; });
}

}  // namespace sim
