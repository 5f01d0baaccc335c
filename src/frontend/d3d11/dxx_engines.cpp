#include "frontend/d3d11/dxx_engines.h"

namespace mmd {
namespace {

using Names = DxxEngines::Names;

constexpr std::array<Names, kEngineKindCount> kUsual{{
    {7, 0},   {38, 49}, {0, 4},   {3, 8},   {5, 9},   {5, 9},   {5, 9},   {8, 19},
    {38, 49}, {10, 9},  {5, 9},   {10, 9},  {11, 22}, {11, 22}, {15, 30}, {15, 30},
    {15, 30}, {18, 33}, {30, 44}, {14, 29}, {22, 45}, {31, 45}, {31, 45}, {31, 0},
}};

/// An engine that a GPU may have, and the kind of context that it then serves.
struct Rule {
    uint8_t engine;
    uint8_t kind;
    Names names;
};
constexpr Rule kRules[] = {
    {3, 1, {2, 3}},     {35, 1, {19, 35}},  {22, 12, {11, 22}}, {36, 12, {20, 36}}, {23, 13, {12, 23}},
    {37, 13, {21, 37}}, {20, 8, {9, 20}},   {38, 8, {23, 38}},  {41, 18, {24, 41}}, {41, 14, {25, 41}},
    {41, 15, {26, 41}}, {41, 16, {27, 41}}, {48, 21, {35, 48}}, {48, 22, {36, 48}}, {48, 23, {37, 48}},
    {31, 15, {16, 31}}, {32, 16, {17, 32}}, {46, 22, {32, 46}}, {47, 23, {33, 47}}, {10, 5, {6, 10}},
    {28, 18, {13, 28}},
};

}  // namespace

DxxEngines::DxxEngines(std::span<const uint8_t> present) : names_(kUsual) {
    for (const uint8_t engine : present) {
        for (const Rule& rule : kRules) {
            if (rule.engine == engine) names_[rule.kind] = rule.names;
        }
        // Without an engine of its own yet, the thirteenth shares this one.
        if (engine == 36 && names_[13].type == 11) names_[13] = {20, 36};
        if (engine == 48) names_[18].id = 48;
    }
}

bool DxxEngines::IsListed(EngineKind kind) const {
    constexpr uint32_t kNoDecoder = kUsual[1].type, kNoNewDecoder = kUsual[18].type;
    const uint32_t type = Of(kind).type;
    return type != kNoDecoder && type != kNoNewDecoder;
}

}  // namespace mmd
