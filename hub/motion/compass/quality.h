// How good a fit is: how much of the sphere its points cover, how well they lie on it, and what follows for its
// confidence.
#pragma once
#include "hub/motion/compass/calibration.h"
#include "hub/motion/compass/sphere_fit.h"

// The radius must be positive. Gravity is a direction of length 1, or nothing.
CompassCalibration describe_fit(const Sphere& sphere, const CompassPoints& points, Vector3 gravity);

// Beside the strength of the field that is expected here, microtesla; 0: nobody knows.
void score(CompassCalibration& fit, float reference);

// How far the newest points are from a length of 1, on the average.
float mean_deviation(const CompassCalibration& calibration, const CompassPoints& points, u32 newest);
