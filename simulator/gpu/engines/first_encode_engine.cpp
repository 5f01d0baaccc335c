/*
 * Runs the submissions of the first encode engine: it splits packets into groups, gathers what a
 * picture needs, codes it as H.264 and writes the result and a report into the driver's memory.
 * Run checks the groups, and Take dispatches their packets. Session and settings stay in a Stream
 * per context and stream number, while most addresses last for one Group, so packets that set them
 * have to come before the picture that uses them. Code finds input and references, codes, and
 * fills the report. `stopped_`, `left_` and `aside_` belong to the engine and are shared by its
 * streams.
 */
#include "simulator/gpu/engines/first_encode_engine.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "simulator/gpu/work.h"

namespace sim {
namespace {

uint64_t ToAddress(const driver::Address& address) { return uint64_t{address.high} << 32 | address.low; }

/// The packet's record; nothing, with a fault, if the packet is too short.
template <typename T>
std::optional<T> Read(Work& work, const EnginePacket& packet) {
    // Longer packets pass, and what follows the record is ignored. Copying the bytes makes no
    // demands on the alignment of the payload.
    const ByteView bytes = std::as_bytes(packet.payload);
    if (bytes.size() < sizeof(T)) {
        work.Report(FaultKind::CutPacket, packet.type, "too short for what it is");
        return {};
    }
    T record;
    std::memcpy(&record, bytes.data(), sizeof record);
    return record;
}

/// What the packet says about the picture itself.
H264Coder::Picture DescribePicture(const driver::Picture& packet) {
    using enum driver::PictureType;
    H264Coder::Picture picture;
    picture.isIdr = packet.type == Idr;
    picture.isReference = packet.isReference != 0;
    picture.isBottom = packet.structure == driver::Structure::BottomField;
    picture.insertsHeaders = (packet.headers & driver::Picture::kParameterSets) != 0;
    picture.idrId = packet.idrId;
    picture.frameNumber = packet.frameNumber;
    picture.order = packet.order;
    // Whatever is neither B nor I, such as a disposable picture, is coded as P.
    picture.type = packet.type == B                         ? H264Coder::Type::B
                   : packet.type == I || packet.type == Idr ? H264Coder::Type::I
                                                            : H264Coder::Type::P;
    for (size_t list = 0; list < 2; ++list) {
        for (const driver::ListChange& change : list == 0 ? packet.list0 : packet.list1) {
            if (change.kind != driver::ListChange::kEnd)
                picture.lists[list].push_back({change.kind, change.value});
        }
    }
    for (const driver::Marking& marking : packet.markings) {
        if (marking.operation == driver::Marking::kEnd) continue;
        picture.markings.push_back({marking.operation, marking.pictureDifference, marking.longTermValue});
    }
    return picture;
}

/// The packets of a group, with its first one decoded.
struct Part {
    driver::Group head;
    std::span<const EnginePacket> packets;

    /// Whether it is a picture that can be encoded in parallel with its neighbour.
    bool IsIndependent() const {
        // Both dependencies must be 0 and the picture must be the last packet, so a group with
        // something after its picture keeps its turn.
        return head.dependencies == std::array{0u, 0u} && packets.back().type == driver::kPicture;
    }
};

}  // namespace

void FirstEncodeEngine::CloseContext(uint64_t context) {
    // The key is the context and the stream's number, so this removes the streams of one context
    // and leaves those of others with the same number.
    std::erase_if(streams_, [context](const auto& entry) { return entry.first.first == context; });
}

void FirstEncodeEngine::Run(Work& work) {
    const std::vector<EnginePacket> packets = ReadEnginePackets(work);
    // Other engines begin with other packets.
    if (packets.empty() || packets[0].type != driver::kStream || packets[0].payload.size() != 1) return;
    Stream& stream = streams_[{work.GetSubmission().context, packets[0].payload[0]}];
    std::vector<Part> parts;
    for (size_t i = 1; i < packets.size(); ++i) {
        if (packets[i].type != driver::kGroup) continue;
        size_t next = i + 1;
        while (next < packets.size() && packets[next].type != driver::kGroup) ++next;
        // A group reaches to the next head or to the end of the work, and its own head has to name
        // that dword. Since groups run after this loop, one bad head keeps the whole submission
        // from running.
        const size_t end = next < packets.size() ? packets[next].dword : work.GetDwords().size();
        work.SetPosition(packets[i].dword);
        const auto head = Read<driver::Group>(work, packets[i]);
        if (!head || head->end != end) {
            return work.Report(FaultKind::BadMessage, end, "the head of a group that ends there");
        }
        parts.push_back({*head, std::span(packets).subspan(i, next - i)});
    }
    // This has to see the pictures in the order of the submission, before the loop below may turn
    // two of them round.
    NotePictures(stream, packets);
    std::vector<Group> groups(parts.size());
    // The engine has instances that work in parallel: a picture may be finished before the previous one if
    // neither depends on the other.
    const bool overtakes = parts.size() == 2 && parts[0].IsIndependent() && parts[1].IsIndependent();
    for (size_t i = 0; i < parts.size(); ++i) {
        // With two independent pictures, the indices run 1, 0. `groups` keeps the order of the
        // submission, which the loop after this one needs.
        const size_t next = overtakes ? parts.size() - 1 - i : i;
        groups[next].head = parts[next].head;
        RunGroup(work, parts[next].packets, stream, groups[next]);
    }
    // This is separate from the coding so that `written` moves on in the order of the submission:
    // pictures at places 4 and 5 store 5, then 6, even if the second was coded first. With 16
    // records, place 15 wraps to 0.
    for (const Group& group : groups) {
        if (!group.isReported) continue;
        // The driver looks at this number from other threads.
        work.Store(group.reports + offsetof(driver::ReportIndices, written),
                   (group.head.reportPlace + 1) % group.records);
    }
}

void FirstEncodeEngine::NotePictures(Stream& stream, std::span<const EnginePacket> packets) {
    constexpr size_t kNumber = offsetof(driver::Picture, number) / 4;
    for (const EnginePacket& packet : packets) {
        if (packet.type != driver::kPicture || packet.payload.size() <= kNumber) continue;
        const uint32_t number = packet.payload[kNumber];
        // A number above the expected one means that pictures were left out: after 3, the number 5
        // is more than 4. FindReferences then accepts references that it doesn't know, until Code
        // meets an IDR picture.
        stream.lacksPictures |= number > stream.nextPicture;
        stream.nextPicture = number + 1;
    }
}

void FirstEncodeEngine::RunGroup(Work& work, std::span<const EnginePacket> packets, Stream& stream,
                                 Group& group) {
    for (const EnginePacket& packet : packets.subspan(1)) {
        work.SetPosition(packet.dword);
        Take(work, packet, stream, group);
    }
    // `kind` is 0 if nothing followed the head, 1 without a picture, and `kPicture` once there was
    // one. Code reports pictures itself, so this is for groups with other packets.
    if (group.kind != 0 && group.kind != driver::kPicture) Report(work, group, {});
    if (reportsSettings_ && group.head.taskClass == driver::Group::kSets) TellOfDisplay(work, group, {});
}

void FirstEncodeEngine::TakeSession(Work& work, const driver::Session& session, Stream& stream) {
    const bool codesFields = session.codesFields == 1;
    // A session starts afresh: settings, known references, ring positions and the display go, so
    // packets that set them have to follow it.
    stream = {};
    stream.properties = {.profile = session.profile,
                         .level = session.level,
                         .width = session.width,
                         .height = session.height / (codesFields ? 2 : 1),
                         .isOfFields = codesFields};
    stream.referencePitch = session.lumaPitch;
    // The unit is eight lines: 1080 lines are 68 macroblocks, or 136. Coded as fields, the height
    // is 540, which is 34 macroblocks, or 68. A mismatch is reported, but the session stays.
    if (session.eighthRows != (stream.properties.height + 15) / 16 * 2) {
        work.Report(FaultKind::BadMessage, session.eighthRows, "references have whole macroblocks");
    }
    if (session.lumaPitch < session.width) {
        work.Report(FaultKind::BadMessage, session.lumaPitch, "references are as wide as their pictures");
        // Without a width, Code refuses the pictures that follow, instead of coding into rows that
        // overlap.
        stream = {};
    }
}

void FirstEncodeEngine::TakeSettings(Work& work, const EnginePacket& packet, Stream& stream) {
    switch (packet.type) {
        case driver::kPictureSettings:
            if (const auto settings = Read<driver::PictureSettings>(work, packet)) {
                stream.properties.constraintFlags = settings->constraintFlags;
                stream.properties.crop = settings->crop;
                stream.properties.isArithmetic = settings->codesArithmetically != 0;
                stream.properties.references = settings->references;
                stream.properties.orderType = settings->pic_order_cnt_type;
                // H.264 allows 4 to 16 bits here, so the value in the packet is cut to 12.
                stream.properties.orderBits = 4 + std::min(settings->log2_max_pic_order_cnt_lsb_minus4, 12u);
                const uint32_t slice = settings->macroblocksPerSlice;
                // 0 stands for no limit, so the whole picture can be one slice.
                stream.properties.macroblocksPerSlice = slice != 0 ? slice : UINT32_MAX;
                stream.refreshedBlocks = settings->refreshed;
                stream.hasB = settings->bFrames != 0;
            }
            break;
        case driver::kLayers:
            if (const auto layers = Read<driver::LayerSettings>(work, packet))
                stream.properties.hasLayers = layers->highestLayer != 0;
            break;
        case driver::kRates:
            if (const auto rates = Read<driver::Rates>(work, packet)) {
                const bool isConstant = rates->method == driver::Rates::kConstant;
                // CodeDisplay fills pictures up to this size; 0 leaves just the engine's own
                // minimum.
                stream.constantBits = isConstant ? rates->bitsPerPicture : 0;
            }
            break;
        case driver::kUsability:
            stream.usability = Read<driver::Usability>(work, packet);
            // This is one less than the number of buffers, so it is also the last index and must
            // lie inside the array. Otherwise the stream goes on without these settings.
            if (stream.usability && stream.usability->cpb_cnt_minus1 >= stream.usability->cbr_flag.size()) {
                work.Report(FaultKind::BadMessage, stream.usability->cpb_cnt_minus1, "so many buffers");
                stream.usability.reset();
            }
            break;
        case driver::kBufferTiming: stream.bufferTiming = Read<driver::BufferTiming>(work, packet); break;
        case driver::kPictureTiming: stream.pictureTiming = Read<driver::PictureTiming>(work, packet); break;
        default: break;
    }
}

void FirstEncodeEngine::TakeBuffer(Work& work, const EnginePacket& packet, Stream& stream, Group& group) {
    const auto buffer = Read<driver::Buffer>(work, packet);
    if (!buffer) return;
    const uint64_t address = ToAddress(buffer->address);
    // The size means bytes for an output, but a number of records for reports. The second output
    // is resolved at once and kept in the stream, since display pictures of later submissions
    // write to it.
    if (packet.type == driver::kOutput) {
        group.output = address;
        group.outputBytes = buffer->size;
    } else if (packet.type == driver::kReports) {
        group.reports = address;
        group.records = buffer->size;
    } else {
        stream.secondMemory = work.FindBlock(address);
        stream.secondOutput = work.Resolve(address, buffer->size);
    }
}

void FirstEncodeEngine::CheckAreas(Work& work, const Group& group) {
    if (!group.areas) return work.Report(FaultKind::BadMessage, 0, "areas for the driver are missing");
    // Resolving the areas is the whole check; nothing is read or written. They are relative to the
    // references, so the packets with both have to come before the one that asks for this.
    for (const auto& areas : {group.areas->first, group.areas->last}) {
        for (const auto& [offset, bytes] : areas) work.Resolve(group.references + offset, bytes);
    }
}

void FirstEncodeEngine::Take(Work& work, const EnginePacket& packet, Stream& stream, Group& group) {
    group.kind = packet.type == driver::kPicture ? packet.type : std::max<uint32_t>(group.kind, 1);
    constexpr uint32_t kOfSettings = 4;
    // The upper byte of the type marks settings, so they can be dropped together while the engine
    // is stopped.
    if (packet.type >> 24 == kOfSettings) {
        if (stopped_) return;  // the driver sends them again after the flush
        return TakeSettings(work, packet, stream);
    }
    switch (packet.type) {
        case driver::kReferences:
            if (const auto address = Read<driver::Address>(work, packet))
                group.references = ToAddress(*address);
            break;
        case driver::kOutput:
        case driver::kSecondOutput:
        case driver::kReports: TakeBuffer(work, packet, stream, group); break;
        case driver::kReconstructed: group.reconstructed = Read<driver::Reconstructed>(work, packet); break;
        case driver::kDirectReference: group.direct = Read<driver::DirectReference>(work, packet); break;
        case driver::kSession:
            if (const auto session = Read<driver::Session>(work, packet)) TakeSession(work, *session, stream);
            break;
        case driver::kScratch: group.areas = Read<driver::DriverAreas>(work, packet); break;
        case driver::kStreamKind:
            if (const auto kind = Read<driver::StreamKind>(work, packet); kind && kind->hasDriverBuffer != 0)
                CheckAreas(work, group);
            break;
        case driver::kMultiplex:
            if (const auto multiplex = Read<driver::Multiplex>(work, packet)) {
                if (!stream.display) stream.display.emplace();
                stream.display->SetLayout(*multiplex);
            }
            break;
        case driver::kBand: group.band = Read<driver::Band>(work, packet); break;
        case driver::kPicture:
            if (const auto picture = Read<driver::Picture>(work, packet)) Code(work, *picture, stream, group);
            break;
        case driver::kDisplayPicture: CodeDisplay(work, stream, group); break;
        case driver::kFlush:
            stopped_ = false;
            left_ = UINT32_MAX;
            break;
        default: break;
    }
}

void FirstEncodeEngine::Report(Work& work, Group& group, driver::Report report) {
    const uint32_t place = group.head.reportPlace;
    // This place means that no report is wanted. Otherwise the record is written here, but the
    // index that shows it to the driver is moved by Run.
    if (place == UINT32_MAX) return;
    if (place >= group.records) {
        work.Report(FaultKind::BadMessage, place, "no such record");
        return;
    }
    if (stopped_) report.status = driver::Report::kNotExecuted;
    group.isReported = WriteRecord(work, group, place, std::as_bytes(std::span(&report, 1)));
}

void FirstEncodeEngine::PlaceInStream(const driver::Picture& packet, const Group& group, Stream& stream,
                                      H264Coder::Picture& picture) {
    // Refresh comes first because `framesToRecover`, which it sets, decides whether a period
    // begins.
    Refresh(packet, group.band, stream, picture);
    if (picture.isIdr) stream.sinceBegin = 0;
    picture.messages.field = static_cast<uint32_t>(packet.structure);
    // Players that join at the start of an intra refresh cycle begin there.
    picture.messages.beginsPeriod = picture.isIdr || picture.messages.framesToRecover != 0;
    // Counted from the previous start of a period, so it is read before the reset: an IDR picture,
    // two P pictures and another IDR picture get 0, 1, 2 and 3, and the next picture gets 1.
    picture.messages.removalDelay = stream.sincePeriod;
    if (picture.messages.beginsPeriod) stream.sincePeriod = 0;
    ++stream.sincePeriod;
    const uint32_t number = stream.sinceBegin++;
    const uint32_t shownAt = stream.hasB ? picture.order + 1 : 0;
    // Pictures mustn't be due before they are coded: with the orders 0, 2, 1 in coding order, the
    // delays are 1, 2, 0. The minimum stops at 0, which is also the delay without B pictures.
    picture.messages.showDelay = shownAt - std::min(shownAt, number);
}

void FirstEncodeEngine::Code(Work& work, const driver::Picture& packet, Stream& stream, Group& group) {
    // `left_` counts the pictures until the engine stops; UINT32_MAX means no limit. With 1 left,
    // the next picture is coded, and those after it are reported as not executed until a flush
    // comes.
    if (left_ == 0) stopped_ = true;
    if (stopped_) return Report(work, group, {});
    if (left_ != UINT32_MAX) --left_;

    const H264Coder::Stream& properties = stream.properties;
    const bool isIdr = packet.type == driver::PictureType::Idr;
    if (packet.type > driver::PictureType::Disposable || isIdr != (packet.isIdr != 0)) {
        return work.Report(FaultKind::BadMessage, static_cast<uint32_t>(packet.type), "the picture's type");
    }
    if (properties.width == 0 || properties.height == 0) {
        return work.Report(FaultKind::BadMessage, 0, "a picture before its session");
    }
    for (const driver::ListChange& change : packet.list0) {
        constexpr uint32_t kLongTermPictures = 16;
        // TellLongTerm uses the value as the number of a bit in a mask of 32 bits, so it has to be
        // checked before.
        if (change.kind == driver::ListChange::kLongTerm && change.value >= kLongTermPictures)
            return work.Report(FaultKind::BadMessage, change.value, "no such long-term picture");
    }
    H264Coder::Picture picture = DescribePicture(packet);
    // An IDR picture refers to nothing before it, so gaps in the numbering no longer matter.
    if (picture.isIdr) stream.lacksPictures = false;
    if (!FindInput(work, packet, stream, group, picture)) return;
    // With a direct reference, the picture is coded aside from the stream: it isn't entered in
    // `kept`, and the counters for timing and refresh stay as they are.
    if (group.direct) {
        if (!FindDirectReference(work, *group.direct, stream, picture)) return;
    } else {
        if (!FindReferences(work, packet, stream, group, picture)) return;
        // Entered after the search, since the picture may take the memory of its own reference,
        // whose entry would then be gone.
        stream.kept[packet.keptLuma] = {group.references, picture.frameNumber, picture.order};
        PlaceInStream(packet, group, stream, picture);
    }
    // `properties` refers to the stream's own, so the coder sees these messages. Picture timing
    // holds for one picture and is dropped once that is coded.
    stream.properties.messages = stream.GetMessages();
    const ByteList units = H264Coder::Code(properties, picture);
    stream.pictureTiming.reset();
    if (group.reconstructed) GiveReconstructed(work, stream, *group.reconstructed, picture.coded);
    const uint32_t instance = group.head.instance;
    // The picture has to fit both the limit in its packet and the ring. On failure no record is
    // written, so Run leaves the driver's index alone.
    if (units.size() > packet.outputBytes || units.size() > group.outputBytes || instance > 1) {
        work.Report(FaultKind::OutputFull, units.size(), "the picture has ", packet.outputBytes, " bytes");
        return;
    }
    // The instances have rings of the same size, one behind the other: that of instance 1 begins
    // `outputBytes` after that of instance 0.
    const std::span<std::byte> area =
        work.Resolve(group.output + uint64_t{instance} * group.outputBytes, group.outputBytes);
    if (area.empty()) return;
    uint32_t& written = stream.written[instance];
    const bool isDisposable = packet.type == driver::PictureType::Disposable;
    driver::Report report{.hasPicture = 1,
                          .start = written,
                          .bytes = static_cast<uint32_t>(units.size()),
                          .instance = instance,
                          .type = isDisposable ? driver::PictureType::P : packet.type};
    TellLongTerm(packet, report);
    written = WriteToRing(area, written, units);
    Report(work, group, report);
}

/// Reports the long-term index that the picture gets, and those that it refers to.
void FirstEncodeEngine::TellLongTerm(const driver::Picture& picture, driver::Report& report) {
    constexpr uint32_t kHasMask = 1 << 4, kHasIndex = 1 << 5;
    for (const driver::Marking& marking : picture.markings) {
        if (marking.operation != driver::Marking::kKeepThis) continue;
        report.flags |= kHasIndex;
        report.longTermIndex = marking.longTermValue;
    }
    for (const driver::ListChange& change : picture.list0) {
        if (change.kind != driver::ListChange::kLongTerm) continue;
        report.flags |= kHasMask;
        report.longTermMask |= 1u << change.value;
    }
}

void FirstEncodeEngine::Refresh(const driver::Picture& packet, const std::optional<driver::Band>& band,
                                Stream& stream, H264Coder::Picture& picture) {
    const H264Coder::Stream& properties = stream.properties;
    const uint32_t columns = (properties.width + 15) / 16, rows = (properties.height + 15) / 16;
    uint32_t count = 0;
    if (band) {
        picture.freshFrom = band->first;
        count = band->count;
    } else if (packet.isInIntraRefresh != 0 && stream.refreshedBlocks != 0) {
        if (stream.nextFresh >= columns) stream.nextFresh = 0;
        picture.freshFrom = stream.nextFresh;
        // The fresh columns of macroblocks move from left to right. At 1280 x 720 there are 80
        // columns and 45 rows, so 100 blocks a picture round up to 3 columns, which start at 0, 3,
        // 6 and so on.
        count = (stream.refreshedBlocks + rows - 1) / rows;
    }
    picture.freshEnd = stream.nextFresh = picture.freshFrom + count;
    // A cycle starts at the left edge. In the example above it takes (80 + 2) / 3 = 27 pictures
    // until each column has been fresh once.
    if (count != 0 && picture.freshFrom == 0)
        picture.messages.framesToRecover = (columns + count - 1) / count;
}

void FirstEncodeEngine::GiveReconstructed(Work& work, const Stream& stream,
                                          const driver::Reconstructed& target, const PictureMemory& coded) {
    const uint64_t luma = ToAddress(target.luma), chroma = luma + target.chromaDistance;
    if (!work.IsLinear(luma, "a reconstructed picture")) return;
    const size_t width = stream.properties.width, height = stream.properties.height;
    const auto copy = [&](std::span<std::byte> from, size_t fromPitch, uint64_t to, size_t pitch,
                          size_t rows) {
        // Rows are resolved one at a time, since the pitches may differ and just the visible width
        // is written, not the padding to macroblocks. The interleaved chroma has rows of the same
        // width, but half as many.
        for (size_t y = 0; y < rows; ++y) {
            const std::span<std::byte> row = work.Resolve(to + y * pitch, width);
            if (row.empty()) return;
            std::ranges::copy(from.subspan(y * fromPitch, width), row.begin());
        }
    };
    copy(coded.luma, coded.lumaPitch, luma, target.lumaPitch, height);
    copy(coded.chroma, coded.chromaPitch, chroma, target.chromaPitch, height / 2);
}

bool FirstEncodeEngine::FindInput(Work& work, const driver::Picture& packet, const Stream& stream,
                                  const Group& group, H264Coder::Picture& picture) {
    const H264Coder::Stream& properties = stream.properties;
    const uint64_t luma = ToAddress(packet.luma), chroma = ToAddress(packet.chroma);
    const uint64_t rows = packet.chromaRow, pitch = packet.lumaPitch, chromaPitch = packet.chromaPitch;
    if (rows < properties.height || pitch < properties.width) {
        work.Report(FaultKind::BadMessage, rows, "the input is too small");
        return false;
    }
    // Without an address for chroma, the input is RGB with four bytes a pixel and has to be
    // converted first.
    if (chroma == 0) {
        constexpr size_t kPixelBytes = 4;
        const bool isTiled = work.GetModel().family < 141 && packet.tiling != 0;
        picture.input = rgb_.Convert(work, luma, kPixelBytes * pitch, properties.width, properties.height,
                                     false, group.references, isTiled);
        return !picture.input.luma.empty();
    }
    // The pitch of a field spans two lines of the frame, but the distance to the chroma counts
    // single lines: a pitch of 3840 and a `chromaRow` of 1088 put the chroma 1088 * 1920 bytes
    // after the luma. A mismatch is reported, but the picture is still read from the given
    // address.
    const uint64_t framePitch = pitch / (properties.isOfFields ? 2 : 1);
    if (luma + rows * framePitch != chroma) {
        work.Report(FaultKind::BadMessage, chroma, "the input's chroma lies elsewhere");
    }
    // The last row may end with the memory, or another field may follow it.
    const uint64_t width = properties.width, lastRow = properties.height - 1;
    const uint64_t lastChromaRow = properties.height / 2 - 1;
    picture.input = {work.ResolveInput(luma, pitch * lastRow + width, group.references),
                     work.ResolveInput(chroma, chromaPitch * lastChromaRow + width, group.references), pitch,
                     chromaPitch};
    return !picture.input.luma.empty() && !picture.input.chroma.empty();
}

bool FirstEncodeEngine::FindDirectReference(Work& work, const driver::DirectReference& reference,
                                            const Stream& stream, H264Coder::Picture& picture) {
    const size_t rows = (stream.properties.height + 15) / 16 * 16;
    const uint64_t luma = ToAddress(reference.luma), second = ToAddress(reference.second);
    const size_t pitch = reference.lumaPitch, chromaPitch = reference.chromaPitch;
    picture.references[0] = {work.Resolve(luma, pitch * rows),
                             work.Resolve(luma + reference.chromaDistance, chromaPitch * rows / 2), pitch,
                             chromaPitch};
    // The result is never a reference, so it goes into the engine's own memory.
    aside_.resize(pitch * rows + chromaPitch * rows / 2);
    const std::span coded(aside_);
    picture.coded = {coded.first(pitch * rows), coded.subspan(pitch * rows), pitch, chromaPitch};
    return !picture.references[0].luma.empty() && !picture.references[0].chroma.empty() &&
           !work.Resolve(second, pitch * rows).empty();
}

bool FirstEncodeEngine::FindReferences(Work& work, const driver::Picture& packet, const Stream& stream,
                                       const Group& group, H264Coder::Picture& picture) {
    const uint64_t codedRows = (stream.properties.height + 15) / 16 * 16;
    const auto memoryAt = [&](uint32_t lumaOffset, uint32_t chromaOffset) {
        return PictureMemory{
            work.Resolve(group.references + lumaOffset, stream.referencePitch * codedRows),
            work.Resolve(group.references + chromaOffset, stream.referencePitch * codedRows / 2),
            stream.referencePitch, stream.referencePitch};
    };
    const size_t needed = picture.type == H264Coder::Type::I ? 0 : picture.type == H264Coder::Type::B ? 2 : 1;
    for (size_t i = 0; i < needed; ++i) {
        // The second one belongs to the second list.
        const driver::Reference& reference = packet.references[2 * i];
        const auto kept = stream.kept.find(reference.luma);
        // An address alone doesn't identify a picture, as another may have replaced it, so frame
        // number and order must match what Code noted there. After a gap in the numbering, a
        // mismatch is let through.
        const bool isThere = kept != stream.kept.end() && kept->second.references == group.references &&
                             kept->second.frameNumber == reference.frameNumber &&
                             kept->second.order == reference.order;
        if (!isThere && !stream.lacksPictures) {
            work.Report(FaultKind::BadMessage, reference.luma,
                        "another picture lies where the reference should");
            return false;
        }
        picture.references[i] = memoryAt(reference.luma, reference.chroma);
        const bool isOfOther = stream.properties.isOfFields && reference.structure != packet.structure;
        // H.264 shifts chroma vectors between fields of opposite parity, because their chroma
        // lines lie at different heights; the sign depends on which field is being coded.
        if (isOfOther) picture.chromaShift = picture.isBottom ? 2 : -2;
    }
    picture.coded = memoryAt(packet.keptLuma, packet.keptChroma);
    return !picture.coded.luma.empty() && !picture.coded.chroma.empty();
}

}  // namespace sim
