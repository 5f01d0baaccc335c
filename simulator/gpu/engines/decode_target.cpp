/*
 * Scales decoded pictures and writes them into the surfaces of the decode engine. The constructor
 * works out where the samples of each component lie and cuts columns and rows to what the buffer
 * holds. Store then goes through those places row by row: ReadRow brings samples to 16 bits, and
 * WriteRow puts them down in the surface's layout. Field gives a view of every second line, both
 * of a picture and of a target, so interlaced pictures take the same path.
 */
#include "simulator/gpu/engines/decode_target.h"

#include <algorithm>

namespace sim {
namespace {

/// Reads a row of a plane that is scaled to `width` x `height`: downscaling averages samples, upscaling
/// repeats them.
template <class Sample>
void ReadRow(const PlanarPicture::Plane& plane, uint32_t y, uint32_t width, uint32_t height,
             std::span<uint16_t> row) {
    const auto line = [&plane](uint32_t at) {
        return reinterpret_cast<const Sample*>(static_cast<const std::byte*>(plane.samples) +
                                               at * plane.stride);
    };
    if (plane.width == width && plane.height == height) {
        std::copy_n(line(y), row.size(), row.begin());
        return;
    }
    // With an odd size, the last sample of a plane that is halved isn't averaged.
    const auto first = [](uint64_t at, uint32_t from, uint32_t to) {
        // The samples from `first(x)` up to `first(x + 1)` are averaged for x. From 5 to 3
        // samples, 5 counts as 6, which gives the starts 0, 2, 4 and the end 5: two pairs, then
        // the last sample alone.
        const uint64_t whole = from + uint64_t{1} == uint64_t{2} * to ? from + uint64_t{1} : from;
        return static_cast<uint32_t>(std::min<uint64_t>(at * whole / to, from));
    };
    const uint32_t top = first(y, plane.height, height);
    // Upscaling can give two neighbours the same start, as from 2 to 4 rows, where rows 0 and 1
    // both start at 0. At least one sample is then taken, so `count` isn't 0.
    const uint32_t bottom = std::max(top + 1, first(y + uint64_t{1}, plane.height, height));
    for (uint32_t x = 0; x < row.size(); ++x) {
        const uint32_t left = first(x, plane.width, width);
        const uint32_t right = std::max(left + 1, first(x + uint64_t{1}, plane.width, width));
        uint32_t sum = 0;
        for (uint32_t at = top; at < bottom; ++at) {
            for (uint32_t column = left; column < right; ++column) sum += line(at)[column];
        }
        const uint32_t count = (right - left) * (bottom - top);
        row[x] = static_cast<uint16_t>((sum + count / 2) / count);
    }
}

/// Samples of two bytes have their value in the high bits.
void WriteRow(std::span<const uint16_t> row, std::byte* out, size_t step, size_t sampleBytes,
              uint32_t bitDepth) {
    if (sampleBytes == 2) {
        for (size_t x = 0; x < row.size(); ++x) {
            // Ten bits move up by six, so 1023 becomes 0xFFC0, stored with the low byte first.
            const uint32_t value = static_cast<uint32_t>(row[x]) << (16 - bitDepth);
            out[x * step] = static_cast<std::byte>(value);
            out[x * step + 1] = static_cast<std::byte>(value >> 8);
        }
        return;
    }
    for (size_t x = 0; x < row.size(); ++x) out[x * step] = static_cast<std::byte>(row[x] >> (bitDepth - 8));
}

}  // namespace

PlanarPicture PlanarPicture::Field(bool bottom) const {
    PlanarPicture field = *this;
    for (Plane& plane : field.planes) {
        // The bottom field starts one line down, which has to be computed before the stride
        // doubles. Of 5 lines, the top field gets 3 and the bottom field 2.
        if (bottom) plane.samples = static_cast<const std::byte*>(plane.samples) + plane.stride;
        plane.height = (plane.height + !bottom) / 2;
        plane.stride *= 2;
    }
    return field;
}

PlanarPicture PlanarPicture::Crop(uint32_t width, uint32_t height) const {
    PlanarPicture part = *this;
    for (size_t i = 0; i < planes.size(); ++i) {
        const uint32_t half = i > 0;
        part.planes[i].width = std::min(planes[i].width, (width + half) >> half);
        part.planes[i].height = std::min(planes[i].height, (height + half) >> half);
    }
    return part;
}

DecodeTarget::DecodeTarget(std::span<std::byte> buffer, const PlaneFields& fields, uint32_t width,
                           uint32_t height, uint32_t bitDepth)
    : packed_(fields.chromaOffset == 0 || fields.chromaOffset == fields.lumaOffset) {
    const uint32_t columns = std::min(width, fields.lumaPitch);
    if (packed_) {
        const size_t pitch = size_t{2} * fields.lumaPitch;
        // The bytes of two pixels are Y, Cb, Y, Cr: luma has a step of 2, and the chroma samples
        // start at 1 and 3 with a step of 4. Chroma has as many rows as luma here.
        components_ = {Place(buffer, fields.lumaOffset, pitch, 2, columns, height),
                       Place(buffer, fields.lumaOffset + uint64_t{1}, pitch, 4, (columns + 1) / 2, height),
                       Place(buffer, fields.lumaOffset + uint64_t{3}, pitch, 4, (columns + 1) / 2, height)};
        return;
    }
    if (fields.chromaOffset <= fields.lumaOffset || fields.lumaPitch == 0) return;
    const uint64_t distance = fields.chromaOffset - fields.lumaOffset;
    if (bitDepth > 8) sampleBytes_ = 2;
    const size_t pitch = sampleBytes_ * fields.lumaPitch, chromaPitch = sampleBytes_ * 2 * fields.chromaPitch;
    // Luma rows must end where the chroma begins. If a picture has 1080 rows but the chroma lies
    // 1072 pitches away, 1072 luma rows are written and the chroma stays intact.
    const auto rows = static_cast<uint32_t>(std::min<uint64_t>(height, distance / pitch));
    const uint32_t pairs = std::min((columns + 1) / 2, fields.chromaPitch);
    const uint64_t chroma = fields.chromaOffset;
    components_ = {
        Place(buffer, fields.lumaOffset, pitch, sampleBytes_, columns, rows),
        Place(buffer, chroma, chromaPitch, 2 * sampleBytes_, pairs, (rows + 1) / 2),
        Place(buffer, chroma + sampleBytes_, chromaPitch, 2 * sampleBytes_, pairs, (rows + 1) / 2)};
}

DecodeTarget::Component DecodeTarget::Place(std::span<std::byte> buffer, uint64_t offset, size_t pitch,
                                            size_t step, uint32_t columns, uint32_t rows) const {
    const uint64_t rowBytes = columns == 0 ? 0 : (columns - 1) * step + sampleBytes_;
    if (rowBytes == 0 || offset + rowBytes > buffer.size()) return {};
    // The last row needs room for its samples but not for a full pitch: 1000 bytes with a pitch of
    // 256 and rows of 200 hold (1000 - 200) / 256 + 1 = 4 rows.
    const uint64_t fitting = (buffer.size() - offset - rowBytes) / pitch + 1;
    return {buffer.subspan(offset), pitch, step, columns,
            static_cast<uint32_t>(std::min<uint64_t>(rows, fitting))};
}

void DecodeTarget::Store(const PlanarPicture& picture, uint32_t width, uint32_t height) const {
    std::vector<uint16_t> row;
    for (size_t i = 0; i < components_.size(); ++i) {
        const Component& component = components_[i];
        const PlanarPicture::Plane& plane = picture.planes[i];
        const uint32_t fullWidth = i == 0 ? width : (width + 1) / 2;
        const uint32_t fullHeight = i == 0 || packed_ ? height : (height + 1) / 2;
        // A row shorter than the scaled width crops the picture on the right. The initial value is
        // the middle of the range, 128 for eight bits, and stays where the plane has no samples.
        row.assign(std::min(fullWidth, component.columns),
                   static_cast<uint16_t>(1 << (picture.bitDepth - 1)));
        for (uint32_t y = 0; y < std::min(fullHeight, component.rows); ++y) {
            if (!plane.samples) {
                // A picture without colours is grey.
            } else if (picture.bitDepth > 8) {
                ReadRow<uint16_t>(plane, y, fullWidth, fullHeight, row);
            } else {
                ReadRow<uint8_t>(plane, y, fullWidth, fullHeight, row);
            }
            WriteRow(row, component.bytes.data() + y * component.pitch, component.step, sampleBytes_,
                     picture.bitDepth);
        }
    }
}

DecodeTarget DecodeTarget::Field(bool bottom) const {
    DecodeTarget field = *this;
    for (Component& component : field.components_) {
        if (component.rows == 0) continue;
        if (bottom)
            component.bytes = component.bytes.subspan(std::min(component.pitch, component.bytes.size()));
        component.rows = (component.rows + (bottom ? 0 : 1)) / 2;
        component.pitch *= 2;
    }
    return field;
}

}  // namespace sim
