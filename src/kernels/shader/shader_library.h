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
struct ConstantRegister;
struct ProgramStatistics;
struct ShaderProgram;
struct ShaderRules;
struct VertexElement;

/// Vertices that lie in a buffer.
struct VertexSource {
    const HwSurface& buffer;
    uint32_t count = 0;
    uint32_t dwordsPerVertex = 0;
};

/// A device's GPU programs that draw and compute pictures. Not every GPU has every program.
///
/// Inside one `CommandScope`, a pass binds its program, then what the program reads and writes, then its
/// constants; then it draws or dispatches.
class ShaderLibrary final : public ForAnyThread {
public:
    explicit ShaderLibrary(GpuDevice& device);
    ShaderLibrary(const ShaderLibrary&) = delete;
    ShaderLibrary& operator=(const ShaderLibrary&) = delete;

    bool HasProgram(Shader shader) const;
    bool IsComputeProgram(Shader shader) const;
    /// Null without the program.
    const ProgramStatistics* GetProgramInfo(Shader shader) const;
    /// Where a compute program wants the resource that its pass binds as number `position`.
    uint32_t GetBindingSlot(Shader shader, size_t position) const;

    /// Anything but `Ok` means that the program can't run, and nothing may be drawn with it. The first use
    /// brings its code into GPU memory. Vertices that lie in a buffer of the caller's need their layout.
    Status BindShader(PacketWriter& writer, Shader shader, std::span<const VertexElement> layout = {});
    // Anything but `Ok` means that nothing was drawn or computed.

    /// The rectangle whose corners are the first four vertex constants.
    Status DrawQuad(PacketWriter& writer);
    /// So many rectangles are drawn at once: the commands of a scope have room for them, and for all else
    /// that a draw needs.
    static constexpr size_t kMostRectangles = 1000;
    /// A rectangle for each number: from the vertex of that number and the next two.
    Status DrawRectangles(PacketWriter& writer, const VertexSource& vertices,
                          std::span<const uint32_t> firstVertices);
    /// `sharedBytes`: memory that a group of threads shares, if a pass chooses its size.
    Status Dispatch(PacketWriter& writer, const std::array<uint32_t, 3>& groups,
                    const std::array<uint16_t, 2>& threads, uint32_t sharedBytes = 0);

private:
    /// What becomes of a program on this device.
    struct Use {
        CodePlace fetch;
        CodePlace vertex;
        CodePlace main;  ///< of the pixel or compute program
        uint32_t vertexResources = 0;
        bool isUploaded = false;
    };

    const ShaderProgram* Find(Shader shader) const;
    Use& UseOf(const ShaderProgram& program);
    Status Upload(const ShaderProgram& program, std::span<const VertexElement> layout);
    /// Whether a program of this kind is bound and its code is there.
    bool IsReady(bool isCompute);
    Status CreateVertexNumbers();
    Status BeginDraw(PacketWriter& writer, const VertexSource& vertices, size_t drawDwords);

    GpuDevice& device_;
    const ShaderRules& rules_;
    const std::span<const ShaderProgram> programs_;
    std::vector<Use> uses_;  ///< in the order of the programs
    ShaderCodeHeap codeHeap_;
    OwnedSurface vertexNumbers_;  ///< of the corners of a quad, as pairs of floats
    const ShaderProgram* current_ = nullptr;
};

}  // namespace mmd
