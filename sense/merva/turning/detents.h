// Steps become detents, which the always-on processor makes felt.
#pragma once
#include "common/types.h"

void merva_step_output(s16 steps);
void merva_forget_detent();  // one that has begun
void merva_restart_detent_generator();
