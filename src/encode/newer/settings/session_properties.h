#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <vector>

#include "encode/framework/interface_handler.h"
#include "encode/framework/sent_config.h"
#include "mmd/property_encoder_records.h"

namespace mmd {

/// When applications can set a property. Idle: the session doesn't run.
enum class Settable : uint8_t { Always, WhileIdle, Never };

/// A property of a session, and the values that applications can give it: one of `choices` if there are any,
/// else a number from `minimum` to `maximum`. Surfaces (`PropertyType::Handle`) have no limits.
struct Property {
    uint8_t id = 0;
    PropertyType type = PropertyType::Unsigned;
    Settable settable = Settable::WhileIdle;
    bool perLayer = false;  ///< each temporal layer has a value of its own
    int64_t initial = 0, minimum = 0, maximum = 0;
    uint8_t choiceCount = 0;  ///< how many of `choices` there are; 0: `minimum` and `maximum` count
    std::array<uint8_t, 16> choices{};
};

constexpr Property Range(uint8_t id, Settable settable, int64_t initial, int64_t minimum, int64_t maximum) {
    return {.id = id, .settable = settable, .initial = initial, .minimum = minimum, .maximum = maximum};
}
constexpr Property SignedRange(uint8_t id, int64_t minimum, int64_t maximum) {
    return {.id = id, .type = PropertyType::Signed, .minimum = minimum, .maximum = maximum};
}
constexpr Property Choice(uint8_t id, Settable settable, int64_t initial,
                          std::initializer_list<uint8_t> choices) {
    Property property{.id = id, .settable = settable, .initial = initial};
    for (const uint8_t choice : choices) property.choices[property.choiceCount++] = choice;
    return property;
}
constexpr Property Flag(uint8_t id, Settable settable, bool initial,
                        std::initializer_list<uint8_t> choices = {0, 1}) {
    Property property = Choice(id, settable, initial, choices);
    property.type = PropertyType::Flag;
    return property;
}
constexpr Property HandleOf(uint8_t id) {
    return {.id = id, .type = PropertyType::Handle, .settable = Settable::Always};
}
/// The same property with a value for each temporal layer.
constexpr Property PerLayer(Property property) {
    property.perLayer = true;
    return property;
}

/// The parts of an engine's configuration, as bits. Each is sent again when one of its properties changes.
struct ConfigPart {
    enum : uint32_t {
        FrameSize = 1 << 0,
        Layers = 1 << 1,  ///< number of temporal layers
        SliceControl = 1 << 2,
        StreamOptions = 1 << 3,  ///< coding tools, such as CABAC
        Tuning = 1 << 4,         ///< how thoroughly the engine searches
        Deblocking = 1 << 5,
        Preset = 1 << 6,       ///< sent instead of `Tuning` until the application changes that
        SessionWord = 1 << 7,  ///< a setting that only the engine knows
        TuningTable = 1 << 8,  ///< the formats of the input pictures and of the stream
        RateControl = 1 << 9,
        PictureFlag = 1 << 10,  ///< a setting that only the engine knows
        Quantizer = 1 << 11,    ///< for `AnalysisSession` only
        LayerRate = 1 << 12,    ///< bit rate of temporal layer 0; the next three bits are for layers 1 to 3
        LayerQp = LayerRate << 4,      ///< QP of temporal layer 0; the next three bits are for layers 1 to 3
        AllLayers = 0xFF * LayerRate,  ///< the eight bits of `LayerRate` and `LayerQp`
    };
};

class SessionProperties;
class PropertyReader;

/// How the present values of other properties limit the property `id`.
struct PropertyRule {
    uint8_t id;
    /// For a property with a range: narrows the bounds that are passed in. False: no value is allowed.
    bool (*bounds)(const SessionProperties&, int64_t& minimum, int64_t& maximum) = nullptr;
    /// For a property with choices: whether it may have this one.
    bool (*allows)(const SessionProperties&, uint32_t choice) = nullptr;
};

/// The properties of an encode session. They also track which parts of the engine's configuration
/// (`ConfigPart`) have to be sent: `WriteIfDue` writes a part with a `PropertyReader`, which records that the
/// part depends on each property that it reads. Once one of these changes, the part is due again.
class SessionProperties {
public:
    static constexpr uint32_t kLayers = 4;

    struct Description {
        std::span<const Property> properties;
        std::span<const PropertyRule> rules;
        /// The property by which applications choose the temporal layer whose values they read and set.
        std::optional<uint8_t> layerSelect{};
        /// Setting a property to the value that it already has doesn't count as a change for the engine.
        bool ignoresEqualValues = false;
    };

    explicit SessionProperties(const Description& description);

    // These adapt the properties to the GPU, before the application gets the session.

    /// Leaves only the first `count` choices.
    void LimitChoices(uint8_t id, uint8_t count);
    void LimitRange(uint8_t id, int64_t minimum, int64_t maximum);
    void SetInitial(uint8_t id, int64_t value);
    /// Gives the property a value that can't be changed.
    void Fix(uint8_t id, int64_t value);

    // These are for applications. They return `Unknown` if the selected temporal layer has no such property.
    // `ignoresOthers`: return all that the property can hold, also what other properties forbid at present.

    bool Has(uint32_t id) const { return Find(id, SelectedLayer(id)) != nullptr; }
    ClientStatus Get(uint32_t id, PropertyValue& value) const;
    ClientStatus Set(uint32_t id, const PropertyValue& value);
    ClientStatus GetRange(uint32_t id, bool ignoresOthers, PropertyValue& minimum,
                          PropertyValue& maximum) const;
    /// Writes as many choices as fit, and their `count`. With an empty span, that counts all of them.
    ClientStatus GetChoices(uint32_t id, bool ignoresOthers, uint32_t& count,
                            std::span<PropertyValue> choices) const;

    // These are for the session, which must only ask for properties that exist in that layer.

    uint32_t Value(uint8_t id, uint32_t layer = 0) const { return static_cast<uint32_t>(Value64(id, layer)); }
    uint64_t Value64(uint8_t id, uint32_t layer = 0) const;
    /// Whether the application has set the value.
    bool IsChosen(uint8_t id, uint32_t layer = 0) const;

    /// Says whether the session runs: then most properties can't be set.
    void SetRunning(bool running) { isRunning_ = running; }
    bool IsRunning() const { return isRunning_; }

    SentConfig& Sent() { return sent_; }
    /// Calls `write` if the part is due, that is, if the engine lacks it or one of its properties has
    /// changed. `write` must read these through its `PropertyReader`, or their changes aren't noticed.
    template <std::invocable<const PropertyReader&> Write>
    void WriteIfDue(uint32_t part, Write write);

private:
    friend class PropertyReader;

    /// A property's value in one temporal layer.
    struct Slot {
        uint64_t value = 0;
        uint64_t extra = 0;     ///< `PropertyValue::extra`, which applications get back but nothing uses
        uint32_t readers = 0;   ///< the `ConfigPart`s that depend on the value
        bool isChosen = false;  ///< the application has set it
    };
    struct Entry {
        Property property;
        std::array<Slot, kLayers> slots{};
    };

    uint32_t SelectedLayer(uint32_t id) const;
    const Entry* Find(uint32_t id, uint32_t layer) const;
    Entry& At(uint8_t id);
    const PropertyRule* RuleOf(uint32_t id) const;
    bool Fits(const Property& property, uint64_t value, bool ignoresOthers) const;
    bool BoundsOf(const Property& property, bool ignoresOthers, int64_t& minimum, int64_t& maximum) const;

    const Description description_;
    std::vector<Entry> entries_;
    /// For each property number, the position in `entries_`, counted from 1; 0: there is no such property.
    std::array<uint8_t, 256> indices_{};
    SentConfig sent_;
    bool isRunning_ = false;
};

/// Reads properties for one `ConfigPart`, and records that the part depends on them.
class PropertyReader {
public:
    PropertyReader(SessionProperties& session, uint32_t part) : session_(session), part_(part) {}

    uint32_t operator()(uint8_t id, uint32_t layer = 0) const;
    int32_t Signed(uint8_t id) const { return static_cast<int32_t>((*this)(id)); }

private:
    SessionProperties& session_;
    const uint32_t part_;
};

template <std::invocable<const PropertyReader&> Write>
void SessionProperties::WriteIfDue(uint32_t part, Write write) {
    if ((sent_.Due() & part) == 0) return;
    sent_.MarkSent(part);
    write(PropertyReader(*this, part));
}

}  // namespace mmd
