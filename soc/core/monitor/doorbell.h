// How the monitor waits for the PC: it polls for a while, then sleeps until the PC rings the bell by sending a byte to
// the emulator's serial port (PL011). The PC waits in the same way.
#pragma once

void enable_interrupts();
void acknowledge_interrupt();
bool is_doorbell_pending();
void clear_doorbell();
void wait_for_resume();
