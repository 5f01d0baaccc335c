#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

inline constexpr uint32_t kNv12 = 0x3231564E, kXrgb8888 = 22;  // NV12 as a FOURCC, D3DFMT_X8R8G8B8

/// Throws an error that names `step` unless `result`, an HRESULT of the library or a status of an encoder, is
/// 0.
inline void Check(uint32_t result, const std::string& step) {
    char code[11];
    std::snprintf(code, sizeof code, "0x%08X", result);
    if (result != 0) throw std::runtime_error(step + " answers " + code);
}

/// A baseline JPEG file, from its first byte to the end marker, with the size that its frame header gives.
struct Photo {
    std::vector<char> data;
    uint16_t width = 0, height = 0;

    explicit Photo(const char* path) {
        std::ifstream file(path, std::ios::binary);
        if (!file) throw std::runtime_error(std::string("cannot read ") + path);
        data.assign(std::istreambuf_iterator<char>(file), {});
        const auto number = [&](size_t at) {
            return static_cast<uint16_t>(uint8_t(data[at]) << 8 | uint8_t(data[at + 1]));
        };
        // Skip the segments before the frame header (SOF0, 0xFFC0), by their lengths: cameras put a second,
        // small JPEG image into one of them. After marker and length the frame header has a byte for the bit
        // depth, then height and width.
        size_t header = 2;
        while (header + 9 <= data.size() && number(header) != 0xFFC0) header += 2u + number(header + 2);
        if (header + 9 > data.size()) throw std::runtime_error("this is no baseline JPEG");
        height = number(header + 5);
        width = number(header + 7);
        constexpr std::string_view kEndMark = "\xFF\xD9";
        const auto end = std::search(data.begin() + static_cast<std::ptrdiff_t>(header), data.end(),
                                     kEndMark.begin(), kEndMark.end());
        if (end == data.end()) throw std::runtime_error("this is no baseline JPEG");
        data.erase(end + 2, data.end());
    }
};
