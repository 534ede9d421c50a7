// Controls the light and the gain of every measurement, to provide the best signal for its algorithms.
#pragma once
#include <span>

#include "sense/optical/frame.h"
#include "sense/optical/gain_control/channel.h"

void agc_client_enable(u32 client, u32 on);
void agc_step(std::span<const OpticalSample> samples, std::span<const u16> codes,
              u64 time);       // called with each frame
u32 agc_active_client_mask();  // a bit for each active client
// Sets whether the client's LEDs and gains are only adjusted by agc_client_enable(). Otherwise, a change of the light
// also causes an adjustment.
void agc_set_manual_adjustment(u32 client, bool on);
std::span<AgcChannel> agc_channels();
u32 agc_unsettled_measurement_mask();  // a bit for each measurement whose light or gain is about to change
u16 optical_shared_sample_rate();      // common rate that the measurements have selected

// Some measurements use the common rate, but take no part in its selection. `hold`: whether these measurements wait
// until the rate has been selected.
void agc_channels_hold(bool hold);
// Set or check the state of the measurements that select the common rate.
void agc_channels_set_state(AgcChannelState state);
bool agc_channels_in_state(AgcChannelState state);
// Determines the highest rate that any of the given measurements needs, and sets it for all of them.
void agc_channels_sync_rate(const u8* measurements, u32 count);

// For debugging: when a client of gain control is enabled or disabled, the settings of some measurements are loaded
// again. `agc_table_hook` (if not null) is then called for each photodiode of these measurements. `code`: see
// sample_code().
struct [[gnu::packed]] AgcTableRecord {
  u32 clients;  // a bit for each client
  u8 client, is_on;
  u16 code;
  AgcSettings settings;
};
static_assert(sizeof(AgcTableRecord) == 51);
extern void (*agc_table_hook)(const AgcTableRecord& record);
