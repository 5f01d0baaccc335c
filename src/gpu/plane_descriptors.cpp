// Descriptors and register values for images and buffers, with the GPU's codes for formats and numbers.

#include "gpu/plane_descriptors.h"

#include <cstddef>

namespace mmd {
namespace {

/// The GPU's codes for an element format.
struct ElementCodes {
    HwFormat format = HwFormat::None;
    /// The format's code in image descriptors up to family 142, where the kind of number has a separate code
    /// (`NumberCode`), and in the registers of colour targets on all families.
    uint8_t code = 0;
    /// The codes in image descriptors from family 143 on. Each stands for the format with one kind of number,
    /// in the order of `NumberKind`; 0 if the GPU can't read the format as such numbers.
    std::array<uint8_t, 8> unified{};
};

/// The codes of all formats that the GPU has. Columns: format, `code`, `unified`.
constexpr ElementCodes kElementCodes[] = {
    {HwFormat::R8, 1, {1, 2, 3, 4, 5, 6, 128, 0}},
    {HwFormat::R16, 2, {7, 8, 9, 10, 11, 12, 0, 13}},
    {HwFormat::R8G8, 3, {14, 15, 16, 17, 18, 19, 129, 0}},
    {HwFormat::R5G6B5, 16, {133}},
    {HwFormat::A1R5G5B5, 17, {134}},
    {HwFormat::R32, 4, {0, 0, 0, 0, 20, 21, 0, 22}},
    {HwFormat::R32F, 4, {0, 0, 0, 0, 0, 0, 0, 22}},
    {HwFormat::R10G10B10A2, 9, {50, 51, 52, 53, 54, 55, 0, 0}},
    {HwFormat::R8G8B8A8, 10, {56, 57, 58, 59, 60, 60, 60, 0}},  // integers and sRGB share a code
    {HwFormat::R16G16B16A16, 12, {65, 66, 67, 68, 69, 70, 0, 71}},
    {HwFormat::R16G16B16A16F, 12, {0, 0, 0, 0, 0, 0, 0, 71}},
    {HwFormat::R32G32B32A32, 14, {0, 0, 0, 0, 75, 76, 0, 77}},
    {HwFormat::R32G32B32A32F, 14, {0, 0, 0, 0, 0, 0, 0, 77}},
    {HwFormat::TiledLuma, 61, {}},
    {HwFormat::TiledChroma, 62, {}},
    {HwFormat::R16G16, 5, {23, 24, 25, 26, 27, 28, 0, 29}},
    {HwFormat::R32G32, 11, {0, 0, 0, 0, 62, 63, 0, 64}},
    {HwFormat::R16F, 2, {0, 0, 0, 0, 0, 0, 0, 13}},
    {HwFormat::R16G16F, 5, {0, 0, 0, 0, 0, 0, 0, 29}},
};

/// `kElementCodes` with the format's number as index.
constexpr auto kCodesByNumber = [] {
    std::array<ElementCodes, 64> all{};
    for (const ElementCodes& codes : kElementCodes) all[static_cast<size_t>(codes.format)] = codes;
    return all;
}();

const ElementCodes& CodesOf(HwFormat format) {
    const auto number = static_cast<size_t>(format);
    return kCodesByNumber[number < kCodesByNumber.size() ? number : 0];
}

/// Returns the code for a kind of number that descriptors have up to family 142.
uint32_t NumberCode(NumberKind number) {
    constexpr std::array<uint8_t, 11> kCodes{0, 1, 2, 3, 4, 5, 9, 7, 10, 12, 13};  // by `NumberKind`
    const auto kind = static_cast<size_t>(number);
    return kind < kCodes.size() ? kCodes[kind] : 0;
}

/// Returns the code for format and kind of number that descriptors have from family 143 on.
uint32_t UnifiedCode(HwFormat format, NumberKind number) {
    constexpr uint32_t kNone = 0x1FF;
    const ElementCodes& codes = CodesOf(format);
    const auto kind = static_cast<size_t>(number);
    return kind < codes.unified.size() && format != HwFormat::None ? codes.unified[kind] : kNone;
}

/// Packs where each component of a texel comes from, by the GPU's codes of three bits.
uint32_t SelectWord(const ComponentSelects& selects) {
    constexpr std::array<uint8_t, 6> kCodes{4, 5, 6, 7, 0, 1};  // by `ComponentSelect`
    uint32_t word = 0;
    for (size_t i = 0; i < selects.size(); ++i) word |= kCodes[static_cast<size_t>(selects[i])] << 3 * i;
    return word;
}

/// Returns the code of a colour target's elements, or 0 for those that can only be read.
uint32_t TargetCode(HwFormat format) {
    if (format == HwFormat::TiledLuma || format == HwFormat::TiledChroma || format == HwFormat::R32G32)
        return 0;
    return CodesOf(format).code;
}

bool IsInteger(NumberKind number) {
    return number == NumberKind::UnsignedInteger || number == NumberKind::SignedInteger;
}

bool IsNormalized(NumberKind number) {
    return number == NumberKind::UnsignedNormalized || number == NumberKind::SignedNormalized;
}

}  // namespace

/// Makes the descriptor of an image. Up to family 142, it has one code for the format, one for the kind of
/// number, and a pitch. Later ones have a single code for both, and more bits for the size: the width begins
/// in the last two bits of dword 1. Returns nothing if a size needs more bits than the descriptor has for it.
std::optional<ImageDescriptor> DescribeImage(DescriptorSet set, const ImageShape& shape) {
    constexpr uint32_t kTwoDimensional = 9u << 28;
    constexpr uint32_t kAlwaysSet = 1u << 31;  // the GPU expects this bit
    // Descriptors have each size less one.
    const uint32_t right = shape.width - 1, bottom = shape.height - 1, rowEnd = shape.pitch - 1;
    const bool isNewest = set == DescriptorSet::From143;
    const uint32_t mostSide = isNewest ? 0xFFFF : 0x3FFF;
    const uint32_t mostPitch = set == DescriptorSet::From110 ? 0x3FFF : 0xFFFF;
    if (right > mostSide || bottom > mostSide || (!isNewest && rowEnd > mostPitch)) return {};
    const uint32_t highAddress = static_cast<uint32_t>(shape.address >> 40) & 0xFF;

    ImageDescriptor words{};
    words[0] = static_cast<uint32_t>(shape.address >> 8);
    words[3] = SelectWord(shape.selects) | (shape.tiling & 31) << 20 | kTwoDimensional;
    if (isNewest) {
        words[1] = highAddress | UnifiedCode(shape.format, shape.number) << 20 | right << 30;
        words[2] = right >> 2 | bottom << 14 | kAlwaysSet;
    } else {
        words[1] = highAddress | uint32_t{CodesOf(shape.format).code} << 20 | NumberCode(shape.number) << 26;
        words[2] = right | bottom << 14;
        words[4] = rowEnd << 13;
    }
    return words;
}

/// Makes the descriptor of a buffer. The first 48 bits are its address. A stride of 0 makes a buffer that the
/// threads of a program share out: each has a part for itself.
BufferDescriptor DescribeBuffer(uint64_t address, uint32_t stride, uint32_t records, uint32_t lastWord) {
    constexpr uint32_t kPartForEachThread = 1u << 31;
    const uint32_t high = static_cast<uint32_t>(address >> 32) & 0xFFFF;
    const uint32_t strideBits = stride != 0 ? (stride & 0x3FFF) << 16 : kPartForEachThread;
    return {static_cast<uint32_t>(address), high | strideBits, records, lastWord};
}

bool IsFloatFormat(HwFormat format) {
    switch (format) {
        case HwFormat::R32F:
        case HwFormat::R16G16B16A16F:
        case HwFormat::R32G32B32A32F:
        case HwFormat::R16F:
        case HwFormat::R16G16F: return true;
        default: return false;
    }
}

/// Returns the kind of number by which a program reads a texture, or `Unset` if the GPU can't read the format
/// in this way: components of less than 8 bits can only be normalised, and those of 32 bits only integers.
NumberKind TextureNumber(HwFormat format, NumberClass numberClass, NumberSign sign) {
    using enum NumberKind;
    // Rows: `NumberClass`. Columns: `NumberSign`.
    constexpr NumberKind kKinds[3][3] = {{UnsignedNormalized, SignedNormalized, OtherNormalized},
                                         {UnsignedInteger, SignedInteger, OtherInteger},
                                         {UnsignedScaled, SignedScaled, OtherScaled}};
    if (IsFloatFormat(format)) return Float;
    const NumberKind kind = kKinds[static_cast<size_t>(numberClass)][static_cast<size_t>(sign)];
    const uint32_t bits = GetFormatComponentBits(format);
    if (bits == 0) return Unset;  // no format
    if (bits < 8) return IsNormalized(kind) ? kind : Unset;
    if (bits == 32) return IsInteger(kind) ? kind : Unset;
    return kind;
}

/// Packs what a register says of a colour target: format, kind of number, order of components, and rounding.
uint32_t DescribeTarget(HwFormat format, NumberKind number, ChannelOrder order) {
    const bool rounds = !IsNormalized(number) && number != NumberKind::Srgb;
    return (TargetCode(format) & 31) << 2 | (static_cast<uint32_t>(number) & 7) << 8 |
           uint32_t{order == ChannelOrder::Bgra} << 11 | uint32_t{IsInteger(number)} << 16 |
           uint32_t{rounds} << 18;
}

/// Chooses the form in which a pixel program outputs colours: 16-bit components where these are exact enough
/// for the target, else 32-bit ones.
std::optional<uint32_t> ExportFormat(HwFormat format, NumberKind number, ChannelOrder order) {
    // The GPU's codes. `Word` stands for a component of 32 bits; the others have four of 16 bits.
    constexpr uint32_t kOneWord = 1, kFirstAndLastWord = 3, kHalfFloats = 4, kUnsigned16 = 5, kSigned16 = 6,
                       kUnsignedIntegers16 = 7, kSignedIntegers16 = 8, kWords = 9;
    constexpr uint32_t kR8 = 1, kR16 = 2, kR8G8 = 3, kR32 = 4, kR16G16 = 5;  // of `TargetCode`
    const uint32_t code = TargetCode(format), bits = GetFormatComponentBits(format);
    const bool hasOneComponent = code == kR8 || code == kR16 || code == kR32;
    const bool hasTwoComponents = code == kR8G8 || code == kR16G16;
    if (hasOneComponent && order == ChannelOrder::Rgba && number != NumberKind::Srgb) return kOneWord;

    switch (number) {
        case NumberKind::UnsignedNormalized:
        case NumberKind::SignedNormalized:
            if (bits <= 10) return kHalfFloats;  // more bits would lose some in a half float
            if (bits == 16) return number == NumberKind::SignedNormalized ? kSigned16 : kUnsigned16;
            return {};
        case NumberKind::Srgb: return bits == 8 ? std::optional(kHalfFloats) : std::nullopt;
        case NumberKind::Float:
            if (bits <= 16) return kHalfFloats;
            break;
        case NumberKind::UnsignedInteger:
            if (bits <= 16) return kUnsignedIntegers16;
            break;
        case NumberKind::SignedInteger:
            if (bits <= 16) return kSignedIntegers16;
            break;
        default: return {};
    }
    return hasTwoComponents && order == ChannelOrder::Bgra ? kFirstAndLastWord : kWords;
}

}  // namespace mmd
