#include <algorithm>
#include <atomic>

#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/gpu/work.h"

namespace sim {

ByteList FirstEncodeEngine::CodeShown(Stream& stream) {
    const H264Coder::Stream& properties = stream.properties;
    const size_t width = (properties.width + 15) / 16 * 16, height = (properties.height + 15) / 16 * 16;
    ByteList luma(width * height), chroma(width * height / 2, std::byte{128});
    for (size_t i = 0; i < luma.size(); ++i) {
        luma[i] = DisplaySample(stream.shown, static_cast<uint32_t>(i / width));
    }
    ByteList codedLuma(luma.size()), codedChroma(chroma.size());
    H264Coder::Picture picture;
    picture.isIdr = picture.insertsHeaders = picture.messages.beginsPeriod = true;
    picture.idrId = stream.shown % 2;
    picture.input = {luma, chroma, width, width};
    picture.coded = {codedLuma, codedChroma, width, width};
    stream.properties.messages = {stream.usability, stream.delays};
    return H264Coder::Code(properties, picture);
}

void FirstEncodeEngine::CodeDisplay(Work& work, Stream& stream, const Group& group) {
    const std::span<std::byte> indices = work.Resolve(group.feedback, kRecordsStart);
    if (!stream.display || stream.properties.width == 0 || indices.empty() || group.records == 0) return;
    TransportStream& display = *stream.display;
    ByteList video;
    if (display.HasVideo()) video = CodeShown(stream);
    const std::vector<ByteList> sound = display.TakeSound(stream.shown);
    // The driver fills up what lacks at a constant rate.
    const size_t wanted = stream.constantBits / 8;
    const auto filling = static_cast<uint32_t>(video.empty() ? 0 : wanted - std::min(wanted, video.size()));

    std::array<uint32_t, 16> record{};
    const auto put = [&](size_t flag, size_t place, std::span<std::byte> ring, uint32_t& written,
                         const ByteList& bytes) {
        if (ring.empty() || bytes.empty()) return;
        record[flag] = 1;
        record[place] = written;
        record[place + 1] = static_cast<uint32_t>(bytes.size());
        written = WriteToRing(ring, written, bytes);
    };
    const auto time = static_cast<uint32_t>(display.TimeOf(stream.shown));
    constexpr uint32_t kIdr = 3;
    constexpr size_t kFirst = 1, kSecond = 2, kFirstPlace = 3, kFilling = 5, kSecondPlace = 7,
                     kFirstTime = 11, kSecondTime = 13, kType = 15;
    ByteList samples;
    if (display.IsPacked()) {
        video = display.Pack(stream.shown, video, sound, filling);
    } else {
        video.resize(video.size() + filling);
        for (const ByteList& block : sound) samples.insert(samples.end(), block.begin(), block.end());
    }
    if (!video.empty())
        put(kFirst, kFirstPlace, work.Resolve(group.output, group.outputBytes), stream.written[0], video);
    put(kSecond, kSecondPlace, stream.secondOutput, stream.secondWritten, samples);
    record[kFilling] = filling;
    record[kFirstTime] = record[kSecondTime] = time;
    record[kType] = kIdr;
    ++stream.shown;

    std::atomic_ref index(*reinterpret_cast<uint32_t*>(indices.data() + 4));
    const size_t recordBytes = work.GetModel().reportBytes;
    const uint64_t address = group.feedback + kRecordsStart + index.load() * recordBytes;
    const std::span<std::byte> bytes = work.Resolve(address, recordBytes);
    if (bytes.empty()) return;
    std::ranges::fill(bytes, std::byte{0});
    std::ranges::copy(std::as_bytes(std::span(record)), bytes.begin());
    index.store((index.load() + 1) % group.records, std::memory_order_release);
}

}  // namespace sim
