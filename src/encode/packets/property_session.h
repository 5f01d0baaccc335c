#pragma once

#include "encode/framework/encode_extension.h"
#include "encode/packets/property_graph.h"
#include "services/status.h"

namespace mmd {

class VideoSurface;

/// Work for an engine that applications describe by properties.
class PropertySession {
public:
    explicit PropertySession(const PropertyGraph::Description& description) : properties_(description) {}
    PropertySession(const PropertySession&) = delete;
    PropertySession& operator=(const PropertySession&) = delete;
    virtual ~PropertySession() = default;

    PropertyGraph& Properties() { return properties_; }
    const PropertyGraph& Properties() const { return properties_; }
    /// Sets a property to a surface, or to none.
    ClientStatus SetSurface(uint32_t property, VideoSurface* surface);

    /// From now on there can be work, and most properties are fixed.
    virtual Status Start() = 0;
    virtual void Stop() = 0;
    bool IsRunning() const { return properties_.IsRunning(); }

protected:
    /// The surface that a property holds; null also when it has ended.
    VideoSurface* SurfaceOf(uint8_t property) const;
    /// Whether the engine lacks a part of the configuration. From now on it counts as sent.
    bool TakeDue(ConfigPart part) { return properties_.TakeDue(part); }
    /// Reads properties for a part of the configuration, which becomes due when one of them changes.
    PropertyReader Read(ConfigPart part) { return {properties_, part}; }

private:
    PropertyGraph properties_;
};

}  // namespace mmd
