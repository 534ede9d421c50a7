// A simulated machine for tests of the display image. It consists of the display's coprocessor with its pipe and a
// panel, the host with its display driver, and the system management controller, which the image needs to start.
#pragma once
#include "host/display/boot_loader.h"
#include "host/display/driver.h"
#include "host/display/management_controller.h"
#include "host/display/sessions.h"
#include "host/machine.h"
#include "soc/display/dsi.h"
#include "soc/display/interrupt_routes.h"
#include "soc/display/pipe.h"
#include "soc/display/wake_timer.h"

namespace host {

class DisplayMachine : public Machine {
 public:
  explicit DisplayMachine(std::string_view image = "dispfw", const MachineOptions& options = {});
  ~DisplayMachine() override;

  void boot();  // boots the image and starts the display

  soc::DisplayPipe pipe{chip};
  soc::InterruptRoutes interrupt_routes{chip.interrupts};
  soc::WakeTimer wake_timer{chip, [this] { pipe.raise(soc::DisplayPipe::kWakeUpInterruptBit); }};
  soc::MipiPanel panel{chip};
  soc::DsiLink link{chip, panel};
  SystemManagementController controller{chip};  // switches the panel's supplies and pins
  DisplaySessions& sessions(u32 endpoint);      // returns the sessions of an endpoint (32 to 42)
  // Returns the number of objects in the image; requires that the sessions of endpoint 32 are connected.
  u64 firmware_object_count();

 private:
  void connect_panel();

  std::map<u32, DisplaySessions> sessions_;

 public:
  DisplaySessions& system = sessions(32);
  BootLoader boot_loader{sessions(35)};
  DisplayDriver driver{session, boot_loader};
};

}  // namespace host
