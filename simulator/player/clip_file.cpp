/*
 * Reads clips and their expected pictures from the clip folder and cuts them into packets or
 * planes. Parsing works by shortening a view from the front until it is empty. SplitPackets
 * returns views into the caller's buffer, which must outlive them, while LoadPictures copies the
 * samples into frames.
 */
#include "simulator/player/clip_file.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "clip_folder.h"

namespace sim {
namespace {

/// Reads a plane of one- or two-byte samples from the start of `data`, and removes it there.
std::vector<uint16_t> TakePlane(ByteView& data, size_t samples, size_t sampleBytes) {
    const ByteView from = data.first(samples * sampleBytes);
    // The view is the caller's, so the next call continues with the plane that follows.
    data = data.subspan(from.size());
    std::vector<uint16_t> plane(samples);
    if (sampleBytes == sizeof(uint16_t)) {
        // Two-byte samples are copied in the machine's byte order; memcpy also works if they start
        // at an odd address.
        std::memcpy(plane.data(), from.data(), from.size());
    } else {
        std::ranges::transform(from, plane.begin(), [](std::byte b) { return std::to_integer<uint16_t>(b); });
    }
    return plane;
}

}  // namespace

ByteList LoadClip(const std::string& name) {
    const auto path = std::filesystem::path(kClipFolder) / name;
    std::ifstream file(path, std::ios::binary);
    if (!file) throw std::runtime_error("no clip at " + path.string());
    ByteList bytes(std::filesystem::file_size(path));
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    return bytes;
}

std::vector<ByteView> SplitPackets(ByteView stream) {
    std::vector<ByteView> packets;
    while (!stream.empty()) {
        uint32_t length = 0;
        // With fewer than four bytes left, the length stays 0 and is refused below, before the
        // subtraction could wrap around.
        if (stream.size() >= sizeof length) std::memcpy(&length, stream.data(), sizeof length);
        // With 10 bytes left, a length of 6 fits exactly and 7 throws. Empty packets are refused
        // too.
        if (length == 0 || length > stream.size() - sizeof length) throw std::runtime_error("damaged clip");
        packets.push_back(stream.subspan(sizeof length, length));
        stream = stream.subspan(sizeof length + length);
    }
    return packets;
}

std::vector<Frame> LoadPictures(const std::string& name) {
    const ByteList file = LoadClip(name + ".pictures");
    std::vector<Frame> frames;
    for (ByteView rest = file; !rest.empty();) {
        std::array<uint32_t, 5> head{};
        std::memcpy(head.data(), rest.data(), sizeof head);
        rest = rest.subspan(sizeof head);
        const auto [width, height, chromaWidth, chromaHeight, sampleBytes] = head;
        // Widening the first factor makes the multiplication run in size_t instead of 32 bits.
        const size_t luma = size_t{width} * height, chroma = size_t{chromaWidth} * chromaHeight;
        // Braces evaluate from left to right, so the planes are taken in file order. As function
        // arguments they could be taken in any order.
        frames.push_back({width,
                          height,
                          {TakePlane(rest, luma, sampleBytes), TakePlane(rest, chroma, sampleBytes),
                           TakePlane(rest, chroma, sampleBytes)}});
    }
    return frames;
}

}  // namespace sim
