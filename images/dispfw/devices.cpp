#include "display/platform/devices.h"

#include <string_view>

#include "chip/display.h"
#include "images/devices.h"

using namespace chip;

namespace {
constexpr PowerDevice kPowerDevices[] = {
    {.id = 74, .power_state = 0x10'0278},
    {.id = 75, .power_state = 0x10'0268},
    {.id = 76, .power_state = 0x10'0270},
    {.id = 77, .power_state = 0x10'C000},
    {.id = 78, .power_state = 0x10'C008},
    {.id = 79, .power_state = 0x10'C010, .auxiliary = 0x11'C260},
    {.id = 80, .power_state = 0x10'C018, .auxiliary = 0x11'C280},
    {.id = 81, .power_state = 0x10'C020, .auxiliary = 0x11'C2A0},
    {},
};

consteval KSQ_dev_handle window(std::string_view name) {  // an unknown name causes a compile error
  const MemoryWindow* window = kDisplayMemoryWindows;
  while (window->name != name) ++window;
  return KSQ_dev_handle({window->address, window->size}, kRegisterWindowMethods);
}
}  // namespace

constinit PowerManager KSQ_dev_pmgr({kPowerManagerAddress, kPowerManagerSize}, kPowerDevices);

constinit Mailbox KSQ_dev_wrapper_iop_inbox2 = inbox(kDisplayWrapperAddress, kManagementLink);
constinit Mailbox KSQ_dev_wrapper_iop_outbox2 = outbox(kManagementLink);
constinit Mailbox KSQ_dev_wrapper_iop_inbox3 = inbox(kDisplayWrapperAddress, kAlwaysOnLink);
constinit Mailbox KSQ_dev_wrapper_iop_outbox3 = outbox(kAlwaysOnLink);

constinit KSQ_dev_handle power_hook_window = window("power hook");
constinit KSQ_dev_handle power_control_window = window("power control");
constinit KSQ_dev_handle comms_window = window("comms");
constinit KSQ_dev_handle wake_timer_window = window("wake timer");
constinit KSQ_dev_handle dsi_host_window({kDsiHostAddress, kDsiHostSize}, kRegisterWindowMethods);
constinit KSQ_dev_handle dsi_phy_window({kDsiPhyAddress, kDsiPhySize}, kRegisterWindowMethods);
constinit KSQ_dev_handle dsi_queue_window({kDsiQueueAddress, kDsiQueueSize}, kRegisterWindowMethods);
constinit const u32 dsi_host_line = kDsiHostInterrupt, dsi_queue_line = kDsiQueueInterrupt;
constinit KSQ_dev_handle panel_control_window = window("panel control");
constinit KSQ_dev_handle display_pipe_window({kDisplayPipeAddress, kDisplayPipeSize}, kRegisterWindowMethods);
constinit const std::array<u32, 5> display_pipe_lines = kDisplayPipeInterrupts;
constinit const u32 display_controller_line = kDisplayControllerInterrupt;
constinit const u32 panel_processor_line = kPanelProcessorInterrupt;
