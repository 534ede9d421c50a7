#include "host/dmashim/machine.h"

#include "host/machines.h"

namespace host {

extern const MachineKind dmashim_machine = machine_kind<ShimMachine>("dmashimfw");

}  // namespace host
