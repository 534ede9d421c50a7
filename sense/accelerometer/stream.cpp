#include "sense/accelerometer/stream.h"
void accel_svc_config(u32, u8) {}
