// A token that either the firmware or the host holds. Scratch register 0 contains it as soon as the handshake at
// start-up, which uses the same register, is complete.
#pragma once
#include "neural/framework/platform/platform_gpio_manager.h"
#include "neural/framework/tasks/kernel_objects.h"

class CIPSynchroReal : public CObject {
 public:
  static inline CIPSynchroReal* instance = nullptr;

  CIPSynchroReal(const char* name, CObject* parent, bool is_available);
  ~CIPSynchroReal() override;

  // Both functions wait without a time limit: TokenGet() until the token is available, TokenGive() until it is taken.
  void TokenGet();
  void TokenGive();
  void Info(PrintFunction out) const override;

 private:
  const PoolObject<CSemaphorePool> semaphore_;
};
