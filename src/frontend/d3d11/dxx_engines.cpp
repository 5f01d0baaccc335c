#include "frontend/d3d11/dxx_engines.h"

namespace mmd {
namespace {

using Names = DxxEngines::Names;

/// The host's numbers {type, id} for each `EngineKind`, unless the GPU's list of engines says otherwise
/// (`kRules`). {38, 49} and {30, 44} only hold the place of decoders that the GPU may lack. Several kinds can
/// share an engine, as all first encoders do. Kinds named by a number aren't used.
constexpr std::array<Names, kEngineKindCount> kUsual{{
    {7, 0},   {38, 49}, {0, 4},    // Graphics, Decode, Unused2
    {3, 8},   {5, 9},   {5, 9},    // Unused3, FirstEncode, FastFirstEncode
    {5, 9},   {8, 19},  {38, 49},  // OldDisplayEncode, Unused7, Jpeg
    {10, 9},  {5, 9},   {10, 9},   // DisplayEncode, Encode10, Encode11
    {11, 22}, {11, 22},            // EncodingDecode, SecondEncodingDecode
    {15, 30}, {15, 30}, {15, 30},  // NewEncode, SecondNewEncode, ThirdNewEncode
    {18, 33}, {30, 44}, {14, 29},  // SimpleEncode, NewDecode, NewJpeg
    {22, 45}, {31, 45},            // Register, OtherNewEncode
    {31, 45}, {31, 0},             // SecondOtherNewEncode, ThirdOtherNewEncode
}};

/// If the GPU's list of engines has the number `engine`, the host knows `kind` by the numbers in `names`. Of
/// several engines for one kind, the last one in the GPU's list counts. Engines 41 and 48 serve several
/// kinds. The kinds with "Other" are encoders on the second display pipe.
struct Rule {
    uint8_t engine;
    EngineKind kind;
    Names names;  ///< type and id, as in `kUsual`
};
constexpr Rule kRules[] = {
    {3, EngineKind::Decode, {2, 3}},
    {35, EngineKind::Decode, {19, 35}},
    {22, EngineKind::EncodingDecode, {11, 22}},
    {36, EngineKind::EncodingDecode, {20, 36}},
    {23, EngineKind::SecondEncodingDecode, {12, 23}},
    {37, EngineKind::SecondEncodingDecode, {21, 37}},
    {20, EngineKind::Jpeg, {9, 20}},
    {38, EngineKind::Jpeg, {23, 38}},
    {41, EngineKind::NewDecode, {24, 41}},
    {41, EngineKind::NewEncode, {25, 41}},
    {41, EngineKind::SecondNewEncode, {26, 41}},
    {41, EngineKind::ThirdNewEncode, {27, 41}},
    {48, EngineKind::OtherNewEncode, {35, 48}},
    {48, EngineKind::SecondOtherNewEncode, {36, 48}},
    {48, EngineKind::ThirdOtherNewEncode, {37, 48}},
    {31, EngineKind::SecondNewEncode, {16, 31}},
    {32, EngineKind::ThirdNewEncode, {17, 32}},
    {46, EngineKind::SecondOtherNewEncode, {32, 46}},
    {47, EngineKind::ThirdOtherNewEncode, {33, 47}},
    {10, EngineKind::FastFirstEncode, {6, 10}},
    {28, EngineKind::NewDecode, {13, 28}},
};

}  // namespace

DxxEngines::DxxEngines(std::span<const uint8_t> present) : names_(kUsual) {
    for (const uint8_t engine : present) {
        for (const Rule& rule : kRules) {
            if (rule.engine == engine) names_[static_cast<size_t>(rule.kind)] = rule.names;
        }
        // Engine 36 also serves as the second one of its kind, unless the list has had another one before.
        constexpr size_t kSecond = static_cast<size_t>(EngineKind::SecondEncodingDecode);
        const bool hasOwnEngine = names_[kSecond].type != kUsual[kSecond].type;
        if (engine == 36 && !hasOwnEngine) names_[kSecond] = {20, 36};
        // Engine 48 leaves new decoders their type, and only changes their id.
        if (engine == 48) names_[static_cast<size_t>(EngineKind::NewDecode)].id = 48;
    }
}

bool DxxEngines::IsListed(EngineKind kind) const {
    const bool isDecoder =
        kind == EngineKind::Decode || kind == EngineKind::Jpeg || kind == EngineKind::NewDecode;
    return !isDecoder || Of(kind).type != kUsual[static_cast<size_t>(kind)].type;
}

}  // namespace mmd
