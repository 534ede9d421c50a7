#include "host/dmashim/machine.h"

#include "host/machines.h"

namespace host {

extern const MachineFactory dmashim_machine = machine_factory<ShimMachine>("dmashimfw");

}  // namespace host
