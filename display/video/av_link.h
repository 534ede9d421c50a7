// The link to a display that is controlled by services (display/av). These services exist while the display has power,
// which the framebuffer switches through this class. While the display is on, the link uses the mode that the host has
// selected. A built-in display uses its best mode until the host selects one.
#pragma once
#include "display/av/interface/video_interface.h"
#include "display/av/power_controller.h"
#include "display/library/scheduler.h"
#include "display/power/pmgr_service.h"
#include "display/video/video_interface.h"

class VideoInterfaceYOKA final : public VideoInterface {
 public:
  VideoInterfaceYOKA(ZLKService& client, Listener& listener);  // `client` is the service that opens the link
  u32 type_tag() const override { return 'VIDI'; }

  bool is_link_ready() const override { return __atomic_load_n(&is_active_, __ATOMIC_ACQUIRE); }
  bool requires_light_up_call() const override { return true; }
  bool set_mode(u32 colour_id, u32 timing_id) override;
  bool is_display_connected() const override;
  bool supports_always_on() const override;
  std::vector<VideoTiming> timings() const override;
  std::vector<VideoColourMode> colours() const override;
  std::optional<VideoMode> mode() const override;
  VideoSink sink() const override;

  void on_link_power_changed() override;
  u64 power_on() override;
  void enter_low_power() override;
  void did_power_off(bool comes_back) override;
  void set_display_visible(bool on) override;
  void set_panel_access_by_controller(bool on) override;
  void set_always_on(bool on) override;
  void set_vsh_value(u32 value) override;
  void enable_vsh_measurement(bool on) override;
  void set_temperature(u32 degrees) override;
  void set_variable_refresh(bool on) override;

 private:
  using Link = PYXAVVideoInterface;
  using Colour = PYXAVVideoColorElement;
  using Timing = PYXAVVideoTimingElement;

  ~VideoInterfaceYOKA() override;

  template <typename Service>
  void post_if_own_service(ZLKService& any, void (VideoInterfaceYOKA::*handle)(Service& service));
  template <typename Event>
  void post(Event event);
  void notify_connection_changed(bool is_connected);

  // These functions run on the worker thread.
  void on_link_published(Link& link);
  void on_link_terminated(Link& link);
  void on_display_found(PYXAVService& display);
  void on_power_controller_found(VelkoPYXAVPowerController& controller);

  // These functions must be called in the gate. use_link() opens the current link and starts it, unless no mode is
  // selected. use_or_drop_link() does the same, but reports the display as disconnected if the link fails.
  void plug_gated(Link& link);
  bool use_or_drop_link();
  bool use_link();
  bool open_link();
  bool choose_timing_and_colour();
  bool has_video_mode() const { return colour_ && timing_; }
  bool start_link();
  void configure_clock() const;
  IoStatus prepare_link();
  bool choose_compression();
  bool enable_compression();
  void close_link();
  void update_link_active_state();
  void stop_link();
  void reopen_link();
  void leave_low_power();
  void set_queue_enabled(bool on);
  u64 switch_power(bool on);  // returns the earliest time at which the panel may be lit, like `power_on`

  ZLKService& client_;
  Listener& listener_;
  const bool is_external_, is_built_in_;

  mutable UPWorkloop gate_;
  const Ref<UPAsynchronousScheduler> worker_ = UPAsynchronousScheduler::create("gxv_video_async", 16384, 16);
  Ref<ZLKServiceNotification> registrations_, terminations_;
  WatchedService<PMGRService> power_manager_;

  // Protected by the gate
  Ref<VelkoPYXAVPowerController> power_;
  Ref<Link> link_;
  Ref<Colour> colour_;
  Ref<Timing> timing_;
  u32 requested_colour_ = 0, requested_timing_ = 0;  // identifiers of the selected mode; 0: the best one
  // Temperature of the display in degrees (16.16); the initial value is used until a measured one is set.
  u32 temperature_ = 20 << 16;
  std::optional<u32> supply_voltage_;  // supply voltage of the panel; empty until it was set
  // Whether the supply voltage can be measured; set if this changed while the panel refreshed itself and received no
  // commands.
  std::optional<bool> delayed_measurement_;
  bool varies_refresh_ = false;
  bool is_power_requested_ = false, is_always_on_ = false;
  // Whether the display can refresh itself. Stays valid while the display is off and therefore has no link. For a
  // built-in display, this is also written without the gate.
  bool supports_always_on_ = false;
  // `is_connected_`: the display is connected. `has_used_link_`: its link has already been used since it was connected.
  bool is_connected_ = false, has_used_link_ = false;
  bool is_open_ = false, is_prepared_ = false;
  bool is_active_ = false;  // also read by other threads
  // Whether the link's queue is used, through which the display's controller sends commands to the panel.
  bool is_queue_requested_ = false, is_queue_enabled_ = false;
};
