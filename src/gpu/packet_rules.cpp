// The registers' initial values, and how each GPU variant's packets look. The GPU expects these values; what
// a register without a name does, or a single bit of a value, isn't known.

#include "gpu/packet_rules.h"

#include <cstddef>

#include "gpu/packet_names.h"

namespace mmd {
namespace {

using Kind = StateWrite::Kind;
using Value = StateWrite::Value;

// These make rows of the tables below: a register's number, and the values of it and of those after it.
template <Kind kKind, typename... Values>
constexpr StateWrite Write(uint16_t first, Values... values) {
    return {.kind = kKind, .count = sizeof...(values), .first = first, .values = {uint32_t{values}...}};
}
template <typename... Values>
constexpr StateWrite Context(uint16_t first, Values... values) {
    return Write<Kind::Context>(first, values...);
}
constexpr StateWrite Context(uint16_t number, Value value) {
    return {.value = value, .count = 1, .first = number};
}
constexpr StateWrite Shader(uint16_t number, uint32_t value) { return Write<Kind::Shader>(number, value); }
/// As `Shader`, but with the packet in which the register also has an index. From family 143 on, the GPU
/// expects it for some registers.
constexpr StateWrite Indexed(uint16_t number, uint32_t value) {
    return Write<Kind::ShaderIndexed>(number, value);
}
constexpr StateWrite User(uint16_t number, uint32_t value) { return Write<Kind::UserConfig>(number, value); }
constexpr StateWrite kOneInstance = Write<Kind::Instances>(0, 1u);

constexpr uint32_t kAll = 0xFFFFFFFF;
constexpr uint32_t kOne = 0x3F800000;  // 1.0F

/// What graphics streams set first on family 110.
constexpr StateWrite kGraphics110[] = {
    Context(0xA100, kAll), Context(0xA2F9, 44u), Context(0xA204, 0x90000u), Context(0xA205, 4u),
    Context(0xA206, 768u),
    // The host has set up this register. The GPU needs its value again in each stream.
    Context(reg::kFirstRasterState, Value::FirstRasterState), Context(0xA30E, kAll), Context(0xA30F, kAll),
    Context(0xA001, 1u), Context(0xA202, 0xCC0010u), Context(reg::kTargetMask, Value::TargetMask),
    Context(0xA101, 0u), Context(0xA102, 0u), kOneInstance};
/// How many waves of threads the GPU runs at once. `PacketWriter` computes this.
constexpr StateWrite kWaveLimit{.kind = Kind::Shader, .value = Value::WaveLimit, .count = 1, .first = 0x2E0B};
/// What compute streams set first on family 110.
constexpr StateWrite kCompute110[] = {Shader(0x2E04, 0),   Shader(0x2E05, 0), Shader(0x2E06, 0),
                                      kWaveLimit,          Shader(0x2E15, 0), Shader(0x2E16, kAll),
                                      Shader(0x2E17, kAll)};

/// What graphics streams set first on families 120 to 135.
constexpr StateWrite kGraphics120[] = {
    Context(0xA100, kAll), Context(0xA2F9, 44u), Context(0xA204, 0x90000u), Context(0xA205, 4u),
    Context(0xA206, 768u),
    // The host has set up these two registers. The GPU needs their values again in each stream.
    Context(reg::kFirstRasterState, Value::FirstRasterState),
    Context(reg::kSecondRasterState, Value::SecondRasterState), Context(0xA30E, kAll), Context(0xA30F, kAll),
    Context(0xA001, 1u), Context(0xA202, 0xCC0010u), Context(reg::kTargetMask, Value::TargetMask),
    Shader(reg::kPixelUnits, 0xFFFF), Shader(reg::kVertexUnits, 0xFFFF), Context(0xA101, 0u),
    Context(0xA102, 0u), kOneInstance};
/// What compute streams set first on families 120 to 142.
constexpr StateWrite kCompute120[] = {
    Shader(0x2E04, 0),    Shader(0x2E05, 0),    Shader(0x2E06, 0),
    Shader(0x2E15, 0),    Shader(0x2E16, kAll), Shader(0x2E17, kAll),
    Shader(0x2E19, kAll), Shader(0x2E1A, kAll), Shader(reg::kComputeScratch, 0)};
/// What precedes each primitive type on families 120 to 135.
constexpr StateWrite kPrimitive120[] = {Context(reg::kPrimitiveSetupA120, 255u),
                                        Context(reg::kPrimitiveSetupB120, 0u)};

/// What graphics streams set first on families 141 and 142.
constexpr StateWrite kGraphics141[] = {
    User(0xC248, kAll), Context(0xA2F9, 44u), Context(0xA204, 0x90000u), Context(0xA205, 4u),
    Context(0xA206, 768u), Context(0xA30E, kAll), Context(0xA30F, kAll), Context(0xA001, 1u),
    Context(0xA202, 0xCC0011u),
    // All components of all colour targets, unless a developer switches draws off.
    Context(reg::kTargetMask, Value::TargetMask), Shader(reg::kPixelUnits, 0xFFFF),
    Shader(reg::kVertexUnits, 0xFFFF), User(0xC249, 0), User(0xC24A, 0), kOneInstance,
    Context(0xA2D5, 0x10000u), User(0xC24B, 0), Context(0xA2B2, 0u), Context(0xA20C, 0u),
    Context(0xA003, 42u), Context(0xA109, 18u), Context(0xA201, 0x10000u), Context(0xA293, 0x60201B8u)};
/// What precedes each primitive type on families 141 and 142.
constexpr StateWrite kPrimitive141[] = {User(reg::kPrimitiveSetup141, 0xD00FF)};

/// What graphics streams set first on families 143 and 146. Several values are those of successive registers.
constexpr StateWrite kGraphics143[] = {
    Context(0xA081, 0x80000000u, 0x40004000u), Context(0xA08C, 0xAA99AAAAu, 0u),
    Context(0xA090, 0x80000000u, 0x40004000u), Context(0xA094, 0x80000000u, 0x40004000u),
    Context(0xA0B4, 0u, kOne), Context(0xA103, 0u), Context(0xA208, 0u), Context(0xA290, 0u),
    Context(0xA2A1, 0u), Context(0xA2AD, 0u, 0u), Context(0xA2D5, 0x10000u), Context(0xA2DC, 0u),
    Context(0xA2DE, 0u, 0u, 0u, 0u, 0u, 0u), Context(0xA2E5, 0u, 0u),
    Context(0xA2F9, 4u, kOne, kOne, kOne, kOne), Context(0xA311, 3u, 0u), Context(0xA316, 30u, 32u),
    Context(0xA349, 0u), Context(0xA358, 0u), Context(0xA367, 0u), Context(0xA376, 0u), Context(0xA385, 0u),
    Context(0xA006, 0u), Context(0xA0E8, 0u, 0u, 0u, 0u, 0u), Context(0xA1E1, 0u, 0u, 0u, 0u, 0u, 0u, 0u),
    Context(0xA204, 0x90000u, 4u), Context(0xA20C, 0u, 0u, 0u, 0u), Context(0xA2B2, 0u),
    Context(0xA30E, kAll, kAll), Context(0xA314, 0u), Context(0xA104, 0x550055u), Context(0xA01F, 0x150055u),
    kOneInstance, Context(0xA001, 1u), Context(0xA00E, 2u), Context(0xA206, 768u), User(0xC243, 0),
    User(0xC259, kAll), User(0xC249, 0), User(0xC24A, 0), User(0xC24B, 0), Indexed(0x2C45, 0),
    Indexed(0x2C06, 0), Indexed(0x2C70, 0), Indexed(0x2C71, 0), Indexed(0x2C72, 0), Indexed(0x2C73, 0),
    Indexed(0x2C74, 0), Indexed(0x2C75, 0), Indexed(0x2C30, 0), Indexed(0x2C31, 0), Indexed(0x2C32, 0),
    Indexed(0x2C33, 0), Indexed(0x2C34, 0), Indexed(0x2C35, 0), Context(0xA000, 0u), Context(0xA003, 42u, 0u),
    Context(0xA00A, 0u, 0u, 0u, 0x40004000u), Context(0xA083, 0xFFFFu), Context(reg::kTargetMask, 15u, 15u),
    Context(0xA105, 0u, 0u, 0u, 0u, 16u), Context(0xA10B, 0u, 0u), Context(0xA1E0, 0u),
    Context(0xA200, 0u, 0x10000u, 0xCC0011u), Context(0xA292, 32u, 0x60201B8u), Context(0xA2B0, 0u, 0u),
    Context(0xA2F8, 0u),
    // No colour target yet. Registers are cleared even if only older families use them for targets.
    Context(reg::target::kSlice110, 0u), Context(reg::target::kColorMaskSlice, 0u),
    Context(reg::target::kFragmentMaskSlice, 0u), Context(reg::target::kBase, 0u),
    Context(reg::target::kBaseHigh143, 0u), Context(reg::target::kSize143, 0u),
    Context(reg::target::kView, 0u), Context(reg::target::kInfo, 0u), Context(reg::target::kAttributes, 0u),
    Context(reg::target::kAttributes + 1, 0u), Context(reg::target::kColorMask, 0u),
    Context(reg::target::kColorMaskHigh, 0u), Context(reg::target::kFragmentMask, 0u),
    Context(reg::target::kFragmentMaskHigh, 0u), Context(reg::target::kClearWord0, 0u),
    Context(reg::target::kClearWord1, 0u), Context(reg::target::kMetadata, 0u)};
/// What compute streams set first on families 143 and 146.
constexpr StateWrite kCompute143[] = {
    Shader(0x2E04, 0), Shader(0x2E05, 0), Shader(0x2E06, 0), Shader(0x2E15, 0),
    // These need an index.
    Indexed(0x2E16, kAll), Indexed(0x2E17, kAll), Indexed(0x2E19, kAll), Indexed(0x2E1A, kAll),
    Shader(reg::kComputeScratch, 0), Shader(0x2E2A, 0), Write<Kind::Shader>(0x2E22, 0u, 0u, 0u, 0u, 0u, 0u)};
/// What precedes each primitive type on families 143 and 146.
constexpr StateWrite kPrimitive143[] = {User(reg::kPrimitiveSetup143, 0x1FEFF)};

// Columns: the registers data0, data1, command and control; the value for control that starts the engine; the
// register that only pads streams, 0 for none.
constexpr EngineRegisters kEngine110{0x3BC4, 0x3BC5, 0x3BC3, 0x3BC6, 1, 0};
constexpr EngineRegisters kEngine130c{0x3BC4, 0x3BC5, 0x3BC3, 0x3BC6, 5, 0x3BFF};
constexpr EngineRegisters kEngine135c{0x3BC4, 0x3BC5, 0x3BC3, 0x3BC6, 1, 0x3BFF};
constexpr EngineRegisters kEngine141{0x81C4, 0x81C5, 0x81C3, 0x81C6, 1, 0x81FF};
constexpr EngineRegisters kEngine142b{0x504, 0x505, 0x503, 0x506, 1, 0x53F};
constexpr EngineRegisters kEngine143b{0x10, 0x11, 0x0F, 0x26D, 1, 0x29};

// These combine what GPU variants have in common with what differs. Their names have the first such family.
constexpr PacketRules Rules110() {
    return {.decodeEngine = kEngine110,
            .flushControl = 0x2EE87FC3,
            .graphicsState = kGraphics110,
            .computeState = kCompute110,
            .primitiveState = {}};
}
constexpr PacketRules Rules120(const EngineRegisters& decodeEngine, EngineRegisterForm form,
                               uint32_t flushControl) {
    return {.packets = PacketSet::From120,
            .decodeEngine = decodeEngine,
            .engineRegisterForm = form,
            .flushControl = flushControl,
            .graphicsState = kGraphics120,
            .computeState = kCompute120,
            .primitiveState = kPrimitive120};
}
constexpr PacketRules Rules130(const EngineRegisters& decodeEngine) {
    return Rules120(decodeEngine, EngineRegisterForm::InAddress, /*flushControl=*/0x3EECFFC3);
}
constexpr PacketRules Rules141(const EngineRegisters& decodeEngine, bool hasTwoDecodeEngines = false) {
    return {.packets = PacketSet::From141,
            .decodeEngine = decodeEngine,
            .hasTwoDecodeEngines = hasTwoDecodeEngines,
            .engineRegisterForm = EngineRegisterForm::NumberOnly,
            .flushControl = 0x7EC48038,
            .graphicsState = kGraphics141,
            .computeState = kCompute120,  // compute streams didn't change with these families
            .primitiveState = kPrimitive141};
}
constexpr PacketRules Rules143(const EngineRegisters& decodeEngine) {
    return {.packets = PacketSet::From143,
            .decodeEngine = decodeEngine,
            .engineRegisterForm = EngineRegisterForm::NumberOnly,
            .flushControl = 0x7EC48038,
            .graphicsState = kGraphics143,
            .computeState = kCompute143,
            .primitiveState = kPrimitive143};
}

constexpr PacketRules kRules120 = Rules120(kEngine110, EngineRegisterForm::None, /*flushControl=*/0x3EEDFFC3);

/// The rules of each GPU variant, in the order of `GpuVariant`.
constexpr PacketRules kPacketRules[] = {
    // 110a, 110b, 110c
    Rules110(), Rules110(), Rules110(),
    // 120a, 120b, 125a, 125b
    kRules120, kRules120, kRules120, kRules120,
    // 130a, 130b, 130c
    Rules130(kEngine110), Rules130(kEngine110), Rules130(kEngine130c),
    // 135a, 135b, 135c
    Rules130(kEngine110), Rules130(kEngine110), Rules130(kEngine135c),
    // 141a, 141b
    Rules141(kEngine141), Rules141(kEngine141, /*hasTwoDecodeEngines=*/true),
    // 142a, 142b
    Rules141(kEngine141), Rules141(kEngine142b),
    // 143a, 143b, 143c, 146
    Rules143(kEngine142b), Rules143(kEngine143b), Rules143(kEngine143b), Rules143(kEngine143b)};
static_assert(std::size(kPacketRules) == static_cast<size_t>(GpuVariant::Newest) + 1,
              "each variant has rules");

}  // namespace

const PacketRules& PacketRules::Of(GpuVariant gpu) { return kPacketRules[static_cast<size_t>(gpu)]; }

}  // namespace mmd
