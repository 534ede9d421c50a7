/*
 * Passes a token back and forth through a scratch register, by polling it. TokenGet() turns the
 * available value into the taken one and TokenGive() does the reverse, each after waiting for the
 * value that it replaces.
 */
#include "neural/framework/platform/ip_synchro.h"

#include "kernel/threads/thread.h"
#include "neural/framework/tasks/task_pool.h"
#include "neural/protocol/boot.h"

namespace {
void wait_for_lock_value(u32 value) {
  constexpr s64 kMicroseconds = 10;  // pause between two reads, in which other threads can run
  while (CPlatformGPIOManager::instance->Read(kScratchLock) != value) KSQ_scheduler_pause(kMicroseconds);
}
void write(u32 value) { CPlatformGPIOManager::instance->Write(kScratchLock, value); }
}  // namespace

CIPSynchroReal::CIPSynchroReal(const char* name, CObject* parent, bool is_available) : CObject(name, parent) {
  instance = this;
  if (is_available) ignore(KSQ_semaphore_signal(semaphore_));
  // The token starts as taken, whatever `is_available` says, so TokenGet() waits until the
  // register is changed to available.
  write(kLockTakenValue);
}
CIPSynchroReal::~CIPSynchroReal() { instance = nullptr; }

void CIPSynchroReal::TokenGet() {
  wait_for_lock_value(kLockAvailableValue);
  write(kLockTakenValue);
}
void CIPSynchroReal::TokenGive() {
  // A second TokenGive() in a row waits here until the first token has been taken.
  wait_for_lock_value(kLockTakenValue);
  write(kLockAvailableValue);
}

void CIPSynchroReal::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  semaphore = %#08x\n", short_address(semaphore_));
}
