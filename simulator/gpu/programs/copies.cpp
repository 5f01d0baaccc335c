/*
 * Copies and fills buffers and images in simulated GPU memory. A program's object reads its
 * arguments once, when it is built, and is then called with spans, which are runs of items in one
 * row. A call clips its span to the requested size and, for copies, also to the memory or image on
 * both sides, so that a copy that is too large is shortened rather than refused. Buffer copies all
 * end in CopyDwords, which does this second clipping for them. The table at the end ties kernel
 * names to the classes through RunKernel.
 */
#include <algorithm>
#include <cstring>

#include "simulator/gpu/programs/program_lists.h"

namespace sim {
namespace {

using Pair = std::array<uint32_t, 2>;  // x, y

/// How many items of the span are before `end`.
uint32_t CountBefore(uint32_t end, const Span& span) {
    // The comparison comes first because end - span.x would wrap for a span that starts past the
    // end. With end 10, a span of 8 items from x = 4 has 6 left, and one from x = 12 has none.
    return span.x < end ? std::min(span.count, end - span.x) : 0;
}

/// Copies as much as both buffers contain. Positions and counts are in dwords.
void CopyDwords(const Buffer& source, uint64_t from, const Buffer& target, uint64_t to, uint64_t count) {
    const auto rest = [](const Buffer& buffer, uint64_t place) {
        // Counts whole dwords, so up to three odd bytes at the end of a buffer are left out.
        const uint64_t size = buffer.memory.size() / 4;
        return place < size ? size - place : 0;
    };
    // A start beyond either buffer gives a count of zero, which must skip the copy, as even
    // indexing there would be out of range. With 100 dwords in the source, a copy of 8 from 96
    // shrinks to 4. The two ranges may overlap, which memmove allows.
    count = std::min({count, rest(source, from), rest(target, to)});
    if (count != 0) std::memmove(&target.memory[4 * to], &source.memory[4 * from], 4 * count);
}

class CopyImage {
public:
    explicit CopyImage(const Arguments& a)
        : source_(a["source"]), target_(a["target"]), from_(a["from"]), to_(a["to"]), size_(a["size"]) {}

    void operator()(const Span& span) const {
        const Image &source = source_.GetImage(), &target = target_.GetImage();
        // Added in 64 bits, so that a large origin can't wrap round to a small coordinate and pass
        // the checks below.
        const uint64_t sourceX = uint64_t{from_[0]} + span.x, targetX = uint64_t{to_[0]} + span.x;
        const uint64_t sourceY = uint64_t{from_[1]} + span.y, targetY = uint64_t{to_[1]} + span.y;
        // The subtractions for the count below rely on both x positions being inside their images.
        if (span.y >= size_[1] || sourceY >= source.height || targetY >= target.height ||
            sourceX >= source.width || targetX >= target.width)
            return;
        const uint64_t count =
            std::min<uint64_t>({CountBefore(size_[0], span), source.width - sourceX, target.width - targetX});
        const uint32_t bytes = std::min(source.format.bytes, target.format.bytes);
        std::memmove(&target.memory[target.pitch * targetY + bytes * targetX],
                     &source.memory[source.pitch * sourceY + bytes * sourceX], bytes * count);
    }

private:
    const Texture source_, target_;
    const Pair from_, to_, size_;
};

// A linear copy where each item is one dword, so span.y plays no part.
class CopyBuffer {
public:
    explicit CopyBuffer(const Arguments& a)
        : source_(a["source"]), target_(a["target"]), from_(a["from"]), to_(a["to"]), count_(a["count"]) {}

    void operator()(const Span& span) const {
        CopyDwords(source_, uint64_t{from_} + span.x, target_, uint64_t{to_} + span.x,
                   CountBefore(count_, span));
    }

private:
    const Buffer source_, target_;
    const uint32_t from_, to_, count_;
};

class CopyBufferRect {
public:
    explicit CopyBufferRect(const Arguments& a)
        : source_(a["source"]),
          target_(a["target"]),
          from_(a["from"]),
          to_(a["to"]),
          size_(a["size"]),
          sourcePitch_(a["sourcePitch"]),
          targetPitch_(a["targetPitch"]) {}

    void operator()(const Span& span) const {
        if (span.y >= size_[1]) return;
        // Pitches are in dwords too. With pitch 100 and from {5, 2}, a span at x = 8, y = 1 starts
        // at 100 * 3 + 5 + 8 = 313.
        CopyDwords(source_, uint64_t{sourcePitch_} * (from_[1] + span.y) + from_[0] + span.x, target_,
                   uint64_t{targetPitch_} * (to_[1] + span.y) + to_[0] + span.x, CountBefore(size_[0], span));
    }

private:
    const Buffer source_, target_;
    const Pair from_, to_, size_;
    const uint32_t sourcePitch_, targetPitch_;
};

/// Copies between a rectangle of an image and consecutive rows in a buffer.
template <bool kToBuffer>
class CopyRows {
public:
    explicit CopyRows(const Arguments& a)
        : source_(a["source"]),
          target_(a["target"]),
          offset_(a["offset"]),
          origin_(a["origin"]),
          pitch_(a["pitch"]),
          size_(a["size"]) {}

    void operator()(const Span& span) const {
        if (span.y >= size_[1]) return;
        const uint64_t inImage = uint64_t{pitch_} * (origin_[1] + span.y) + origin_[0] + span.x;
        // Rows in the buffer follow each other without gaps, whatever the pitch of the image. With
        // offset 10 and width 16, item 3 of row 2 is at 10 + 32 + 3 = 45.
        const uint64_t inBuffer = offset_ + uint64_t{size_[0]} * span.y + span.x;
        CopyDwords(source_, kToBuffer ? inImage : inBuffer, target_, kToBuffer ? inBuffer : inImage,
                   CountBefore(size_[0], span));
    }

private:
    const Buffer source_, target_;
    const uint32_t offset_;
    const Pair origin_;
    const uint32_t pitch_;
    const Pair size_;
};

// The end is exclusive, and the colour is prepared once in the constructor, so that a span only
// needs clipping.
class FillImage {
public:
    explicit FillImage(const Arguments& a)
        : target_(a["target"]), end_(a["end"]), color_(FilledWith(a["colour"])) {}

    void operator()(const Span& span) const {
        if (span.y < end_[1]) target_.Store({span.x, span.y, CountBefore(end_[0], span)}, color_);
    }

private:
    const Texture target_;
    const Pair end_;
    const Texels color_;
};

/// Fills with 32-bit integers. They would lose precision as floats, so they are written directly.
template <typename Integer>
class FillIntegers {
public:
    explicit FillIntegers(const Arguments& a) : target_(a["target"]), end_(a["end"]) {
        const std::array<Integer, 4> color = a["colour"];
        const Image& image = target_.GetImage();
        for (uint32_t i = 0; i < 4; ++i) {
            // Finds the component of a texel that receives colour value i. Anything before
            // Channel::X wraps to a large number in unsigned arithmetic, so the one test below
            // skips it as well.
            const auto component = uint32_t(image.channels[i]) - uint32_t(Channel::X);
            if (component >= 4) continue;
            const uint32_t bytes = image.format.bits[component] / 8u;
            // Keeps the first bytes of the integer, the low ones on a little-endian host, where
            // 300 becomes 44 in an 8-bit component. For 16-bit components, component 2 starts at
            // byte 4.
            std::memcpy(&element_[bytes * component], &color[i], bytes);
        }
    }

    void operator()(const Span& span) const {
        const Image& image = target_.GetImage();
        // Store isn't used here, so clipping to the image as well as to the end is what keeps the
        // writes below inside its rows.
        if (span.y >= std::min(end_[1], image.height)) return;
        const uint32_t count = CountBefore(std::min(end_[0], image.width), span), bytes = image.format.bytes;
        for (uint32_t i = 0; i < count; ++i)
            std::memcpy(&image.memory[size_t{image.pitch} * span.y + size_t{bytes} * (span.x + i)],
                        element_.data(), bytes);
    }

private:
    const Texture target_;
    const Pair end_;
    std::array<std::byte, 16> element_{};
};

/// Each work item writes the pattern once.
template <uint32_t kUnit>
class FillBuffer {
public:
    explicit FillBuffer(const Arguments& a)
        : target_(a["target"]),
          pattern_(a["pattern"]),
          offset_(a["offset"]),
          patternSize_(a["patternSize"]),
          count_(a["count"]) {}

    void operator()(const Span& span) const {
        // Offset, pattern size and count are in units of kUnit bytes. With unit 4, pattern size 2
        // and offset 3, item 5 writes 8 bytes at 12 + 40 = 52.
        const uint64_t step = uint64_t{kUnit} * patternSize_;
        if (step > pattern_.memory.size()) return;
        for (uint32_t i = 0; i < span.count; ++i) {
            const uint64_t at = step * (uint64_t{span.x} + i), to = uint64_t{kUnit} * offset_ + at;
            // Later items lie further on, so the first one that doesn't fit ends the span.
            // Patterns aren't cut: with a count of 10 bytes and a pattern of 4, the last 2 bytes
            // stay as they were.
            if (at + step > uint64_t{kUnit} * count_ || to + step > target_.memory.size()) return;
            std::memcpy(&target_.memory[to], pattern_.memory.data(), step);
        }
    }

private:
    const Buffer target_, pattern_;
    const uint32_t offset_, patternSize_, count_;
};

// Template arguments select the direction of CopyRows, the integer type of a colour and the unit
// of a buffer fill.
constexpr ComputeProgram kPrograms[] = {
    {KernelName::CopyImage, RunKernel<CopyImage>},
    {KernelName::CopyBuffer, RunKernel<CopyBuffer>},
    {KernelName::CopyBufferRect, RunKernel<CopyBufferRect>},
    {KernelName::CopyBufferRectToBuffer, RunKernel<CopyRows<true>>},
    {KernelName::CopyBufferToBufferRect, RunKernel<CopyRows<false>>},
    {KernelName::FillImageFloat, RunKernel<FillImage>},
    {KernelName::FillImageInt, RunKernel<FillIntegers<int32_t>>},
    {KernelName::FillImageUint, RunKernel<FillIntegers<uint32_t>>},
    {KernelName::FillBufferBytes, RunKernel<FillBuffer<1>>},
    {KernelName::FillBufferWords, RunKernel<FillBuffer<4>>},
};

}  // namespace

const std::span<const ComputeProgram> kBuiltInPrograms = kPrograms;

}  // namespace sim
