#include "sense/skin_contact/episodes/pimbo.h"

constinit const u32 kPimboVarianceCorrection = 1;

bool pimbo_must_rest(u32 running) {
  const auto runs = [=](u32 id) { return (running >> id & 1) != 0; };
  if (runs(3) || runs(15)) return true;
  return pimbo_settings.client >= 4 ? runs(4) && (runs(14) || runs(18)) : runs(4) || runs(16);
}
