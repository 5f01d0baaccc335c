#include "simulator/player/clip_file.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "clip_folder.h"

namespace sim {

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
        if (stream.size() >= sizeof length) std::memcpy(&length, stream.data(), sizeof length);
        if (length == 0 || length > stream.size() - sizeof length) throw std::runtime_error("damaged clip");
        packets.push_back(stream.subspan(sizeof length, length));
        stream = stream.subspan(sizeof length + length);
    }
    return packets;
}

}  // namespace sim
