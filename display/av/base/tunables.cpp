#include "display/av/base/tunables.h"

#include "display/platform/boot_args.h"

AVTunables AVTunables::loadTunables() {
  AVTunables all;
  const struct {
    const char* key;
    bool& value;
  } flags[] = {{"av_filter_uncommon_modes", all.filters_uncommon_modes},
               {"hdmi_scrambling_disable", all.disables_scrambling},
               {"hdmi_link_status_monitoring_disable", all.disables_link_monitoring},
               {"hdmi_ced_monitor_enabled", all.monitors_errors},
               {"av_no_virtual_audio", all.has_no_virtual_audio}};
  const struct {
    const char* key;
    u32& value;
  } numbers[] = {{"av_restart_interfaces_display_off_ms", all.restart_dark_ms},
                 {"hdmi_link_quality_start_delay_ms", all.link_quality_delay_ms},
                 {"hdmi_ced_monitor_delay_ms", all.monitor_delay_ms},
                 {"hdmi_ced_monitor_period_ms", all.error_period_ms},
                 {"hdmi_ced_monitor_min_stable_ms", all.min_stable_ms},
                 {"hdmi_ced_rate_max", all.max_errors},
                 {"hdmi_ced_error_injection", all.error_injection}};
  for (const auto& [key, value] : flags) value = boot_arg(key, value);
  for (const auto& [key, value] : numbers) value = boot_arg(key, value);
  return all;
}

const AVTunables& av_tunables() {
  static const AVTunables tunables = AVTunables::loadTunables();
  return tunables;
}
