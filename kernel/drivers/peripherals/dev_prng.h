// The random generator. Its output is unpredictable, derived from a seed that the host's loader writes into the image.
#pragma once
#include <array>
#include <span>

#include "common/hmac_drbg.h"
#include "kernel/devices/device.h"
#include "kernel/image/patch.h"
#include "kernel/scheduler/lock.h"

struct RandomSeed {
  // Records that the host's loader fills in.
  const Patch<std::array<u8, 32>>* entropy = nullptr;
  const Patch<u64>* chip_id = nullptr;  // the value must not be 0
  const Patch<u64>* nonce = nullptr;

  // Used instead of the patch records if the personalization is not 0.
  u64 personalization = 0, configured_nonce = 0;
  std::span<const u8> configured_entropy{};
};

struct RandomGenerator : KSQ_dev_handle {
  constexpr explicit RandomGenerator(const RandomSeed& seed);

  KSQ_status control(u32 selector, u64 argument, void* result);
  void instantiate();  // starts again with the same seed, which repeats the earlier output
  KSQ_status read(u32 flags, u8* output, u32* length);
  // Must not be called while another thread reads random numbers. Returns KSQ_ST_UNKNOWN_STATE if the input is refused.
  KSQ_status reseed(std::span<const u8> entropy, std::span<const u8> additional);

 private:
  const RandomSeed seed_;
  HmacDrbg generator_;
  _ksq_lock lock_;
};

enum KSQ_random_selector : u32 { KSQ_RANDOM_LOCK = 13, KSQ_RANDOM_UNLOCK = 14 };
enum KSQ_random_flags : u32 { KSQ_RANDOM_READ = 1, KSQ_RANDOM_WRITE = 2 };
extern const KSQ_dev_method kRandomGeneratorMethods[2];
constexpr RandomGenerator::RandomGenerator(const RandomSeed& seed)
    : KSQ_dev_handle({}, kRandomGeneratorMethods), seed_(seed) {}

extern RandomGenerator _ksq_prng_device;  // defined by images that use it

KSQ_status _ksq_prng_control(RandomGenerator* device, u32 selector, u64 argument, void* result);
KSQ_status _ksq_prng_read(RandomGenerator* device, u32 flags, u8* output, u32* length);
KSQ_status _ksq_prng_reseed(RandomGenerator* device, u64 entropy_length, const u8* entropy,
                            u64 additional_length, const u8* additional);
