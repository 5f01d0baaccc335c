#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "gpu/command_scope.h"
#include "gpu/gpu_block_list.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "kernels/shader/quad.h"
#include "kernels/shader/shader_library.h"

namespace mmd {

/// A GPU for each way in which the code of shaders is loaded.
inline constexpr sim::Chip kShaderChips[] = {
    sim::kChip110,          sim::kChip120, sim::kChip125,         sim::ChipFor(130, 0),
    sim::kChip130,          sim::kChip135, sim::ChipFor(135, 1),  sim::kChip141,
    sim::ChipFor(142, 145), sim::kChip143, sim::ChipFor(143, 70), sim::kChip146,
};

/// Draws with the shader library alone, without the layers above it.
struct DrawBed : SurfaceBed {
    explicit DrawBed(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    /// The bytes of a plane's first rows.
    std::vector<uint8_t> Pixels(const VideoSurface& surface, size_t plane, uint32_t rows) {
        std::vector<uint8_t> all;
        for (uint32_t row = 0; row < rows; ++row)
            for (const std::byte value : Row(surface, plane, row))
                all.push_back(std::to_integer<uint8_t>(value));
        return all;
    }
    void Submit() { device.MainWriter()->SubmitCommitted(); }

    /// Records a fill of the whole plane, without submitting it.
    Status Fill(const HwSurface& plane, HwFormat format, const std::array<float, 4>& color) {
        const CommandScope scope(device);
        return FillInScope(*scope, plane, format, color);
    }
    /// The same within the caller's `CommandScope`, like `CopyInScope`.
    Status FillInScope(PacketWriter& writer, const HwSurface& plane, HwFormat format,
                       const std::array<float, 4>& color) {
        if (const Status status = shaders.BindShader(writer, Shader::Fill); status != Status::Ok)
            return status;
        const ConstantRegister constant{/*index=*/0, std::bit_cast<std::array<uint32_t, 4>>(color)};
        const float width = static_cast<float>(plane.GetWidthInFormat(format));
        const auto corners = QuadVertices({.position = {0, 0, width, static_cast<float>(plane.height)}});
        if (const Status status = writer.WriteConstantData({&constant, 1}, corners); status != Status::Ok)
            return status;
        plane.BindRenderTarget(writer, /*target=*/0, format);
        const Status status = shaders.DrawQuad(writer);
        plane.SyncCaches(writer);
        return status;
    }

    /// Records a copy of the whole plane to another one of the same size.
    Status Copy(const HwSurface& from, const HwSurface& to) {
        const CommandScope scope(device);
        return CopyInScope(*scope, from, to);
    }
    Status CopyInScope(PacketWriter& writer, const HwSurface& from, const HwSurface& to) {
        if (const Status status = shaders.BindShader(writer, Shader::Copy); status != Status::Ok)
            return status;
        from.BindTexture(writer.Bindings(), /*slot=*/0, {.format = from.format});
        const SurfaceRect all{0, 0, static_cast<float>(to.width), static_cast<float>(to.height)};
        const auto corners = QuadVertices(
            {.position = all, .texture = all, .textureWidth = to.width, .textureHeight = to.height});
        if (const Status status = writer.WriteConstantData({}, corners); status != Status::Ok) return status;
        to.BindRenderTarget(writer, /*target=*/0, to.format);
        const Status status = shaders.DrawQuad(writer);
        to.SyncCaches(writer);
        return status;
    }

    ShaderLibrary& shaders = device.Get<ShaderLibrary>();
};

}  // namespace mmd
