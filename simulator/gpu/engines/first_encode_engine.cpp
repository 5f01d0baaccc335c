#include "simulator/gpu/engines/first_encode_engine.h"

#include <algorithm>

#include "simulator/gpu/work.h"

namespace sim {
namespace {

enum PacketType : uint32_t {
    kStream = 0x1,
    kGroup = 0x2,
    kSession = 0x1000001,
    kMultiplex = 0x1000005,
    kEnd = 0x2000001,
    kPicture = 0x3000001,
    kDisplayPicture = 0x3000003,
    kPictureSettings = 0x4000002,
    kRate = 0x4000005,
    kUsability = 0x4000009,
    kDelays = 0x400000A,
    kReferences = 0x5000001,
    kSecondOutput = 0x5000003,
    kOutput = 0x5000004,
    kFeedback = 0x5000005,
    kReconstructed = 0x5000006,
    kFlush = 0x5000008,
    kBand = 0x500000E,
};

constexpr uint32_t kNotExecuted = 0x10000001;

enum EngineType : uint32_t { kP, kB, kI, kIdr, kDisposable };

/// What the packet says about the picture itself.
H264Coder::Picture DescribePicture(std::span<const uint32_t> words) {
    H264Coder::Picture picture;
    const uint32_t type = words[16];
    picture.isIdr = type == kIdr;
    picture.isReference = words[20] != 0;
    picture.isBottom = words[1] == 2;
    picture.insertsHeaders = (words[0] & 1) != 0;
    picture.idrId = words[18];
    picture.frameNumber = words[79];
    picture.order = words[80];
    picture.type = type == kB                   ? H264Coder::Type::B
                   : type == kI || type == kIdr ? H264Coder::Type::I
                                                : H264Coder::Type::P;
    for (size_t i = 0; i < 4; ++i) {
        if (words[25 + 2 * i] != 0) picture.lists[0].push_back({words[25 + 2 * i], words[26 + 2 * i]});
        if (words[45 + 2 * i] != 0) picture.lists[1].push_back({words[45 + 2 * i], words[46 + 2 * i]});
        const size_t marking = 33 + 3 * i;
        if (words[marking] != 0)
            picture.markings.push_back({words[marking], words[marking + 1], words[marking + 2]});
    }
    return picture;
}

/// Whether a group is a picture that can be coded beside its neighbour.
bool IsIndependent(std::span<const EnginePacket> group) {
    const std::span<const uint32_t> head = group[0].payload;
    return head[2] == 0 && head[3] == 0 && group.back().type == kPicture;
}

}  // namespace

void FirstEncodeEngine::CloseContext(uint64_t context) {
    std::erase_if(streams_, [context](const auto& entry) { return entry.first.first == context; });
}

void FirstEncodeEngine::Run(Work& work) {
    const std::vector<EnginePacket> packets = ReadEnginePackets(work);
    // Other engines begin with other packets.
    if (packets.empty() || packets[0].type != kStream || packets[0].payload.size() != 1) return;
    Stream& stream = streams_[{work.GetSubmission().context, packets[0].payload[0]}];
    std::vector<std::span<const EnginePacket>> parts;
    for (size_t i = 1; i < packets.size(); ++i) {
        if (packets[i].type != kGroup) continue;
        size_t next = i + 1;
        while (next < packets.size() && packets[next].type != kGroup) ++next;
        parts.push_back(std::span(packets).subspan(i, next - i));
        const std::span<const uint32_t> head = packets[i].payload;
        const size_t end = next < packets.size() ? packets[next].dword : work.GetDwords().size();
        work.SetPosition(packets[i].dword);
        if (head.size() != 6 || head[0] != end) {
            return work.Report(FaultKind::BadMessage, end, "the head of a group that ends there");
        }
    }
    NotePictures(stream, packets);
    std::vector<Group> groups(parts.size());
    // Its instances work side by side: a picture may be done before the one in front that it doesn't need.
    const bool overtakes = parts.size() == 2 && IsIndependent(parts[0]) && IsIndependent(parts[1]);
    for (size_t i = 0; i < parts.size(); ++i) {
        const size_t next = overtakes ? parts.size() - 1 - i : i;
        groups[next] = RunGroup(work, parts[next], stream);
    }
    for (const Group& group : groups) {
        if (!group.isReported) continue;
        // The driver looks at this number from other threads.
        work.Store(group.feedback + 4, (group.position + 1) % group.records);
    }
}

void FirstEncodeEngine::NotePictures(Stream& stream, std::span<const EnginePacket> packets) {
    constexpr size_t kNumber = 78;
    for (const EnginePacket& packet : packets) {
        if (packet.type != kPicture || packet.payload.size() <= kNumber) continue;
        const uint32_t number = packet.payload[kNumber];
        stream.lacksPictures |= number > stream.nextPicture;
        stream.nextPicture = number + 1;
    }
}

FirstEncodeEngine::Group FirstEncodeEngine::RunGroup(Work& work, std::span<const EnginePacket> packets,
                                                     Stream& stream) {
    Group group;
    group.position = packets[0].payload[4];
    group.instance = packets[0].payload[5];
    for (const EnginePacket& packet : packets.subspan(1)) {
        work.SetPosition(packet.dword);
        Take(work, packet, stream, group);
    }
    if (group.kind != 0 && group.kind != kPicture) Report(work, group, {});
    return group;
}

void FirstEncodeEngine::Take(Work& work, const EnginePacket& packet, Stream& stream, Group& group) {
    const std::span<const uint32_t> words = packet.payload;
    const auto needs = [&](size_t count) {
        if (words.size() >= count) return true;
        work.Report(FaultKind::CutPacket, packet.type, "too short for what it is");
        return false;
    };
    group.kind = packet.type == kPicture ? kPicture : std::max<uint32_t>(group.kind, 1);
    constexpr uint32_t kOfSettings = 4;
    if (stopped_ && packet.type >> 24 == kOfSettings)
        return;  // they come again, behind the pictures before them
    switch (packet.type) {
        case kReferences:
            if (needs(2)) group.references = AddressIn(words, 0);
            break;
        case kOutput:
            if (!needs(3)) break;
            group.output = AddressIn(words, 0);
            group.outputBytes = words[2];
            break;
        case kFeedback:
            if (!needs(3)) break;
            group.feedback = AddressIn(words, 0);
            group.records = words[2];
            break;
        case kReconstructed:
            if (needs(5)) group.reconstructed = words.first(5);
            break;
        case kSession:
            if (!needs(14)) break;
            stream = {};
            stream.properties = {.profile = words[1],
                                 .level = words[2],
                                 .width = words[4],
                                 .height = words[5] / (words[3] == 1 ? 2 : 1),
                                 .isOfFields = words[3] == 1};
            stream.referencePitch = words[6];
            if (words[8] != (stream.properties.height + 15) / 16 * 2) {
                work.Report(FaultKind::BadMessage, words[8], "references have whole macroblocks");
            }
            break;
        case kPictureSettings:
            if (!needs(27)) break;
            stream.properties.references = words[22];
            stream.properties.orderType = words[14];
            stream.properties.macroblocksPerSlice = words[10] != 0 ? words[10] : UINT32_MAX;
            stream.refreshedBlocks = words[11];
            stream.hasB = words[19] != 0;
            break;
        case kRate: {
            constexpr uint32_t kConstant = 3;
            if (needs(26)) stream.constantBits = words[0] == kConstant ? words[13] : 0;
            break;
        }
        case kUsability:
            if (needs(134)) stream.usability.assign(words.begin(), words.end());
            break;
        case kDelays:
            if (needs(67)) stream.delays.assign(words.begin(), words.end());
            break;
        case kMultiplex:
            if (!needs(139)) break;
            if (stream.display) {
                stream.display->SetLayout({words.begin(), words.end()});
            } else {
                stream.display.emplace(std::vector(words.begin(), words.end()));
            }
            break;
        case kSecondOutput:
            if (!needs(3)) break;
            stream.secondMemory = work.FindBlock(AddressIn(words, 0));
            stream.secondOutput = work.Resolve(AddressIn(words, 0), words[2]);
            break;
        case kBand:
            if (needs(3)) group.band = words;
            break;
        case kPicture:
            if (needs(96)) Code(work, packet, stream, group);
            break;
        case kDisplayPicture:
            CodeDisplay(work, stream, group);
            break;
        case kFlush:
            stopped_ = false;
            left_ = UINT32_MAX;
            break;
        default:
            break;
    }
}

void FirstEncodeEngine::Report(Work& work, Group& group, std::span<const std::pair<size_t, uint32_t>> words) {
    if (group.position == UINT32_MAX) return;
    if (group.position >= group.records) {
        work.Report(FaultKind::BadMessage, group.position, "no such record");
        return;
    }
    const size_t recordBytes = work.GetModel().reportBytes;
    const uint64_t record = group.feedback + kRecordsStart + group.position * recordBytes;
    const std::span<std::byte> bytes = work.Resolve(record, recordBytes);
    if (bytes.empty()) return;
    std::ranges::fill(bytes, std::byte{0});
    if (stopped_) work.Store(record, kNotExecuted);
    for (const auto& [index, value] : words) work.Store(record + 4 * index, value);
    group.isReported = true;
}

void FirstEncodeEngine::Code(Work& work, const EnginePacket& packet, Stream& stream, Group& group) {
    if (left_ == 0) stopped_ = true;
    if (stopped_) return Report(work, group, {});
    if (left_ != UINT32_MAX) --left_;

    const std::span<const uint32_t> words = packet.payload;
    const uint32_t type = words[16];
    const H264Coder::Stream& properties = stream.properties;
    if (type > kDisposable || (type == kIdr) != (words[17] != 0)) {
        return work.Report(FaultKind::BadMessage, type, "the picture's type");
    }
    if (properties.width == 0 || properties.height == 0) {
        return work.Report(FaultKind::BadMessage, 0, "a picture before its session");
    }
    H264Coder::Picture picture = DescribePicture(words);
    if (picture.isIdr) stream.lacksPictures = false;
    if (!FindInput(work, words, stream, picture) || !FindReferences(work, words, stream, group, picture))
        return;
    stream.kept[words[71]] = {group.references, picture.frameNumber, picture.order};

    Refresh(words, group.band, stream, picture);
    if (picture.isIdr) stream.sinceBegin = 0;
    picture.messages.field = words[1];
    picture.messages.beginsPeriod = picture.isIdr;
    picture.messages.number = stream.sinceBegin++;
    const uint32_t shownAt = stream.hasB ? picture.order + 1 : 0;
    picture.messages.showDelay = shownAt - std::min(shownAt, picture.messages.number);
    stream.properties.messages = {stream.usability, stream.delays};
    const ByteList units = H264Coder::Code(properties, picture);
    if (!group.reconstructed.empty()) GiveReconstructed(work, stream, group, picture.coded);
    if (units.size() > words[2] || units.size() > group.outputBytes || group.instance > 1) {
        work.Report(FaultKind::OutputFull, units.size(), "the picture has ", words[2], " bytes");
        return;
    }
    const std::span<std::byte> area =
        work.Resolve(group.output + uint64_t{group.instance} * group.outputBytes, group.outputBytes);
    if (area.empty()) return;
    uint32_t& written = stream.written[group.instance];
    const uint32_t start = written;
    written = WriteToRing(area, start, units);
    const uint32_t reported = type == kDisposable ? uint32_t{kP} : type;
    const std::array<std::pair<size_t, uint32_t>, 5> answer{
        {{1, 1}, {3, start}, {4, static_cast<uint32_t>(units.size())}, {6, group.instance}, {15, reported}}};
    Report(work, group, answer);
}

void FirstEncodeEngine::Refresh(std::span<const uint32_t> words, std::span<const uint32_t> band,
                                Stream& stream, H264Coder::Picture& picture) {
    const H264Coder::Stream& properties = stream.properties;
    const uint32_t columns = (properties.width + 15) / 16, rows = (properties.height + 15) / 16;
    uint32_t count = 0;
    if (!band.empty()) {
        picture.freshFrom = band[1];
        count = band[2];
    } else if (words[85] != 0 && stream.refreshedBlocks != 0) {
        if (stream.nextFresh >= columns) stream.nextFresh = 0;
        picture.freshFrom = stream.nextFresh;
        count = (stream.refreshedBlocks + rows - 1) / rows;
    }
    picture.freshEnd = stream.nextFresh = picture.freshFrom + count;
    if (count != 0 && picture.freshFrom == 0)
        picture.messages.framesToRecover = (columns + count - 1) / count;
}

void FirstEncodeEngine::GiveReconstructed(Work& work, const Stream& stream, const Group& group,
                                          const PictureMemory& coded) {
    const std::span<const uint32_t> words = group.reconstructed;
    const uint64_t luma = AddressIn(words, 0), chroma = luma + words[2];
    const size_t width = stream.properties.width, height = stream.properties.height;
    const auto copy = [&](std::span<std::byte> from, size_t fromPitch, uint64_t to, size_t pitch,
                          size_t rows) {
        for (size_t y = 0; y < rows; ++y) {
            const std::span<std::byte> row = work.Resolve(to + y * pitch, width);
            if (row.empty()) return;
            std::ranges::copy(from.subspan(y * fromPitch, width), row.begin());
        }
    };
    copy(coded.luma, coded.lumaPitch, luma, words[3], height);
    copy(coded.chroma, coded.chromaPitch, chroma, words[4], height / 2);
}

bool FirstEncodeEngine::FindInput(Work& work, std::span<const uint32_t> words, const Stream& stream,
                                  H264Coder::Picture& picture) {
    const H264Coder::Stream& properties = stream.properties;
    const uint64_t luma = AddressIn(words, 7), chroma = AddressIn(words, 9);
    const uint64_t rows = words[11], pitch = words[12], chromaPitch = words[13];
    if (rows < properties.height || pitch < properties.width) {
        work.Report(FaultKind::BadMessage, rows, "the input is too small");
        return false;
    }
    if (chroma == 0) {
        constexpr size_t kPixelBytes = 4;
        picture.input =
            rgb_.Convert(work, luma, kPixelBytes * pitch, properties.width, properties.height, false);
        return !picture.input.luma.empty();
    }
    const uint64_t framePitch = pitch / (properties.isOfFields ? 2 : 1);
    if (luma + rows * framePitch != chroma) {
        work.Report(FaultKind::BadMessage, chroma, "the input's chroma lies elsewhere");
    }
    // Nothing needs to lie behind the last row, which another field may follow.
    const uint64_t width = properties.width, lastRow = properties.height - 1;
    const uint64_t lastChromaRow = properties.height / 2 - 1;
    picture.input = {work.Resolve(luma, pitch * lastRow + width),
                     work.Resolve(chroma, chromaPitch * lastChromaRow + width), pitch, chromaPitch};
    return !picture.input.luma.empty() && !picture.input.chroma.empty();
}

bool FirstEncodeEngine::FindReferences(Work& work, std::span<const uint32_t> words, const Stream& stream,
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
        const std::span<const uint32_t> reference = words.subspan(53 + 12 * i, 6);
        const auto kept = stream.kept.find(reference[4]);
        const bool isThere = kept != stream.kept.end() && kept->second.references == group.references &&
                             kept->second.frameNumber == reference[2] && kept->second.order == reference[3];
        if (!isThere && !stream.lacksPictures) {
            work.Report(FaultKind::BadMessage, reference[4],
                        "another picture lies where the reference should");
            return false;
        }
        picture.references[i] = memoryAt(reference[4], reference[5]);
        const bool isOfOther = stream.properties.isOfFields && reference[0] != words[1];
        if (isOfOther) picture.chromaShift = picture.isBottom ? 2 : -2;
    }
    picture.coded = memoryAt(words[71], words[72]);
    return !picture.coded.luma.empty() && !picture.coded.chroma.empty();
}

}  // namespace sim
