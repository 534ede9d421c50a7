// The continuous heart-rate algorithm as the host knows it besides its results.
#pragma once
#include "sense/variants/second_generation/heart_rate/drossel/heart_rate.h"

extern DrosselTables drossel_tables;
DrosselHeartRate::Times drossel_times();
void drossel_restart();   // with the tables as they are now
void drossel_hr_reset();  // with the usual ones

extern u16 drossel_table_uses[DrosselBeats::kTables];  // for five minutes each
