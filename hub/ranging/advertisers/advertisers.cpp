#include "hub/ranging/advertisers/advertisers.h"

#include <algorithm>
#include <cstring>

#include "common/reader.h"
#include "hub/ranging/log.h"

namespace {
constexpr u64 kAddressSize = 6, kAddressMask = 0xFFFF'FFFF'FFFF;
}

IoStatus RhuneAdvertisers::set_allowlist(Bytes packet) {
  constexpr u64 kMaxSize = 159;
  constexpr u8 kOtherList = 1;
  Reader reader(packet);
  const u8 identifier = reader.read<u8>();
  const u64 count = reader.read<u64>();
  if (reader.failed() || packet.size() > kMaxSize || reader.remaining() / kAddressSize < count)
    return IoStatus::bad_argument;
  if (!count) {
    RHUNE_LOG("Purging allowlist.");
  } else if (identifier) {
    if (identifier == kOtherList)
      RHUNE_ERROR("Only adv addr based allowlist is currently supported.");
    else
      RHUNE_ERROR("Unrecognized allowlistPropertyPacket Identifier: %hhu", identifier);
    return IoStatus::bad_argument;
  } else if (count >= kMaxAddresses) {
    RHUNE_ERROR("allowlistPacket->count (%lu) >= MAX_ADV_ADDR_WL_SIZE (%d)", count, kMaxAddresses);
    return IoStatus::bad_argument;
  }
  allowed_ = {};
  for (u64 i = 0; i < count; ++i)
    std::memcpy(&allowed_[i], reader.read_bytes(kAddressSize).data(), kAddressSize);
  allowed_count_ = count;
  disallowed_ = {};
  return IoStatus::ok;
}

bool RhuneAdvertisers::isAdvertisementFiltered(const RhuneAdvertisementEvent& event) {
  return event.packet[0] != event.kSharingPacketType || !isInAllowlist(event.address) ||
         isDisallowed(event.address, HMX_get_time());
}

bool RhuneAdvertisers::isInAllowlist(u64 address) const {
  const auto end = allowed_.begin() + static_cast<s64>(allowed_count_);
  return std::find(allowed_.begin(), end, address & kAddressMask) != end;
}

RhuneAdvertisers::Entry* RhuneAdvertisers::find(u64 address) {
  const auto found = std::ranges::find_if(
      disallowed_, [&](const Entry& entry) { return entry.strikes && entry.address == address; });
  return found == disallowed_.end() ? nullptr : &*found;
}

namespace {
constexpr u32 kMaxFailedAttempts = 7;
constexpr u64 kDisallowedDuration = 2'000'000;  // in microseconds since the first strike (failed attempt)
}  // namespace

bool RhuneAdvertisers::isDisallowed(u64 address, u64 now) {
  Entry* const entry = find(address);
  if (!entry) return false;
  if (now - entry->since <= kDisallowedDuration) return entry->strikes == kMaxFailedAttempts;
  RHUNE_LOG("-- Released from disallow list: 0x%llx", to_long_long(address));
  entry->strikes = 0;
  return false;
}

bool RhuneAdvertisers::disallow(u64 address, u64 now) {
  Entry* entry = find(address);
  if (!entry) {
    entry = std::ranges::find(disallowed_, 0u, &Entry::strikes);
    if (entry == disallowed_.end()) return false;
    *entry = {address, now, 0};
  }
  if (entry->strikes == kMaxFailedAttempts) return true;
  if (++entry->strikes == kMaxFailedAttempts) RHUNE_LOG("++ Disallowed: 0x%llx", to_long_long(address));
  return true;
}

bool RhuneAdvertisers::releaseFromDisallowList(u64 address) {
  Entry* const entry = find(address);
  if (entry) entry->strikes = 0;
  return entry;
}
