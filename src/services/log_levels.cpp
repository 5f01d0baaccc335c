#include "services/log_levels.h"

#include <algorithm>

namespace mmd {
namespace {

/// Trace categories of a group. The setting DebugLogLevels has two hexadecimal digits for each group.
struct CategoryRange {
    uint8_t group;
    uint8_t first;
    uint8_t last;
};

/// All groups: {number of the group, its first category, its last one}. `TraceCategory` names the categories.
/// Some are in no group, and 38 is in two, 8 and 12.
constexpr CategoryRange kGroups[] = {
    {0, 99, 100},   {1, 78, 78},  {1, 95, 95},  {2, 65, 66},    {3, 75, 75},    {4, 67, 74},  {5, 49, 50},
    {6, 51, 51},    {6, 53, 53},  {7, 23, 29},  {7, 82, 82},    {8, 32, 35},    {8, 38, 39},  {9, 0, 22},
    {10, 41, 41},   {10, 44, 48}, {11, 96, 98}, {12, 36, 38},   {12, 40, 40},   {13, 76, 77}, {13, 79, 79},
    {14, 101, 101}, {15, 57, 64}, {16, 80, 81}, {16, 83, 83},   {16, 85, 85},   {16, 87, 88}, {17, 92, 94},
    {18, 56, 56},   {19, 52, 52}, {19, 54, 55}, {20, 102, 103}, {21, 104, 104},
};

/// The value of a hexadecimal digit, or 16 for other characters.
uint32_t ValueOf(char digit) {
    if (digit >= '0' && digit <= '9') return static_cast<uint32_t>(digit - '0');
    if (digit >= 'a' && digit <= 'f') return static_cast<uint32_t>(digit - 'a' + 10);
    if (digit >= 'A' && digit <= 'F') return static_cast<uint32_t>(digit - 'A' + 10);
    return 16;
}

}  // namespace

uint8_t LogLevelTable::GetLevelBits(uint32_t category) const {
    uint8_t bits = category < perCategory.size() ? perCategory[category] : uint8_t{0};
    for (const CategoryRange& range : kGroups) {
        if (category >= range.first && category <= range.last) bits |= general[range.group];
    }
    return bits;
}

/// Each level has two characters.
void ParseHexLevelString(std::string_view text, std::span<uint8_t> levels) {
    for (uint8_t& level : levels) {
        uint32_t value = 0;
        for (const char digit : text.substr(0, 2)) {
            if (ValueOf(digit) < 16) value = value * 16 + ValueOf(digit);
        }
        level = static_cast<uint8_t>(value);
        text.remove_prefix(std::min<size_t>(text.size(), 2));
    }
}

}  // namespace mmd
