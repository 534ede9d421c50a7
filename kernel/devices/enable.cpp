#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"

namespace {
enum Operation : u32 { kSetEnabled = 5, kAttach = 7 };
}

KSQ_status KSQ_interrupt_enable(u32 line) {
  return _ksq_dev_call(&KSQ_dev_wrapper_icu, kSetEnabled, line, true);
}
KSQ_status KSQ_interrupt_disable(u32 line) {
  return _ksq_dev_call(&KSQ_dev_wrapper_icu, kSetEnabled, line, false);
}

void KSQ_interrupt_attach(u32 line, KSQ_interrupt_handler handler, void* argument) {
  const KSQ_status status = _ksq_dev_call(&KSQ_dev_wrapper_icu, kAttach, line, handler, argument);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
}

void _ksq_interrupt_detach(u32 line) {
  ignore(KSQ_interrupt_disable(line));
  KSQ_interrupt_attach(line, nullptr, nullptr);
}
