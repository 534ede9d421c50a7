// How the monitor waits for the PC: it polls for a while and then sleeps until the bell rings, a byte on the emulator's
// serial port (PL011). The PC does likewise.
#pragma once

void start_interrupts();
void acknowledge_interrupt();
bool bell_rings();
void silence_bell();
void wait_for_answer();
