// image: dispfw/devices.cpp KERNEL release
// One side of a link between two coprocessors that both run this image.
//
// It continuously sends numbered packets and checks those that it receives. While the ring is full it waits, so that
// nothing is lost.
#include <algorithm>
#include <array>

#include "common/link/packet.h"
#include "common/reader.h"
#include "display/platform/devices.h"
#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/management.h"
#include "kernel/image/patch.h"
#include "kernel/links/link_endpoint.h"
#include "kernel/memory/vm.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "tests/links/exchange.h"
#include "tests/probe.h"

PATCH_RECORD Patch<u32> owns_ring_memory{'TOwn'};
PATCH_RECORD Patch<u32> pause_between{'TPau'};  // pause after each packet, in microseconds

alignas(kPageSize) std::byte shared_memory[kSharedSize];

namespace {
constexpr u32 kInterface = 0x481, kMaxSize = 600;
constexpr KSQ_endpoint_record kTable[] = {{32, 8, 0, "exchange"}, {}};

u32 size_of(u32 number) { return number * 7919 % kMaxSize; }

struct Exchange final : LinkEndpoint {
  using LinkEndpoint::LinkEndpoint;

  LinkMemory owner_ring_memory(u64) override { return {KSQ_vm_virt_to_phys(shared_memory), shared_memory}; }

  void deliver(const RingRecord& record) override {
    PacketReader packets(record.payload);
    const auto packet = packets.next();
    if (!packet || record.interface != kInterface) KSQ_abort("no packet");
    Reader reader(packet->payload);
    const u32 number = reader.read<u32>();
    if (number != expected) KSQ_abort("packet %u instead of %u", number, expected);
    const auto filled = reader.read_bytes(size_of(number));
    const bool is_whole =
        !reader.failed() && !reader.remaining() &&
        std::ranges::all_of(filled, [&](std::byte byte) { return byte == std::byte(number); });
    if (!is_whole) KSQ_abort("packet %u is damaged", number);
    ++expected;
    report(kReceived, number);
  }
  u32 expected = 0;
};

Exchange& exchange() {
  static Exchange owner({.handshake = LinkHandshake::send_ready, .rings = {.reads = 4096, .writes = 8192}});
  static Exchange client({.handshake = LinkHandshake::wait_for_ready});
  return owns_ring_memory.read() ? owner : client;
}

void open_link() {
  KSQ_require(_ksq_dev_control(&KSQ_dev_wrapper_iop_inbox3, KSQ_DEV_INIT));
  KSQ_require(_ksq_dev_control(&KSQ_dev_wrapper_iop_outbox3, KSQ_DEV_INIT));
  u32 route = KSQ_ANY_ROUTE;
  KSQ_require(
      _ksq_mbi_route_create(&route, kTable, &KSQ_dev_wrapper_iop_outbox3, &KSQ_dev_wrapper_iop_inbox3));
  KSQ_require(_ksq_mbi_route_set_started(route, true));
  KSQ_require(_ksq_mbi_route_set_enabled(route, true));
  static KSQ_workloop workloop;
  KSQ_require(KSQ_workloop_create(&workloop, "exchange", nullptr, 4096, 20));
  KSQ_require(exchange().attach(endpoint_handle(route, 32), workloop));
}

void send(u32 number) {
  static std::array<std::byte, kMaxSize> filling;
  std::ranges::fill(filling, std::byte(number));
  const PayloadPart data = std::as_bytes(std::span(&number, 1)),
                    filled = PayloadPart(filling).first(size_of(number));
  for (;;) {
    report(kSends, number);
    const PacketHeaders headers({PacketCategory::report, 1}, data.size() + filled.size(),
                                static_cast<u16>(number), _ksq_timebase_now(), PacketVersion::hub);
    const PayloadPart parts[] = {headers.bytes(), data, filled};
    const RingStatus answer = exchange().send(parts, kInterface);
    if (answer == RingStatus::written) return report(kHasSent, number);
    if (answer != RingStatus::no_space)
      KSQ_abort("packet %u is refused: %u", number, static_cast<u32>(answer));
    report(kHasNoRoom, number);
    KSQ_scheduler_pause(100);
  }
}
}  // namespace

int main() {
  KSQ_require(KSQ_dev_platform.start());
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_require(KSQ_power_enable());
  KSQ_mgmt_wait_for_services();
  open_link();
  while (!exchange().is_open()) KSQ_scheduler_pause(10);
  for (u32 number = 0;; ++number) {
    send(number);
    if (pause_between.read()) KSQ_scheduler_pause(pause_between.read());
  }
}
