// The values of the continuous heart-rate algorithm that the host can access besides its results.
#pragma once
#include "sense/variants/second_generation/heart_rate/drossel/heart_rate.h"

extern DrosselFilterTables drossel_tables;
DrosselHeartRate::Timestamps drossel_timestamps();
void drossel_restart();   // restarts with the current tables
void drossel_hr_reset();  // restarts with the default tables

// For each filter table, the number of five-minute windows at whose end the table was in use.
extern u16 drossel_filter_table_use_counts[DrosselBeats::kFilterTableCount];
