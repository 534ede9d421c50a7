// How the monitor waits for the PC: it polls for a while and then sleeps until the bell rings, a byte on the emulator's
// serial port (PL011). The PC does likewise.
#pragma once

void start_interrupts();
void acknowledge_interrupt();
void wait_for_answer();
