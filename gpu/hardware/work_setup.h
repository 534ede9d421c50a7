#pragma once

void kpqGpuWorkSetup();  // the GPU's registers as all work expects them, whenever it was off
