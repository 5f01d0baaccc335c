/*
 * Codes the pictures that the engine takes from the display, and reports them to the driver.
 * CodeDisplay gets a picture from CodeShown and the sound that belongs to it, packs both into one
 * stream or puts them into two rings, and calls TellOfDisplay, which adds a record to a ring
 * shared with the driver. This code moves `written` on and just looks at `read`, both atomically.
 * RecordAt and WriteRecord also serve the reports of ordinary pictures.
 */
#include <algorithm>
#include <atomic>
#include <cstring>

#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/gpu/work.h"

namespace sim {

ByteList FirstEncodeEngine::CodeShown(Stream& stream) {
    const H264Coder::Stream& properties = stream.properties;
    // Whole macroblocks are coded, so 1080 rows become 1088. A row has a single luma value that
    // depends on the count of displayed pictures, and chroma is grey.
    const size_t width = (properties.width + 15) / 16 * 16, height = (properties.height + 15) / 16 * 16;
    ByteList luma(width * height), chroma(width * height / 2, std::byte{128});
    for (size_t i = 0; i < luma.size(); ++i) {
        luma[i] = DisplaySample(displayed_, static_cast<uint32_t>(i / width));
    }
    ++displayed_;
    ByteList codedLuma(luma.size()), codedChroma(chroma.size());
    H264Coder::Picture picture;
    picture.isIdr = picture.insertsHeaders = picture.messages.beginsPeriod = true;
    // H.264 wants two IDR pictures in a row to have different ids, so the id alternates between 0
    // and 1.
    picture.idrId = stream.shown % 2;
    picture.input = {luma, chroma, width, width};
    picture.coded = {codedLuma, codedChroma, width, width};
    stream.properties.messages = stream.GetMessages();
    return H264Coder::Code(properties, picture);
}

void FirstEncodeEngine::CodeDisplay(Work& work, Stream& stream, const Group& group) {
    const std::span<std::byte> indices = work.Resolve(group.reports, sizeof(driver::ReportIndices));
    if (!stream.display || stream.properties.width == 0 || indices.empty() || group.records == 0) return;
    auto& places = *reinterpret_cast<driver::ReportIndices*>(indices.data());
    const uint32_t end = std::atomic_ref(places.written).load();
    TransportStream& display = *stream.display;
    ByteList video;
    if (display.HasVideo()) video = CodeShown(stream);
    const std::vector<ByteList> sound = display.TakeSound(stream.shown);
    // With a constant rate, the driver adds filler data.
    const size_t wanted = std::max(stream.constantBits / 8, leastBytes_.load());
    // For 5000 wanted bytes, a picture of 3000 gets 2000 of filling and one of 6000 none; the
    // inner minimum keeps the unsigned difference from wrapping.
    const auto filling = static_cast<uint32_t>(video.empty() ? 0 : wanted - std::min(wanted, video.size()));

    const auto time = static_cast<uint32_t>(display.TimeOf(stream.shown));
    driver::DisplayReport report{
        .fillerBytes = filling, .firstWord = {time}, .secondWord = {time}, .type = driver::PictureType::Idr};
    uint64_t unread = 0;
    // Adds up the outputs of records that the driver hasn't read yet, going round the ring: of 4
    // records with `read` at 3 and `written` at 1, those are 3 and 0.
    for (uint32_t place = std::atomic_ref(places.read).load(); place != end;
         place = (place + 1) % group.records) {
        driver::DisplayReport other;
        const std::span<std::byte> record = RecordAt(work, group, place);
        if (record.size() < sizeof other) return;
        std::memcpy(&other, record.data(), sizeof other);
        unread += other.first.bytes;
    }
    const auto put = [](uint32_t& isThere, driver::DisplayReport::Data& data, std::span<std::byte> ring,
                        uint32_t& written, const ByteList& bytes) {
        if (ring.empty() || bytes.empty()) return;
        isThere = 1;
        // The start has to be noted before WriteToRing gives the position for the next output.
        data = {written, static_cast<uint32_t>(bytes.size())};
        written = WriteToRing(ring, written, bytes);
    };
    ByteList samples;
    if (display.IsPacked()) {
        video = display.Pack(stream.shown, video, sound, filling);
    } else {
        video.resize(video.size() + filling);
        for (const ByteList& block : sound) samples.insert(samples.end(), block.begin(), block.end());
    }
    if (!video.empty()) {
        if (unread + video.size() > group.outputBytes)
            work.Report(FaultKind::OutputFull, video.size(), "outputs that nobody has read are there");
        put(report.hasFirst, report.first, work.Resolve(group.output, group.outputBytes), stream.written[0],
            video);
    }
    put(report.hasSecond, report.second, stream.secondOutput, stream.secondWritten, samples);
    if (givesNothing_) report = {.fault = fault_};
    ++stream.shown;
    TellOfDisplay(work, group, report);
}

std::span<std::byte> FirstEncodeEngine::RecordAt(Work& work, const Group& group, uint32_t place) {
    const size_t recordBytes = work.GetModel().reportBytes;
    return work.Resolve(group.reports + sizeof(driver::ReportIndices) + place * recordBytes, recordBytes);
}

bool FirstEncodeEngine::WriteRecord(Work& work, const Group& group, uint32_t place,
                                    std::span<const std::byte> report) {
    const std::span<std::byte> record = RecordAt(work, group, place);
    // Records are used again as the ring goes round, so zeros replace what an earlier report left,
    // also behind the end of a shorter one.
    std::ranges::fill(record, std::byte{0});
    if (!record.empty()) std::ranges::copy(report, record.begin());
    return !record.empty();
}

void FirstEncodeEngine::TellOfDisplay(Work& work, const Group& group, const driver::DisplayReport& report) {
    const std::span<std::byte> indices = work.Resolve(group.reports, sizeof(driver::ReportIndices));
    if (indices.empty() || group.records == 0) return;
    auto& places = *reinterpret_cast<driver::ReportIndices*>(indices.data());
    std::atomic_ref index(places.written);
    const uint32_t next = (index.load() + 1) % group.records;
    // Equal indices mean an empty ring, so one record stays free: of 4, at most 3 can wait.
    if (next == std::atomic_ref(places.read).load())
        return work.Report(FaultKind::BadMessage, next, "too many records");
    // The record is written before the index, which is stored with release order, so that a driver
    // that sees the new index also sees the record.
    if (WriteRecord(work, group, index.load(), std::as_bytes(std::span(&report, 1))))
        index.store(next, std::memory_order_release);
}

}  // namespace sim
