#include "kit/system/smc.h"

#include <algorithm>
#include <cstring>

#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"
#include "kit/log.h"

bool VelkoSMC::start(ZLKService* provider) {
  ZLKService::start(provider);
  endpoint_ = _ZLKDynamicCast<_ZLKEndpoint>(provider);
  if (!endpoint_ || !endpoint_->open(*this)) return false;
  SmcWord command, reply;
  command.command = kSmcSharedMemory;
  command.length = sizeof command;
  const IoStatus status = getWorkloop()->runAction([&] { return exchange_words(command, &reply); });
  if (status != IoStatus::ok) {
    endpoint_->close(*this);
    return false;
  }
  shared_memory_reply_ = reply.word;
  ZLK_ASSERT(map_shared_memory(reply.word), "_shmem");
  registerService();
  return true;
}

bool VelkoSMC::map_shared_memory(u64 address) {
  if (const auto place = _ZLKDynamicCast<ZLKData>(getPropertyByName("SharedMemoryOffset"))) {
    u64 offset;
    ZLK_ASSERT(place->getLength() >= sizeof offset, "offsetData->getLength() >= sizeof(offset)");
    std::memcpy(&offset, place->getBytesNoCopy(), sizeof offset);
    address += offset;
  }
  shared_ = _ksq_vm_map_device_memory(address, kSmcSharedMemorySize);
  return shared_ != 0;
}

void VelkoSMC::stop(ZLKService* provider) {
  ZLKService::stop(provider);
  endpoint_->close(*this);
}

// After a restart of this image, the first replies may belong to the previous run. The reply to a write contains only a
// result, which is too small for an address. If the previous run had also asked for the address, it arrives twice.
bool VelkoSMC::has_reply_to(SmcWord command) const {
  constexpr u64 kLowestAddress = 0x1'0000;
  if (command.command == kSmcSharedMemory) return has_reply_ && reply_.word >= kLowestAddress;
  return has_reply_ && reply_.word != shared_memory_reply_;
}

// Runs in the gate. Only one exchange can be active.
IoStatus VelkoSMC::exchange_words(SmcWord command, SmcWord* reply) {
  has_reply_ = false;
  IoStatus status = endpoint_->sendMessage(command.word);
  while (status == IoStatus::ok && !has_reply_to(command)) status = getWorkloop()->sleep(&has_reply_);
  reply->word = reply_.word;
  if (status != IoStatus::ok) {
    const auto byte = [](SmcWord word, u32 index) { return static_cast<u32>(word.word >> 8 * index & 0xFF); };
    const auto data = [](SmcWord word) { return static_cast<u32>(+word.key); };
    zlk_log(kLogErrors, "SMC cmd: 0x%x:0x%x:0x%x:0x%x 0x%x:0x%x:0x%x:0x%x %x", byte(command, 0),
            byte(command, 1), byte(command, 2), data(command), byte(*reply, 0), byte(*reply, 1),
            byte(*reply, 2), data(*reply), static_cast<u32>(status));
  }
  return status;
}

void VelkoSMC::handleMessage(u64 word, _ZLKEndpoint&) {
  getWorkloop()->runAction([&] {
    reply_.word = word;
    has_reply_ = true;
  });
  ZLKWorkloop::wakeup(&has_reply_);
}

// `take` receives the reply to a successful command.
template <typename Take>
IoStatus VelkoSMC::run(SmcWord command, std::span<const std::byte> data, Take take) {
  const auto workloop = getWorkloop();
  return workloop->runAction([&] {
    if (!is_powered()) return IoStatus::not_running;
    for (const u32 turn = commands_++; turn != done_;) ignore(workloop->sleep(&done_));
    const auto execute = [&] {
      if (!is_powered()) return IoStatus::not_running;  // the power may have changed while waiting
      write_shared_memory(data);
      SmcWord reply;
      if (const IoStatus status = exchange_words(command, &reply); status != IoStatus::ok) return status;
      constexpr u32 kControllersError = 0xE008'0000;
      return reply.command ? IoStatus{kControllersError | static_cast<u32>(+reply.command)} : take(reply);
    };
    const IoStatus status = execute();
    ++done_;
    ZLKWorkloop::wakeup(&done_);
    if (std::exchange(delays_power_change_, false)) power_state_change_done();
    return status;
  });
}

IoStatus VelkoSMC::smcWriteKey(u32 key, const void* data, u32 length) {
  ZLK_ASSERT(data && length <= kSmcSharedMemorySize, "buffer && length <= 120");
  SmcWord command;
  command.command = kSmcWriteKey;
  command.length = length;
  command.key = key;
  return run(command, {static_cast<const std::byte*>(data), length}, [](SmcWord) { return IoStatus::ok; });
}

IoStatus VelkoSMC::smcReadKey(u32 key, void* buffer, u64* length) {
  ZLK_ASSERT(length && buffer, "length && buffer");
  SmcWord command;
  command.command = kSmcReadKey;
  command.length = std::min<u64>(*length, kSmcSharedMemorySize);
  command.key = key;
  return run(command, {}, [&](SmcWord reply) {
    const u64 size = reply.length;
    if (size > *length || size > kSmcSharedMemorySize) return IoStatus::bad_argument;
    *length = size;
    read_shared_memory(reply, {static_cast<std::byte*>(buffer), size});
    return IoStatus::ok;
  });
}

IoStatus VelkoSMC::smcWriteReadKey(u32 key, const void* input, u32 input_length, void* output,
                                   u32 output_length) {
  if (input_length > kSmcSharedMemorySize || output_length > kSmcSharedMemorySize)
    return IoStatus::bad_argument;
  SmcWord command;
  command.command = kSmcWriteReadKey;
  command.length = output_length;
  command.input_length = input_length;
  command.key = key;
  return run(command, {static_cast<const std::byte*>(input), input_length}, [&](SmcWord reply) {
    if (reply.length != output_length) return IoStatus::bad_argument;
    read_shared_memory(reply, {static_cast<std::byte*>(output), output_length});
    return IoStatus::ok;
  });
}

void VelkoSMC::wait_until_powered() {
  const auto workloop = getWorkloop();
  workloop->runAction([&] {
    while (!is_powered()) ignore(workloop->sleep(&power_state_));
  });
}

// The shared memory only supports access to whole words.
void VelkoSMC::write_shared_memory(std::span<const std::byte> data) {
  for (std::size_t at = 0; at < data.size(); at += sizeof(u32)) {
    u32 word = 0;
    std::memcpy(&word, &data[at], std::min(sizeof word, data.size() - at));
    write_register32(shared_ + at, word);
  }
}
void VelkoSMC::read_shared_memory(SmcWord reply, std::span<std::byte> data) {
  const bool is_short = data.size() <= sizeof(u32);
  for (std::size_t at = 0; at < data.size(); at += sizeof(u32)) {
    const u32 word = is_short ? static_cast<u32>(+reply.key) : read_register32(shared_ + at);
    std::memcpy(&data[at], &word, std::min(sizeof word, data.size() - at));
  }
}

bool VelkoSMC::handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states, void*) {
  if (source.kind != ZLKPowerSource::local) return true;
  return getWorkloop()->runAction([&] {
    power_state_ = states.next;
    if (is_powered()) ZLKWorkloop::wakeup(&power_state_);
    const bool loses_power = states.current == KSQ_POWER_ON && !is_powered();
    const bool has_commands = done_ != commands_;
    delays_power_change_ = loses_power && has_commands;
    return !delays_power_change_;
  });
}
