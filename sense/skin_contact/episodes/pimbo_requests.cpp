// How the host sets Pimbo, through the optical device.
#include "sense/optical/front_end.h"
#include "sense/skin_contact/episodes/pimbo.h"

namespace {
struct Events {
  u8 records[3], sends_frames_again;
};
u8 sends_frames_again;
Events events() {
  const auto& [first, second, third] = pimbo_settings.events;
  return {{first, second, third}, sends_frames_again};
}
IoStatus set_events(std::span<const u8> wanted) {
  if (wanted.empty() || wanted.size() > sizeof(Events)) return IoStatus::bad_argument;
  IoStatus status = IoStatus::ok;
  for (u32 i = 0; i < wanted.size(); ++i) {
    const bool is_record = i < std::size(pimbo_settings.events);
    u8& place = is_record ? pimbo_settings.events[i] : sends_frames_again;
    wanted[i] <= (is_record ? 3 : 1) ? void(place = wanted[i]) : void(status = IoStatus::error);
  }
  return status;
}

constexpr HidRequest kRows[] = {
    {0xC0, reads(pimbo_settings.mode), writes(pimbo_settings.mode)},
    {0xC1, reads(pimbo_settings.stillness), writes(pimbo_settings.stillness)},
    {0xC2, reads(pimbo_settings.seconds_with_episodes), writes(pimbo_settings.seconds_with_episodes)},
    {0xC3, reads(pimbo_settings.period), writes(pimbo_settings.period)},
    {0xC4, reads(pimbo_settings.high), writes(pimbo_settings.high)},
    {0xC5, reads(pimbo_settings.low), writes(pimbo_settings.low)},
    {0xC6, reads(pimbo_settings.client), writes(pimbo_settings.client, 5)},
    {0xC7, reads<events>(), writes<set_events>()},
};
}  // namespace

constinit const HidRequests kPimboRequests{kRows, &kFrontEndRequests};
