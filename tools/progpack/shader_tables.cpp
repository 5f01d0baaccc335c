#include <algorithm>
#include <map>
#include <stdexcept>

#include "outputs.h"
#include "programs/shaders/compositions.h"
#include "programs/shaders/compute.h"
#include "programs/shaders/drawn.h"
#include "shader_code.h"
#include "source_text.h"

namespace progpack {
namespace {

using programs::ComputeShader;
using programs::DrawnShader;

constexpr struct {
    const char* name;
    ShaderGpu gpu;
} kTables[] = {
    {"From110", {programs::k110, 4, 16}},   {"From125", {programs::k125, 4, 16}},
    {"From130", {programs::k130, 6, 16}},   {"From130c", {programs::k130c, 6, 16}},
    {"From141", {programs::k141, 6, 32}},   {"From143a", {programs::k143a, 6, 32}},
    {"From143b", {programs::k143b, 6, 32}},
};

std::string Join(std::initializer_list<uint32_t> values) {
    std::string text;
    for (const uint32_t value : values) text.append(std::to_string(value)).append("u,");
    text.pop_back();
    return text;
}

/// Like `WordArrays`, for arrays of structs.
class RecordArrays {
public:
    RecordArrays(std::string type, std::string prefix) : type_(std::move(type)), prefix_(std::move(prefix)) {}

    template <typename Records, typename Write>
    std::string NameOf(const Records& records, Write write) {
        if (records.empty()) return "{}";
        std::string items;
        for (const auto& record : records) items.append("{").append(write(record)).append("},");
        const auto [entry, isNew] = names_.try_emplace(items);
        if (isNew) {
            entry->second = prefix_;
            entry->second += std::to_string(names_.size());
            text_.append("constexpr ").append(type_).append(" ").append(entry->second);
            text_.append("[] = {").append(items).append("};\n");
        }
        return entry->second;
    }
    const std::string& Text() const { return text_; }

private:
    const std::string type_;
    const std::string prefix_;
    std::map<std::string, std::string> names_;
    std::string text_;
};

class TableWriter {
public:
    void Write(const char* name, const ShaderGpu& gpu) {
        std::map<uint32_t, std::string> rows;
        const auto add = [&](const auto& shader) {
            if (!(shader.gpus & gpu.gpu)) return;
            const uint32_t number = NumberOf(shader.shader);
            if (!rows.emplace(number, Row(shader, gpu)).second)
                throw std::runtime_error("two programs have the number " + std::to_string(number));
        };
        for (const DrawnShader& shader : programs::kDrawnShaders) add(shader);
        for (const DrawnShader& shader : programs::kCompositionShaders) add(shader);
        for (const ComputeShader& shader : programs::kComputeShaders) add(shader);
        tables_.append("constexpr ShaderProgram k").append(name).append("[] = {\n");
        for (const auto& [number, row] : rows) tables_.append(row);
        tables_.append("};\n");
    }
    std::string Text() const {
        return words_.Text() + registers_.Text() + entries_.Text() + inputs_.Text() + tables_;
    }

private:
    std::string Row(const DrawnShader& shader, const ShaderGpu& gpu) {
        Exports exports;
        Statistics statistics;
        const StageCode pixel = PackPixelProgram(shader, gpu, exports, statistics);
        std::string row = Begin(shader.shader, false, statistics);
        row.append(".vertex = ").append(Stage(PackVertexProgram(shader)));
        row.append(", .inputs = ").append(inputs_.NameOf(InputsOf(shader.vertex), [](const Input& input) {
            return Join({input[0], input[1]});
        }));
        row.append(", .pixel = ").append(Stage(pixel));
        row.append(", .interpolants = ").append(std::to_string(shader.inputs));
        row.append(", .exports = {").append(words_.NameOf(exports.places)).append(", ");
        row.append(Join({gpu.exportDwords, exports.variants, exports.formWord}));
        return row.append("}},\n");
    }
    std::string Row(const ComputeShader& shader, const ShaderGpu&) {
        Statistics statistics;
        const StageCode compute = PackComputeProgram(shader, statistics);
        std::string row = Begin(shader.shader, true, statistics);
        row.append(".compute = ").append(Stage(compute));
        row.append(", .localBytes = ").append(std::to_string(shader.localBytes));
        row.append(", .scratchDwords = ").append(std::to_string(shader.scratchDwords));
        const std::vector<uint32_t> slots(shader.slots.begin(), shader.slots.end());
        if (!slots.empty()) row.append(", .bindingSlots = ").append(words_.NameOf(slots));
        return row.append("},\n");
    }
    static std::string Begin(programs::Shader shader, bool isCompute, const Statistics& s) {
        std::string row = "{.shader = programs::Shader{";
        row.append(std::to_string(NumberOf(shader))).append(isCompute ? "}, .isCompute = true" : "}");
        return row.append(", .statistics = {").append(Join({s[0], s[1], s[2], s[3]})).append("}, ");
    }
    std::string Stage(const StageCode& stage) {
        const auto pair = [](const Register& entry) { return Join({entry.number, entry.value}); };
        const auto entry = [](const UserEntry& e) {
            std::string text = "UserDataKind{";
            text.append(std::to_string(uint32_t(e.kind))).append("}, {}, ");
            return text.append(Join({e.slot, e.firstRegister, e.registers}));
        };
        std::string text = "{";
        text.append(words_.NameOf(stage.code)).append(", ");
        text.append(registers_.NameOf(stage.shaderRegisters, pair)).append(", ");
        text.append(registers_.NameOf(stage.contextRegisters, pair)).append(", ");
        return text.append(entries_.NameOf(stage.userData, entry)).append("}");
    }

    WordArrays words_{"kWords"};
    RecordArrays registers_{"RegisterValue", "kRegisters"};
    RecordArrays entries_{"UserDataEntry", "kUserData"};
    RecordArrays inputs_{"FetchTarget", "kInputs"};
    std::string tables_;
};

}  // namespace

std::string WriteShaderTables() {
    TableWriter writer;
    std::string list;
    for (const auto& [name, gpu] : kTables) {
        writer.Write(name, gpu);
        list.append("k").append(name).append(",");
    }
    return "#include \"kernels/shader/shader_program.h\"\n\nnamespace mmd {\nnamespace {\n\n" +
           writer.Text() +
           "\n}  // namespace\n\nconstinit const std::array<std::span<const ShaderProgram>, " +
           std::to_string(std::size(kTables)) + "> kShaderTables{" + list + "};\n\n}  // namespace mmd\n";
}

}  // namespace progpack
