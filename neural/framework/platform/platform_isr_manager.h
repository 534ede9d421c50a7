// Interrupt numbers of this platform: lines of the interrupt controller, and the host's doorbells, which share one
// line.
#pragma once
#include "neural/framework/platform/isr_manager.h"
#include "neural/framework/platform/platform_ipi_manager.h"

class CPlatformISRManager : public CISRManager {
 public:
  static constexpr u32 kFirstDoorbell = 111, kDoorbellCount = 32;

  CPlatformISRManager(const char* name, CObject* parent, CPlatformIPIManager& doorbells)
      : CISRManager(name, parent), doorbells_(doorbells) {}

  // The interrupt line that all doorbells share is enabled as long as at least one doorbell is unmasked.
  void Mask(u32 number) override;
  void Unmask(u32 number) override;
  void ServiceRoutine(u64 line) override;

 private:
  void serve_doorbells();

  CPlatformIPIManager& doorbells_;
  u32 unmasked_doorbells_ = 0;
};

void irqc(void* line);  // the interrupt handler that the kernel calls; calls `ServiceRoutine`
