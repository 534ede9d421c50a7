// A token that either the firmware or the host holds. It is stored in the first scratch register after the handshake.
#pragma once
#include "neural/framework/platform/platform_gpio_manager.h"
#include "neural/framework/tasks/kernel_objects.h"

class CIPSynchroReal : public CObject {
 public:
  static inline CIPSynchroReal* instance = nullptr;

  CIPSynchroReal(const char* name, CObject* parent, bool is_available);
  ~CIPSynchroReal() override;

  // Both wait for the host without a time limit.
  void TokenGet();
  void TokenGive();
  void Info(Outputter out) const override;

 private:
  const Pooled<CSemaphorePool> semaphore_;
};
