#include "likeness.h"

#include <cmath>

namespace quality {

double Likeness(const sim::Frame& a, const sim::Frame& b, bool comparesChroma) {
    constexpr double kLeast = 0.01;
    double sum = 0, count = 0;
    for (size_t plane = comparesChroma ? 1 : 0; plane < (comparesChroma ? 3 : 1); ++plane) {
        for (size_t i = 0; i < a.planes[plane].size(); ++i) {
            const int difference = a.planes[plane][i] - b.planes[plane][i];
            sum += difference * difference;
        }
        count += static_cast<double>(a.planes[plane].size());
    }
    return 10 * std::log10(255.0 * 255 / (sum / count + kLeast));
}

}  // namespace quality
