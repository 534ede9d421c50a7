#include "display/burnin/digest.h"

#include <algorithm>

#include "common/md5.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"

namespace {
// This text must never change, because later builds read the data of earlier ones.
constexpr u8 BIC_SALT[80] = "each subpixel ages on its own, and whoever knows its past can mend.";
static_assert(BIC_SALT[66] == '.' && BIC_SALT[67] == 0, "67 characters, then zeros");
constexpr std::size_t kMaxInputSize = 20;
}  // namespace

void make_bic_digest(const BicDigestOptions& request, std::span<u8, kBicDigestSize> digest,
                     std::span<const u8> input) {
  const u64 now = _ksq_timebase_now();
  const std::span time(reinterpret_cast<const u8*>(&now), sizeof now);
  std::ranges::copy(md5({BIC_SALT, time, input.first(std::min(input.size(), kMaxInputSize))}),
                    digest.begin());
  if (request.cleans_cache) KSQ_cache_clean(digest.data(), digest.size());
}
