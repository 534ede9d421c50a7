// A faulty coprocessor may send any word and write anything to shared memory. The host's drivers must stay within their
// buffers.
#include <gtest/gtest.h>

#include <random>

#include "host/crashlog_endpoint.h"
#include "host/describe.h"
#include "host/fake_coprocessor.h"
#include "host/ioreport.h"
#include "host/kdebug.h"
#include "host/management.h"
#include "host/syslog.h"

namespace {
TEST(HostDrivers, SurviveRandomWordsAndMemory) {
  host::FakeCoprocessor coprocessor(1 << 16);
  host::ManagementProtocol management(coprocessor.mailbox[0]);
  host::CrashLogEndpoint crash_logs(coprocessor.mailbox, coprocessor.memory);
  host::Syslog syslog(coprocessor.mailbox[2], coprocessor.core, coprocessor.memory);
  host::Kdebug kdebug(coprocessor.mailbox[3], coprocessor.memory);
  host::IoReports io_reports(coprocessor.mailbox[4], coprocessor.memory);
  kdebug.start();

  // The fixed seed repeats the same sequence in each run, so a failure can be reproduced.
  std::mt19937_64 random(1);
  const auto memory = coprocessor.memory.at(chip::kHostRamAddress, 16 << 20).bytes;
  for (int round = 0; round < 20'000; ++round) {
    // ANDing two random words leaves about a quarter of the bits set, so zero fields are more
    // frequent than in plain noise.
    if (round % 1000 == 0)
      for (std::size_t i = 0; i < 1 << 20; i += 8) reinterpret_cast<u64&>(memory[i]) = random() & random();
    u64 word = random() >> random() % 40;
    // Puts an address from the first 32 MiB of the host's RAM into the low 44 bits, where random
    // bits would rarely form one.
    if (round % 4 == 0) word = (word & ~0xFFF'FFFF'FFFFull) | (chip::kHostRamAddress + random() % (32 << 20));
    // Leaves only bits 52 to 55 and the low 12 bits, so all other fields are zero.
    if (round % 4 == 1) word &= 0x00F0'0000'0000'0FFF;
    const u32 endpoint = random() % 7;
    EXPECT_FALSE(host::describe(round % 2, endpoint, word).empty());
    coprocessor.send_word(endpoint, word);
  }
  // Fails if the syslog driver merely ignored the noise.
  EXPECT_GT(syslog.lines.size(), 1000u);
}
}  // namespace
