#include "hub/framework/random.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>
#include <utility>

#include "kernel/assert.h"
#include "kernel/drivers/peripherals/dev_prng.h"

namespace {
constexpr u32 kEntropyPoolSize = 128;
u8 pool[kEntropyPoolSize + sizeof(u64) -
        1];  // the additional bytes allow reading the last random bytes as a u64
u32 used = kEntropyPoolSize;
_ksq_lock pool_lock;

u32 lcg;

struct GaussianNoiseState {
  float next = 0;  // numbers are generated in pairs; this is the second number of the pair
  bool has_next = false;
  _ksq_lock lock;
} noise;

// Returns how many random bytes are needed for a number below the bound.
u32 bytes_needed_for_bound(u32 bound) {
  if (bound < 1u << 8) return 1;
  if (bound < 1u << 16) return 2;
  return bound < 1u << 24 ? 3 : 4;
}

// Returns a number from -1 to 1.
float random_signed_fraction() {
  constexpr double kUnit = 4.656612875245797e-10;
  return static_cast<float>(static_cast<s32>(HMX_lcg_next()) * kUnit);
}
}  // namespace

u64 HMX_random_bytes(u32 count) {
  KSQ_CHECK(count <= sizeof(u64), "count <= sizeof(u64)");
  if (used + count > kEntropyPoolSize) {
    u32 length = kEntropyPoolSize;
    ignore(_ksq_prng_read(&_ksq_prng_device, KSQ_RANDOM_READ, pool, &length));
    used = 0;
  }
  u64 bytes;
  std::memcpy(&bytes, pool + used, sizeof bytes);
  used += count;
  const u64 wanted = ~u64{0} >> 8 * (sizeof bytes - count);  // mask of the lowest `count` bytes
  return bytes & wanted;
}

u32 HMX_random_uniform(u32 bound) {
  const LockGuard guard(pool_lock);
  if (!bound) return static_cast<u32>(HMX_random_bytes(sizeof(u32)));
  const u32 count = bytes_needed_for_bound(bound);
  // Values from `limit` on are discarded, because they would make small results more frequent.
  const u64 limit = (u64{1} << 8 * count) / bound * bound;
  u64 value;
  do value = HMX_random_bytes(count);
  while (value >= limit);
  return static_cast<u32>(value % bound);
}

void HMX_lcg_seed(u32 seed) { lcg = seed; }
u32 HMX_lcg_next() {
  lcg = lcg * 1'103'515'245 + 12'345;
  return lcg;
}

float HMX_random_gaussian(float mean, float sigma) {
  const LockGuard guard(noise.lock);
  if (std::exchange(noise.has_next, false)) return noise.next * sigma + mean;
  float distance, turn;
  do {
    distance = random_signed_fraction();
    turn = random_signed_fraction();
  } while (distance <= std::numeric_limits<float>::min());
  const float angle = static_cast<float>(turn * (2 * std::numbers::pi));
  const float radius = std::sqrt(-2 * std::log(distance));
  noise.next = radius * std::sin(angle);
  noise.has_next = true;
  return radius * std::cos(angle) * sigma + mean;
}
