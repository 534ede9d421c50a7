// A watch: the always-on image on its chip, and those of a sensing coprocessor and of the display beside it, each with its
// host. They are on one wrist, in one light, and have one wearer.
//
//   host::Watch watch({"hubfw", "sensefw_wx74", "dispfw"});
//   watch.boot();
//   watch.use();
//   watch.turn_crown(45, 0.5);
//   watch.restart(*watch.sensing);
#pragma once
#include "host/display/machine.h"
#include "host/hub/machine.h"
#include "host/joint.h"
#include "host/sense/crown.h"
#include "host/sense/heart_rate.h"
#include "host/sense/machine.h"

namespace host {

class Watch {
 public:
  // The always-on image is always there.
  explicit Watch(const std::vector<std::string>& images);

  void boot();                         // all of them at once
  void start_again(Machine& machine);  // alone, with a fresh image
  void restart(Machine& machine);      // the same; returns when it is up
  void run_for(soc::Time duration) { joint.run_for(duration); }

  // Its hosts want all that it does by itself: detents of the crown are felt, the heart is measured, and the display is as
  // bright as the light wants it. A host has to say it again to an image that was restarted.
  void use();
  void use(Machine& machine);

  // Nobody looks at it: its hosts sleep, the crown is off, and the display keeps what it shows. Or somebody looks again.
  void darken();
  void light_up();
  void let_host_sleep(Machine& machine);  // the always-on image's or the display's
  void wake_host(Machine& machine);

  void use_crown(CrownUse use);
  void set_light(double lux);
  void turn_crown(double degrees, double seconds);  // returns when it has turned
  void touch(soc::Finger finger, double seconds);   // returns when it is lifted
  void take_off() { sensing->skin.reflectance = 0; }
  void put_on() { sensing->skin.reflectance = soc::Skin{}.reflectance; }
  double pulse = 60;  // beats a minute

  u32 detents_felt();    // since the always-on image has started
  double last_detent();  // seconds, on the sensing image's clock
  double brightness();   // nits
  // As its hosts have heard last.
  struct Heard {
    HeartRate heart_rate{};
    std::optional<bool> is_worn;
    u32 touches = 0;  // in all
    u32 steps = 0;    // since the always-on image has started
    double time = 0;  // seconds, on that image's clock
  } heard;

  HubMachine hub;
  const std::unique_ptr<SensingMachine> sensing;  // these two may be missing
  const std::unique_ptr<DisplayMachine> display;
  Joint joint{hub.session};

 private:
  void join_sensing();
  void join_display();
  void use_sensing();
  void use_display();
  void use_light_sensor();
  void use_pedometer();
  void hear(const SensingReport& report);
  HubAnswer ask_hub(u32 service, u32 operation, u32 key, std::span<const std::byte> data = {});
  template <typename Value>
  Value ask_for_detents(u32 key);

  Buffer display_memory_;
  double crown_ = 0;  // degrees
};

}  // namespace host
