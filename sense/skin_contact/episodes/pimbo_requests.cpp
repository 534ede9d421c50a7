// Requests of the host about Pimbo, through the optical device.
#include "sense/skin_contact/contact/gain_requests.h"
#include "sense/skin_contact/episodes/pimbo.h"

namespace {
constexpr HidByteSetting kEventReportModes[] = {
    {&pimbo_settings.events[PimboSettings::kMeasurementEpisodeEvent], PimboSettings::kAlways},
    {&pimbo_settings.events[PimboSettings::kStillnessEvent], PimboSettings::kAlways},
    {&pimbo_settings.events[PimboSettings::kHeartRateEvent], PimboSettings::kAlways},
    {&pimbo_settings.reports_measurements}};

constexpr HidRequest kRequestTable[] = {
    {0xC0, reads(pimbo_settings.mode), writes(pimbo_settings.mode)},
    {0xC1, reads(pimbo_settings.stillness), writes(pimbo_settings.stillness)},
    {0xC2, reads(pimbo_settings.seconds_with_heart_rate_checks),
     writes(pimbo_settings.seconds_with_heart_rate_checks)},
    {0xC3, reads(pimbo_settings.period), writes(pimbo_settings.period)},
    {0xC4, reads(pimbo_settings.high), writes(pimbo_settings.high)},
    {0xC5, reads(pimbo_settings.low), writes(pimbo_settings.low)},
    {0xC6, reads(pimbo_settings.client), writes(pimbo_settings.client, 5)},
    {0xC7, reads_bytes<kEventReportModes>(), writes_bytes<kEventReportModes>()},
};
}  // namespace

constinit const HidRequests kPimboRequests{kRequestTable, &kGainRequests};
