#include "encode/first/displays/display_tables.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <span>
#include <string_view>

#include "mmd/display_encoder_records.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

/// Bytes before the section: the packet's header of four bytes, and the pointer_field.
constexpr size_t kSectionStart = 5;

/// Writes a table as one transport packet: the caller gives the bytes, and `Finish` adds length and checksum.
class TableWriter {
public:
    explicit TableWriter(std::initializer_list<uint8_t> header) {
        table_.fill(std::byte{0xFF});
        Add(header);
    }
    TableWriter& Add(std::initializer_list<uint8_t> bytes) {
        for (const uint8_t byte : bytes) table_[size_++] = std::byte{byte};
        return *this;
    }
    TableWriter& Add(std::string_view text) {
        for (const char letter : text) table_[size_++] = static_cast<std::byte>(letter);
        return *this;
    }
    /// Adds a stream_type with its PID. The stream's descriptors, with their length, must follow.
    TableWriter& AddStream(uint8_t type, uint32_t pid) {
        return Add({type, static_cast<uint8_t>(0xE0 | pid >> 8), static_cast<uint8_t>(pid)});
    }
    /// Completes the section with its length and checksum.
    DisplayTable Finish() {
        // Offsets of section_length's low byte and of the first byte that it counts, and the checksum's size.
        constexpr size_t kLength = 7, kCounted = 8, kChecksum = 4;
        table_[kLength] = static_cast<std::byte>(size_ + kChecksum - kCounted);
        const uint32_t sum = ChecksumOf(std::span(table_).subspan(kSectionStart, size_ - kSectionStart));
        for (int shift = 24; shift >= 0; shift -= 8) table_[size_++] = static_cast<std::byte>(sum >> shift);
        return table_;
    }

private:
    /// CRC-32 as transport streams have it: the highest bit comes first, and the result isn't inverted.
    static uint32_t ChecksumOf(std::span<const std::byte> bytes) {
        constexpr uint32_t kPolynomial = 0x04C11DB7;
        uint32_t sum = 0xFFFFFFFF;
        for (const std::byte byte : bytes) {
            sum ^= static_cast<uint32_t>(byte) << 24;
            for (int bit = 0; bit < 8; ++bit) sum = sum << 1 ^ (sum >> 31 ? kPolynomial : 0);
        }
        return sum;
    }

    DisplayTable table_;
    size_t size_ = 0;
};

/// Lists the sound in the PMT: stream_type, PID, and after 0xF0 the length of the descriptors that follow,
/// each with a tag and its own length. Tag 5 is a registration_descriptor: a name, which 0xFF, the
/// stream_type and two bytes can follow. Tag 0x2B describes AAC (profile, channels), and 0x83 LPCM. What the
/// last two bytes of "HDMV" and those of 0x83 say isn't known.
void AddAudio(TableWriter& map, const DisplayStream& stream) {
    const uint32_t pid = stream.AudioPid();
    const bool isSecond = stream.flavour == DisplayStream::kSecond;  // the second kind of wireless displays
    switch (stream.Audio()) {
        case DisplayStream::kLpcm:
            if (isSecond) {
                map.AddStream(0x83, pid).Add({0xF0, 0x04, 0x83, 0x02, 0x27, 0x3F});
            } else {
                map.AddStream(0x80, pid).Add({0xF0, 0x0A, 0x05, 0x08}).Add("HDMV");
                map.Add({0xFF, 0x80, 0x13, 0xFD});
            }
            break;
        case DisplayStream::kAac:
            map.AddStream(0x0F, pid).Add({0xF0, 0x05, 0x2B, 0x03, 0x01});
            map.Add({static_cast<uint8_t>(stream.audio >> 12 & 15), 0x00});
            break;
        case DisplayStream::kAc3: map.AddStream(0x81, pid).Add({0xF0, 0x06, 0x05, 0x04}).Add("AC-3"); break;
    }
}

}  // namespace

/// Makes the PAT, which says where the PMT is.
DisplayTable MakeProgramAssociation() {
    // Packet of PID 0, table_id 0, length, stream 0, version, section 0 of 0; program 1: PMT in PID 0x100.
    return TableWriter({0x47, 0x40, 0x00, 0x10, 0x00, 0x00, 0xB0, 0x00, 0x00, 0x00, 0xC1, 0x00, 0x00})
        .Add({0x00, 0x01, 0xE1, 0x00})
        .Finish();
}

/// Makes the PMT, which lists the streams of video (stream_type 0x1B: H.264) and sound with descriptors: 5 is
/// a registration_descriptor, as in `AddAudio`; 0x28 has profile and level, and 0x2A is about timing and HRD.
/// Both end with flags, none of which is set, and reserved bits.
DisplayTable MakeProgramMap(const DisplayStream& stream) {
    const auto version = static_cast<uint8_t>(0xC1 | (stream.tablesVersion & 31) << 1);
    // Packet of PID 0x100, table_id 2, its length, program 1, version, section 0 of 0. Then the PID of the
    // clock (PCR), 0x1000 or 0x1001 with reserved bits before it, the program's descriptors, and the streams.
    TableWriter map({0x47, 0x41, 0x00, 0x10, 0x00, 0x02, 0xB0, 0x00, 0x00, 0x01, version, 0x00, 0x00});
    if (stream.flavour == DisplayStream::kSecond) {
        const bool isProtected = stream.protection == 0x20 || stream.protection == 0x21;
        map.Add({0xF0, 0x00, 0xF0, static_cast<uint8_t>(isProtected ? 7 : 0)});
        if (isProtected) map.Add({0x05, 0x05}).Add("HDCP").Add({0x20});
        map.AddStream(0x1B, stream.VideoPid()).Add({0xF0, 0x0A, 0x28, 0x04});
        map.Add({static_cast<uint8_t>(stream.profile), 0x00, static_cast<uint8_t>(stream.level), 0x3F});
        map.Add({0x2A, 0x02, 0x7E, 0x1F});
    } else {
        map.Add({0xF0, 0x01, 0xF0, 0x06, 0x05, 0x04}).Add("HDMV");
        map.AddStream(0x1B, stream.VideoPid()).Add({0xF0, 0x0A, 0x05, 0x08}).Add("HDMV");
        map.Add({0xFF, 0x1B, 0x76, 0xF3});
    }
    AddAudio(map, stream);
    return map.Finish();
}

/// Describes the transport stream for the engine. What numbers without a name or comment mean isn't known.
engine::Multiplex MakeMultiplex(const DisplayStream& stream) {
    using enum EncodeDisplayRequest::Kind;
    const auto isKind = [&](std::initializer_list<uint32_t> kinds) {
        return uint32_t{std::ranges::find(kinds, stream.kind) != kinds.end()};
    };
    const double ticks = 90000.0 * stream.rateDenominator / stream.rateNumerator;
    engine::Multiplex multiplex{
        .hasSound = isKind({kPackets, kVideoAndSound, kSoundPackets, kSound}),
        .hasVideo = isKind({kPackets, kVideoAndSound, kVideoPackets, kVideo}),
        .isPlain = isKind({kVideoAndSound, kVideo, kSound}),
        .hasPlainSound = isKind({kVideoAndSound, kSound}),
        .pictureTicks = static_cast<uint32_t>(ticks),
        .pictureTickFraction = static_cast<uint32_t>((ticks - std::floor(ticks)) * 4294967296.0)};
    if (!stream.HasTables()) return multiplex;

    const bool isSecond = stream.flavour == DisplayStream::kSecond;  // the second kind of wireless displays
    const auto choose = [&](uint32_t second, uint32_t others) { return isSecond ? second : others; };
    multiplex.isForSecondDisplays = isSecond;
    multiplex.hasTables = multiplex.word9 = multiplex.word37 = 1;
    multiplex.words12 = {23, 23};
    multiplex.videoPid = stream.VideoPid();
    multiplex.videoId = 0xE0;
    multiplex.word29 = choose(23, 5);
    multiplex.soundPid = stream.AudioPid();
    multiplex.soundId = stream.Audio() == DisplayStream::kAac ? 0xC0 : 0xBD;
    multiplex.soundPacketBytes = choose(1934, 972);  // header, samples and 7 bytes more
    multiplex.soundTicks = choose(900, 450);
    multiplex.soundHeaderBytes = choose(7, 5);
    multiplex.soundBytes = choose(1920, 960);  // 10 or 5 ms of 16-bit stereo at 48 kHz
    constexpr uint32_t kTableWords = sizeof(DisplayTable) / 4;
    multiplex.places = {{{0, kTableWords}, {kTableWords, kTableWords}}};
    const auto tables = std::as_writable_bytes(std::span(multiplex.tables));
    Put(tables, 0, MakeProgramAssociation());
    Put(tables, sizeof(DisplayTable), MakeProgramMap(stream));
    multiplex.words130 = {1, 96};
    multiplex.sound = stream.audio;
    return multiplex;
}

}  // namespace mmd::first
