#include "kernels/shader/shader_library.h"

#include <algorithm>
#include <utility>

#include "gpu/binding_table.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "kernels/shader/compute_program.h"
#include "kernels/shader/fetch_subroutine.h"
#include "kernels/shader/shader_program.h"
#include "kernels/shader/shader_rules.h"
#include "kernels/shader/stage_state.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kCorners = 4;
/// Programs that draw a quad read no positions, only the number of the corner.
constexpr VertexElement kVertexNumber{.type = VertexType::Float2};

constexpr uint32_t kRectangles = 17;  // primitive type: rectangles, by three corners
constexpr size_t kDrawDwords = 16;    // of a draw without its indices

/// Notes the program in the next submission's tag, for tools. Each of the first 256 programs has a bit.
void MarkUsed(const GpuDevice& device, SubmissionTag& tag, Shader shader) {
    const uint32_t index = NumberOf(shader);
    constexpr uint32_t kWords = 8, kBits = 32;
    if (index < kWords * kBits)
        tag.words[index / kBits] |= 1u << index % kBits;
    else if (SettingsOf(device).IsOn(Setting::JobTagging))
        TraceFailure(TraceCategory::Commands);
}

}  // namespace

ShaderLibrary::ShaderLibrary(GpuDevice& device)
    : device_(device),
      rules_(ShaderRules::Of(VariantOf(device))),
      programs_(kShaderTables[static_cast<size_t>(rules_.table)]),
      uses_(programs_.size()),
      codeHeap_(device, rules_.gpuCopies) {}

const ShaderProgram* ShaderLibrary::Find(Shader shader) const {
    const auto program = std::ranges::lower_bound(programs_, shader, {}, &ShaderProgram::shader);
    return program != programs_.end() && program->shader == shader ? &*program : nullptr;
}

ShaderLibrary::Use& ShaderLibrary::UseOf(const ShaderProgram& program) {
    return uses_[static_cast<size_t>(&program - programs_.data())];
}

bool ShaderLibrary::HasProgram(Shader shader) const { return Find(shader) != nullptr; }

bool ShaderLibrary::IsComputeProgram(Shader shader) const {
    const ShaderProgram* const program = Find(shader);
    return program && program->isCompute;
}

const ProgramStatistics* ShaderLibrary::GetProgramInfo(Shader shader) const {
    const ShaderProgram* const program = Find(shader);
    return program ? &program->statistics : nullptr;
}

uint32_t ShaderLibrary::GetBindingSlot(Shader shader, size_t position) const {
    constexpr uint32_t kNone = 0xFFFFFFFF;  // no such program, or its passes bind no resource `position`
    const ShaderProgram* const program = Find(shader);
    return program && position < program->bindingSlots.size() ? program->bindingSlots[position] : kNone;
}

/// Copies the code to GPU memory on first use, and clears what was bound for the last program.
Status ShaderLibrary::BindShader(PacketWriter& writer, Shader shader, std::span<const VertexElement> layout) {
    if (const Status status = writer.ReserveConstants(); status != Status::Ok) return status;
    const ShaderProgram* const program = Find(shader);
    if (!program) {
        TraceFailure(TraceCategory::Bindings);
        return Status::Failed;
    }
    writer.SetComputeStream(program->isCompute);
    Status status = Upload(*program, layout);
    if (status == Status::Ok) status = codeHeap_.CopyMissing();
    if (status != Status::Ok) {
        TraceFailure(TraceCategory::Bindings);
        return status;
    }
    writer.Bindings().Reset();
    current_ = program;
    MarkUsed(device_, writer.Tag(), shader);
    device_.GetPerfMonitor().OnJob(NumberOf(shader));
    return Status::Ok;
}

bool ShaderLibrary::IsReady(bool isCompute) {
    if (current_ && current_->isCompute == isCompute && UseOf(*current_).isUploaded) return true;
    TraceFailure(TraceCategory::Bindings);
    return false;
}

/// Stores the program's code in GPU memory, unless it is there.
Status ShaderLibrary::Upload(const ShaderProgram& program, std::span<const VertexElement> layout) {
    Use& use = UseOf(program);
    if (use.isUploaded) return Status::Ok;
    const std::span<const uint32_t> computeCode[] = {program.compute.code};
    const Status status = program.isCompute ? codeHeap_.Upload(computeCode, {&use.main, 1})
                                            : UploadForDraws(program, layout, use);
    use.isUploaded = status == Status::Ok;
    return status;
}

/// Stores the code of a program that draws, with a generated subroutine that loads the vertex program's
/// inputs.
Status ShaderLibrary::UploadForDraws(const ShaderProgram& program, std::span<const VertexElement> layout,
                                     Use& use) {
    // Without a layout, the program draws quads, and reads only the number of the corner. A program always
    // comes with the same layout, so the subroutine for the first one is right for all later draws.
    if (layout.empty()) {
        if (const Status status = CreateVertexNumbers(); status != Status::Ok) return status;
        layout = {&kVertexNumber, 1};
    }
    const FetchSubroutine fetch = GenerateFetch(rules_.instructions, program.vertex, program.inputs, layout);
    const std::span<const uint32_t> pieces[] = {fetch.code, program.vertex.code, program.pixel.code};
    std::array<CodePlace, std::size(pieces)> places;
    const Status status = codeHeap_.Upload(pieces, places);
    if (status != Status::Ok) return status;
    use.fetch = places[0];
    use.vertex = places[1];
    use.main = places[2];
    const auto resources =
        std::ranges::find(program.vertex.shaderRegisters, kVertexResourceWord, &RegisterValue::number);
    use.vertexResources = RaiseRegisterCounts(resources->value, fetch);
    return Status::Ok;
}

/// Makes the buffer of quads' corner numbers, not before a program draws, as the newest GPUs only compute.
Status ShaderLibrary::CreateVertexNumbers() {
    if (vertexNumbers_) return Status::Ok;
    // An element is a pair (`kVertexNumber`), of which programs only read the first number.
    constexpr std::array<float, 2 * kCorners> kNumbers{0, 0, 1, 1, 2, 2, 3, 3};
    OwnedSurface buffer;
    Status status = CreateSurface(device_, buffer, sizeof(kNumbers), 1, SurfaceFormat::X8,
                                  {.heapType = HeapType::Upload, .cpuUse = CpuUse::Writes});
    if (status != Status::Ok) return status;
    SurfaceLock lock(*buffer);
    if (lock.Result() != Status::Ok) return lock.Result();
    Put(lock.Bytes(), 0, kNumbers);
    status = lock.Unlock();
    if (status == Status::Ok) vertexNumbers_ = std::move(buffer);
    return status;
}

/// Binds the vertices, and writes all commands of a draw but the last, which takes `drawDwords`.
Status ShaderLibrary::BeginDraw(PacketWriter& writer, const VertexSource& vertices, size_t drawDwords) {
    if (!IsReady(/*isCompute=*/false)) return Status::Failed;
    vertices.buffer.BindVertices(writer.Bindings(), vertices.count, vertices.dwordsPerVertex);
    const Use& use = UseOf(*current_);
    const Status status = WriteDrawState(writer, rules_,
                                         {.program = *current_,
                                          .vertexResources = use.vertexResources,
                                          .fetch = use.fetch,
                                          .vertex = use.vertex,
                                          .pixel = use.main,
                                          .drawDwords = drawDwords});
    if (status != Status::Ok) return status;
    writer.SetPrimitiveType(kRectangles);
    writer.WriteIndexType();
    return Status::Ok;
}

Status ShaderLibrary::DrawQuad(PacketWriter& writer) {
    constexpr uint32_t kDwordsPerVertex = 2;
    if (!vertexNumbers_) return Status::Failed;  // no program for quads was bound yet
    const Status status =
        BeginDraw(writer, {*vertexNumbers_->MainPlane(), kCorners, kDwordsPerVertex}, kDrawDwords);
    // Three corners would be enough for a rectangle, as in `DrawRectangles`.
    if (status == Status::Ok) writer.WriteDrawIndexAuto(kCorners);
    return status;
}

Status ShaderLibrary::DrawRectangles(PacketWriter& writer, const VertexSource& vertices,
                                     std::span<const uint32_t> firstVertices) {
    // Each rectangle takes three vertices.
    const size_t indices = 3 * firstVertices.size();
    static_assert(3 * kMostRectangles < kMaxPacketDwords);
    if (indices == 0 || firstVertices.size() > kMostRectangles) return Status::Failed;
    const Status status = BeginDraw(writer, vertices, kDrawDwords + indices);
    if (status == Status::Ok) writer.DrawTriangles(firstVertices);
    return status;
}

Status ShaderLibrary::Dispatch(PacketWriter& writer, const std::array<uint32_t, 3>& groups,
                               const std::array<uint16_t, 2>& threads, uint32_t sharedBytes) {
    if (!IsReady(/*isCompute=*/true)) return Status::Failed;
    const Use& use = UseOf(*current_);
    const Status status =
        WriteComputeState(writer, {.allocation = use.main.allocation,
                                   .address = use.main.address,
                                   .registers = current_->compute.shaderRegisters,
                                   .userData = current_->compute.userData,
                                   .localBytes = sharedBytes != 0 ? sharedBytes : current_->localBytes,
                                   .scratchDwords = current_->scratchDwords});
    if (status != Status::Ok) return status;
    constexpr uint32_t kPoints = 1;  // primitive type; dispatches need one, too
    writer.SetComputeThreadCounts(threads[0], threads[1], /*z=*/1);
    writer.SetPrimitiveType(kPoints);
    writer.WriteDispatchDirect(groups[0], groups[1], groups[2]);
    return Status::Ok;
}

}  // namespace mmd
