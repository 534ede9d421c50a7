// The standard functions between light and signals, mirrored for negative numbers. They are called hundreds of times
// for each table of the hardware, so powers are calculated from a small table.
#pragma once

double srgb_decode(double signal);
double srgb_encode(double light);
double pq_eotf(double signal);  // a result of 1.0 means 10,000 nits
double pq_inverse_eotf(double light);

struct ExponentTable;
double table_pow(const ExponentTable& table, double x);  // x must not be negative
