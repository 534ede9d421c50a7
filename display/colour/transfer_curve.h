// What the display makes of its usual curves. A curve leads from one figure to another, mostly between 0 and 1.
#pragma once
#include <functional>

using TransferCurve = std::function<double(double)>;  // empty: there is none

// A gamma curve of 1 / 2.2 whose dark end, up to 1 / scale, is sRGB's curve, so that details remain there.
TransferCurve srgb_with_toe(double scale);

// More contrast: so much of the range is cut off, half of it at each end.
TransferCurve with_contrast(TransferCurve inner, float strength);
