#include "simulator/gpu/views/image.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint32_t Bits(uint32_t word, uint32_t first, uint32_t count) {
    return word >> first & ((1u << count) - 1);
}

/// What a descriptor or the registers say about an image, before it is checked against the memory.
struct Shape {
    uint64_t address = 0;
    uint32_t width = 0, height = 0;
    uint32_t pitch = 0;   // in elements; 0: not specified
    uint32_t tiling = 0;  // tile or swizzle mode; 0: linear
    std::optional<Format> format{};
};

uint64_t Address(uint32_t low, uint32_t high) { return (low | uint64_t{high & 0xFF} << 32) << 8; }

Shape ReadOldImage(std::span<const uint32_t, 8> d, uint32_t family) {
    return {.address = Address(d[0], d[1]),
            .width = Bits(d[2], 0, 14) + 1,
            .height = Bits(d[2], 14, 14) + 1,
            .pitch = Bits(d[4], 13, family < 141 ? 14 : 16) + 1,
            .tiling = Bits(d[3], 20, 5),
            .format = FormatFromCodes(Bits(d[1], 20, 6), Bits(d[1], 26, 4))};
}

Shape ReadNewImage(std::span<const uint32_t, 8> d) {
    return {.address = Address(d[0], d[1]),
            .width = (Bits(d[2], 0, 14) << 2 | Bits(d[1], 30, 2)) + 1,
            .height = Bits(d[2], 14, 16) + 1,
            .pitch = 0,
            .tiling = Bits(d[3], 20, 5),
            .format = FormatFromUnifiedCode(Bits(d[1], 20, 9))};
}

/// The pitch of the plane at this address, or the usual one if the host hasn't reported any.
uint32_t FindPitch(const Work& work, uint64_t address, uint32_t rowBytes) {
    if (const auto plane = work.FindPlane(address)) return plane->pitch;
    return (rowBytes + 255) / 256 * 256;
}

/// Returns the image without its memory. Empty, with a fault, if programs can't access memory in this way.
std::optional<Image> Check(const Work& work, const Shape& shape) {
    if (!shape.format) {
        work.Report(FaultKind::BadArgument, shape.address, "an image without a known format");
        return std::nullopt;
    }
    const auto plane = work.FindPlane(shape.address);
    const bool isInTiles = plane && plane->tiledElement != 0;
    if (shape.tiling != 0 && !isInTiles && !work.KnowsTiles()) {
        work.Report(FaultKind::Tiled, shape.address, "tile or swizzle mode ", shape.tiling);
        return std::nullopt;
    }
    const uint32_t bytes = shape.format->bytes;
    Image image{
        .address = shape.address, .width = shape.width, .height = shape.height, .format = *shape.format};
    image.pitch = shape.pitch ? shape.pitch * bytes : FindPitch(work, shape.address, shape.width * bytes);
    if (uint64_t{image.width} * bytes > image.pitch) {
        work.Report(FaultKind::OutOfBounds, shape.address, "an image of ", image.width,
                    " elements in rows of ", image.pitch / bytes);
        return std::nullopt;
    }
    // The position of an element in a tiled plane depends on its size, and on the plane's start and pitch:
    // all must be those of the surface.
    const bool isSeen = !isInTiles || (shape.tiling != 0 && bytes == plane->tiledElement &&
                                       shape.address == plane->offset && image.pitch == plane->pitch);
    if (isSeen) return image;
    work.Report(FaultKind::Tiled, shape.address, "elements of ", bytes, " bytes in rows of ", image.pitch,
                " with mode ", shape.tiling, ", where tiles have ", plane->tiledElement, " and ",
                plane->pitch, ", from ", shape.address - plane->offset, " on");
    return std::nullopt;
}

/// Whether the image is tiled by the test or program that has created it (`Memory::SetTiles`), and not by the
/// host.
bool IsBrought(const Work& work, const Shape& shape) {
    const auto plane = work.FindPlane(shape.address);
    return shape.tiling != 0 && !(plane && plane->tiledElement != 0);
}

// Registers of colour target 0. Those of the next targets follow at distances of `kStep`, others one by one.
constexpr uint32_t kBase = 0xA318, kStep = 15;
constexpr uint32_t kPitch = 0xA319, kBaseHigh141 = 0xA319, kBaseHigh143 = 0xA390;
constexpr uint32_t kSlice = 0xA31A, kSize141 = 0xA31A, kSize143 = 0xA3B0;
constexpr uint32_t kPitch141 = 0xA1E8;
constexpr uint32_t kInfo = 0xA31C;
constexpr uint32_t kAttributes = 0xA31D, kAttributes143 = 0xA3B8;

Shape ReadTargetShape(const RegisterFile& registers, uint32_t family, uint32_t index) {
    const auto own = [&](uint32_t first) { return registers[first + kStep * index]; };
    const uint32_t info = own(kInfo);
    Shape shape{.format = TargetFormatFromCodes(Bits(info, 2, 5), Bits(info, 8, 3))};
    if (family < 141) {  // sizes count blocks of 8 x 8 pixels
        shape.address = Address(own(kBase), 0);
        shape.pitch = (Bits(own(kPitch), 0, 11) + 1) * 8;
        shape.height = uint32_t((uint64_t{Bits(own(kSlice), 0, 22)} + 1) * 64 / shape.pitch);
        shape.tiling = Bits(own(kAttributes), 0, 5);
    } else if (family < 143) {
        shape.address = Address(own(kBase), own(kBaseHigh141));
        shape.pitch = Bits(registers[kPitch141 + index], 0, 16) + 1;
        shape.height = Bits(own(kSize141), 0, 14) + 1;
        shape.tiling = Bits(own(kAttributes), 18, 5);
    } else {
        shape.address = Address(own(kBase), registers[kBaseHigh143 + index]);
        shape.pitch = Bits(registers[kSize143 + index], 14, 14) + 1;
        shape.height = Bits(registers[kSize143 + index], 0, 14) + 1;
        shape.tiling = Bits(registers[kAttributes143 + index], 14, 5);
    }
    shape.width = shape.pitch;
    return shape;
}

}  // namespace

std::optional<Image> ReadImage(const Work& work, std::span<const uint32_t, 8> descriptor) {
    constexpr uint32_t kTwoDimensional = 9;
    const uint32_t family = work.GetModel().family;
    const Shape shape = family < 143 ? ReadOldImage(descriptor, family) : ReadNewImage(descriptor);
    if (descriptor[3] >> 28 != kTwoDimensional) {
        work.Report(FaultKind::BadArgument, shape.address, "an image of type ", descriptor[3] >> 28);
        return std::nullopt;
    }
    std::optional<Image> image = Check(work, shape);
    if (!image) return std::nullopt;
    for (uint32_t i = 0; i < 4; ++i) image->channels[i] = Channel(Bits(descriptor[3], 3 * i, 3));
    const uint64_t end =
        uint64_t{image->pitch} * (image->height - 1) + uint64_t{image->width} * image->format.bytes;
    image->memory = IsBrought(work, shape) ? work.Untile(image->address, image->pitch, image->height)
                                           : work.Guard(image->address, work.Resolve(image->address, end));
    return image->memory.empty() ? std::nullopt : image;
}

std::optional<Image> ReadTarget(const Work& work, const RegisterFile& registers, uint32_t index) {
    const Shape shape = ReadTargetShape(registers, work.GetModel().family, index);
    std::optional<Image> image = Check(work, shape);
    if (!image) return std::nullopt;
    const bool isSwapped = registers[kInfo + kStep * index] >> 11 & 1;
    image->channels = {Channel::X, Channel::Y, Channel::Z, Channel::W};
    if (isSwapped) std::swap(image->channels[0], image->channels[2]);
    image->memory = IsBrought(work, shape) ? work.Untile(image->address, image->pitch, image->height)
                                           : work.Guard(image->address, work.ResolveRest(image->address));
    uint64_t rows = image->memory.size() / image->pitch;
    const uint64_t rest = image->memory.size() % image->pitch;
    if (image->height > rows &&
        rest != 0) {  // as with a bottom field, whose last row ends with the allocation
        ++rows;
        image->lastWidth = uint32_t(rest / image->format.bytes);
    }
    image->height = uint32_t(std::min<uint64_t>(image->height, rows));
    if (image->height == 0 && !image->memory.empty())
        work.Report(FaultKind::OutOfBounds, image->address, "not one row fits the allocation");
    return image->height == 0 ? std::nullopt : image;
}

bool IsTargetBound(const RegisterFile& registers, uint32_t index) {
    return registers[kBase + kStep * index] != 0;
}

}  // namespace sim
