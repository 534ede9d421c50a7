// image: APPLICATION sense/platform/dock
// Transfers data with the device drivers that several images share; the test selects the device.
#include <cstring>

#include "kernel/drivers/peripherals/dev_command_bus.h"
#include "kernel/drivers/peripherals/dev_dma.h"
#include "kernel/drivers/peripherals/dev_shim.h"
#include "kernel/drivers/peripherals/dev_uart.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"
#include "kernel/platform/platform.h"
#include "sense/platform/dock/dock_fifo.h"
#include "tests/probe.h"
#include "tests/transfers/words.h"

namespace {
constinit CommandBus command_bus({kCommandBus, 0x1000}, {.line = kCommandBusInterrupt, .time_limit = 25'000});
constinit Uart uart({kUart, 0x1000}, {.line = kUartLine});
constinit DmaController dma({kDma, 0x1000}, kDmaLine, 4);
constinit DmaShim shim({kShim, 0x2000}, 7, {kShimRequestLine, kShimDoneLine, kShimUnavailableLine});
constexpr RegisterWindow kChannel{kShim + 0x4000 * kShimChannel, 0x4000};
constinit DmaShimChannel to_line(
    kChannel, shim,
    {.number = kShimChannel, .direction = ShimDirection::transmit, .fifo_size = 64, .threshold = 64});
constinit DmaShimChannel from_line(kChannel, shim,
                                   {.number = kShimChannel, .fifo_size = 64, .threshold = 32});
constinit DockChannel dock_channel({kDockChannel, 0x1'4000}, kDockInterrupt, 2);
constinit DockFifo dock_fifo({kDockFifo, 0x1'0000}, 0);

template <typename Action>
void run(Action action) {
  report(kBegin);
  const KSQ_status status = action();
  report(kStatus, status);
}
void report_bytes(const u8* bytes, u32 count) {
  for (u32 i = 0; i < count; ++i) report(kData, bytes[i]);
}

void use_command_bus() {
  KSQ_require(command_bus.start());
  u8 data[8]{0x12, 0x34};
  run([&] { return command_bus.writeBytes(kChip, kRegister, data, 2); });
  run([&] { return command_bus.readWithCommand(kChip, kRegister, data, 4); });
  report_bytes(data, 4);
  run([&] { return command_bus.quickCommand(kChip + 1, 0); });
  run([&] { return command_bus.quickCommand(kChip, 0); });
}

_ksq_semaphore something;
void wake(void*) { ignore(KSQ_semaphore_signal(&something)); }

void echo_on_uart() {
  KSQ_require(uart.start());
  KSQ_require(uart.setBaudRate(kUartRate));
  KSQ_require(uart.setReceiveCallback(wake, nullptr));
  for (;;) {
    ignore(KSQ_semaphore_wait(&something));
    u8 bytes[16];
    report(kBegin);
    const u32 count = uart.read(bytes);
    for (u32 i = 0; i < count; ++i) uart.writeByte(true, bytes[i]);
    report(kStatus, count);
  }
}

void copy_with_dma() {
  alignas(64) static u8 source[kDmaSize], copy[kDmaSize];
  for (u32 i = 0; i < kDmaSize; ++i) source[i] = static_cast<u8>(i * 7);
  KSQ_require(dma.start());
  dma.enable(true);
  u32 channel = 7;
  KSQ_require(dma.allocate(&channel));
  report(kData, channel);
  KSQ_require(dma.set_completion(
      channel,
      [](void*) {
        ignore(dma.finish(0, false));
        wake(nullptr);
      },
      nullptr));
  KSQ_cache_clean(source, kDmaSize);
  KSQ_cache_clean_invalidate(copy, kDmaSize);
  const u64 from = KSQ_vm_virt_to_phys(source), to = KSQ_vm_virt_to_phys(copy);
  const DmaSegment segments[]{{from, to, 1000}, {from + 1000, to + 1000, kDmaSize - 1000}};
  run([&] {
    const KSQ_status status = dma.load(channel, segments, 2);
    return status ? status : dma.start_channel(channel);
  });
  run([] { return KSQ_semaphore_wait(&something); });
  KSQ_dcache_invalidate(copy, kDmaSize);
  report(kData, std::memcmp(source, copy, kDmaSize) == 0);
}

// Sends all bytes that the UART receives back to the sender.
void echo_through_shim() {
  KSQ_require(uart.start());
  KSQ_require(uart.setBaudRate(kUartRate));
  KSQ_require(uart.control(KSQ_UART_RECEIVE_REQUESTS, 1, nullptr));
  KSQ_require(uart.control(KSQ_UART_TRANSMIT_REQUESTS, 1, nullptr));
  KSQ_require(shim.start());
  KSQ_require(to_line.start());
  KSQ_require(from_line.start());
  to_line.enable(nullptr, nullptr);
  from_line.enable(wake, nullptr);
  for (;;) {
    ignore(KSQ_semaphore_wait(&something));
    u8 bytes[64];
    report(kBegin);
    const u32 count = from_line.read(bytes);
    to_line.write({bytes, count});
    report(kStatus, count);
  }
}

void echo_on_dock() {
  KSQ_require(dock_channel.start());
  KSQ_require(dock_fifo.start(&dock_channel));
  report(kData, dock_fifo.max_transfer_size());
  for (;;) {
    static u8 bytes[kDockSize];
    u32 size = kDockSize;
    report(kBegin);
    KSQ_require(dock_fifo.transfer_with_timeout(1, bytes, &size, DockFifo::kForever));
    KSQ_require(dock_fifo.transfer_with_timeout(2, bytes, &size, DockFifo::kForever));
    report(kStatus, size);
  }
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  switch (scenario<Scenario>()) {
    case Scenario::command_bus: use_command_bus(); break;
    case Scenario::uart: echo_on_uart(); break;
    case Scenario::dma: copy_with_dma(); break;
    case Scenario::shim: echo_through_shim(); break;
    case Scenario::dock: echo_on_dock(); break;
  }
  for (;;) asm volatile("wfi");
}
