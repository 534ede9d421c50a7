#include "kernel/drivers/peripherals/dev_prng.h"

#include "kernel/crash.h"
#include "kernel/devices/method_run.h"

KSQ_METHODS kRandomGeneratorMethods[2] = {method<&RandomGenerator::control>, method<&RandomGenerator::read>};

namespace {
std::span<const u8> bytes_of(const auto& value) {
  return {reinterpret_cast<const u8*>(&value), sizeof value};
}
}  // namespace

KSQ_status RandomGenerator::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT:
    case KSQ_DEV_RESET: instantiate(); return KSQ_ST_OK;
    case KSQ_DEV_STOP:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: return KSQ_ST_OK;
    case KSQ_RANDOM_LOCK: return KSQ_lock_lock(&lock_);
    case KSQ_RANDOM_UNLOCK: return KSQ_lock_unlock(&lock_);
    default: return _ksq_dev_common_control(kRandomGeneratorMethods, selector, argument, result);
  }
}

void RandomGenerator::instantiate() {
  if (seed_.personalization) {
    const auto entropy = seed_.configured_entropy;
    constexpr std::size_t kMin = HmacDrbg::kMinEntropySize;
    if (entropy.size() < kMin)
      KSQ_abort("PRNG !setup seed=%p, seed_len=%zu < %zu", static_cast<const void*>(entropy.data()),
                entropy.size(), kMin);
    generator_.instantiate(entropy.first(kMin), bytes_of(seed_.configured_nonce),
                           bytes_of(seed_.personalization));
    return;
  }
  const auto entropy = seed_.entropy->read();
  const u64 chip_id = seed_.chip_id->read();
  const u64 nonce = seed_.nonce->read();
  if (!chip_id)
    KSQ_abort("PRNG !patchbay ecid=%llx di=%p", static_cast<unsigned long long>(chip_id),
              static_cast<void*>(&generator_));
  generator_.instantiate(entropy, bytes_of(nonce), bytes_of(chip_id));
}

KSQ_status RandomGenerator::read(u32 flags, u8* output, u32* length) {
  if (!(flags & KSQ_RANDOM_READ)) return flags & KSQ_RANDOM_WRITE ? KSQ_ST_BAD_STATE : KSQ_ST_INVALID;
  const LockGuard guard(lock_);
  if (!generator_.generate({output, *length})) KSQ_abort("prng reseed");
  return KSQ_ST_OK;
}

KSQ_status RandomGenerator::reseed(std::span<const u8> entropy, std::span<const u8> additional) {
  return generator_.reseed(entropy, additional) ? KSQ_ST_OK : KSQ_ST_UNKNOWN_STATE;
}

KSQ_status _ksq_prng_control(RandomGenerator* device, u32 selector, u64 argument, void* result) {
  return device->control(selector, argument, result);
}
KSQ_status _ksq_prng_read(RandomGenerator* device, u32 flags, u8* output, u32* length) {
  return device->read(flags, output, length);
}
KSQ_status _ksq_prng_reseed(RandomGenerator* device, u64 entropy_length, const u8* entropy,
                            u64 additional_length, const u8* additional) {
  return device->reseed({entropy, entropy_length}, {additional, additional_length});
}
