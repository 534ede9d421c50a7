// A token that either we or the host have. It lies in the first scratch register when the handshake is over.
#pragma once
#include "neural/framework/platform/platform_gpio_manager.h"
#include "neural/framework/tasks/kernel_objects.h"

class CIPSynchroReal : public CObject {
 public:
  static inline CIPSynchroReal* instance = nullptr;

  CIPSynchroReal(const char* name, CObject* parent, bool is_available);
  ~CIPSynchroReal() override;

  // Both wait for the host as long as it takes.
  void TokenGet();
  void TokenGive();
  void Info(Outputter out) const override;

 private:
  const Pooled<CSemaphorePool> semaphore_;
};
