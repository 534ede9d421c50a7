// Keeps the light and the gain of every measurement such that its algorithms get the most out of it.
#pragma once
#include <span>

#include "sense/optical/frame.h"
#include "sense/optical/gain_control/channel.h"

void agc_client_enable(u32 client, u32 on);
void agc_step(std::span<const OpticalSample> samples, std::span<const u16> codes,
              u64 time);  // with each frame
u32 agc_clients();        // a bit for each that is on
std::span<AgcChannel> agc_channels();
u32 agc_settling();         // a bit for each measurement whose light or gain is about to change
u16 optical_shared_rate();  // of measurements whose rate several clients have agreed on

void agc_channels_hold(bool hold);  // measurements whose rate others decide
// Those that may have several rates and look for one together.
void agc_channels_set_state(AgcChannelState state);
bool agc_channels_in_state(AgcChannelState state);
void agc_channels_sync_rate(const u8* measurements, u32 count);  // to the highest that one of them needs

// How each measurement is to be treated after a client has come or gone, for whoever looks into it; null: nobody.
struct [[gnu::packed]] AgcTableRecord {
  u32 clients;  // a bit for each
  u8 client, is_on;
  u16 key;
  AgcSettings settings;
};
static_assert(sizeof(AgcTableRecord) == 51);
extern void (*agc_table_hook)(const AgcTableRecord& record);
