#include "sense/skin_contact/episodes/pimbo.h"

bool pimbo_must_rest(u32 running) { return running & (1 << 3 | 1 << 4); }
