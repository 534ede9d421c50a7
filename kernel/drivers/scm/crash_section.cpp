// Writes the sequencer's state to the crash log.
#include "common/writer.h"
#include "kernel/crash.h"
#include "kernel/drivers/scm/driver.h"
#include "kernel/protocol/crashlog_format.h"

using namespace sequencer;

u32 _ksq_scm_write_crashlog(void* context, u8* output, u32 capacity) {
  const Sequencer& scm = *static_cast<const Sequencer*>(context);
  if (!scm.rdi_mapped || scm.stopped || (scm.on_demand_power && !scm.users))
    return 0;  // the sequencer's registers have no power
  const Registers registers(scm);
  const CrashLogSequencer section{.address = scm.base,
                                  .block = read<SequencerControl>(registers).word,
                                  .halted = read<Halt>(registers).word,
                                  .error = read_error(registers).word,
                                  .results = read<ThresholdEvents>(registers).word,
                                  .finished = read<DoneEvents>(registers).word,
                                  .active = read<ActiveChannel>(registers).word,
                                  .users = scm.users};
  Writer writer({output, capacity});
  if (!writer.write(section)) _ksq_crashlog_truncated();
  return static_cast<u32>(writer.used());
}
