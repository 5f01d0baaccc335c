#include "simulator/player/clip_file.h"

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

}  // namespace sim
