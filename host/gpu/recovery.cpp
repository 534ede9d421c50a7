#include "host/gpu/recovery.h"

namespace host {

void GpuRecoveryHandler::request() {
  GpuDoorbell bell;
  bell.type = GpuDoorbell::kRecover;
  bell.token = requests_.token;
  session_.mailbox[kGpuDoorbellEndpointId].send(bell.word);
  schedule_answer();
}

void GpuRecoveryHandler::schedule_answer() {
  session_.chip.core.schedule_after(answer_delay, [this] {
    if (!requests_.recovery_pending) {
      schedule_answer();
      return;
    }
    if (requests_.host_requested) driver_.discard_work();
    requests_.recovery_pending = 0;
    requests_.host_is_done = 1;
    ++count;
  });
}

}  // namespace host
