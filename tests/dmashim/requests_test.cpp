// needs: images/dmashimfw
// The firmware's answers to valid and invalid requests.
#include <gtest/gtest.h>

#include "tests/dmashim/machine.h"

namespace {
using Answer = std::optional<HostMessage>;
std::string to_text(const Answer& answer) {
  if (!answer) return "none";
  std::ostringstream text;
  text << "endpoint " << answer->endpoint << " tag " << answer->tag << " code " << answer->opcode
       << " parameter " << answer->parameter << " data " << answer->data;
  return text.str();
}

constexpr u32 kSizeInUnits = 1000, kSlots = response_slot_index(kMca0, 5) + 1;

struct Requests : testing::Test, BareMachine {
  Requests() : BareMachine({{kMca, 1}}) {}

  void share_memory() {
    segments = session.memory.allocate(kSizeInUnits * kSegmentUnitSize);
    driver.set(kSegmentListPage, segments, kSizeInUnits);
    driver.set(kResponsePage, session.memory.allocate(kSlots * sizeof(BufferTimestamps)), kSlots);
  }
  template <typename Record>
  void put(u32 unit, const Record& record) {
    std::memcpy(&segments.bytes[unit * kSegmentUnitSize], &record, sizeof record);
  }

  void expect(HostMessage request, const Answer& answer) {
    EXPECT_EQ(to_text(driver.request(request)), to_text(answer)) << "asked " << to_text(request);
  }
  void expect_error(HostMessage request, u32 error, u32 data = 0) {
    expect(request, host_message(request.endpoint, request.tag, kError, error, data));
  }
  void expect_acknowledge(HostMessage request) {
    expect(request, host_message(request.endpoint, request.tag, kAcknowledge, 0, request.opcode));
  }

  host::Buffer segments;
};

TEST_F(Requests, EachEndpointAcceptsItsOwnOpcodes) {
  const struct {
    u32 endpoint;
    std::set<u32> acknowledged, unanswered, others;
  } endpoints[] = {{kControlEndpoint, {kPing}, {}, {kGetValue, kSetParameter}},
                   {kPerfEndpoint, {kResetStatistics, kWriteStatistics}, {}, {kSetParameter}},
                   {kMca0, {kPing}, {kGetValue, kSetParameter}, {5, 6, 7, 8, 9, 10}}};
  for (const auto& [endpoint, acknowledged, unanswered, others] : endpoints)
    for (const u32 opcode : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 14, 15, 16, 17, 101, 255}) {
      const HostMessage request = host_message(endpoint, 7, opcode);
      if (acknowledged.contains(opcode))
        expect_acknowledge(request);
      else if (unanswered.contains(opcode))
        expect(request, {});
      else if (!others.contains(opcode))
        expect_error(request, kUnsupported);
    }
  for (const u32 endpoint : {2, 42, 219, 220, 255}) expect(host_message(endpoint, 7, kPing), {});
}

TEST_F(Requests, ParametersCanBeSetOnlyOnceAndWithinLimits) {
  const auto set = [](u32 parameter, u32 value, u32 endpoint = kControlEndpoint) {
    return host_message(endpoint, 1, kSetParameter, parameter, value);
  };
  expect(host_message(kControlEndpoint, 1, kGetValue), host_message(kControlEndpoint, 1, kValueReply, 0, 9));
  expect_error(host_message(kControlEndpoint, 1, kGetValue, 1), kBadParameter);
  for (const u32 parameter : {0, 3, 10, 13, 14, 17, 25, 38, 255})
    expect_error(set(parameter, 1), kBadParameter);
  for (const u32 parameter : {1, 12, 15}) expect_error(set(parameter, 1, kPerfEndpoint), kBadParameter);

  const u32 page = session.memory.allocate(2 << 20).address / 4096;
  const struct { u32 parameter, most; } limits[] = {{kSegmentListUnitCount, 87381}, {kResponseSlots, 65536}};
  for (const auto& [count, most] : limits) {
    expect_acknowledge(set(count - 1, 0));  // zero leaves the parameter unset
    expect_acknowledge(set(count - 1, page));
    expect_error(set(count - 1, page + 1), kBadParameter);
    expect_error(set(count, most + 1), kBadParameter);
    expect_acknowledge(set(count, most));
    expect_error(set(count, 1), kBadParameter);
  }
  // A size that cannot be mapped is refused; a smaller one is still accepted.
  expect_acknowledge(set(kDumpTextPage, page + 1));
  expect_error(set(kDumpTextSize, ~0u), kBadParameter);
  expect_acknowledge(set(kDumpTextSize, 141 << 20));
  expect_error(set(kMmioMapPage, page), kBadParameter);
}

TEST_F(Requests, AreAcceptedOnlyInTheRightState) {
  const auto request = [](u32 opcode, u32 data = 0) { return host_message(kMca0, 1, opcode, 0, data); };
  const HostMessage configure = request(kConfigure), enqueue = request(kEnqueue, 10);
  for (const u32 opcode : {kEnqueue, kQuery, kPause, kResume})
    expect_error(request(opcode), kWrongState, kStateException);
  expect_error(configure, kNoSegmentList);
  share_memory();
  put(0, kFifo);
  expect_acknowledge(configure);
  expect(request(kQuery), host_message(kMca0, 1, kBufferPositionReply));
  for (const u32 opcode : {kPause, kResume}) expect_error(request(opcode), kWrongState, kStateInactive);

  const host::Buffer memory = session.memory.allocate(4096);
  put(10, BufferDescriptor{.page_count = 1});
  put(10 + BufferDescriptor::kSizeInUnits, PageEntry{memory.address, 4096});
  expect_acknowledge(enqueue);
  expect_error(configure, kWrongState, kStateActive);
  expect_error(request(kResume), kWrongState, kStateActive);
  expect_acknowledge(request(kPause));
  expect_error(request(kPause), kWrongState, kStatePaused);
  expect_acknowledge(request(kResume));
  expect_acknowledge(request(kPause));
  expect_acknowledge(enqueue);
  expect_error(request(kResume), kWrongState, kStateActive);
  expect_acknowledge(request(kStop));
  EXPECT_TRUE(session.run_until([&] { return driver.endpoint(kMca0).is_complete(1); }));
  expect(request(kQuery), host_message(kMca0, 1, kBufferPositionReply));
}

TEST_F(Requests, InvalidFifoAndBufferDescriptionsAreRefused) {
  share_memory();
  const auto configure = [&](u32 unit, const FifoConfiguration& configuration) {
    if (unit < kSizeInUnits) put(unit, configuration);
    return host_message(kMca0, 1, kConfigure, 0, unit);
  };
  constexpr u32 kMemory = soc::Shim::kFifoMemorySize;
  for (const u32 unit : {kSizeInUnits - 1, kSizeInUnits, ~0u})
    expect_error(configure(unit, kFifo), kBadParameter);
  const struct {
    u32 size, trigger, limit;
  } bad[] = {{0, 0, 0},   {64, 16, 0},  {64, 65, 8}, {64, 16, 65},           {62, 16, 8},
             {0, 16, 16}, {~0u, 16, 8}, {~3u, 1, 1}, {kMemory + 4, 64, 128}, {0x8000, 64, 128}};
  for (const auto& [size, trigger, limit] : bad)
    expect_error(
        configure(0, {.address = 0, .size = size, .trigger = trigger, .limit = limit, .reserved = 0}),
        kBadParameter);
  expect_acknowledge(
      configure(kSizeInUnits - 2, {.address = 0, .size = 256, .trigger = 256, .limit = 256, .reserved = 0}));
  expect_error(configure(0, {.address = 0, .size = 128, .trigger = 64, .limit = 64, .reserved = 0}),
               kBadParameter);

  const auto enqueue = [&](u32 tag, u32 unit, u32 page_count, u8 flags = 0) {
    if (unit < kSizeInUnits) put(unit, BufferDescriptor{.flags = flags, .page_count = page_count});
    return host_message(kMca0, tag, kEnqueue, 0, unit);
  };
  expect_error(enqueue(0, 0, 1), kMissingTag);
  for (const auto& request : {enqueue(6, 0, 1), enqueue(33, 0, 1), enqueue(255, 0, 1),
                              enqueue(1, kSizeInUnits - 5, 1), enqueue(1, ~0u, 1)})
    expect_error(request, kBadParameter);
  expect_error(enqueue(1, 0, 0), kBadParameter);
  expect_error(enqueue(1, 0, kSizeInUnits - 5), kBadParameter);
  expect_error(enqueue(1, 0, ~0u), kBadParameter);
  expect_error(enqueue(1, 0, 1, BufferDescriptor::kNoMappingFlag), kBadParameter);
  expect_acknowledge(enqueue(5, kSizeInUnits - 7, 1));  // the only page entry is 0: a page may be empty
  EXPECT_TRUE(session.run_until([&] { return driver.endpoint(kMca0).is_complete(5); }));
}

// The first transfers need these settings, so they must not wait for the next sleep, after which they are restored.
TEST(FabricSettings, AreAppliedEvenIfTheHostSendsThemBeforeTheFabricsAddress) {
  host::ShimMachine machine;
  machine.session.boot();
  const host::Buffer memory = machine.session.memory.allocate(sizeof(RegisterTunable));
  memory.at<RegisterTunable>() = {.offset = 0x40, .width = 4, .mask = 0xFF, .value = 0x5A};
  machine.driver.set(kFabricTunablesPage, memory, sizeof(RegisterTunable));
  machine.driver.send_configuration(host::ShimDriver::create_configuration({}));
  EXPECT_EQ(machine.board.fabric.get(0x40), 0x5Au);
}
}  // namespace
