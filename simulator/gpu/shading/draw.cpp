/*
 * Draws rectangles, each given by three vertices, into the bound targets. `RunDraw` checks the
 * programs and collects the targets once. Then, for each rectangle, it runs the vertex program on
 * the corners, clips to the targets, turns the outputs into linear functions of the pixel position
 * and calls the pixel program. The classes here serve such programs: they find texture coordinates
 * for a span, adapt them to chroma planes, and copy a picture that is also a target. One `Draw` is
 * reused for all rectangles, so its area and inputs are set again before each run.
 */
#include "simulator/gpu/shading/draw.h"

#include <algorithm>

#include "simulator/gpu/shading/program_code.h"
#include "simulator/gpu/shading/program_registry.h"
#include "simulator/gpu/shading/vertex_programs.h"

namespace sim {
namespace {

constexpr uint32_t kVertexProgram = 0x2C48;  // this and the next: an address divided by 256, in two registers
constexpr uint32_t kPixelProgram = 0x2C08;
constexpr uint32_t kPixelLimits = 0x2C0B;  // bits 1 to 5: user registers
constexpr uint32_t kPixelUserData = 0x2C0C;
constexpr uint32_t kTargetMask = 0xA08E;      // four bits for each target, as in the next two
constexpr uint32_t kProgramTargets = 0xA08F;  // targets that the program writes
constexpr uint32_t kExportForms = 0xA1C5;
constexpr uint32_t kInputs = 0xA1B6;
constexpr uint32_t kInputSources = 0xA191;

std::optional<ProgramCode> ReadCode(const Work& work, const RegisterFile& registers, uint32_t first) {
    return ReadProgramCode(work, (registers[first] | uint64_t{registers[first + 1] & 0xFF} << 32) << 8);
}

/// Change for each pixel between two values that are `pixels` apart.
float Step(float from, float to, float pixels) { return pixels != 0 ? (to - from) / pixels : 0; }

/// Interpolates output number `output` of the vertex program between the corners.
Interpolant Between(const std::array<Vertex, 3>& corners, uint32_t output) {
    // The corners must come in this order: the first two give the change to the right, the last
    // two the change downwards.
    const auto& [topLeft, topRight, bottomRight] = corners;
    const float width = topRight.x - topLeft.x, height = bottomRight.y - topRight.y;
    Interpolant result;
    for (size_t i = 0; i < 4; ++i) {
        const float start = topLeft.outputs[output][i], across = topRight.outputs[output][i];
        result.right[i] = Step(start, across, width);
        result.down[i] = Step(across, bottomRight.outputs[output][i], height);
        // Extends the value back to pixel position 0, 0, so that it is `origin + right * x + down
        // * y` anywhere. An output that goes from 0 to 1 between x = 100 and 300 has a `right` of
        // 0.005 and, if it is constant downwards, an origin of -0.5.
        result.origin[i] = start - result.right[i] * topLeft.x - result.down[i] * topLeft.y;
    }
    return result;
}

/// Clips the rectangle to the targets. Returns false if nothing is left.
bool CutToTargets(Draw& draw, const std::array<Vertex, 3>& corners) {
    float right = corners[1].x, bottom = corners[2].y;
    const auto isWritten = [](const Image& target) { return target.channels != std::array<Channel, 4>{}; };
    for (const Image& target : draw.targets)
        if (isWritten(target)) bottom = std::min(bottom, float(target.height));
    // Needs the final `bottom` of the loop above, since `lastWidth` replaces the width only for a
    // target whose lower edge the rectangle reaches.
    for (const Image& target : draw.targets) {
        const bool hasLast = bottom == float(target.height);
        if (isWritten(target))
            right = std::min(right, float(hasLast ? target.lastWidth.value_or(target.width) : target.width));
    }
    const float left = std::max(corners[0].x, 0.0f), top = std::max(corners[0].y, 0.0f);
    // Written as a negation so that corners that are NaN also count as nothing left.
    if (!(right > left && bottom > top)) return false;
    draw.left = uint32_t(left);
    draw.top = uint32_t(top);
    // Both edges lose their fractions before the subtraction: 10.6 to 20.4 starts at 10 and is 10
    // wide.
    draw.width = uint32_t(right) - draw.left;
    draw.height = uint32_t(bottom) - draw.top;
    return true;
}

/// The targets that are bound and that the program writes. Channels that the target mask excludes are `Zero`.
/// Empty, with a fault, if a target is invalid.
std::optional<std::vector<Image>> ReadTargets(const Work& work, const RegisterFile& registers) {
    std::vector<Image> targets;
    for (uint32_t i = 0; i < kTargets; ++i) {
        const uint32_t mask = registers[kTargetMask] >> 4 * i;
        // Ends at the first gap instead of skipping it, so that the index in the list stays the
        // target's number, as `DrawArguments::Target` expects.
        if (!(registers[kProgramTargets] >> 4 * i & 15) || !IsTargetBound(registers, i)) break;
        const auto target = ReadTarget(work, registers, i);
        if (!target) return std::nullopt;
        targets.push_back(*target);
        for (uint32_t channel = 0; channel < 4; ++channel)
            if (!(mask >> channel & 1)) targets.back().channels[channel] = Channel::Zero;
    }
    return targets;
}

// A single common byte is enough, but ranges that only touch don't overlap.
bool Overlap(std::span<const std::byte> a, std::span<const std::byte> b) {
    return a.data() < b.data() + b.size() && b.data() < a.data() + a.size();
}

/// Memory of this thread's `PictureCopies` for reuse.
thread_local std::vector<std::vector<std::byte>> spareCopies;

/// How much of the chroma plane the picture covers. With an odd size, the last chroma sample extends beyond
/// it.
float PartOfChroma(uint32_t pixels, uint32_t elements) {
    // 1919 pixels with 960 chroma samples give 1919 / 1920; 1920 pixels with 960 give 1.
    return 2 * elements == pixels + 1 ? float(pixels) / float(pixels + 1) : 1;
}

/// In packed formats such as YUY2, chroma is sited at the left pixel of a pair: half a pixel before the
/// pair's middle.
float ShiftOfChroma(const Texture& luma, const Texture& chroma) {
    const bool isPacked = chroma.GetImage().format.bits[2] == 8 && chroma.Width() < luma.Width();
    // A quarter of a chroma texel is half a pixel. With 1920 pixels, the first one is at 0.5 /
    // 1920, and adding 0.25 / 960 gives 0.5 / 960, the middle of the first chroma texel.
    return isPacked ? 0.25f / float(chroma.Width()) : 0;
}

}  // namespace

void PicturePlace::FindPart(const Span& span, const Texture& named, uint32_t part,
                            const std::array<float, 2>& next, Coordinates& at) const {
    const std::array<float, 2> texel{1 / float(named.Width()), 1 / float(named.Height())};
    std::array<float, 2> start;
    for (size_t i = 0; i < 2; ++i) {
        const float step = next[i] + down[i];  // as a picture may be rotated
        // With a filter, the point moves by half of what the step exceeds a texel: not at all for
        // a step of one texel, by half a texel for two. Without a filter, only a negative step
        // moves it, by the whole step.
        const float shift = named.IsFiltered() ? (step - texel[i]) / 2 : std::min(step, 0.0f);
        start[i] =
            origin[i] + down[i] * float(span.y) + right[i] * float(span.x) + next[i] * float(part) + shift;
    }
    for (uint32_t i = 0; i < span.count; ++i) {
        // Multiplies anew for each pixel instead of adding up, so rounding errors don't grow along
        // the span.
        at.x[i] = start[0] + right[0] * float(i);
        at.y[i] = start[1] + right[1] * float(i);
    }
}

ChromaPlane::ChromaPlane(const Texture& luma, const Texture& chroma)
    : chroma_(chroma),
      scale_{PartOfChroma(luma.Width(), chroma.Width()), PartOfChroma(luma.Height(), chroma.Height())},
      shift_(ShiftOfChroma(luma, chroma)) {}

// Takes coordinates of the luma plane, so a program can use the same ones for both planes.
void ChromaPlane::Sample(const Coordinates& at, uint32_t count, Texels& texels) const {
    Coordinates scaled;
    for (uint32_t i = 0; i < count; ++i) {
        scaled.x[i] = at.x[i] * scale_[0] + shift_;
        scaled.y[i] = at.y[i] * scale_[1];
    }
    chroma_.Sample(scaled, count, texels);
}

// The buffers go to the spare list of the thread that destroys the object, and keep their capacity
// for later draws.
PictureCopies::~PictureCopies() {
    for (std::vector<std::byte>& copy : copies_) spareCopies.push_back(std::move(copy));
}

std::span<std::byte> PictureCopies::Add(std::span<const std::byte> picture) {
    std::vector<std::byte> copy;
    if (!spareCopies.empty()) {
        copy = std::move(spareCopies.back());
        spareCopies.pop_back();
    }
    copy.assign(picture.begin(), picture.end());
    // The span points to the vector's heap memory, which stays in place when the vector is moved.
    // It must not be used after this object is destroyed.
    return copies_.emplace_back(std::move(copy));
}

Texture DrawArguments::Sampled(uint32_t unit) const {
    const Texture texture = ShaderArguments::Sampled(unit);
    const std::span<std::byte> memory = texture.GetImage().memory;
    // The program writes its targets while it reads, so a picture that shares memory with one is
    // read from a copy made beforehand.
    if (std::ranges::none_of(draw_.targets, [&](const Image& t) { return Overlap(t.memory, memory); }))
        return texture;
    return texture.MovedTo(copies_.Add(memory));
}

Texture DrawArguments::Target(uint32_t index) const {
    if (index < draw_.targets.size()) return Texture(draw_.targets[index]);
    draw_.work.Report(FaultKind::BadArgument, index, "the target isn't bound");
    Refuse();
    return Texture({});
}

PicturePlace DrawArguments::PlaceOf(uint32_t layer) const {
    const Interpolant& input = Input(layer / 2);
    // Two layers share the four components of an input: layer 3 has components 2 and 3 of input 1.
    const size_t first = layer % 2 * 2;
    const auto half = [&](const std::array<float, 4>& all) { return std::array{all[first], all[first + 1]}; };
    return {half(input.origin), half(input.right), half(input.down)};
}

void RunDraw(const Work& work, const RegisterFile& registers, std::span<const uint32_t> vertices) {
    const auto vertexCode = ReadCode(work, registers, kVertexProgram);
    const auto code = ReadCode(work, registers, kPixelProgram);
    if (!vertexCode || !code) return;
    const DrawnProgram* const program = FindDrawnProgram(code->number);
    if (code->stage != programs::Stage::Pixel || !program)
        return work.Report(FaultKind::UnknownProgram, code->number, "no pixel program");
    if (code->exportForms != registers[kExportForms])
        return work.Report(FaultKind::ExportMismatch, registers[kExportForms], "the program exports ",
                           Hex(code->exportForms));
    auto targets = ReadTargets(work, registers);
    // An empty list is no fault: there is just nothing to write.
    if (!targets || targets->empty()) return;

    const Bindings bindings(work, registers, kPixelUserData, registers[kPixelLimits], code->userData);
    Draw draw{.work = work, .bindings = bindings, .program = code->number, .targets = std::move(*targets)};
    // Counts only samplers in user registers, not those in a table.
    draw.samplers = uint32_t(
        std::ranges::count(code->userData, programs::UserData::Sampler, &programs::UserDataRange::kind));
    // Vertices that don't fill a group of three are ignored: 7 make two rectangles.
    for (size_t first = 0; first + 3 <= vertices.size(); first += 3) {
        std::array<Vertex, 3> corners;
        for (size_t i = 0; i < 3; ++i) {
            const auto vertex = RunVertexProgram(work, registers, *vertexCode, vertices[first + i]);
            // Ends the whole draw, though earlier rectangles are already in the targets. One that
            // is clipped away below only skips itself.
            if (!vertex) return;
            corners[i] = *vertex;
        }
        if (!CutToTargets(draw, corners)) continue;
        // At most four inputs are set, and the low two bits of each source choose one of four
        // outputs. `Between` gets the unclipped corners, so clipping doesn't shift the picture.
        for (uint32_t i = 0; i < std::min<uint32_t>(registers[kInputs], 4); ++i)
            draw.inputs[i] = Between(corners, registers[kInputSources + i] & 3);
        program->run(draw);
    }
}

}  // namespace sim
