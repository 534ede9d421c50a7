#include "hub/framework/random.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/peripherals/dev_prng.h"
#include "kernel/native/stopped.h"

namespace {
constinit Patch<std::array<u8, 32>> entropy{.tag = 'PRNG', .value = {1, 2, 3}};
constinit Patch<u64> chip_id{.tag = 'ECID', .value = 77}, nonce{.tag = 'NONC', .value = 5},
    no_id{.tag = 'ECID'};
}  // namespace
constinit RandomGenerator _ksq_prng_device({.entropy = &entropy, .chip_id = &chip_id, .nonce = &nonce});

namespace {
// Reproduces the output of the random device's generator, 128 bytes at a time.
class Pools {
 public:
  Pools() {
    const u64 id = chip_id.value, number = nonce.value;
    const auto bytes = [](const u64& value) { return std::span(reinterpret_cast<const u8*>(&value), 8); };
    generator_.instantiate(entropy.value, bytes(number), bytes(id));
  }
  std::vector<u8> next() {
    std::vector<u8> pool(128);
    generator_.generate(pool);
    return pool;
  }

 private:
  HmacDrbg generator_;
};

TEST(Random, RefillsThePoolIfARequestNeedsMoreBytes) {
  EXPECT_EQ(_ksq_dev_control(&_ksq_prng_device, KSQ_DEV_INIT), KSQ_ST_OK);
  Pools pools;
  const auto first = pools.next(), second = pools.next();
  EXPECT_EQ(HMX_random_bytes(1), first[0]);
  EXPECT_EQ(HMX_random_uniform(1), 0u);  // also uses a byte
  EXPECT_EQ(HMX_random_bytes(2), u64{first[2]} | u64{first[3]} << 8);
  for (u32 used = 4; used < 126; ++used) HMX_random_bytes(1);
  EXPECT_EQ(HMX_random_bytes(3), u64{second[0]} | u64{second[1]} << 8 | u64{second[2]} << 16);
  EXPECT_EQ(HMX_random_uniform(256), second[3]);  // uses two bytes
  EXPECT_EQ(HMX_random_bytes(1), second[5]);
  EXPECT_THROW(HMX_random_bytes(9), Stopped);
}

TEST(Random, UniformValuesCoverTheWholeRange) {
  for (const u32 bound : {3u, 200u, 1000u}) {
    std::vector<u32> counts(bound);
    for (u32 i = 0; i < 100 * bound; ++i) ++counts.at(HMX_random_uniform(bound));
    for (const u32 count : counts) EXPECT_NEAR(count, 100, 60) << bound;
  }
}

TEST(Random, TheSameSeedGivesTheSameNumbers) {
  HMX_lcg_seed(0);
  EXPECT_EQ(HMX_lcg_next(), 12345u);
  EXPECT_EQ(HMX_lcg_next(), 3554416254u);

  constexpr int kDraws = 10'000;
  double sum = 0, squares = 0;
  for (int i = 0; i < kDraws; ++i) {
    const double value = HMX_random_gaussian(5, 2);
    sum += value;
    squares += (value - 5) * (value - 5);
  }
  EXPECT_NEAR(sum / kDraws, 5, 0.1);
  EXPECT_NEAR(std::sqrt(squares / kDraws), 2, 0.1);
}

TEST(Random, GeneratorRefusesInvalidRequests) {
  u8 output[4]{9, 9, 9, 9};
  u32 length = sizeof output;
  EXPECT_EQ(_ksq_prng_read(&_ksq_prng_device, 0, output, &length), KSQ_ST_INVALID);
  EXPECT_EQ(_ksq_prng_read(&_ksq_prng_device, KSQ_RANDOM_WRITE, output, &length), KSQ_ST_BAD_STATE);
  EXPECT_EQ(output[0], 9);
  EXPECT_EQ(_ksq_prng_reseed(&_ksq_prng_device, 31, entropy.value.data(), 0, nullptr), KSQ_ST_UNKNOWN_STATE);
  EXPECT_EQ(_ksq_prng_control(&_ksq_prng_device, 6, 0, nullptr), KSQ_ST_NOT_SUPPORTED);

  RandomGenerator nameless({.entropy = &entropy, .chip_id = &no_id, .nonce = &nonce});
  EXPECT_THROW(nameless.instantiate(), Stopped);
  RandomGenerator unseeded({.personalization = 1, .configured_entropy = std::span(entropy.value).first(31)});
  EXPECT_THROW(unseeded.instantiate(), Stopped);
  EXPECT_THROW(ignore(unseeded.read(KSQ_RANDOM_READ, output, &length)), Stopped);
}
}  // namespace
