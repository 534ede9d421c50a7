// How long the core was awake and asleep.
#pragma once

void _ksq_power_count_from_now();
void _ksq_power_falls_asleep();
void _ksq_power_is_awake();
