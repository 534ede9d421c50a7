// A complete watch: the always-on image, and optionally those of a sensing coprocessor and the display, each on its
// chip with its host. All are on the same wrist and see the same light.
//
//   host::Watch watch({"hubfw", "sensefw_wx74", "dispfw"});
//   watch.boot();
//   watch.start_host_services();
//   watch.turn_crown(45, 0.5);
//   watch.restart(*watch.sensing);
#pragma once
#include "host/co_simulation.h"
#include "host/display/machine.h"
#include "host/hub/machine.h"
#include "host/sense/crown.h"
#include "host/sense/heart_rate.h"
#include "host/sense/machine.h"

namespace host {

class Watch {
 public:
  // The always-on image is always included.
  explicit Watch(const std::vector<std::string>& images);

  void boot();                             // starts all images at the same time
  void reload_firmware(Machine& machine);  // starts one image again from its file
  void restart(Machine& machine);          // like reload_firmware(), but returns when the image is up
  void run_for(soc::Time duration) { simulation.run_for(duration); }

  // Enables everything that the watch does without its host's help: haptic detents of the crown, heart rate, and
  // automatic brightness. Call this again for an image that was restarted.
  void start_host_services();
  void start_host_services(Machine& machine);

  // Simulates that the wearer stops looking at the watch: the hosts sleep, the crown is off and the display keeps its
  // picture. simulate_wearer_actions() ends this.
  void simulate_idle();
  void simulate_wearer_actions();
  void put_host_to_sleep(Machine& machine);  // only for the always-on image and the display
  void wake_host(Machine& machine);

  void set_crown_mode(CrownMode mode);
  void set_ambient_light(double lux);
  void turn_crown(double degrees, double seconds);  // returns at the end of the turn
  void touch(soc::Finger finger, double seconds);   // returns when the finger is lifted
  void take_off() { sensing->skin.reflectance = 0; }
  void put_on() { sensing->skin.reflectance = soc::Skin{}.reflectance; }
  double pulse = 60;  // in beats per minute

  u32 detent_count();         // number of detents since the start of the always-on image
  double last_detent_time();  // time of the last detent, in seconds of the sensing image's clock
  double brightness();        // in nits
  // The latest values that the images have reported to their hosts.
  struct ReportedValues {
    HeartRate heart_rate{};
    std::optional<bool> is_worn;
    u32 touches = 0;  // total number of touches
    u32 steps = 0;    // number of footsteps since the start of the always-on image
    double time = 0;  // in seconds of the always-on image's clock
  } reported;

  HubMachine hub;
  // `sensing` and `display` are null if the watch runs without these images.
  const std::unique_ptr<SensingMachine> sensing;
  const std::unique_ptr<DisplayMachine> display;
  CoSimulation simulation{hub.session};

 private:
  void connect_sensing();
  void connect_display();
  void start_sensing();
  void start_display_services();
  void start_light_sensor();
  void start_pedometer();
  void handle_report(const SensingReport& report);
  HubAnswer send_hub_command(u32 service, u32 operation, u32 key, std::span<const std::byte> data = {});
  template <typename Value>
  Value get_detent_property(u32 key);

  Buffer display_memory_;
  double crown_ = 0;  // angle of the crown in degrees
};

}  // namespace host
