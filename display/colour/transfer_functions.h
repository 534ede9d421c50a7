// The standard curves between light and signal, each mirrored for negative figures. They are asked for hundreds of times for
// each table that the hardware gets, so powers come from a small table.
#pragma once

double srgb_decode(double signal);
double srgb_encode(double light);
double pq_eotf(double signal);  // light of 1.0: 10,000 nits
double pq_inverse_eotf(double light);

struct PowerTable;
double table_pow(const PowerTable& table, double x);  // not for negative ones
