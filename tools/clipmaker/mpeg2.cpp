#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <unistd.h>

#include "coders.h"

namespace {

namespace fs = std::filesystem;

void WritePlane(std::FILE* file, const std::vector<uint16_t>& samples) {
    const std::vector<uint8_t> bytes(samples.begin(), samples.end());
    std::fwrite(bytes.data(), 1, bytes.size(), file);
}

/// Every other line of a plane: one field.
std::vector<uint16_t> TakeField(const std::vector<uint16_t>& samples, int width, int first) {
    std::vector<uint16_t> field;
    for (size_t row = first; (row + 1) * width <= samples.size(); row += 2) {
        const auto begin = samples.begin() + static_cast<ptrdiff_t>(row * width);
        field.insert(field.end(), begin, begin + width);
    }
    return field;
}

/// Encodes 4:2:0 pictures with `mpeg2enc`. It can write only to a file, so the stream goes through a
/// temporary one.
Bytes Run(const std::string& options, const std::string& name, int width, int height, char lines,
          const std::vector<YuvPicture>& pictures) {
    const fs::path path = fs::temp_directory_path() / ("clipmaker-" + name + std::to_string(getpid()));
    const std::string command = "mpeg2enc -v 0 -f 3 -n p -M 0 " + options + " -o '" + path.string() + "'";
    std::FILE* const input = popen(command.c_str(), "w");
    if (!input) throw std::runtime_error("mpeg2enc does not start");
    std::fprintf(input, "YUV4MPEG2 W%d H%d F25:1 I%c A1:1 C420jpeg\n", width, height, lines);
    for (const YuvPicture& picture : pictures) {
        std::fputs("FRAME\n", input);
        for (const auto* plane : {&picture.y, &picture.u, &picture.v}) WritePlane(input, *plane);
    }
    if (pclose(input) != 0) throw std::runtime_error("mpeg2enc refused " + name);
    std::ifstream file(path, std::ios::binary);
    Bytes stream{std::istreambuf_iterator<char>(file), {}};
    fs::remove(path);
    return stream;
}

/// Makes field pictures of a stream whose frames are single fields, of half the height and each in a group of
/// pictures of its own. Only the headers change: a decoder then takes each two pictures for the fields of one
/// frame.
Bytes TurnIntoFields(const Bytes& frames, int height) {
    constexpr uint8_t kSequence = 0xB3, kExtension = 0xB5, kGroup = 0xB8, kOfSequence = 1, kOfPicture = 8;
    constexpr uint8_t kStart[]{0, 0, 1};
    Bytes stream;
    int fields = 0;
    for (auto unit = frames.begin(); unit != frames.end();) {
        const auto next =
            std::search(unit + std::size(kStart), frames.end(), std::begin(kStart), std::end(kStart));
        const size_t start = stream.size();
        stream.insert(stream.end(), unit, next);
        unit = next;
        const uint8_t code = stream[start + 3];
        uint8_t* const header = stream.data() + start + 4;
        if (code == kSequence) {
            header[1] = static_cast<uint8_t>((header[1] & 0xF0) | height >> 8);
            header[2] = static_cast<uint8_t>(height);
        } else if (code == kGroup && fields % 2 != 0) {
            stream.resize(start);  // the second field is in the group of the first
        } else if (code == kExtension && header[0] >> 4 == kOfSequence) {
            header[1] &= 0xF7;  // not progressive
        } else if (code == kExtension && header[0] >> 4 == kOfPicture) {
            header[2] = static_cast<uint8_t>((header[2] & 0xFC) | (fields++ % 2 == 0 ? 1 : 2));
            header[3] &= 0x3E;  // no order of fields, no tools for frames
            header[4] &= 0x7F;  // not progressive
        }
    }
    return stream;
}

}  // namespace

Bytes CodeMpeg2(const Film& film, const std::string& options, bool interlaced) {
    std::vector<YuvPicture> pictures;
    for (int i = 0; i < film.pictures; ++i) {
        pictures.push_back((interlaced ? film.Weave(i) : film.Draw(i)).Yuv(8));
    }
    return Run(options + (interlaced ? " -I 1" : " -I 0"), film.title, film.width, film.height,
               interlaced ? 't' : 'p', pictures);
}

Bytes CodeMpeg2Fields(const Film& film, const std::string& options) {
    std::vector<YuvPicture> fields;
    for (int i = 0; i < film.pictures; ++i) {
        const YuvPicture frame = film.Weave(i).Yuv(8);
        for (int first : {0, 1}) {
            fields.push_back({frame.width, frame.height / 2, frame.chromaWidth, frame.chromaHeight / 2,
                              TakeField(frame.y, frame.width, first),
                              TakeField(frame.u, frame.chromaWidth, first),
                              TakeField(frame.v, frame.chromaWidth, first)});
        }
    }
    return TurnIntoFields(
        Run(options + " -I 0 -g 1 -G 1", film.title, film.width, film.height / 2, 'p', fields), film.height);
}
