// image: dispfw/devices.cpp
// Reads a temperature sensor twice a second, through a sequencer and its I2C bus.
#include <iterator>

#include "chip/hub.h"
#include "common/two_wire_word.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/scm/program.h"
#include "kernel/drivers/scm/two_wire_interface.h"
#include "kernel/platform/platform.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "tests/buses/words.h"
#include "tests/probe.h"

namespace {
using namespace chip;

constexpr u32 kSequencer = 4, kChannel = 2, kChip = 0x4A;
constexpr u32 kResultRegister = 0, kConfiguration = 1, kIdentityRegister = 15;
constexpr u32 kOneShot = 0xC00, kReady = 1 << 13;
constexpr s64 kLimit = 50'000, kPeriod = 500'000;  // microseconds

TwoWireInterface bus{{serial_interface_address(kSequencer), 0x1000}, serial_interface_interrupt(kSequencer)};
Sequencer scm{{sequencer(kSequencer), 0x1000},
              {.parent = &bus,
               .mode = Sequencer::kNotifiesParent,
               .done_line = sequencer_interrupt(kSequencer),
               .threshold_line = sequencer_interrupt(kSequencer) + 1,
               .error_line = sequencer_interrupt(kSequencer) + 2}};

_ksq_semaphore finished;
volatile bool has_failed;

template <bool failed>
void finish(Sequencer*, u32, void*) {
  has_failed = failed;
  ignore(KSQ_semaphore_signal(&finished));
}

KSQ_status transfer() {
  report(kStart);
  if (const KSQ_status status = _ksq_scm_arm_interrupt(&scm, kChannel, KSQ_SCM_DONE)) return status;
  if (const KSQ_status status = _ksq_scm_run(&scm, kChannel)) return status;
  const KSQ_status status = KSQ_semaphore_wait_timeout(&finished, kLimit);
  return KSQ_ST_IS_ERROR(status) ? status : has_failed ? KSQ_ST_NOT_FOUND : KSQ_ST_OK;
}

u16 address(bool reading) {
  TwoWireWord word{kChip << 1 | reading};
  word.start = 1;
  return static_cast<u16>(word.word);
}
u16 last(u32 byte, bool read = false) {
  TwoWireWord word{byte & 0xFF};
  word.stop = 1;
  word.read = read;
  return static_cast<u16>(word.word);
}

u32 read_chip(u32 number) {
  const u16 words[] = {address(false), static_cast<u16>(number), address(true), last(2, true)};
  KSQ_status status = _ksq_scm_load_sequence(&scm, kChannel, words, std::size(words), 16, 2, true);
  if (status == KSQ_ST_OK) status = transfer();
  u32 value = 0;
  if (status == KSQ_ST_OK) {
    for (const u32 byte : scm_next_result(&scm, kChannel)) value = value << 8 | byte;
    ignore(_ksq_scm_result_consume(&scm, kChannel, 1));
    report(kResult, value);
  }
  report(kStatus, status);
  return value;
}

void write_chip(u32 number, u32 value) {
  const u16 words[] = {address(false), static_cast<u16>(number), static_cast<u16>(value >> 8), last(value)};
  KSQ_status status = _ksq_scm_load_sequence(&scm, kChannel, words, std::size(words), 16, 0, false);
  if (status == KSQ_ST_OK) status = transfer();
  report(kStatus, status);
}

void prepare_channel() {
  const scm_channel_config config{};
  KSQ_require(_ksq_scm_configure_channel(&scm, kChannel, &config));
  KSQ_require(_ksq_scm_attach_handler(&scm, kChannel, KSQ_SCM_DONE, 0, finish<false>, nullptr));
  KSQ_require(_ksq_scm_attach_handler(&scm, kChannel, KSQ_SCM_ABORT, 0, finish<true>, nullptr));
  KSQ_require(_ksq_scm_enable_channel(&scm, kChannel, true));
}

[[noreturn]] void measure() {
  for (;;) {
    write_chip(kConfiguration, kOneShot);
    KSQ_scheduler_pause(kPeriod);
    if (read_chip(kConfiguration) & kReady) report(kTemperature, read_chip(kResultRegister));
    if (has_failed) ignore(_ksq_scm_enable_channel(&scm, kChannel, true));
  }
}
}  // namespace

int main() {
  KSQ_require(KSQ_dev_platform.start());
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_require(_ksq_dev_control(&bus, KSQ_DEV_INIT));
  KSQ_require(_ksq_dev_control(&scm, KSQ_DEV_INIT));
  prepare_channel();
  report(kIdentity, read_chip(kIdentityRegister));
  measure();
}
