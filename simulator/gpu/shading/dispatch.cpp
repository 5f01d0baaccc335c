/*
 * Runs one compute dispatch from the state of the registers. `RunDispatch` reads the code, finds
 * the program registered for its number, compares the work items that the registers give with
 * those in the constants, and hands the program a `Dispatch`. A kernel's program then fetches its
 * arguments by name from `Arguments`. A failed lookup there gives an empty value and clears a
 * flag, so the flag has to be read after the last lookup and before the first span. `ForEachBand`
 * shares the rows among threads.
 */
#include "simulator/gpu/shading/dispatch.h"

#include <algorithm>
#include <thread>
#include <vector>

#include "programs/kernels/all_kernels.h"
#include "simulator/gpu/shading/outside_programs.h"
#include "simulator/gpu/shading/program_code.h"
#include "simulator/gpu/shading/program_registry.h"

namespace sim {
namespace {

using programs::ArgumentKind;

constexpr uint32_t kComputeProgram = 0x2E0C;  // address divided by 256, in two registers
constexpr uint32_t kComputeLimits = 0x2E13;   // bits 1 to 5: user registers, 15 to 23: shared memory
constexpr uint32_t kGroupSize = 0x2E07;       // three registers
constexpr uint32_t kComputeUserData = 0x2E40;

// Slots of the two constant buffers: the first has the dispatch block and, for kernels, the offset
// behind it; the second has the kernel's arguments.
constexpr uint32_t kConstantsSlot = 0, kArgumentsSlot = 1;

/// Copies a value from the buffer; false if the buffer ends before.
template <typename T>
bool ReadFrom(const Buffer& buffer, size_t offset, T& value) {
    if (buffer.memory.size() < offset + sizeof(T)) return false;
    std::memcpy(&value, &buffer.memory[offset], sizeof(T));
    return true;
}

/// Whether the registers grant the shared memory that each group of threads needs.
bool HasSharedMemory(const Work& work, uint32_t limits, uint32_t bytes) {
    // The field counts units: 3 grants 768 bytes on family 110 and 1536 on others.
    const uint32_t unit = work.GetModel().family == 110 ? 256 : 512;
    const uint32_t granted = (limits >> 15 & 0x1FF) * unit;
    if (granted < bytes)
        work.Report(FaultKind::LocalMemory, bytes, "bytes needed, but ", granted, " granted");
    return granted >= bytes;
}

/// Whether the program reads the dispatch's constants, which contain the number of work items. Those that
/// always run with the same number don't.
bool IsToldItsSize(const ProgramCode& code) {
    using programs::UserData;
    // A table counts whatever it contains, since its range doesn't tell which slots are filled; a
    // range in registers names its slot.
    return std::ranges::any_of(code.userData, [](const programs::UserDataRange& range) {
        return range.kind == UserData::BufferTable ||
               (range.kind == UserData::Buffer && range.slot == kConstantsSlot);
    });
}

/// Programs whose constants contain another size, or none. They don't use it, so the real number of threads
/// counts.
bool IgnoresToldSize(uint32_t program) {
    using enum programs::Shader;
    return std::ranges::any_of(std::array{ShowBlocks, CopyElements, CopySingles, CopyPairs, CopyLuma,
                                          StartPredictors, PassPredictorsOn},
                               [program](Shader shader) { return CodeNumberOf(shader) == program; });
}

/// Programs that run with groups of another size than their constants say.
bool HasOtherGroups(uint32_t program) {
    using enum programs::Shader;
    return std::ranges::any_of(
        std::array{SearchLargeBlocks, SearchSmallBlocks, FindDarkLines, RefineToHalfPixels},
        [program](Shader shader) { return CodeNumberOf(shader) == program; });
}

/// Finds a kernel's declaration, its offset and its arguments. False, with a fault, if something is missing.
bool ReadArguments(Dispatch& dispatch, const Buffer& constants, uint32_t id) {
    const Work& work = dispatch.work;
    const OutsideProgram* const outside = FindOutsideProgram(id);
    // Outside programs are looked up first, so they win over a declared kernel with the same
    // number.
    dispatch.kernel = outside ? &outside->kernel : programs::FindKernel(programs::Kernel::Name(id));
    if (!dispatch.kernel) {
        work.Report(FaultKind::UnknownProgram, id, "no such kernel");
        return false;
    }
    if (!ReadFrom(constants, sizeof(dispatch.block), dispatch.offset)) {
        work.Report(FaultKind::OutOfBounds, constants.address, "the constants of the dispatch are cut");
        return false;
    }
    // The last argument visited sets the size, so this relies on `ForEachArgument` going through
    // them by ascending offset.
    uint32_t end = 0;
    programs::ForEachArgument(*dispatch.kernel, [&](const auto&, const programs::ArgumentPlace& place) {
        end = place.offset + place.bytes;
    });
    // Without argument bytes the second buffer isn't looked up, so such a kernel may run with none
    // bound.
    if (end == 0) return true;
    const auto block = dispatch.bindings.FindBuffer(kArgumentsSlot);
    if (!block) return false;
    if (block->memory.size() < end) {
        work.Report(FaultKind::OutOfBounds, block->address, NameOf(*dispatch.kernel), " needs ", end,
                    " bytes of arguments");
        return false;
    }
    dispatch.arguments = block->memory;
    return true;
}

}  // namespace

// Only keeps the name. The lookup, and a fault if it fails, come with the conversion to a type.
Arguments::Argument Arguments::operator[](std::string_view name) const { return {*this, name}; }

std::optional<Arguments::Found> Arguments::Find(std::string_view name) const {
    std::optional<Found> found;
    programs::ForEachArgument(*dispatch_.kernel, [&](const auto& row, const auto& place) {
        if (row.name == name) found = Found{row, place};
    });
    if (!found) Refuse(name, "is no argument");
    return found;
}

// Unlike `Find`, this leaves the flag alone, so a program can ask for an argument that its kernel
// may lack.
bool Arguments::Has(std::string_view name) const {
    return std::ranges::find(dispatch_.kernel->arguments, name, &programs::Argument::name) !=
           dispatch_.kernel->arguments.end();
}

// Doesn't stop the program's constructor, so one launch can report several bad arguments before
// `RunKernel` gives up.
void Arguments::Refuse(std::string_view name, std::string_view reason) const {
    areValid_ = false;
    dispatch_.work.Report(FaultKind::BadArgument, uint32_t(dispatch_.kernel->name), NameOf(*dispatch_.kernel),
                          ": ", name, " ", reason);
}

Texture Arguments::Sampled(std::string_view name, uint32_t sampler) const {
    const auto found = dispatch_.bindings.FindSampler(sampler);
    if (!found) Refuse(name, "has no sampler");
    return GetTexture(name, found);
}

Texture Arguments::GetTexture(std::string_view name, const std::optional<Sampler>& sampler) const {
    const auto found = Find(name);
    if (!found) return Texture({});
    const bool isWritten = found->row.kind == ArgumentKind::WriteImage;
    if (!isWritten && found->row.kind != ArgumentKind::ReadImage) {
        Refuse(name, "is no image");
        return Texture({});
    }
    const auto image = isWritten ? dispatch_.bindings.FindWritableImage(found->place.slot)
                                 : dispatch_.bindings.FindImage(found->place.slot);
    if (!image) {
        // The lookup in the bindings has reported the fault already, so only the flag is cleared;
        // `Refuse` would report a second one.
        areValid_ = false;
        return Texture({});
    }
    return sampler ? Texture(*image, *sampler) : Texture(*image);
}

Buffer Arguments::GetBuffer(std::string_view name) const {
    const auto found = Find(name);
    if (!found) return {};
    // The declared kind chooses the source: `Buffer` arguments come from the writable resources,
    // `Constants` from the constant buffers.
    const bool isWritable = found->row.kind == ArgumentKind::Buffer;
    if (!isWritable && found->row.kind != ArgumentKind::Constants) {
        Refuse(name, "is no buffer");
        return {};
    }
    const auto buffer = isWritable ? dispatch_.bindings.FindWritableBuffer(found->place.slot)
                                   : dispatch_.bindings.FindBuffer(found->place.slot);
    if (!buffer) areValid_ = false;
    return buffer.value_or(Buffer{});
}

void Arguments::GetValue(std::string_view name, programs::ValueType type, uint32_t width,
                         std::span<std::byte> value) const {
    const auto found = Find(name);
    if (!found) return;
    // Nothing is converted: a float argument read as `uint32_t` is refused, and the caller's value
    // stays zero.
    if (found->row.kind != ArgumentKind::Value || found->row.type != type || found->row.width != width)
        return Refuse(name, "has another type");
    // Long vectors of small values have only four bytes in each group of 16.
    const size_t step = found->place.bytes == value.size() ? value.size() : 4;
    // Eight bytes in the spread form come from offsets 0 and 16, four from each; in the plain form
    // the loop runs once. `ReadArguments` has checked the size of the block, so there is no test
    // here.
    for (size_t i = 0; i < value.size(); i += step)
        std::ranges::copy(dispatch_.arguments.subspan(found->place.offset + i / step * 16, step), &value[i]);
}

// `run` may be called by several threads at once, so bands must not write to the same data.
// Returns when all rows are done.
void ForEachBand(uint32_t rows, uint32_t columns, const std::function<void(uint32_t, uint32_t)>& run) {
    constexpr uint32_t kBand = 16;
    constexpr uint64_t kWorthThreads = 1 << 17;  // items
    // The product has 64 bits so that it can't wrap. 256 x 256 items stay in one call, 1920 x 1080
    // are split.
    if (!useManyCores || uint64_t{rows} * columns < kWorthThreads) return run(0, rows);
    // Each `fetch_add` gives a band to one thread only, and faster threads take more of them. 40
    // rows make bands of 16, 16 and 8.
    std::atomic<uint32_t> next = 0;
    const auto work = [&] {
        for (uint32_t first = next.fetch_add(kBand); first < rows; first = next.fetch_add(kBand))
            run(first, std::min(first + kBand, rows));
    };
    // At most four helpers besides the caller. If the number of cores is unknown, it is 0, and the
    // caller does everything. The threads are declared last so that they are joined before `next`
    // and `work` are destroyed.
    std::vector<std::jthread> threads(std::min(std::thread::hardware_concurrency(), 8u) / 2);
    for (std::jthread& thread : threads) thread = std::jthread(work);
    work();
}

void RunDispatch(const Work& work, const RegisterFile& registers, std::array<uint32_t, 3> groups) {
    // The registers hold bits 8 to 39 and 40 to 47: 0x00123456 and 0x01 give 0x10012345600.
    const uint64_t address =
        (registers[kComputeProgram] | uint64_t{registers[kComputeProgram + 1] & 0xFF} << 32) << 8;
    if (address == 0) return;  // no program
    const auto code = ReadProgramCode(work, address);
    if (!code) return;
    const ComputeProgram* const program = FindComputeProgram(code->number);
    if (code->stage != programs::Stage::Compute || !program)
        return work.Report(FaultKind::UnknownProgram, address, "program ", code->number, " of stage ",
                           uint32_t(code->stage));
    if (!HasSharedMemory(work, registers[kComputeLimits], code->sharedBytes)) return;

    const Bindings bindings(work, registers, kComputeUserData, registers[kComputeLimits], code->userData);
    Dispatch dispatch{.work = work, .bindings = bindings};
    std::array<uint32_t, 3> items;
    // Ten groups of 64 threads make 640 items; only the low 16 bits of the size register count.
    for (uint32_t i = 0; i < 3; ++i) items[i] = groups[i] * (registers[kGroupSize + i] & 0xFFFF);
    const bool isKernel = code->number < programs::kFirstShader;
    if (!IsToldItsSize(*code)) {
        // A kernel gets its size and offset from the constants, so it can't run without them. A
        // shader takes the size from the registers.
        if (isKernel)
            return work.Report(FaultKind::BadArgument, address, "kernel ", code->number,
                               " without constants");
        dispatch.block.globalSize = items;
        return program->run(dispatch);
    }
    const auto constants = bindings.FindBuffer(kConstantsSlot);
    if (!constants) return;
    if (!ReadFrom(*constants, 0, dispatch.block))
        return work.Report(FaultKind::OutOfBounds, constants->address,
                           "the constants of the dispatch are cut");
    // The comparison below then holds for these programs by construction.
    if (IgnoresToldSize(code->number)) dispatch.block.globalSize = items;
    if (HasOtherGroups(code->number))
        for (uint32_t i = 0; i < 3; ++i) items[i] = groups[i] * dispatch.block.localSize[i];
    // The constants must give the full number of items, not the size of the picture: 100 is
    // refused if 13 groups of 8 make 104.
    for (uint32_t i = 0; i < 3; ++i)
        if (dispatch.block.globalSize[i] != items[i])
            return work.Report(FaultKind::BadArgument, address, "dimension ", i, " has ", items[i],
                               " items, but its constants say ", dispatch.block.globalSize[i]);
    // For a shader, `kernel` stays null, so its program must not use `Arguments`, which reads the
    // declaration through it.
    if (isKernel && !ReadArguments(dispatch, *constants, code->number)) return;
    program->run(dispatch);
}

}  // namespace sim
