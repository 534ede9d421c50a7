#include "hub/audio/drivers/krov/data_control.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/krov/firmware.h"
#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"

IoStatus krov::load(Bytes, u64) { return IoStatus::ok; }

namespace {
constexpr u32 kThere = 6, kBack = 7;  // numbers of the FIFOs to the audio processor and back
constexpr u32 kPortCount = 0xF0'1000, kDma = 0x348;

u32 memory(u32 offset) { return registers[{AudioRegisterWindow::krov_memory, offset}]; }
u32 dma(u32 number) { return registers[{AudioRegisterWindow::krov_wrapper, kDma + 4 * number}]; }

TEST(KrovDataControl, EnablesTheSendingAndReceivingPathsTogether) {
  const krov::DataPath paths[] = {{&mca::processor_fifos[kThere].sender,
                                   &krov::dma_senders[kThere],
                                   &krov::control_ports[0],
                                   {2, 16, 0, false},
                                   2},
                                  {&mca::processor_fifos[kBack].receiver,
                                   &krov::dma_receivers[kBack],
                                   &krov::control_ports[2],
                                   {4, 0, 0, false},
                                   8}};
  krov::DataPathControl control(paths);
  ASSERT_EQ(krov::core.enable(true), IoStatus::ok);
  ASSERT_EQ(krov::core.setMaxHeapSize(1), IoStatus::ok);
  ASSERT_EQ(krov::core.loadFirmware(std::array<std::byte, 1>{}), IoStatus::ok);

  ASSERT_EQ(control.powerEnable(true), IoStatus::ok);
  EXPECT_EQ(control.powerEnable(true), IoStatus::ok) << "it has it";
  ASSERT_EQ(control.configure(), IoStatus::ok);
  ASSERT_EQ(control.enable(true), IoStatus::ok);
  EXPECT_EQ(dma(kThere), 0x41u << 16);
  EXPECT_EQ(dma(kBack), 0x47u);
  EXPECT_TRUE(memory(kPortCount + 8 * 99) & memory(kPortCount + 8 * 97) & 1);

  stuck = 0x4000 * kThere + 4;  // the FIFO does not flush
  EXPECT_EQ(control.enable(false), IoStatus::timed_out);
  EXPECT_EQ(dma(kThere) | dma(kBack) | memory(kPortCount + 8 * 99) | memory(kPortCount + 8 * 97), 0u);
  EXPECT_TRUE(control.is_configured()) << "until it is empty";
  stuck = 0;
  EXPECT_EQ(control.enable(false), IoStatus::ok);
  EXPECT_FALSE(control.is_configured());
  EXPECT_EQ(control.powerEnable(false), IoStatus::ok);
  EXPECT_EQ(krov::core.enable(false), IoStatus::ok);
  EXPECT_FALSE(clock_block(ClockBlockId::krov_clock).isEnabled() ||
               clock_block(ClockBlockId::ashm).isEnabled());
}
}  // namespace
