/*
 * Checks fit_sphere with noisy random points on a sphere of known centre and radius. The tolerance
 * grows as the points become fewer or cover less of the sphere, because a small cap determines the
 * centre poorly.
 */
#include "hub/motion/compass/sphere_fit.h"

#include <gtest/gtest.h>

#include <random>

namespace {
TEST(SphereFit, FindsCentreAndRadius) {
  const struct {
    const char* what;
    u32 points;
    float lowest;  // the points cover the sphere from z = 1 down to this z
    float noise, largest_error;
  } cases[] = {
      {"all around", 200, -1, 0.3f, 0.2f},
      {"few points", 16, -1, 0.3f, 0.6f},
      {"the upper half", 100, 0, 0.3f, 0.5f},
      {"a cap", 100, 0.5f, 0.3f, 2.5f},
  };
  const Vector3 centre{110, -220, 55};
  constexpr float kRadius = 50;
  for (const auto& [what, count, lowest, noise, largest_error] : cases)
    for (u32 seed = 1; seed < 10; ++seed) {
      // Fixed seeds make each run repeatable, and a failure prints its seed.
      std::mt19937 random(seed);
      // Uniform heights spread the points evenly over the surface, since slices of a sphere of
      // equal height have equal area.
      std::uniform_real_distribution<float> angle(0, 6.2831853f), height(lowest, 1);
      std::normal_distribution<float> error(0, noise);
      CalibrationPoints points;
      for (u32 i = 0; i < count; ++i) {
        const float a = angle(random), z = height(random), r = std::sqrt(1 - z * z);
        points.push(centre + (kRadius + error(random)) * Vector3{r * std::cos(a), r * std::sin(a), z});
      }
      const Sphere sphere = fit_sphere(points);
      EXPECT_LT(maxAbsComponent(sphere.centre - centre), largest_error) << what << " " << seed;
      EXPECT_NEAR(sphere.radius, kRadius, largest_error) << what << " " << seed;
    }
}
}  // namespace
