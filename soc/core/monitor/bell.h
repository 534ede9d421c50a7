// How the monitor waits for the PC: it polls for a while and then sleeps, until the PC sends a byte to the emulator's
// serial port (PL011).
#pragma once

void start_interrupts();
void acknowledge_interrupt();
void wait_for_answer();
