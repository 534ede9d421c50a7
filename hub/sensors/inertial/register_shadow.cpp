#include "hub/sensors/inertial/register_shadow.h"

#include <algorithm>

#include "hub/framework/log.h"

std::size_t RegisterShadow::register_index(u32 number) const {
  const auto found = std::ranges::find(numbers_, number);
  if (found == numbers_.end()) HMX_assert_fail(number);
  return static_cast<std::size_t>(found - numbers_.begin());
}

IoStatus RegisterShadow::write(std::span<const std::pair<u32, u32>> settings) {
  for (const auto& [number, value] : settings)
    if (const IoStatus status = write(number, value); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

IoStatus RegisterShadow::restore() {
  for (std::size_t i = 0; i < numbers_.size(); ++i)
    if (const IoStatus status = send(numbers_[i], values_[i]); status != IoStatus::ok) return status;
  return IoStatus::ok;
}
