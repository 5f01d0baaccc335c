#include "kernels/shader/stage_state.h"

#include <array>

#include "gpu/binding_table.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"

// Writes a drawing program's registers. The host gets their addresses as relocations, as it may move memory.
// `lowDword` and `highDword` say where the halves of an address are in the packets that follow: dwords 0 and
// 1 are the first packet's header and register number.
//
// Each format of a target needs other export instructions in the pixel program. The GPU itself copies them
// into the code between its draws, if the formats have changed.

namespace mmd {
namespace {

// Registers with the address of code hold it divided by 256, in two halves, the low one first.
constexpr uint32_t kVertexProgram = 0x2C48, kPixelProgram = 0x2C08;
constexpr uint32_t kAllUnits = 0x3FFFFF;  // the stage may run on all compute units
// Address of the eighth colour target. Code that the GPU changes is named there, as memory that draws write.
constexpr uint32_t kLastTarget = 0xA381, kLastTargetHigh141 = 0xA382, kLastTargetHigh143 = 0xA397;
constexpr uint32_t kExportFormats = 0xA1C5;  // formats of the targets, four bits each
constexpr uint32_t kInterpolants = 0xA191;   // the vertex output for each pixel input

constexpr uint32_t kDword = sizeof(uint32_t);

/// Programs with eight targets need `kLastTarget` for the eighth, and keep the export instructions they have.
constexpr size_t kMostPatchedTargets = 7;

std::array<uint32_t, 2> Halves(uint64_t value) {
    return {static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)};
}

/// Does the work of `WriteDrawState`.
class DrawStateWriter {
public:
    DrawStateWriter(PacketWriter& writer, const ShaderRules& rules, const DrawState& state)
        : writer_(writer), rules_(rules), state_(state) {}

    Status Write();

private:
    bool IsNewest() const { return rules_.packets == PacketSet::From143; }
    uint64_t CodeAddress(uint32_t dword) const { return state_.pixel.address + dword * kDword; }
    /// The format in which a target takes colours, and those of all targets, four bits each.
    uint32_t TargetFormat(uint32_t target) const { return writer_.Bindings().GetExportFormat(target); }
    uint32_t TargetFormats() const;

    void WriteVertexStage();
    void WriteFetchAddress(uint32_t firstRegister);
    void WritePixelStage();
    void WritePixelAddress();

    // These have the GPU copy the right export instructions into the pixel program.
    void PatchExports(uint32_t formats);
    uint32_t PatchDwords() const;
    void WritePatch();
    void CopyExport(uint32_t target);
    void NamePatchedProgram();

    PacketWriter& writer_;
    const ShaderRules& rules_;
    const DrawState& state_;
};

Status DrawStateWriter::Write() {
    // What is bound takes up to half of this room.
    constexpr uint32_t kMostDwords = 1200;
    const ColorExports& exports = state_.program.exports;
    // For each target, its instructions and the packet around them.
    const size_t patch = exports.places.size() * (exports.length + 4);
    if (!writer_.EnsureRoom(kMostDwords + patch + state_.drawDwords) || !KnowsCommandBuffer(writer_) ||
        writer_.Bindings().IsRefused())
        return Status::Failed;
    // Nothing is known of these two registers but that they are cleared.
    writer_.SetContextReg(0xA2A8, 0);
    writer_.SetContextReg(0xA2A9, 0);
    WriteVertexStage();
    WritePixelStage();
    return Status::Ok;
}

/// Writes the vertex program's address, its registers, and where it finds its inputs. `vertexResources`
/// replaces one value, as the subroutine that loads inputs may need more registers than the program itself.
void DrawStateWriter::WriteVertexStage() {
    if (IsNewest()) {
        writer_.SetContextReg(0xA207, 0);  // unknown, as above
        writer_.SetShReg(reg::kVertexUnits, kAllUnits);
    }
    const auto address = Halves(state_.vertex.address >> 8);
    writer_.WriteRelocation({.allocation = state_.vertex.allocation,
                             .lowValue = address[0],
                             .lowKind = field::kVertexProgram,
                             .lowDword = 2});
    writer_.SetShRegRange(kVertexProgram, address);
    for (const auto& [number, value] : state_.program.vertex.shaderRegisters)
        writer_.SetShReg(number, number == kVertexResourceWord ? state_.vertexResources : value);
    for (const auto& [number, value] : state_.program.vertex.contextRegisters)
        writer_.SetContextReg(number, value);
    for (const UserDataEntry& entry : state_.program.vertex.userData) {
        if (entry.kind == UserDataKind::FetchAddress)
            WriteFetchAddress(reg::kVertexUserData + entry.firstRegister);
        else
            WriteUserData(writer_, ProgramStage::Vertex, entry);
    }
}

/// Tells the vertex program where the subroutine lies that loads its inputs.
void DrawStateWriter::WriteFetchAddress(uint32_t firstRegister) {
    const auto address = Halves(state_.fetch.address);
    writer_.WriteRelocation({.allocation = state_.fetch.allocation,
                             .lowValue = address[0],
                             .lowKind = field::kBuffer.low,
                             .lowDword = 2,
                             .highValue = address[1],
                             .highKind = field::kBuffer.high,
                             .highDword = 3});
    writer_.SetShRegRange(firstRegister, address);
}

/// Gives the pixel program the export instructions for the targets' formats. Then writes its address, its
/// registers, and where it finds what it reads.
void DrawStateWriter::WritePixelStage() {
    const ShaderProgram& program = state_.program;
    const uint32_t formats = TargetFormats();
    if (program.exports.places.size() <= kMostPatchedTargets) PatchExports(formats);
    WritePixelAddress();
    if (IsNewest()) writer_.SetShReg(reg::kPixelUnits, kAllUnits);
    writer_.SetContextReg(kExportFormats, formats);
    for (const auto& [number, value] : program.pixel.shaderRegisters) writer_.SetShReg(number, value);
    for (const auto& [number, value] : program.pixel.contextRegisters) writer_.SetContextReg(number, value);
    for (const UserDataEntry& entry : program.pixel.userData)
        WriteUserData(writer_, ProgramStage::Pixel, entry);
    for (uint32_t i = 0; i < program.interpolants; ++i) writer_.SetContextReg(kInterpolants + i, i);
}

void DrawStateWriter::WritePixelAddress() {
    const auto address = Halves(state_.pixel.address >> 8);
    Relocation relocation{.allocation = state_.pixel.allocation,
                          .lowValue = address[0],
                          .lowKind = field::kPixelProgram.low,
                          .lowDword = 2};
    if (IsNewest()) {  // other hosts only want to know of the low half
        relocation.highValue = address[1];
        relocation.highKind = field::kPixelProgram.high;
        relocation.highDword = 3;
    }
    writer_.WriteRelocation(relocation);
    writer_.SetShRegRange(kPixelProgram, address);
}

uint32_t DrawStateWriter::TargetFormats() const {
    uint32_t formats = 0;
    for (uint32_t i = 0; i < state_.program.exports.places.size(); ++i) formats |= TargetFormat(i) << 4 * i;
    return formats;
}

/// Has the GPU copy the export instructions for these formats into the pixel program. If the code's dword
/// with the formats in place differs, the GPU sets a flag, which makes it run the copies.
void DrawStateWriter::PatchExports(uint32_t formats) {
    const HostHandle allocation = state_.pixel.allocation;
    const uint64_t formatWord = CodeAddress(state_.program.exports.formatWord), flag = formatWord + kDword;
    writer_.WriteCondWrite({.allocation = allocation,
                            .pollAddress = formatWord,
                            .writeAddress = flag,
                            .data = 1,
                            .reference = formats});
    writer_.WriteWriteData(allocation, formatWord, {&formats, 1});
    writer_.WritePfpSyncMe();  // or the flag would be read before it's set
    writer_.WriteCondExec(allocation, flag, PatchDwords());
    WritePatch();
    constexpr uint32_t kDone = 0;
    writer_.WriteWriteData(allocation, flag, {&kDone, 1});
    NamePatchedProgram();
}

/// The dwords of all commands that run only if the flag is set: clearing the cache, the copies (both in
/// `WritePatch`), clearing the flag, and `NamePatchedProgram`.
uint32_t DrawStateWriter::PatchDwords() const {
    constexpr uint32_t kClearFlag = 5, kSetRegister = 3;            // sizes of the packets, as `clearCache`
    const bool hasHighHalf = rules_.packets >= PacketSet::From141;  // as in `NamePatchedProgram`
    const uint32_t clearCache = IsNewest() ? 8 : hasHighHalf ? 7 : 5;
    const uint32_t around = clearCache + kClearFlag + (hasHighHalf ? 2 : 1) * kSetRegister;
    const ColorExports& exports = state_.program.exports;
    const uint32_t copy = rules_.packets == PacketSet::From110 ? 6 : 7;  // of `WriteCpDma`
    return around +
           static_cast<uint32_t>(exports.places.size()) * (rules_.gpuCopies ? copy : 4 + exports.length);
}

/// Clears the cache that holds the code, then copies the instructions for each target's format.
void DrawStateWriter::WritePatch() {
    constexpr uint32_t kOldCodeCache = 0x2000, kCodeCache = 0x2000000;
    const auto address = Halves(state_.pixel.address >> 8);
    const bool isOld = rules_.packets <= PacketSet::From120;
    // One unit of 256 bytes, from the program's start on. Newer GPUs get the high half of the address as the
    // base.
    writer_.WriteSurfaceSync(/*size=*/1, address[isOld ? 0 : 1], isOld ? kOldCodeCache : kCodeCache);
    for (uint32_t i = 0; i < state_.program.exports.places.size(); ++i) CopyExport(i);
}

/// Copies the instructions for the target's format to their place in the program.
void DrawStateWriter::CopyExport(uint32_t target) {
    const ColorExports& exports = state_.program.exports;
    const uint32_t variant =
        exports.variants + (target * ColorExports::kFormats + TargetFormat(target)) * exports.length;
    const HostHandle allocation = state_.pixel.allocation;
    const uint64_t place = CodeAddress(exports.places[target]);
    if (rules_.gpuCopies) {
        writer_.WriteCpDma({.destination = allocation,
                            .destinationAddress = place,
                            .source = allocation,
                            .sourceAddress = CodeAddress(variant),
                            .bytes = exports.length * kDword});
    } else {
        writer_.WriteWriteData(allocation, place, state_.program.pixel.code.subspan(variant, exports.length));
    }
}

/// Writes the changed program's address as the last colour target's: tells the host that draws write there.
void DrawStateWriter::NamePatchedProgram() {
    const auto address = Halves(state_.pixel.address >> 8);
    Relocation relocation{.allocation = state_.pixel.allocation,
                          .lowValue = address[0],
                          .lowKind = field::kPatchedProgram.low,
                          .lowDword = 2,
                          .lastValue = 7};  // the target's number
    const bool hasHighHalf = rules_.packets >= PacketSet::From141;
    if (hasHighHalf) {
        relocation.highValue = address[1];
        relocation.highKind = field::kPatchedProgram.high;
        relocation.highDword = 5;  // in the second packet, as the first has three dwords
    }
    writer_.WriteRelocation(relocation);
    writer_.SetContextReg(kLastTarget, address[0]);
    if (hasHighHalf) writer_.SetContextReg(IsNewest() ? kLastTargetHigh143 : kLastTargetHigh141, address[1]);
}

}  // namespace

Status WriteDrawState(PacketWriter& writer, const ShaderRules& rules, const DrawState& state) {
    return DrawStateWriter(writer, rules, state).Write();
}

}  // namespace mmd
