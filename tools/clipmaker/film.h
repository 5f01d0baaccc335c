#pragma once

#include <string>

#include "canvas.h"

/// Draws a scene at a point in time, which is counted in pictures.
using Scene = void (*)(Canvas& canvas, float time);

/// A lighthouse and a sailing boat at sunset: gradients, slow movement, soft edges.
void Harbour(Canvas& canvas, float time);
/// A car passing lit houses at night while the camera moves along: sharp edges, fast movement.
void Street(Canvas& canvas, float time);
/// A test card with a running clock: saturated colours, fine lines, rotation.
void TestCard(Canvas& canvas, float time);

/// A test film to be encoded: a number of pictures of one scene, each labelled with the film's title and the
/// picture's number.
struct Film {
    std::string title;
    Scene scene;
    int width, height;
    int pictures;
    /// Fades in from black over the first half.
    bool fade = false;
    /// Strength of the noise, which resembles a camera's and makes the encoder spend many bits.
    float grain = 0;

    Canvas Draw(int picture) const;
    /// Draws an interlaced picture: the odd lines show the scene half a picture later than the even ones.
    Canvas Weave(int picture) const;

private:
    Canvas DrawAt(float time, int picture) const;
};
