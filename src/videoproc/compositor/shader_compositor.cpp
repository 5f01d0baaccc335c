#include "videoproc/compositor/shader_compositor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <vector>

#include "gpu/command_scope.h"
#include "gpu/gpu_block_list.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/shader/shader_library.h"
#include "kernels/shader/vertex_layout.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "videoproc/passes/linear_planes.h"
#include "videoproc/passes/shader_pass.h"

namespace mmd {
namespace {

using enum ComponentSelect;
using programs::ComposedTarget;
constexpr size_t kTextures = 7;  ///< that a step reads at most: one for graphics, two for a video

constexpr uint32_t kCorners = 4;

/// A vertex: its position, and texture coordinates for each texture.
constexpr std::array<VertexElement, 1 + kTextures> kLayout = [] {
    constexpr uint32_t kPositionBytes = 4, kTextureBytes = 8;
    std::array<VertexElement, 1 + kTextures> layout{{{.type = VertexType::Short2}}};
    for (uint32_t i = 0; i < kTextures; ++i)
        layout[1 + i] = {.type = VertexType::Float2, .offset = kPositionBytes + i * kTextureBytes};
    return layout;
}();

/// Registers of the shaders' constants. A matrix takes three registers.
enum ConstantIndex : uint32_t {
    kAlphas = 0,
    kBackground = 1,
    kLumaKey = 2,
    kVideoMatrices = 3,
    kProgramAndGamma = 9,
    kMatrixToYuv = 10,
    kPixelSteps = 13  ///< from `StepOf`, for NV12 targets
};

/// Returns the shader that draws the step, with gamma. `ToOther`: onto YUV formats other than NV12 and P010.
Shader ProgramOf(const ComposeStep& step, ComposedTarget target, const OutputCurve& curve) {
    using enum Shader;
    const Shader program = CompositionOf(step.layers, target);
    if (step.IsOverTarget() && program == ComposeVideoOverPlaneToOther) return ComposeVideoOverTarget;
    if (step.IsOverTarget() && program == ComposePlaneUnder1ToOther) return ComposePlaneOverTarget;
    // A single video has two shaders: one copies colours, or converts to BT.709, and one takes a matrix.
    if (program != ComposeVideoToOther && program != ComposeVideoToNv12) return program;
    const auto isDeep = [](const VideoSurface& surface) {
        return surface.GetFormat() == SurfaceFormat::P010;
    };
    if (step.colors.toYuv == ColorConversion::RgbToBt709 && step.KeepsColors(curve) &&
        isDeep(*step.inputs[0].surface) == isDeep(*step.target))
        return program;
    return program == ComposeVideoToOther ? ConvertVideoToOther : ConvertVideoToNv12;
}

/// Returns the shader's faster variant without gamma ("unbent"), if gamma is 1 and there is one: for videos
/// on RGB targets, the first ones in `Shader`, but not if the lowest picture is packed video.
Shader VariantFor(const ComposeStep& step, Shader program, float gamma) {
    const bool drawsVideosToRgb = program <= programs::kLastBentMode;
    const bool hasVideoLowest = program < Shader::ComposeVideoOverPlane;  // `Shader` has these before others
    const bool isPackedLowest = hasVideoLowest && step.inputs[0].surface->GetFormat() == SurfaceFormat::YUY2;
    return gamma == 1 && drawsVideosToRgb && !isPackedLowest ? UnbentComposition(program) : program;
}

/// Returns the source's corners, clockwise from the one that is at the top left after the rotation.
std::array<std::array<float, 2>, kCorners> CornersOf(const SurfaceRect& source, uint32_t rotation) {
    std::array<std::array<float, 2>, kCorners> corners{{{source.left, source.top},
                                                        {source.right, source.top},
                                                        {source.right, source.bottom},
                                                        {source.left, source.bottom}}};
    std::ranges::rotate(corners, corners.end() - rotation / 90 % kCorners);
    return corners;
}

constexpr float kTexelCenter = 0.5f;  ///< of the first texel

/// Returns the offset of chroma's texture coordinates, in pixels of the source, that makes up for the sitings
/// of source and target. Shaders expect chroma in the centre of 2x2 pixels in both.
std::array<float, 2> FirstChroma(const ComposeInput& input, const VideoSurface& target) {
    const ChromaSiting sourceSiting = input.surface->GetChromaSiting(),
                       targetSiting = target.GetChromaSiting().TurnedBack(input.rotation);
    return {kTexelCenter - sourceSiting.right + targetSiting.right * input.scale[0],
            kTexelCenter - sourceSiting.below + targetSiting.below * input.scale[1]};
}

/// Masks of the components to write, four bits for each target: all, or the third target's, which is chroma.
constexpr uint32_t kWholeElements = 0xFFFFFFFF, kChromaElements = 0xF00;

/// Returns the mask for NV12 targets if a region covers only some pixels of a 2x2 block. Targets: the upper
/// two pixels, the lower two, their chroma. Only the region with the block's last pixel writes chroma.
uint32_t MaskOf(const VideoSurface& target, const Stretch& columns, const Stretch& lines) {
    constexpr uint32_t kFirst = 1, kSecond = 2, kBoth = kFirst | kSecond;  // of two columns or lines
    if (columns.pixels == kBoth && lines.pixels == kBoth) return kWholeElements;
    const auto hasLast = [](const Stretch& pairs, uint32_t size) {
        return (pairs.pixels & kSecond) != 0 || 2 * static_cast<uint32_t>(pairs.end) > size;
    };
    const bool hasChroma = hasLast(columns, target.GetWidth()) && hasLast(lines, target.GetHeight());
    const uint32_t upper = lines.pixels & kFirst ? columns.pixels : 0,
                   lower = lines.pixels & kSecond ? columns.pixels : 0;
    return upper | lower << 4 | (hasChroma ? kBoth << 8 : 0);
}

/// How a target is bound.
struct TargetForm {
    HwFormat format = HwFormat::R10G10B10A2;
    ChannelOrder order = ChannelOrder::Rgba;
};

/// Returns how the RGB target is bound. Shaders write blue first, so red-first targets exchange channels.
TargetForm FormOf(const ComposeStep& step) {
    const SurfaceFormat format = step.target->GetFormat();
    const HwFormat bound = IsRgbOfEightBits(format)                 ? HwFormat::R8G8B8A8
                           : format == SurfaceFormat::R16G16B16A16F ? HwFormat::R16G16B16A16F
                                                                    : HwFormat::R10G10B10A2;
    return {bound, IsRedFirst(step.colors, format) ? ChannelOrder::Bgra : ChannelOrder::Rgba};
}

/// A plane that a shader reads, and how it is bound.
struct Texture {
    const HwSurface* plane = nullptr;
    TextureBinding binding{};
};
using Textures = FixedList<Texture, kTextures>;

/// Adds the textures of an input: graphics, or luma and chroma. Shaders expect blue before red, V before U.
void AddInput(const ComposeStep& step, const ComposeInput& input, Textures& textures) {
    constexpr uint32_t kLinear = 1;
    const SurfaceView& view = *input.surface->GetPlane(input.view);
    const HwSurface& first = *view.GetPlaneResource(0);
    const SurfaceFormat format = input.surface->GetFormat();
    const auto add = [&](const HwSurface& plane, TextureBinding texture) {
        const auto [width, height] = input.ReadSizeOf(plane);
        texture.width = width;
        texture.height = height;
        texture.filter = kLinear;
        textures.push_back({&plane, texture});
    };
    if (!input.isVideo) {
        const ComponentSelect alpha = format == SurfaceFormat::XRGB8888 ? One : W;
        const ComponentSelects blueFirst{X, Y, Z, alpha}, redFirst{Z, Y, X, alpha};
        if (format == SurfaceFormat::X8)  // a graphics layer's alpha
            return add(first, {.selects = {Zero, Zero, Zero, X}, .format = first.format});
        // The target is read in the format in which it is written.
        const bool isTarget = input.surface == step.target;
        return add(first, {.selects = IsRedFirst(step.colors, format) ? redFirst : blueFirst,
                           .format = isTarget ? FormOf(step).format : first.format});
    }
    const bool isPacked = format == SurfaceFormat::YUY2;
    const HwSurface& chroma = input.Chroma();  // `first` again for packed video, and for RGB read as video
    add(first, {.selects = {X, Zero, Zero, Zero}, .format = isPacked ? HwFormat::R8G8 : first.format});
    const ComponentSelects redThenBlue = isPacked            ? ComponentSelects{W, Y, Zero, Zero}
                                         : &chroma == &first ? ComponentSelects{Y, Z, Zero, Zero}
                                                             : ComponentSelects{Y, X, Zero, Zero};
    add(chroma, {.selects = redThenBlue, .format = isPacked ? HwFormat::R8G8B8A8 : chroma.format});
}

/// Returns how texture coordinates change between pixels: u to the right, v down, v to the right, u down.
std::array<float, 4> StepOf(const ComposeInput& input) {
    const auto [width, height] = input.ExtentOf(*input.surface->GetPlane(input.view)->GetPlaneResource(0));
    const float x = input.scale[0] / width, y = input.scale[1] / height;
    if (input.rotation == 90) return {0, 0, -y, x};
    if (input.rotation == 180) return {-x, -y, 0, 0};
    if (input.rotation == 270) return {0, 0, y, -x};
    return {x, y, 0, 0};
}

/// The constants of a shader, by register.
class Constants {
public:
    void Set(uint32_t index, const std::array<float, 4>& value) {
        registers_.push_back({index, std::bit_cast<std::array<uint32_t, 4>>(value)});
    }
    void Set(uint32_t first, const CscMatrix& matrix) {
        for (const CscMatrix::Row& row : matrix.Rows()) Set(first++, row);
    }
    std::span<const ConstantRegister> Registers() const { return registers_; }

private:
    FixedList<ConstantRegister, 16> registers_;
};

Constants ConstantsOf(const ComposeStep& step, ComposedTarget target, Shader program,
                      const OutputCurve& curve) {
    Constants constants;
    std::array<float, 4> alphas{};  // enough: if there are five, one belongs to the keyed video
    size_t nextAlpha = 0, video = 0;
    for (const ComposeInput& input : step.inputs) {
        if (input.isVideo)
            constants.Set(static_cast<uint32_t>(kVideoMatrices + 3 * video++),
                          input.matrix.For(*input.surface));
        if (input.isVideo && video == step.layers.videos && step.layers.HasKeyedVideo()) {
            const auto [low, high] = input.KeyLimits();
            constants.Set(kLumaKey, {1, low, high, input.alpha});  // the shader expects the 1
        } else {
            alphas[nextAlpha++ % alphas.size()] = input.alpha;
        }
    }
    constants.Set(kAlphas, alphas);
    const auto part = [&](uint32_t shift) { return static_cast<float>(step.color >> shift & 0xFF) / 255; };
    if (step.layers.hasColor) constants.Set(kBackground, {part(0), part(8), part(16), part(24)});
    const bool hasGamma = step.layers.videos != 0 || program == Shader::ComposePlaneOverTarget;
    const uint32_t mode = NumberOf(program) - NumberOf(programs::kFirstMode) + 1;
    constants.Set(kProgramAndGamma,
                  {static_cast<float>(mode), hasGamma ? curve.exponent : 0, hasGamma ? curve.slope : 0, 0});
    // Other shaders that write YUV have the matrix built in.
    if (target == ComposedTarget::Nv12 || program == Shader::ConvertVideoToOther)
        constants.Set(kMatrixToYuv, CscMatrix(step.colors.toYuv).For(*step.target));
    if (target != ComposedTarget::Nv12) return constants;
    for (uint32_t i = 0; i < std::min<size_t>(step.inputs.size(), 2); ++i)
        constants.Set(kPixelSteps + i, StepOf(step.inputs[i]));
    return constants;
}

struct TargetPlane {
    const HwSurface* plane = nullptr;
    uint32_t height = 0;  ///< which may be one more than the plane's own
    TargetForm form{};
};
using TargetPlanes = FixedList<TargetPlane, 3>;

/// Returns the planes to draw to. NV12 has three, for 2x2 pixels: even lines, odd lines, and chroma.
TargetPlanes TargetPlanesOf(const ComposeStep& step) {
    VideoSurface& target = *step.target;
    if (ComposedTargetOf(target.GetFormat()) != ComposedTarget::Nv12)
        return {{target.MainPlane(), target.MainPlane()->height, FormOf(step)}};
    const TargetForm pairs{target.GetFormat() == SurfaceFormat::P010 ? HwFormat::R16G16 : HwFormat::R8G8};
    const HwSurface *const upper = target.GetPlane(PlaneRole::TopField)->GetPlaneResource(0),
                           *const lower = target.GetPlane(PlaneRole::BottomField)->GetPlaneResource(0),
                           *const chroma = target.GetPlane(PlaneRole::Frame)->GetPlaneResource(1);
    // If the height is odd, the upper field's plane lacks the last line, which has to be drawn, too.
    return {{upper, static_cast<uint32_t>(DivideUp(target.GetHeight(), 2)), pairs},
            {lower, lower->height, pairs},
            {chroma, chroma->height, pairs}};
}

/// Replaces planes whose tiles shaders can't address by copies in `linear`. Returns false without memory.
bool Untile(Textures& textures, TargetPlanes& targets, LinearPlanes& linear) {
    const auto untile = [&linear](const HwSurface*& plane, HwFormat format, ImageAccess access) {
        plane = linear.Take(*plane, format, access);
        return plane != nullptr;
    };
    for (Texture& texture : textures)
        if (!untile(texture.plane, texture.binding.format, ImageAccess::Read)) return false;
    for (TargetPlane& target : targets)
        if (!untile(target.plane, target.form.format, ImageAccess::Write)) return false;
    return true;
}

/// Tells developers' tools what kind of pass this is.
void Tag(PacketWriter& writer, const ComposeStep& step, ComposedTarget target, bool hasCurve) {
    const Shader program = CompositionOf(step.layers, target);
    if (program == Shader::ComposeVideo) writer.TagPass(pass_tag::kComposeVideo);
    const bool isPacked =
        program == Shader::ComposeVideoToNv12 && step.inputs[0].surface->GetFormat() == SurfaceFormat::YUY2;
    if (program == Shader::ComposeVideoToOther || isPacked) writer.TagPass(pass_tag::kComposeOther);
    if (hasCurve) writer.TagPass(pass_tag::kGamma);
}

}  // namespace

bool ShaderCompositor::Supports(const ComposeStep& step) const {
    const ComposedTarget target = ComposedTargetOf(step.target->GetFormat());
    // For YUV targets other than NV12 and P010, shaders blend only one picture with what the target holds.
    if (target == ComposedTarget::Other && step.IsOverTarget() && step.inputs.size() > 2) return false;
    return device_.Get<ShaderLibrary>().HasProgram(CompositionOf(step.layers, target));
}

/// A single draw call: pieces of a step that write the same components.
struct ShaderCompositor::DrawCall {
    const ComposeStep* step;
    uint32_t mask;  ///< components to write
    size_t first;   ///< index of its first piece in `Lists::corners`
    size_t count;   ///< of pieces
};

/// All steps of a frame as draws, with their vertices in a single list.
struct ShaderCompositor::Lists {
    /// A rectangle of a region in which the same components of each element are written. On NV12 targets, an
    /// element is a block of 2x2 pixels, of which only some may belong to the region at its edges.
    struct Piece {
        const ComposeRegion* region = nullptr;
        PixelRect elements{};            ///< the rectangle, in elements
        uint32_t mask = kWholeElements;  ///< components to write, four bits for each target
    };
    /// A corner of a piece, as `kLayout` describes it.
    struct Vertex {
        std::array<int16_t, 2> position{};
        std::array<std::array<float, 2>, kTextures> textures{};
    };
    static_assert(sizeof(Vertex) == 60);

    void Clear() {
        draws.clear();
        vertices.clear();
        corners.clear();
    }
    void Add(const ComposeStep& step);
    void CutIntoPieces(const ComposeStep& step);
    void AddVertices(const ComposeStep& step, const Piece& piece);

    std::vector<Piece> pieces;  ///< of one step
    std::vector<DrawCall> draws;
    std::vector<Vertex> vertices;
    std::vector<uint32_t> corners;  ///< the first vertex of each piece
};

void ShaderCompositor::Lists::Add(const ComposeStep& step) {
    CutIntoPieces(step);
    const size_t first = draws.size();
    for (const Piece& piece : pieces) {
        if (draws.size() == first || draws.back().mask != piece.mask ||
            draws.back().count == ShaderLibrary::kMostRectangles)
            draws.push_back({&step, piece.mask, corners.size(), 0});
        ++draws.back().count;
        corners.push_back(static_cast<uint32_t>(vertices.size()));
        AddVertices(step, piece);
    }
}

/// Fills `pieces`, those with the same mask one after the other. Cuts a region where only some pixels of an
/// element belong to it: at odd edges on NV12 targets, whose elements have 2x2 pixels.
void ShaderCompositor::Lists::CutIntoPieces(const ComposeStep& step) {
    const bool isNv12 = ComposedTargetOf(step.target->GetFormat()) == ComposedTarget::Nv12;
    const int32_t perElement = isNv12 ? 2 : 1;
    const uint32_t written = step.isChroma ? kChromaElements : kWholeElements;
    pieces.clear();
    for (const ComposeRegion& region : step.regions) {
        const auto& [left, top, right, bottom] = region.area;
        if (region.area.IsEmpty()) continue;
        for (const Stretch& lines : StretchesOf(top, bottom, perElement))
            for (const Stretch& columns : StretchesOf(left, right, perElement))
                pieces.push_back(
                    {&region,
                     {columns.first, lines.first, columns.end, lines.end},
                     written & (isNv12 ? MaskOf(*step.target, columns, lines) : kWholeElements)});
    }
    std::ranges::sort(pieces, std::greater(), &Piece::mask);
}

/// Adds the four corners of a piece, with their positions in each picture.
void ShaderCompositor::Lists::AddVertices(const ComposeStep& step, const Piece& piece) {
    const auto& [left, top, right, bottom] = piece.elements;
    const std::array<std::array<int32_t, 2>, kCorners> positions{
        {{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
    // `fractions`: the corners' positions as shares of the region's width and height.
    const PixelRect& area = piece.region->area;
    const int32_t perElement = ComposedTargetOf(step.target->GetFormat()) == ComposedTarget::Nv12 ? 2 : 1;
    const auto partOf = [perElement](int32_t element, int32_t begin, int32_t end) {
        return static_cast<float>(element * perElement - begin) / static_cast<float>(end - begin);
    };
    vertices.resize(vertices.size() + kCorners);
    const std::span<Vertex> added = std::span(vertices).last(kCorners);
    std::array<std::array<float, 2>, kCorners> fractions;
    for (size_t i = 0; i < kCorners; ++i) {
        const auto [x, y] = positions[i];
        added[i].position = {static_cast<int16_t>(x), static_cast<int16_t>(y)};
        fractions[i] = {partOf(x, area.left, area.right), partOf(y, area.top, area.bottom)};
    }
    size_t next = 0;
    for (size_t layer = 0; layer < step.inputs.size(); ++layer) {
        const ComposeInput& input = step.inputs[layer];
        const SurfaceView& view = *input.surface->GetPlane(input.view);
        const auto cornersOf = CornersOf(piece.region->sources[layer], input.rotation);
        const auto at = [&](size_t vertex, size_t axis) {  // position in the source; `axis`: 0 is x, 1 is y
            const auto [x, y] = fractions[vertex];
            return std::lerp(std::lerp(cornersOf[0][axis], cornersOf[1][axis], x),
                             std::lerp(cornersOf[3][axis], cornersOf[2][axis], x), y);
        };
        const auto add = [&](const std::array<float, 2>& offset, const HwSurface& plane) {  // in pixels
            if (next == kTextures) return;
            const auto [width, height] = input.ExtentOf(plane);
            for (size_t i = 0; i < kCorners; ++i)
                added[i].textures[next] = {(at(i, 0) + offset[0]) / width, (at(i, 1) + offset[1]) / height};
            ++next;
        };
        add({kTexelCenter, kTexelCenter}, *view.GetPlaneResource(0));
        if (input.isVideo) add(FirstChroma(input, *step.target), input.Chroma());
    }
}

ShaderCompositor::ShaderCompositor(GpuDevice& device) : device_(device), lists_(std::make_unique<Lists>()) {}

ShaderCompositor::~ShaderCompositor() = default;

/// Writes the vertices of all steps first, so that memory is only locked once.
Status ShaderCompositor::Draw(std::span<const ComposeStep> steps) {
    lists_->Clear();
    for (const ComposeStep& step : steps) lists_->Add(step);
    if (lists_->draws.empty()) return Status::Ok;
    Status result = WriteVertices();
    if (result != Status::Ok) return result;
    LinearPlanes linear(device_);  // copies of planes whose tiles programs can't read or write
    for (const DrawCall& draw : lists_->draws) {
        const Status status = RunDraw(draw, linear);
        if (result == Status::Ok) result = status;
    }
    const Status copiedBack = linear.WriteBack();
    return result == Status::Ok ? copiedBack : result;
}

/// Copies the vertices to a surface, which grows in powers of two.
Status ShaderCompositor::WriteVertices() {
    const auto vertices = std::as_bytes(std::span(lists_->vertices));
    if (!vertices_ || vertices_->MainPlane()->GetSizeBytes() < vertices.size()) {
        constexpr uint32_t kRow = 2048;
        const auto rows = static_cast<uint32_t>(DivideUp(vertices.size(), kRow));
        const Status status = CreateSurface(device_, vertices_, kRow, std::bit_ceil(rows), SurfaceFormat::X8,
                                            {.heapType = HeapType::Staging, .cpuUse = CpuUse::Writes});
        if (status != Status::Ok) return status;
    }
    if (const Status status = vertices_->Lock(VideoSurface::kDiscard); status != Status::Ok) return status;
    std::memcpy(vertices_->MainPlane()->cpuAddress, vertices.data(), vertices.size());
    return vertices_->Unlock();
}

/// Binds shader, images and targets, and draws. `linear` provides linear copies of tiled planes.
Status ShaderCompositor::RunDraw(const DrawCall& draw, LinearPlanes& linear) {
    const ComposeStep& step = *draw.step;
    Textures textures;
    for (const ComposeInput& input : step.inputs) AddInput(step, input, textures);
    TargetPlanes targets = TargetPlanesOf(step);
    if (!Untile(textures, targets, linear)) return Status::OutOfMemory;
    const ComposedTarget target = ComposedTargetOf(step.target->GetFormat());
    const OutputCurve curve = step.GetCurve();
    ShaderLibrary& shaders = device_.Get<ShaderLibrary>();
    const CommandScope scope(device_);
    const Shader program = ProgramOf(step, target, curve);
    Status status = shaders.BindShader(*scope, VariantFor(step, program, curve.exponent), kLayout);
    if (status != Status::Ok) return status;
    Tag(*scope, step, target, curve.slope > 0);
    uint32_t unit = 0;
    for (const auto& [plane, binding] : textures) plane->BindTexture(scope->Bindings(), unit++, binding);
    status = scope->WriteConstantData(ConstantsOf(step, target, program, curve).Registers());
    if (status != Status::Ok) return status;
    uint32_t next = 0;
    for (const auto& [plane, height, form] : targets) {
        HwSurface drawn = *plane;
        drawn.height = height;
        drawn.BindRenderTarget(*scope, next++, form.format, NumberKind::Unset, form.order);
    }
    if (draw.mask != kWholeElements) scope->LimitTargets(draw.mask);
    const VertexSource source{*vertices_->MainPlane(), static_cast<uint32_t>(lists_->vertices.size()),
                              sizeof(Lists::Vertex) / sizeof(uint32_t)};
    status =
        shaders.DrawRectangles(*scope, source, std::span(lists_->corners).subspan(draw.first, draw.count));
    for (const TargetPlane& drawn : targets) drawn.plane->SyncCaches(*scope);
    return status;
}

}  // namespace mmd
