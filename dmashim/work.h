// What wakes the loop. Callable from interrupt handlers.
#pragma once

void request_work();
bool host_outbox_has_room();  // if not, there will be work as soon as it has
