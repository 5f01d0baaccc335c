#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "kernels/shader/shader_code_heap.h"
#include "module/device_parts.h"
#include "programs/shaders/names.h"
#include "services/status.h"

namespace mmd {

using programs::Shader;

class GpuDevice;
class PacketWriter;
struct ProgramStatistics;
struct ShaderProgram;
struct ShaderRules;
struct VertexElement;

/// Vertices in a buffer.
struct VertexSource {
    const HwSurface& buffer;
    uint32_t count = 0;
    uint32_t dwordsPerVertex = 0;
};

/// The GPU programs of a device that draw and compute pictures. Not every GPU has every program.
///
/// Any thread may ask about programs. To draw or dispatch, a pass first binds its program, its resources and
/// constants, all in one `CommandScope`, for whose end other threads wait.
class ShaderLibrary final : public ForAnyThread {
public:
    explicit ShaderLibrary(GpuDevice& device);
    ShaderLibrary(const ShaderLibrary&) = delete;
    ShaderLibrary& operator=(const ShaderLibrary&) = delete;

    bool HasProgram(Shader shader) const;
    bool IsComputeProgram(Shader shader) const;
    /// Null if the GPU lacks the program.
    const ProgramStatistics* GetProgramInfo(Shader shader) const;
    /// The slot in which a compute program expects the resource that its pass binds as number `position`.
    uint32_t GetBindingSlot(Shader shader, size_t position) const;

    /// Makes this the program of the next draws or dispatches. If it fails, nothing may be drawn. The first
    /// use copies the code to GPU memory. `layout` is for programs that read the caller's vertex buffer.
    Status BindShader(PacketWriter& writer, Shader shader, std::span<const VertexElement> layout = {});
    // These draw or compute nothing if they don't return `Ok`.

    /// Draws the rectangle whose corners are the first four vertex constants.
    Status DrawQuad(PacketWriter& writer);
    /// The most rectangles of one DrawRectangles. A scope has room for their commands.
    static constexpr size_t kMostRectangles = 1000;
    /// Draws a rectangle for each entry of `firstVertices`, from that vertex and the next two.
    Status DrawRectangles(PacketWriter& writer, const VertexSource& vertices,
                          std::span<const uint32_t> firstVertices);
    /// Runs a compute program. `sharedBytes`: memory for each group of threads, 0 for the program's own.
    Status Dispatch(PacketWriter& writer, const std::array<uint32_t, 3>& groups,
                    const std::array<uint16_t, 2>& threads, uint32_t sharedBytes = 0);

private:
    /// Where the code of a program lies on this device.
    struct Use {
        CodePlace fetch;  ///< the subroutine that loads the vertex program's inputs
        CodePlace vertex;
        CodePlace main;                ///< of the pixel or compute program
        uint32_t vertexResources = 0;  ///< register that grants the vertex program its registers
        bool isUploaded = false;
    };

    const ShaderProgram* Find(Shader shader) const;
    Use& UseOf(const ShaderProgram& program);
    Status Upload(const ShaderProgram& program, std::span<const VertexElement> layout);
    Status UploadForDraws(const ShaderProgram& program, std::span<const VertexElement> layout, Use& use);
    /// Whether a program is bound that draws or, with `isCompute`, computes, and its code is there.
    bool IsReady(bool isCompute);
    Status CreateVertexNumbers();
    /// Writes all commands of a draw but the draw itself, which needs `drawDwords`.
    Status BeginDraw(PacketWriter& writer, const VertexSource& vertices, size_t drawDwords);

    GpuDevice& device_;
    const ShaderRules& rules_;
    const std::span<const ShaderProgram> programs_;
    std::vector<Use> uses_;  ///< by program
    ShaderCodeHeap codeHeap_;
    OwnedSurface vertexNumbers_;              ///< numbers of a quad's corners, as pairs of floats
    const ShaderProgram* current_ = nullptr;  ///< bound by BindShader; null before
};

}  // namespace mmd
