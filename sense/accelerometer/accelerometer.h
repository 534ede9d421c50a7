// The wrist's acceleration, measured by the always-on processor. Samples arrive while at least one client requests
// them; the latest ones are stored.
//
//   void handle_sample(const accel_sample* sample);
//   accel_svc_register_client(handle_sample, {.id = 2, .enabled = 1});  // call it at start-up
//   accel_svc_request_start(2, 10'000, 4);
#pragma once
#include "common/types.h"

#pragma pack(push, 1)
struct accel_sample {
  enum Flags : u8 { kValid = 1, kOverflow = 2, kAfterMissedSamples = 4, kAfterGap = 8 };

  u64 time;  // in ticks
  u8 flags;
  s32 x, y, z;  // in 1/65536 g
  u16 tag;      // from the always-on processor; not used here, but reported to the host with the sample
};
#pragma pack(pop)
static_assert(sizeof(accel_sample) == 23);

struct accel_client {
  u8 id;
  u8 enabled = 0;
  u8 flags[2] = {};
};
using accel_callback = void (*)(const accel_sample* sample);  // called on the service's thread

constexpr u8 kAccelStatisticsClientId = 0, kAccelWristClientId = 2;
constexpr u32 kAccelPeriodMicroseconds = 10'000;
constexpr u8 kAccelLatencyInSamples = 4;

// Returns 1 if there are too many clients.
u32 accel_svc_register_client(accel_callback callback, accel_client client);
void accel_svc_client_enable(u8 client, u32 enable);
enum AccelClientField : u32 { kAccelClientEnabled, kUnknownAccelClientFlag1, kUnknownAccelClientFlag2 };
bool accel_svc_has_client(u8 client);
void accel_svc_set_client_field(u8 client, AccelClientField field, u8 value);
// `client` is the number of the requester, for example an algorithm's `alg_id`. `option` is the latency in sample
// periods: 0, 1, 2 or 4. If the stream is already on, its settings stay the same.
void accel_svc_request_start(u8 client, u32 period, u8 option);
void accel_svc_request_stop(u8 client);
bool accel_svc_is_on();  // returns whether at least one client has requested samples
// Gets the sample that arrived `n` samples before the newest one. Returns 1 if it is not stored.
u32 accel_svc_sample_at(u32 n, accel_sample* sample);
// The samples before and after a given time. A missing sample has no flags. A sample at exactly this time is `before`.
struct accel_adjacent_samples {
  accel_sample before{}, after{};
};
accel_adjacent_samples accel_svc_samples_around(u64 time);
u8 accel_svc_latency();          // returns the `option` of the latest accel_svc_request_start()
void accel_svc_post(u32 value);  // notifies the always-on processor that algorithms start or stop

struct accel_running_stats {
  u32 count;
  float mean, m2;
};
inline void running_stats_update(accel_running_stats* stats, float value) {
  const float distance = value - stats->mean;
  stats->mean += distance / static_cast<float>(++stats->count);
  stats->m2 += distance * (value - stats->mean);
}
