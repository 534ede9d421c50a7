// The entry points of the firmware's threads, and the banner that is logged at start-up.
#pragma once

void kpqPrintBanner();

void kpqInterruptThread(void*);
void kpqPowerThread(void*);
void kpqSamplerThread(void*);
void kpqRecoveryThread(void*);
[[noreturn]] void kpqBackgroundLoop();
