#include "sense/kelsund/settings.h"

#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/votes.h"

KelsundSettings kelsund_settings;
KelsundMode kelsund_mode;
KelsundClockStatistics kelsund_clock_statistics[2] = {{0, 0, 0}, {1, 0, 0}};
u32 kelsund_last_clock_group = kNoClockGroup;

std::optional<IoStatus> KelsundMode::request(u32 mode) {
  if (is_change_pending()) return requested == mode ? IoStatus::ok : IoStatus::not_ready;
  if (current == mode) return IoStatus::ok;
  requested = mode;
  return {};
}

// The host's thread can preempt this function. The mode is settled last, since the host's requests are refused until
// then. Otherwise, the host could start a new stream before the vote for the idle level, which would replace the new
// stream's vote.
void kelsund_mode_settle() {
  if (!kelsund_mode.is_change_pending()) return;
  if (!kelsund_mode.requested) client_level_vote(kKelsundActivityLevelClient, ActivityLevel::idle);
  kelsund_mode = {.current = kelsund_mode.requested};
}

void kelsund_mode_reset() {
  kelsund_mode = {};
  client_level_vote(kKelsundActivityLevelClient, ActivityLevel::idle);
}

void kelsund_clear_clock_statistics() {
  for (KelsundClockStatistics& counted : kelsund_clock_statistics) counted = {counted.group, 0, 0};
}

u32 kelsund_iface_send(const void* report, u32 length) {
  return comm_iface_send(kKelsund, report, length, kSendImmediately);
}
