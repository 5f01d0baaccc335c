#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

inline constexpr uint32_t kNv12 = 0x3231564E, kXrgb8888 = 22;  // a FOURCC and a number of Direct3D 9

inline void Check(uint32_t result, const std::string& step) {
    char code[11];
    std::snprintf(code, sizeof code, "0x%08X", result);
    if (result != 0) throw std::runtime_error(step + " answers " + code);
}

/// A JPEG file up to its end mark.
struct Photo {
    std::vector<char> data;
    uint16_t width = 0, height = 0;

    explicit Photo(const char* path) {
        std::ifstream file(path, std::ios::binary);
        data.assign(std::istreambuf_iterator<char>(file), {});
        const auto find = [&](const std::string& mark) {
            return std::search(data.begin(), data.end(), mark.begin(), mark.end());
        };
        // After its mark, the frame header has its length, the depth, height and width.
        const auto header = find("\xFF\xC0"), end = find("\xFF\xD9");
        if (data.end() - header < 9 || end == data.end()) throw std::runtime_error("no photo");
        const auto number = [&](int at) {
            return static_cast<uint16_t>(uint8_t(header[at]) << 8 | uint8_t(header[at + 1]));
        };
        width = number(7);
        height = number(5);
        data.erase(end + 2, data.end());
    }
};
