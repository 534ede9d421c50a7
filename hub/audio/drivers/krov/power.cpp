#include "hub/audio/drivers/krov/power.h"

IoStatus krov::enable_power(Block domain, bool on) {
  if (on)
    if (const IoStatus status = clock_block(Block::krov_clock).configure(); status != IoStatus::ok)
      return status;
  const Block blocks[] = {Block::krov_clock, domain};
  return enable(blocks, on);
}
