// What wakes the loop. Callable from interrupt handlers.
#pragma once

void request_work();
