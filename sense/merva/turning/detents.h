// Converts steps into detents, for which the always-on processor generates haptic feedback.
#pragma once
#include "common/types.h"

void merva_step_output(s16 steps);
void merva_reset_detent();  // discards an incomplete detent
void merva_restart_detent_generator();
