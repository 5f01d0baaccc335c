#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <source_location>
#include <string>
#include <tinyxml2.h>

#include "capability/model/model_feature_rules.h"
#include "capability/model/model_tables.h"
#include "platform/files.h"
#include "services/trace.h"

namespace mmd {
namespace {

using tinyxml2::XMLElement;

/// The class with separate use cases for UHD videos of 30 and 60 pictures per second.
constexpr uint32_t kTwoRatesClass = 58;

/// Reads the number at the start of an attribute, independently of the process's locale. Empty if there is
/// none. For unsigned types, "-1" sets all bits.
template <typename T>
std::optional<T> Number(const XMLElement& element, const char* name) {
    const char* attribute = element.Attribute(name);
    if (!attribute) return {};
    std::string_view text = attribute;
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    if (text.starts_with('+')) text.remove_prefix(1);
    if constexpr (std::is_unsigned_v<T>) {
        if (text.starts_with('-')) {
            const auto value = Number<std::make_signed_t<T>>(element, name);
            return value ? std::optional(static_cast<T>(*value)) : std::nullopt;
        }
    }
    T value{};
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc{}) return {};
    if constexpr (std::is_floating_point_v<T>) {
        if (!std::isfinite(value)) return {};
    }
    return value;
}
/// The value of a numeric attribute; 0 if it is missing.
double Amount(const XMLElement& element, const char* name) {
    return Number<float>(element, name).value_or(0);
}

/// Returns false, and traces the line of this program that found an error in the file, for the file's author.
bool Refuse(const std::source_location& place = std::source_location::current()) {
    TraceFailure(TraceCategory::CapabilityModel, place);
    return false;
}

/// Calls `each` for the child elements with this name until one returns false. Returns whether none did.
template <typename Each>
bool ForEach(const XMLElement& parent, const char* name, Each each) {
    for (auto* child = parent.FirstChildElement(name); child; child = child->NextSiblingElement(name)) {
        if (!each(*child)) return false;
    }
    return true;
}

/// An attribute with a feature's modes (a bit mask) or a limit, and the field that gets it.
struct FeatureAttribute {
    const char* name;
    uint32_t FeaturePart::*word;
};
constexpr FeatureAttribute kAttributes[] = {
    {"decode", &FeaturePart::decode},
    {"decodeSecond", &FeaturePart::decodeSecond},
    {"decodeType", &FeaturePart::decodeType},
    {"decodeTile", &FeaturePart::decodeTile},
    {"deinterlace", &FeaturePart::deinterlace},
    {"pulldown", &FeaturePart::pulldown},
    {"detailEnhance", &FeaturePart::detailEnhance},
    {"dynamicContrast", &FeaturePart::dynamicContrast},
    {"colorVibrance", &FeaturePart::colorVibrance},
    {"fleshtoneEnhance", &FeaturePart::fleshtoneEnhance},
    {"blueStretch", &FeaturePart::blueStretch},
    {"staticGamma", &FeaturePart::staticGamma},
    {"mosquitoNR", &FeaturePart::mosquitoNR},
    {"deblock", &FeaturePart::deblock},
    {"cameraShake", &FeaturePart::cameraShake},
    {"scaling", &FeaturePart::scaling},
    {"yuy2ToNV12", &FeaturePart::yuy2ToNV12},
    {"trueWhite", &FeaturePart::trueWhite},
    {"smrhd", &FeaturePart::smrhd},
    {"demoMode", &FeaturePart::demoMode},
    {"superRes", &FeaturePart::superRes},
    {"maxResHeight", &FeaturePart::maxResHeight},
    {"maxResWidth", &FeaturePart::maxResWidth},
    {"maxResBpp", &FeaturePart::maxResBpp},
    {"maxFps", &FeaturePart::maxFps},
    {"interGfx", &FeaturePart::interGfx},
    {"subTitle", &FeaturePart::subTitle},
    {"mcom", &FeaturePart::mcom},
    {"dynamicRange", &FeaturePart::dynamicRange},
    {"comprArtifRemov", &FeaturePart::comprArtifRemov},
    {"frameRateConv", &FeaturePart::frameRateConv},
};

/// Reads all modes that the class supports. False if an attribute is missing. Files have no attributes for
/// some features, such as denoising and the removal of banding, so these are off with a model from a file.
bool ReadCeiling(const XMLElement& element, FeaturePart& features) {
    return std::ranges::all_of(kAttributes, [&](const FeatureAttribute& attribute) {
        const auto value = Number<uint32_t>(element, attribute.name);
        features.*attribute.word = value.value_or(0);
        return value.has_value();
    });
}

ModelExtent::Method MethodOf(const XMLElement& element, const char* name) {
    return static_cast<ModelExtent::Method>(Number<int32_t>(element, name).value_or(0));
}

/// Adds the memory traffic for a plane that a shader reads, writes or both (`typeValue` 1 to 3).
void ReadPlane(const XMLElement& plane, ModelPass& pass) {
    const int32_t access = Number<int32_t>(plane, "typeValue").value_or(0);
    if (access < 1 || access > 3) return;
    const double bytes = Amount(plane, "width") * Amount(plane, "height") * Amount(plane, "bytesPerPixel");
    pass.traffic.Add(MethodOf(plane, "sizeSpecMethod"), bytes * Amount(plane, "count"));
}

/// Reads how much a pass computes: a shader's rectangles or a kernel's work groups. False without either.
/// Only the first rectangle counts, unless the element "PCOMRectList" says that the shader draws all of them.
bool ReadSize(const XMLElement& shader, ModelPass& pass) {
    const bool drawsAll = shader.FirstChildElement("PCOMRectList") != nullptr;
    const XMLElement* rectangle = shader.FirstChildElement("Rectangle");
    if (drawsAll || rectangle) {
        double area = 0;
        auto method = ModelExtent::Method{};  // of the last rectangle, also for the others
        for (; rectangle; rectangle = drawsAll ? rectangle->NextSiblingElement("Rectangle") : nullptr) {
            area += Amount(*rectangle, "dstWidth") * Amount(*rectangle, "dstHeight");
            method = MethodOf(*rectangle, "destSpecMethod");
        }
        pass.target.Add(method, area);
        return true;
    }
    const XMLElement* kernel = shader.FirstChildElement("Kernel");
    if (!kernel) return false;
    pass.isKernel = true;
    pass.groups = Amount(*kernel, "xDim") * Amount(*kernel, "yDim") * Amount(*kernel, "zDim");
    pass.groupSize = Amount(*kernel, "workGroupSizeX") * Amount(*kernel, "workGroupSizeY") *
                     Amount(*kernel, "workGroupSizeZ");
    return true;
}

/// Reads how well the shader uses GPUs of this class, if the file says so.
void ReadEfficiency(const XMLElement& shader, uint32_t capabilityClass, ModelPass& pass) {
    const XMLElement* efficiency = shader.FirstChildElement("Efficiency");
    if (!efficiency) return;
    ForEach(*efficiency, "Hardware", [&](const XMLElement& hardware) {
        if (Number<uint32_t>(hardware, "capClass").value_or(0) != capabilityClass) return true;
        if (const double alu = Amount(hardware, "alu")) pass.aluEfficiency = alu;
        if (const double memory = Amount(hardware, "memory")) pass.memoryEfficiency = memory;
        return false;
    });
}

/// Reads a shader or kernel. Empty if its size or its costs are missing.
std::optional<ModelPass> ReadPass(const XMLElement& shader, uint32_t capabilityClass) {
    const XMLElement* metrics = shader.FirstChildElement("ShaderMetrics");
    ModelPass pass;
    if (!metrics || !ReadSize(shader, pass)) return {};
    ForEach(shader, "Plane", [&](const XMLElement& plane) {
        ReadPlane(plane, pass);
        return true;
    });
    pass.aluOps = Amount(*metrics, "nAluOps");
    pass.textureOps = Amount(*metrics, "nTexOps");
    if (const double registers = Amount(*metrics, "numVGprs")) pass.registers = registers;
    ReadEfficiency(shader, capabilityClass, pass);
    return pass;
}

/// Reads the data of a capability class (a group of GPUs) from an XML document:
///   - "Shaders" and "Surfaces" define what features use. Other elements refer to each by its "linkId".
///   - "CapClass" has the data of a class: a "Pipeline" for each use case, which stands for certain streams.
///   - A "CMFeature" is a feature of a use case, and each "FeatureValue" a mode in which it can run.
/// Functions that read return false if the file is damaged; then there is no model.
class ModelReader {
public:
    ModelReader(const XMLElement& root, uint32_t capabilityClass) : root_(root) {
        data_.capabilityClass = capabilityClass;
    }

    std::optional<ModelTables> Read() {
        const XMLElement* capClass = FindClass();
        if (!capClass || !ReadDefinitions()) return {};
        const bool isRead = ForEach(*capClass, "SupportedFeatures", [this](const XMLElement& element) {
            return ReadCeiling(element, data_.ceilings.emplace_back().features);
        });
        if (!isRead) return {};
        // The first element has the modes that the class supports; without one, it supports none. Until the
        // use cases are calculated, the engine uses all "SupportedFeatures" as use cases.
        if (data_.ceilings.empty()) data_.ceilings.emplace_back();
        if (!ForEach(*capClass, "Pipeline", [this](const XMLElement& each) { return ReadUseCase(each); })) {
            return {};
        }
        return std::move(data_);
    }

private:
    /// Null if the file doesn't have the class.
    const XMLElement* FindClass() const {
        const XMLElement* found = nullptr;
        ForEach(root_, "CapClass", [&](const XMLElement& element) {
            if (Number<uint32_t>(element, "idValue") == data_.capabilityClass) found = &element;
            return !found;
        });
        return found;
    }

    /// Reads all shaders and surfaces. False if either kind is missing.
    bool ReadDefinitions() {
        const XMLElement* shaders = root_.FirstChildElement("Shaders");
        const XMLElement* surfaces = root_.FirstChildElement("Surfaces");
        if (!shaders || !surfaces) return Refuse();
        const auto defineShader = [this](const XMLElement& shader) {
            const auto link = Number<uint32_t>(shader, "linkId");
            if (!link) return Refuse();
            passes_.try_emplace(*link, ReadPass(shader, data_.capabilityClass));
            return true;
        };
        const auto defineSurface = [this](const XMLElement& surface) {
            const auto link = Number<uint32_t>(surface, "linkId");
            if (!link) return Refuse();
            surfaces_.try_emplace(*link, Amount(surface, "size"));
            return true;
        };
        if (!ForEach(*shaders, "Shader", defineShader)) return false;
        if (!ForEach(*surfaces, "Surface", defineSurface)) return false;
        return (!passes_.empty() && !surfaces_.empty()) || Refuse();
    }

    const FeaturePart& Ceiling() const { return data_.ceilings.front().features; }

    /// Whether the class has the features of a use case. Also false if one of these has no number.
    bool CanRun(const XMLElement& pipeline) const {
        return ForEach(pipeline, "CMFeature", [this](const XMLElement& feature) {
            const auto id = Number<uint32_t>(feature, "idValue");
            return id && !NeedsMissingFeature(*id, Ceiling());
        });
    }

    /// Reads a use case, or skips it if it exists for a feature that the class lacks. False if it is damaged.
    bool ReadUseCase(const XMLElement& pipeline) {
        if (!CanRun(pipeline)) return true;
        const int32_t type = Number<int32_t>(pipeline, "idValue").value_or(0);
        if (type == 0) return false;
        ModelUseCase useCase{.type = static_cast<uint32_t>(type)};
        const auto readFeature = [&](const XMLElement& each) { return ReadFeature(each, useCase); };
        const auto readDecodeSize = [&](const XMLElement& decode) {
            const auto size = Number<float>(decode, "size");
            useCase.decodeBytes = std::max<double>(useCase.decodeBytes, size.value_or(0));
            return size.has_value();
        };
        if (!ForEach(pipeline, "CMFeature", readFeature)) return false;
        if (!ForEach(pipeline, "Decode", readDecodeSize)) return false;
        SortByPriority(useCase);

        // UHD videos have use cases for both 60 and 30 pictures a second on one class.
        const bool hasTwoRates = data_.capabilityClass == kTwoRatesClass && RecordKind::IsUhd(useCase.type);
        if (hasTwoRates) {
            useCase.fixedRate = 60;
            data_.useCases.push_back(useCase);
            useCase.fixedRate = 30;
        }
        data_.useCases.push_back(std::move(useCase));
        return true;
    }

    /// Reads a feature of a use case with the modes that the class supports.
    bool ReadFeature(const XMLElement& element, ModelUseCase& useCase) {
        const uint32_t id = *Number<uint32_t>(element, "idValue");
        if (!IsFeatureEnabled(id, Ceiling())) return true;
        ModelFeature feature{.id = id, .priority = Number<uint32_t>(element, "priority").value_or(0)};
        const bool isRead = ForEach(element, "FeatureValue", [&](const XMLElement& value) {
            const auto mode = Number<uint32_t>(value, "idValue");
            if (!mode) return false;
            return !IsValueAllowed(id, *mode, Ceiling()) || ReadValue(value, *mode, feature);
        });
        if (isRead) useCase.features.push_back(std::move(feature));
        return isRead;
    }

    /// Reads the shaders and surfaces that a feature needs in a mode.
    bool ReadValue(const XMLElement& element, uint32_t mode, ModelFeature& feature) {
        ModelValue value{.value = mode, .priority = Number<uint32_t>(element, "priority").value_or(0)};
        const auto addPass = [&](const XMLElement& shader) {
            const auto link = Number<uint32_t>(shader, "linkId");
            const auto pass = link ? passes_.find(*link) : passes_.end();
            if (pass == passes_.end()) return Refuse();
            if (!pass->second) return false;
            value.passes.push_back(*pass->second);
            return true;
        };
        const auto addSurface = [&](const XMLElement& surface) {
            const auto link = Number<uint32_t>(surface, "linkId");
            const auto size = link ? surfaces_.find(*link) : surfaces_.end();
            if (size == surfaces_.end()) return Refuse();
            value.surfaceBytes += size->second;
            return true;
        };
        if (!ForEach(element, "Shader", addPass) || !ForEach(element, "Surface", addSurface)) return false;
        feature.values.push_back(std::move(value));
        return true;
    }

    const XMLElement& root_;
    ModelTables data_;
    std::map<uint32_t, std::optional<ModelPass>> passes_;  ///< by "linkId"; an empty one is damaged
    std::map<uint32_t, double> surfaces_;                  ///< their bytes, by "linkId"
};

}  // namespace

std::optional<ModelTables> ParseModel(std::string_view text, uint32_t capabilityClass) {
    tinyxml2::XMLDocument document;
    if (document.Parse(text.data(), text.size()) != tinyxml2::XML_SUCCESS) return {};
    if (!document.RootElement()) {
        Refuse();
        return {};
    }
    return ModelReader(*document.RootElement(), capabilityClass).Read();
}

/// Reads the model of a class from the developers' file in the current folder.
std::optional<ModelTables> ReadModelFile(uint32_t capabilityClass) {
    constexpr uint64_t kLargestFile = 16 << 20;  // several times what the model of all GPUs would take
    auto file = platform::File::Open("oxqumd6a.xml", platform::Mode::Read);
    const uint64_t size = file ? file->Size() : 0;
    if (size == 0 || size > kLargestFile) return {};
    std::string text(size, '\0');
    if (file->Read(std::as_writable_bytes(std::span(text))) != size) return {};
    return ParseModel(text, capabilityClass);
}

}  // namespace mmd
