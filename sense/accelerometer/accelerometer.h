// The wrist's motion, as the always-on processor measures it: samples come while somebody wants them, and the last ones
// are kept.
//
//   accel_svc_register_client(take, {.id = 2, .enabled = 1});  // void take(const accel_sample* sample), when it starts
//   accel_svc_request_start(2, 10'000, 4);
#pragma once
#include "common/types.h"

#pragma pack(push, 1)
struct accel_sample {
  enum Flags : u8 { kFilled = 1, kOverflow = 2, kMissed = 4, kGap = 8 };

  u64 time;  // ticks
  u8 flags;
  s32 x, y, z;  // in 1/65536 g
  u16 tag;      // the sender's
};
#pragma pack(pop)
static_assert(sizeof(accel_sample) == 23);

struct accel_client {
  u8 id;
  u8 enabled = 0;
  u8 flags[2] = {};
};
using accel_callback = void (*)(const accel_sample* sample);  // on the service's thread

constexpr u8 kAccelStatisticsClient = 0, kAccelWristClient = 2;
constexpr u32 kAccelPeriod = 10'000;  // microseconds
constexpr u8 kAccelOption = 4;

u32 accel_svc_register_client(accel_callback callback, accel_client client);  // 1: there are too many
void accel_svc_client_enable(u8 client, u32 enable);
enum AccelClientByte : u32 { kAccelEnabled, kAccelFirstFlag, kAccelSecondFlag };
bool accel_svc_client_set(u8 client, AccelClientByte which, u8 value);  // false: there is no such client
void accel_svc_request_start(u8 client, u32 period,
                             u8 option);  // clients of this are algorithms, by their numbers
void accel_svc_request_stop(u8 client);
bool accel_svc_is_on();  // somebody has asked for samples
u32 accel_svc_sample_at(u32 n, accel_sample* sample);  // 0 is the newest; 1: there are fewer
// The samples on both sides of this time; what is missing has no flags. One of just this time is `before`.
struct accel_neighbours {
  accel_sample before{}, after{};
};
accel_neighbours accel_svc_samples_around(u64 time);
u8 accel_svc_option();           // of the last start
void accel_svc_post(u32 value);  // to the processor that measures: algorithms begin or end

struct accel_running_stats {
  u32 count;
  float mean, m2;
};
void running_stats_update(accel_running_stats* stats, float value);
