#pragma once

#include <string>

#include "canvas.h"

/// Draws one moment of a scene; `time` counts pictures.
using Scene = void (*)(Canvas& canvas, float time);

/// A lighthouse and a sailing boat at sunset: gradients, slow movement, soft edges.
void Harbour(Canvas& canvas, float time);
/// A car passing lit houses at night while the camera moves along: sharp edges, fast movement.
void Street(Canvas& canvas, float time);
/// A test card with a running clock: saturated colours, fine lines, rotation.
void TestCard(Canvas& canvas, float time);

/// Some pictures of one scene, each with the film's title and its own number.
struct Film {
    std::string title;
    Scene scene;
    int width, height;
    int pictures;
    /// Fades in from black over the first half.
    bool fade = false;
    /// Noise as a camera adds it, which costs an encoder many bits.
    float grain = 0;

    Canvas Draw(int picture) const;
    /// Takes the odd lines half a picture later, as a camera with interlaced lines does.
    Canvas Weave(int picture) const;

private:
    Canvas DrawAt(float time, int picture) const;
};
