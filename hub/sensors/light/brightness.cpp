#include "hub/sensors/light/brightness.h"

bool is_visible_change(float from, float to) {
  constexpr float kUp = 0.05f, kDown = 0.1f;
  return to - from > kUp || from - to > kDown || (from != to && (to == 0 || to == 1));
}
