// Rates a calibration of the compass, which is a sphere fitted to samples (points) of the field: how much of the sphere
// the points cover, how close they are to its surface, and the resulting confidence.
#pragma once
#include "hub/motion/compass/calibration.h"
#include "hub/motion/compass/sphere_fit.h"

// Describes a fitted sphere as a calibration. The radius must be positive. `gravity` is a unit vector, or zero if
// unknown.
CompassCalibration make_calibration(const Sphere& sphere, const CalibrationPoints& points, Vector3 gravity);

// Computes the confidence of a fit. `reference` is the expected strength of the field in microtesla; 0: unknown.
void score(CompassCalibration& fit, float reference);

// Returns by how much the lengths of the newest calibrated points differ from 1 on average. A perfect calibration
// scales all points to length 1.
float mean_deviation(const CompassCalibration& calibration, const CalibrationPoints& points, u32 newest);
