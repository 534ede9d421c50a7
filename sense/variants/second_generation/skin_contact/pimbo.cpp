#include "sense/skin_contact/episodes/pimbo.h"

constinit const u32 kPimboVarianceCorrection = 0;

bool pimbo_must_rest(u32 running) { return running & (1 << 3 | 1 << 4); }
