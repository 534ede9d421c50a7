#include "hub/audio/drivers/krov/power.h"

IoStatus krov::enable_power(ClockBlockId domain, bool on) {
  if (on)
    if (const IoStatus status = clock_block(ClockBlockId::krov_clock).configure(); status != IoStatus::ok)
      return status;
  const ClockBlockId blocks[] = {ClockBlockId::krov_clock, domain};
  return enable(blocks, on);
}
