// Accesses the keys of the system management controller, whose names have four characters. Commands are sent one after
// the other, in the order of the calls. Callers wait for the reply without a time limit. The coprocessor does not sleep
// during a command.
#pragma once
#include <span>

#include "kernel/protocol/power_state.h"
#include "kit/endpoints/mailbox_endpoint.h"
#include "kit/system/smc_words.h"

// The class that other services search for
class ZLKSMCService : public _ZLKEndpointClient {
  KIT_CLASS(ZLKSMCService, _ZLKEndpointClient);

 public:
  virtual IoStatus smcWriteKey(u32 key, const void* data,
                               u32 length) = 0;  // up to kSmcSharedMemorySize bytes
  // `length` is the size of the buffer, and returns the size of the value.
  virtual IoStatus smcReadKey(u32 key, void* buffer, u64* length) = 0;
  virtual IoStatus smcWriteReadKey(u32 key, const void* input, u32 input_length, void* output,
                                   u32 output_length) = 0;
  virtual void wait_until_powered() = 0;  // before that, commands return `not_running`
};

class VelkoSMC : public ZLKSMCService {
  KIT_CLASS(VelkoSMC, ZLKSMCService);

 public:
  constexpr VelkoSMC() = default;

  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  bool handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states,
                              void* context) override;
  void handleMessage(u64 word, _ZLKEndpoint& endpoint) override;

  IoStatus smcWriteKey(u32 key, const void* data, u32 length) override;
  IoStatus smcReadKey(u32 key, void* buffer, u64* length) override;
  IoStatus smcWriteReadKey(u32 key, const void* input, u32 input_length, void* output,
                           u32 output_length) override;
  void wait_until_powered() override;

 private:
  template <typename Take>
  IoStatus run(SmcWord command, std::span<const std::byte> data, Take take);
  bool has_reply_to(SmcWord command) const;
  IoStatus exchange_words(SmcWord command, SmcWord* reply);
  bool is_powered() const { return power_state_ > KSQ_POWER_SLEEP; }
  bool map_shared_memory(u64 address);
  void write_shared_memory(std::span<const std::byte> data);
  void read_shared_memory(SmcWord reply, std::span<std::byte> data);

  _ZLKEndpoint* endpoint_ = nullptr;
  u64 shared_memory_reply_ = 0;  // the controller's reply with the address of the shared memory
  u64 shared_ = 0;               // address at which this memory is mapped

  // These members are protected by the workloop.
  SmcWord reply_;
  bool has_reply_ = false;
  u32 commands_ = 0, done_ = 0;
  u32 power_state_ = KSQ_POWER_ON;
  bool delays_power_change_ = false;
};
