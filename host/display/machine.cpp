#include "host/display/machine.h"

#include "host/machines.h"

namespace host {

extern const MachineKind display_machine = machine_for<DisplayMachine>("dispfw");

DisplayMachine::DisplayMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, options, {.host_ram = soc::map::kDisplayHostRam}) {
  session.image.patches().set('dspT', "DispTargetWx72");
  session.image.patches().set('role', 1);  // the built-in display
}

DisplaySessions& DisplayMachine::sessions(u32 endpoint) {
  return sessions_.try_emplace(endpoint, session, endpoint).first->second;
}

u64 DisplayMachine::objects() {
  u64 count = 0;
  for (const auto& record : system["system"].property("ZLKDiagnostics").members)
    count += record["count"].number;
  return count;
}

}  // namespace host
