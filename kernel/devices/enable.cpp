#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"

using Methods = InterruptController::Methods;

KSQ_status KSQ_interrupt_enable(u32 line) {
  const bool was_enabled = Methods::set_enabled(&KSQ_dev_wrapper_icu, line, true);
  return KSQ_status{was_enabled};
}
KSQ_status KSQ_interrupt_disable(u32 line) {
  const bool was_enabled = Methods::set_enabled(&KSQ_dev_wrapper_icu, line, false);
  return KSQ_status{was_enabled};
}

void KSQ_interrupt_attach(u32 line, KSQ_interrupt_handler handler, void* argument) {
  const KSQ_status status = Methods::attach(&KSQ_dev_wrapper_icu, line, handler, argument);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
}

void _ksq_interrupt_detach(u32 line) {
  ignore(KSQ_interrupt_disable(line));
  KSQ_interrupt_attach(line, nullptr, nullptr);
}
