// needs: images/dispfw
// All calls that the host's driver can make to the framebuffer, in any order.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "display/protocol/registry_calls.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/display/panel_driver.h"
#include "host/text.h"

namespace {
struct HostCall {
  u32 selector;
  std::size_t input, output;
};
constexpr HostCall kCalls[] = {
#define HOST_CALL(selector, target, operation, ...) \
  {selector, host_calls::operation.kInputSize, host_calls::operation.kOutputSize},
#define GATED_CALL HOST_CALL
#define GET_CALL HOST_CALL
#define SET_CALL HOST_CALL
#define OVERLOADED_CALL HOST_CALL
#define ALIAS_CALL(selector, operation) HOST_CALL(selector, , operation, )
#define FIXED_RESULT_CALL(selector, signature, ...) \
  {selector, Call<selector, signature>::kInputSize, Call<selector, signature>::kOutputSize},
#include "display/protocol/host_calls.inc"
};

struct HostCalls : testing::Test {
  HostCalls() {
    machine.session.boot();
    driver.connect();
  }

  std::vector<u8> transmit(u32 selector, std::vector<u8> input) {
    const auto found = std::ranges::find(kCalls, selector, &HostCall::selector);
    input.resize(found->input);
    std::vector<u8> output(found->output);
    link.send_call(selector, input, output);
    return output;
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  host::DisplayLink& link = driver.link;
  std::mt19937 random{1};
};

TEST_F(HostCalls, ReturnDisplaySizesAndPreviouslySetValues) {
  u32 width = 0, height = 0;
  link.call(host_calls::get_max_source_size, &width, &height);
  EXPECT_EQ(std::pair(width, height), std::pair(576u, 4096u));
  link.call(host_calls::get_max_source_size, nullptr, &height);
  link.call(host_calls::set_active_size, 100, 200);
  link.call(host_calls::get_active_size, &width, &height);
  EXPECT_EQ(std::pair(width, height), std::pair(100u, 200u));
  link.call(host_calls::timing_active_size, &width, &height);
  EXPECT_EQ(std::pair(width, height), std::pair(396u, 484u));

  link.call(host_calls::store_remaining_frame_time, 0.25);
  EXPECT_EQ(link.call(host_calls::host_frame_time_percentage), 75u);
  link.call(host_calls::store_remaining_frame_time, -1e300);
  EXPECT_EQ(link.call(host_calls::host_frame_time_percentage), ~0u);

  link.answer(driver_calls::get_scale_divisor, [](Out<u32> divisor) {
    *divisor.to = 3;
    return CallStatus();
  });
  ScaledSize size;
  EXPECT_EQ(link.call(host_calls::get_scaled_size, &size), CallStatus());
  EXPECT_EQ(size, (ScaledSize{484 / 3.f, 132}));
  link.answer(driver_calls::get_scale_divisor, [](Out<u32> divisor) {
    *divisor.to = 0;
    return CallStatus();
  });
  EXPECT_EQ(link.call(host_calls::get_scaled_size, &size), CallStatus(GXV_NOT_FOUND));

  constexpr std::array<u64, 4> kHalfAgain{0x18000};
  constexpr u32 kEdrScale = 6;
  EXPECT_EQ(link.call(host_calls::set_parameters, kEdrScale, kHalfAgain, 1), CallStatus());
  EXPECT_EQ(link.call(host_calls::set_parameters, kEdrScale, kHalfAgain, 5), CallStatus(GXV_INVALID));
}

TEST_F(HostCalls, PublishValuesInTheHostsRegistry) {
  EXPECT_EQ(std::pair(driver.numbers.at("bics_mode"), driver.numbers.at("GXVBICSType")), std::pair(0u, 1u));
  EXPECT_TRUE(link.call(host_calls::setDisplayRefreshProperties));
  const auto& refresh = driver.registry.shown["GXVDisplayRefresh"];
  EXPECT_EQ(refresh["displayMinRefreshInterval"].number, 0x444'4444u);
  EXPECT_EQ(refresh["displayMaxRefreshInterval"].number, 0xAAA'AAAAu);
  EXPECT_EQ(refresh["displayMinRefreshIntervalMachTime"].number, 399'999u);  // in ticks of 24 MHz
  EXPECT_EQ(refresh["displayMaxRefreshIntervalMachTime"].number, 999'999u);

  driver.registry.numbers[{kPowerUnitServiceCode, "Temperature"}] = 2500;
  u32 questions = 0;
  link.answer(driver_calls::has_power_unit_service, [&] {
    ++questions;
    return true;
  });
  EXPECT_TRUE(link.call(host_calls::update_display_temperature));
  EXPECT_EQ(questions, 1u);
  EXPECT_EQ(link.call(host_calls::refresh_temperature_services), CallStatus());
  EXPECT_EQ(driver.numbers["InitialPanelTemperature"], 25u << 16);
  EXPECT_EQ(link.call(host_calls::refresh_brightness_service), CallStatus());
  link.answer(driver_calls::has_power_unit_service, [] { return false; });
  EXPECT_FALSE(link.call(host_calls::update_display_temperature));
}

TEST_F(HostCalls, ChangeTheDisplaysBrightnessAndCompensations) {
  constexpr u32 kTemperatures = 0, kBrightness = 1, kTemperatureCompensation = 15, kStatistics = 16,
                kCompensations = 100, kBrightnessProperty = 15, kCompensationProperty = 20;
  const auto set = [&](u32 id, const std::array<u64, 4>& values, u32 count) {
    return link.call(host_calls::set_parameters, id, values, count);
  };
  const auto degrees = [](int value) { return static_cast<u32>(value * 65536); };
  EXPECT_EQ(set(kTemperatures, {degrees(-1), degrees(-3), degrees(-1), degrees(-3)}, 4), CallStatus());
  EXPECT_EQ(set(kBrightness, {degrees(100)}, 1), CallStatus());
  EXPECT_EQ(link.call(host_calls::get_fixed_point, kBrightnessProperty), degrees(100));

  driver.numbers["underrun"] = driver.numbers["Time"] = 7;
  EXPECT_EQ(set(kStatistics, {0}, 1), CallStatus());
  EXPECT_EQ(set(kStatistics, {3}, 1), CallStatus(GXV_OUT_OF_RANGE));
  EXPECT_EQ(std::pair(driver.numbers["underrun"], driver.numbers["Time"]), std::pair(0u, 7u));

  const u64 temperature = u64{4} << 32, nobodys = u64{77} << 32;
  EXPECT_TRUE(link.call(host_calls::get_boolean, kCompensationProperty));
  EXPECT_EQ(set(kCompensations, {temperature, nobodys, temperature | 1}, 3), CallStatus(GXV_UNSUPPORTED));
  EXPECT_FALSE(link.call(host_calls::get_boolean, kCompensationProperty));
  EXPECT_EQ(set(kTemperatureCompensation, {1}, 1),
            CallStatus(GXV_UNSUPPORTED));  // the pipe has no temperature compensation that could be disabled
}

// The call 'A301' reports that the host has completed a function for the firmware. Some hosts send the function's
// result with 32 bits, others with 64.
TEST_F(HostCalls, HostCanReturnResultsOf32Or64BitsToTheFirmware) {
  for (const std::size_t size : {16, 20}) {
    const std::vector<u8> record(size);
    link.send_call('A301', record, {});
    EXPECT_EQ(link.call(host_calls::display_width), 396u);
  }
}

// A driver that opens the link again provides new memory. The firmware cannot use it, because its own data is still in
// the memory of the first driver. So it does not answer, and the host has to restart the coprocessor.
TEST_F(HostCalls, FirmwareDoesNotAnswerADriverThatReconnectsWithNewMemory) {
  std::vector<u64> answers;
  host::Endpoint& endpoint = machine.session.mailbox[55];
  endpoint.on_message([&](u64 word) { answers.push_back(word); });
  const host::Buffer memory = machine.session.memory.allocate(0xC0000);
  endpoint.send(memory.address << 16 | 0x40);
  endpoint.send(0x40'0001);
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(answers, std::vector<u64>());
}

TEST(PropertyChanges, ReachADriverThatStartsLater) {
  host::DisplayMachine machine;
  machine.boot();
  constexpr u32 kChanged[] = {63, 15, 20, 63};
  u32 value = 0;
  for (const u32 id : kChanged)
    machine.boot_loader.send(kBootSetProperty, bytes_of(BootProperty{.id = id, .value = ++value}));
  std::multimap<u32, u32> reported;
  machine.driver.link.answer(driver_calls::property_changed,
                             [&](u32 id, u32 new_value) { reported.emplace(id, new_value); });
  machine.driver.connect();
  std::erase_if(reported, [&](const auto& each) { return !std::ranges::count(kChanged, each.first); });
  EXPECT_EQ(reported, (std::multimap<u32, u32>{{15, 2}, {20, 1}, {63, 4}}));
}

// The firmware notifies the host of every change of a property, including the host's own changes.
TEST_F(HostCalls, ChangesOfAllPropertiesAreReportedToTheHost) {
  using Type = GXV::RuntimePropertyType;
  driver.registry.set_frame_timing();
  EXPECT_TRUE(link.call(host_calls::late_init_tarmac));
  for (const auto& [id, reported] : driver.properties) {
    const Type type = GXV::getRuntimePropertyType(static_cast<GXV::RuntimeProperty>(id));
    const u32 value = type == Type::boolean  ? link.call(host_calls::get_boolean, id)
                      : type == Type::uint32 ? link.call(host_calls::get_uint32, id)
                                             : link.call(host_calls::get_fixed_point, id);
    EXPECT_EQ(reported, value) << id;
  }
}

TEST_F(HostCalls, ReadTheFramePeriodOfTheDisplaysController) {
  driver.registry.set_frame_timing();
  EXPECT_TRUE(link.call(host_calls::late_init_tarmac));
  FrameTiming timing{};
  EXPECT_TRUE(link.call(host_calls::fill_frame_periods, &timing));
  EXPECT_EQ(timing, (FrameTiming{(u64{16'666} << 32) / 1'000'000, host::DisplayRegistry::kFramePeriod}));
}

TEST_F(HostCalls, RequestsForPipeBlockDataAppearInTheEventTrace) {
  constexpr u32 kNobodys = 77;
  machine.session.kdebug.start();
  machine.session.run_for(soc::kMillisecond);
  PipeBlockRecord record{};
  EXPECT_EQ(link.call(host_calls::get_traced_block, 0, kNobodys, 0, BlockHeader{}, 0, 0, record),
            CallStatus(GXV_UNSUPPORTED));
  machine.session.kdebug.request_new_events();
  machine.session.run_for(soc::kMillisecond);
  const auto& events = machine.session.kdebug.events;
  const auto begin = std::ranges::find(events, 0x3180'0201u, &KdebugEvent::id);
  ASSERT_NE(begin, events.end());
  EXPECT_EQ(begin->arguments[0], kNobodys);
  EXPECT_NE(std::find_if(begin, events.end(), [](const auto& event) { return event.id == 0x3180'0202; }),
            events.end());
}

TEST(Display, RecordsItsIdleStateInTheEventTrace) {
  constexpr u64 kNothingIsKept = 5;
  host::DisplayMachine machine;
  machine.session.boot();
  machine.session.kdebug.start();
  machine.driver.connect();
  machine.session.kdebug.request_new_events();
  machine.session.run_for(soc::kMillisecond);
  std::vector<u64> states;
  for (const KdebugEvent& event : machine.session.kdebug.events)
    if (event.id == 0x3180'0150) states.push_back(event.arguments[0]);
  EXPECT_EQ(states, std::vector{kNothingIsKept});
}

// The firmware asks the host for access to the platform function "lcd_enable". The host reports later whether the
// function is available.
TEST_F(HostCalls, FirmwareReleasesHostFunctionsThatItNoLongerUses) {
  constexpr u32 kBinding = 5;
  std::vector<u32> released;
  link.answer(driver_calls::bind_function, [](u32, const HostRegistryKey& name, u32, u32) {
    return std::string_view(name.data()) == "function-lcd_enable" ? kBinding : 0;
  });
  link.answer(driver_calls::release_function, [&](u32 handle) { return released.push_back(handle), 0u; });
  for (const bool is_bound : {true, false}) {
    EXPECT_TRUE(link.call(host_calls::start_tarmac_gated));
    link.call(host_calls::allocate_record_callback, kBinding, is_bound, u32{'LCDf'});
  }
  // The second binding, which was to replace the first one, has failed. The firmware has released both.
  EXPECT_EQ(released, (std::vector{kBinding, kBinding}));
}

TEST_F(HostCalls, FirmwareSendsTheFramebuffersStateOnRequest) {
  constexpr u64 kArgument = 0x1234'5678'9ABC;
  const host::Surface surface = driver.allocate(64, 32);
  machine.session.run_for(soc::kSecond / 10);  // until the firmware has shown its own first frames
  const u32 shown = driver.show({{surface}});
  driver.wait(shown);
  EXPECT_EQ(link.state().last_swap, shown);
  EXPECT_TRUE(link.state().has_timings);
  const u32 started = driver.start_swap();
  std::optional<host::Property> state;
  link.answer(driver_calls::debug_information, [&](u64 argument, u64 address, u32 length, bool has_failed) {
    EXPECT_EQ(argument, kArgument);
    EXPECT_FALSE(has_failed);
    state = host::read_property(machine.session.memory.at(address, length).bytes);
    return true;
  });
  for (int i = 0; i < 2; ++i) {
    state.reset();
    EXPECT_TRUE(link.call(host_calls::writeDebugInfo, kArgument));
    ASSERT_TRUE(state);
  }
  EXPECT_EQ((*state)["Global"]["width"].number, 396u);
  EXPECT_EQ((*state)["Current Display"]["layer0"]["src_buffer_Id"].number, surface.description.id);
  EXPECT_EQ((*state)["Temp Queue"].members.at(0)["swapId"].number, started);
  const auto& last = (*state)["Last Swaps Dictionary"]["Last Swaps Array"].members.at(1);
  EXPECT_EQ(last["Last Swap Layers Array"].members.at(0)["Last Swap Layer Height"].number, 32u);
  EXPECT_GT(last["Last Swap Written Registers"].number, 10u);
  EXPECT_GT((*state)["Last Swaps Dictionary"]["Average Written Registers"].number, 0u);

  driver.switch_power(false);
  EXPECT_FALSE(link.state().has_timings);
  driver.enable(false);
  EXPECT_FALSE(link.call(host_calls::writeDebugInfo, kArgument));
}

// The host requests a description of the framebuffer with writeDebugInfo. Creating it requires the framebuffer's gate
// (its lock). While the firmware waits for the host to handle a frame report, it already holds the gate.
TEST_F(HostCalls, CanRequestFramebufferDebugInformationDuringAFrameReport) {
  link.answer(driver_calls::debug_information, [](u64, u64, u32, bool) { return true; });
  std::vector<bool> answers;
  link.answer(driver_calls::swap_done, [&](const SwapCompletion& done) {
    answers.push_back(link.call(host_calls::writeDebugInfo, 1));
    driver.complete(done.swap_id, done.is_shown);
  });
  driver.wait(driver.show({}, 1));
  EXPECT_EQ(answers, std::vector{true});
}

// With these conditions, wait_for_swap only returns the state of the display's power. So the answers are the same while
// the host handles a report, although it must not wait for a swap then.
TEST_F(HostCalls, ReturnWhetherTheDisplayHasPower) {
  const auto wait_for = [&](u32 condition) {
    return link.call(host_calls::wait_for_swap, false, 0, condition, 0);
  };
  const auto check_answers = [&](u32 state, u32 other_state) {
    EXPECT_EQ(wait_for(state), CallStatus());
    EXPECT_EQ(wait_for(other_state), CallStatus(GXV_INVALID));
    EXPECT_EQ(wait_for(other_state | kDoNotWait), CallStatus(GXV_BUSY));
  };
  u32 reports = 0;
  link.answer(driver_calls::swap_done, [&](const SwapCompletion& done) {
    ++reports;
    check_answers(kPowerIsOn, kPowerIsOff);
    driver.complete(done.swap_id, done.is_shown);
  });
  driver.wait(driver.show({}, 1));
  EXPECT_EQ(reports, 1u);
  driver.switch_power(false);
  check_answers(kPowerIsOff, kPowerIsOn);
}

TEST_F(HostCalls, WaitForASwapWithoutATimeLimit) {
  driver.wait(driver.show({}, 1));
  const u32 swap = driver.show({}, 2);  // displayed with the panel's next refresh, 16 ms later
  EXPECT_EQ(link.call(host_calls::wait_for_swap, false, swap, kUntilEnded, 1), CallStatus());
}

// While the host handles the debug information that it has requested, it may request more, or make another call that
// needs the framebuffer's gate.
TEST_F(HostCalls, CanBeMadeWhileTheHostHandlesDebugInformation) {
  u32 descriptions = 0, height = 0;
  std::vector<u64> addresses;
  link.answer(driver_calls::debug_information, [&](u64, u64 address, u32, bool) {
    addresses.push_back(address);
    if (++descriptions == 1) EXPECT_TRUE(link.call(host_calls::writeDebugInfo, 2));
    height = link.call(host_calls::find_display_height);
    return true;
  });
  EXPECT_TRUE(link.call(host_calls::writeDebugInfo, 1));
  ASSERT_EQ(descriptions, 2u);
  EXPECT_NE(addresses[0], addresses[1]) << "the host still reads the first one";

  link.answer(driver_calls::swap_done, [&](const SwapCompletion& done) {
    height = 0;
    EXPECT_TRUE(link.call(host_calls::writeDebugInfo, 3));
    driver.complete(done.swap_id, done.is_shown);
  });
  driver.wait(driver.show({}, 1));
  EXPECT_EQ(height, 484u);
}

// The firmware needs a surface from the submission of its swap until another swap has replaced the surface.
TEST_F(HostCalls, ReportASurfaceAsReleasableAfterItWasReplaced) {
  const host::Surface first = driver.allocate(64, 64), second = driver.allocate(64, 64);
  const auto is_releasable = [&](const host::Surface& surface) {
    bool answer = false;
    EXPECT_EQ(link.call(host_calls::is_surface_releasable, surface.description.id, &answer), CallStatus());
    return answer;
  };
  EXPECT_TRUE(is_releasable(first));
  const u32 id = driver.show({{first}});
  while (!driver.completions.contains(id)) {
    EXPECT_FALSE(is_releasable(first));
    machine.session.run_for(soc::kMillisecond);
  }
  EXPECT_NE(driver.submit(driver.start_swap(), {{.surface = second, .source = {0, 0, 65, 64}}}),
            CallStatus());
  EXPECT_FALSE(is_releasable(first)) << "what is refused takes nobody's place";
  const u32 next = driver.show({{second}});
  while (!driver.completions.contains(next)) {
    EXPECT_TRUE(is_releasable(first)) << "something else takes its place";
    EXPECT_FALSE(is_releasable(second));
    machine.session.run_for(soc::kMillisecond);
  }
  EXPECT_TRUE(is_releasable(first));

  driver.wait(driver.show({{first}, {}, {first}}));
  driver.show({{}, {}, {.surface = second, .is_ready = false}});
  EXPECT_FALSE(is_releasable(first)) << "the other layer will still show it";
  driver.show({{second}});
  EXPECT_TRUE(is_releasable(first));
}

TEST_F(HostCalls, SwapsAreCountedInTheReports) {
  // The firmware counts the intervals between swaps only while at least one of the pipe's counters is enabled.
  link.call(host_calls::enable_counters, std::array<u32, 11>{1});
  for (u32 colour = 1; colour <= 5; ++colour) driver.wait(driver.show({}, colour));
  ASSERT_TRUE(machine.session.refresh_reports());
  u64 intervals = 0;
  const auto channel = machine.session.io_reports.channel("GEXPOUSR").value();
  for (const auto& element : channel.elements) intervals += element.value;
  EXPECT_EQ(intervals, 4u);

  const auto kicked_frames = [&] {
    machine.session.run_for(soc::kSecond / 10);
    EXPECT_TRUE(machine.session.refresh_reports());
    return machine.session.io_reports.channel("GEXPOAMB").value().elements.at(0).value;
  };
  constexpr u32 kQosDebug = 63;  // a property whose changes trigger a frame
  const u64 before = kicked_frames();
  EXPECT_EQ(link.call(host_calls::set_uint32, kQosDebug, 1), CallStatus());
  EXPECT_EQ(kicked_frames(), before + 1);
  // The first call changes the switch and triggers a frame. The second call changes nothing.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(link.call(host_calls::set_enabled_by_host, true), CallStatus());
    EXPECT_EQ(kicked_frames(), before + 2);
  }
}

TEST_F(HostCalls, NextDriverCanShowPicturesAfterTheFirstHasStopped) {
  for (const u32 selector : {u32{'A400'}, u32{'A402'}}) {
    transmit(selector, {});
    EXPECT_FALSE(link.state().has_timings);
    driver.connect_host_driver();
    EXPECT_TRUE(driver.wait(driver.show({}, selector)).is_shown);
    EXPECT_EQ(machine.pipe.picture.at(0, 0), selector & 0xFF'FFFF);
  }
}

// When the host stops its driver, the firmware drops the waiting swaps, and an empty swap that it has added behind
// them. The host receives a call `swap_flushed` for each of these swaps.
TEST_F(HostCalls, StoppingTheDriverCompletesAllSwaps) {
  static_assert(driver_calls::swap_flushed.selector == 0x4435'3835 &&
                driver_calls::swap_flushed.kInputSize == 24);
  u32 steps = 0;
  link.answer(driver_calls::swap_flushed, [&](const SwapFlushRecord& record) {
    EXPECT_EQ(record, SwapFlushRecord{});
    ++steps;
  });
  const host::Surface surface = driver.allocate(64, 64);
  driver.wait(driver.show({}, 0));
  const u32 under_way = driver.show({}, 1);
  machine.session.run_for(soc::kMillisecond);
  for (int i = 0; i < 2; ++i) driver.show({{.surface = surface, .is_ready = false}});
  link.call(host_calls::stop);
  EXPECT_EQ(steps, 3u);
  EXPECT_EQ(driver.completions.size(), driver.started_swaps);
  for (const auto& [swap, end] : driver.completions) EXPECT_EQ(end.is_shown, swap <= under_way);
}

// The next driver does not have the IDs of swaps that the previous driver has started, so it could never end them.
TEST_F(HostCalls, SwapsStartedByAPreviousDriverAreDiscarded) {
  const u32 started = driver.start_swap();
  driver.restart_display();
  EXPECT_EQ(driver.submit(started, {}), CallStatus(GXV_ERROR));
}

TEST_F(HostCalls, NextDriverDoesNotInheritSettingsOfThePreviousOne) {
  constexpr u32 kBenchmark = 1 << 4;
  const host::Surface surface = driver.allocate(64, 64);
  u32 kept_frames = 0;
  link.answer(driver_calls::keeps_frame_on_screen, [&](bool keeps) { kept_frames += keeps; });
  u32 frame_records = 0;  // number of records with the pipe's counters
  link.answer(driver_calls::swap_done, [&](const SwapCompletion& done) {
    frame_records += done.info_count;
    driver.complete(done.swap_id, done.is_shown);
  });
  for (u32 drivers = 1; drivers <= 2; ++drivers) {
    EXPECT_FALSE(link.call(host_calls::keeps_frame_on_screen));
    frame_records = 0;
    const u32 swap = driver.start_swap();
    EXPECT_EQ(driver.submit(GXVSwap{.swap_id = swap, .keeps_frame_on_screen = 1}, {{surface}}), CallStatus());
    EXPECT_TRUE(driver.wait(swap).is_shown);
    EXPECT_EQ(kept_frames, drivers);
    EXPECT_EQ(frame_records, 0u);
    link.call(host_calls::benchmark_flags, kBenchmark);
    link.call(host_calls::enable_counters, std::array<u32, 11>{1});
    driver.restart_display();
  }
  // In a benchmark, the second swap would be dropped immediately, because the first one is still waiting.
  driver.show({{.surface = surface, .is_ready = false}});
  EXPECT_FALSE(driver.completions.contains(driver.show({}, 1)));
}

TEST_F(HostCalls, RestartedDriverReceivesAllPublishedValues) {
  constexpr u32 kBrightness = 15, kNits = 100;
  EXPECT_EQ(link.call(host_calls::set_fixed_point, kBrightness, kNits << 16), CallStatus());
  EXPECT_TRUE(driver.numbers.contains("Brightness_Scale"));
  const auto numbers = std::exchange(driver.numbers, {});
  const auto properties = std::exchange(driver.properties, {});
  const auto shown = std::exchange(driver.registry.shown, {});
  link.call(host_calls::stop);
  EXPECT_TRUE(link.call(host_calls::start_tarmac_gated));
  for (const auto& [name, value] : numbers) EXPECT_TRUE(driver.numbers.contains(name)) << name;
  for (const auto& [id, value] : properties) EXPECT_TRUE(driver.properties.contains(id)) << id;
  for (const auto& [name, value] : shown) EXPECT_TRUE(driver.registry.shown.contains(name)) << name;
}

TEST_F(HostCalls, FirmwareMakesNoCallsWhileTheHostSleeps) {
  auto& management = machine.session.management;
  const auto sleep_and_wake = [&](u32 state) {
    management.set_host_power_state(state);
    return machine.session.run_until([&] { return management.host_power_state() == state; },
                                     soc::kSecond / 10);
  };
  for (u32 i = 1; i <= 3; ++i) {
    const u32 swap = driver.show({}, i);
    link.call(host_calls::quiesce, false);
    machine.session.run_for(soc::kSecond / 10);
    // Reporting the swap would require a call to the host, which is about to sleep.
    EXPECT_FALSE(driver.completions.contains(swap));
    EXPECT_TRUE(sleep_and_wake(KSQ_POWER_SLEEP));
    EXPECT_TRUE(sleep_and_wake(KSQ_POWER_ON));
    EXPECT_TRUE(driver.wait(swap).is_shown);
  }
  // A host that is switched off or loses its memory need not call `quiesce`.
  for (const u32 state : {KSQ_POWER_OFF, KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP}) {
    const u32 swap = driver.show({}, state);
    EXPECT_TRUE(sleep_and_wake(state)) << state;
    machine.session.run_for(soc::kSecond / 10);
    EXPECT_FALSE(driver.completions.contains(swap));
    EXPECT_TRUE(sleep_and_wake(KSQ_POWER_ON));
    EXPECT_TRUE(driver.wait(swap).is_shown);
  }
  // The host has been awake since the last `quiesce`, so it must call `quiesce` again before it can sleep.
  EXPECT_FALSE(sleep_and_wake(KSQ_POWER_SLEEP));
  link.call(host_calls::quiesce, false);
  EXPECT_TRUE(machine.session.run_until([&] { return management.host_power_state() == KSQ_POWER_SLEEP; }));
}

TEST_F(HostCalls, FirmwareCallsTheHostAfterARevertedSleep) {
  auto& management = machine.session.management;
  for (const soc::Time pause : {soc::kMicrosecond, soc::kMillisecond}) {
    const u32 swap = driver.show({}, 1);
    link.call(host_calls::quiesce, false);
    management.set_host_power_state(KSQ_POWER_SLEEP);
    machine.session.run_for(pause);
    management.set_host_power_state(KSQ_POWER_ON);
    EXPECT_TRUE(machine.session.run_until([&] { return driver.completions.contains(swap); })) << pause;
  }
}

TEST_F(HostCalls, DefaultPictureIsShownWhenNoProgramUsesTheDisplay) {
  const host::Surface white = driver.allocate(396, 484);
  for (u32 y = 0; y < 484; ++y)
    for (u32 x = 0; x < 396; ++x) white.pixel(x, y) = ~0u;
  const auto corner = [&] { return machine.pipe.picture.at(395, 483); };
  u32 handled = 0, level = 0, colour_when_blanked = 1;
  link.answer(driver_calls::has_default_framebuffer, [&] {
    driver.start_swap();  // a client starts to use the display in the meantime
    return true;
  });
  link.answer(driver_calls::blanked, [&] { colour_when_blanked = corner(); });
  link.answer(driver_calls::no_clients_handled, [&](u32) { ++handled; });
  EXPECT_TRUE(link.call(host_calls::set_default_picture, &white.description, 0.0, white.memory.address));
  driver.wait(driver.show({}, 0x123456));
  link.call(host_calls::disp_has_no_clients, Out<u32>{&level});
  EXPECT_EQ(colour_when_blanked, 0u);
  EXPECT_EQ(corner(), 0xFFFFFFu);
  EXPECT_EQ(level, 1u);
  EXPECT_EQ(handled, 1u);
  link.answer(driver_calls::stays_lit, [] { return true; });
  link.call(host_calls::disp_has_no_clients, Out<u32>{&level});
  EXPECT_EQ(handled, 1u);
}

// Without its link, the panel can show no picture. The host may even stop the link during a call.
TEST_F(HostCalls, DoNotWaitForTheDefaultPictureWhileThePanelsLinkIsStopped) {
  host::PanelDriver panel(machine);
  ASSERT_EQ(panel.start(), IoStatus::ok);
  link.answer(driver_calls::has_default_framebuffer, [&] { return panel.stop() == IoStatus::ok; });
  u32 level;
  for (int i = 0; i < 2; ++i) link.call(host_calls::disp_has_no_clients, Out<u32>{&level});
  EXPECT_FALSE(machine.link.is_up());
  link.call(host_calls::stop);
}

TEST_F(HostCalls, CanStopTheDriverInAnyStateOfTheDisplay) {
  link.answer(driver_calls::has_default_framebuffer, [] { return true; });
  constexpr u32 kStaysOn = 128;
  for (const bool on : {false, true}) {
    driver.switch_power(on);
    link.call(host_calls::set_boolean, kStaysOn, on);
    // This swap is due in an hour. The host does not wait for it.
    driver.due = machine.chip.ticks() + u64{3600} * 24'000'000;
    driver.show({}, 1);
    link.call(host_calls::stop);
  }
}

TEST_F(HostCalls, SwapIsDroppedIfItsSurfaceCannotBeRendered) {
  constexpr CallStatus kFailed(GXV_UNSUPPORTED);
  const host::Surface surface = driver.allocate(64, 64);
  const auto submit = [&] { return driver.show({{.surface = surface, .is_ready = false}}); };
  const u32 signalled = submit(), dropped = submit();
  EXPECT_FALSE(link.call(host_calls::signal_surface_gated, dropped, surface.description.id, 0, kFailed));
  EXPECT_FALSE(driver.wait(dropped).is_shown);
  EXPECT_FALSE(driver.completions.contains(signalled));
  EXPECT_TRUE(
      link.call(host_calls::signal_surface_gated, signalled, surface.description.id, 0, CallStatus()));
  EXPECT_TRUE(driver.wait(signalled).is_shown);
}

// During the submission of a swap, the firmware asks the host for the address of the swap's parameters. While it waits
// for the answer, it handles other calls of the host.
TEST_F(HostCalls, CanCancelASwapDuringItsSubmission) {
  const host::Surface surface = driver.allocate(64, 64);
  const auto parameters = machine.session.memory.allocate(sizeof(SwapParameters));
  // A source with a width of 65 exceeds the surface, so the firmware would refuse this swap even without the
  // cancellation. It must not remove the swap twice.
  for (const u32 width : {64, 65}) {
    const u32 id = driver.start_swap();
    link.answer(driver_calls::with_address_range, [&, id](u64 address, u64 length, u32, u32, u64) {
      EXPECT_EQ(link.call(host_calls::cancel_temp_swap, id), CallStatus());
      return HostMemory{address, length, ~0u};
    });
    const GXVSwap swap{.parameters = parameters.address, .swap_id = id, .has_parameters = 1};
    const Rectangle area{0, 0, width, 64};
    EXPECT_NE(driver.submit(swap, {{.surface = surface, .source = area}}), CallStatus());
    // The swap no longer exists, because the host cancelled it while the firmware handled the submission.
    EXPECT_EQ(link.call(host_calls::cancel_temp_swap, id), CallStatus(GXV_INVALID)) << width;
  }
}

// The firmware checks a copy of the host's record and uses the same copy. So a change during the submission has no
// effect after the check.
TEST_F(HostCalls, ChangingASwapAfterTheFirmwareCheckedItHasNoEffect) {
  constexpr u32 kSide = 64, kWhite = 0xFF'FFFF;
  const host::Surface surface = driver.allocate(kSide, kSide);
  for (u32 i = 0; i < kSide * kSide; ++i) surface.pixel(i % kSide, i / kSide) = ~0u;
  auto* const region =
      reinterpret_cast<u8*>(const_cast<link_region::State*>(&link.state())) - link_region::kState;
  auto* const swap = reinterpret_cast<GXVSwap*>(region + link_region::buffer(kHostSide, kHostSide, 0) +
                                                sizeof(LinkCallHeader));
  u32 accepted = 0, refused = 0;
  for (soc::Time delay = 1; delay < 20 * soc::kMicrosecond; delay += 397) {
    const u32 id = driver.start_swap();
    machine.chip.core.schedule_after(delay, [=] { swap->source[0] = {0, 0, 0x7FFF'FFF0, 0x7FFF'FFF0}; });
    if (driver.submit(id, {{surface}}, id) != CallStatus()) {
      ++refused;
      continue;
    }
    ++accepted;
    EXPECT_TRUE(driver.wait(id).is_shown);
    EXPECT_EQ(machine.pipe.picture.at(kSide - 1, kSide - 1), kWhite) << delay;
    EXPECT_EQ(machine.pipe.picture.at(kSide, kSide), id) << delay;
  }
  EXPECT_GT(accepted, 5u);
  EXPECT_GT(refused, 5u);
}

// To handle some of the host's calls, the firmware has to call the host's driver, which cannot answer before it has
// started.
TEST(EarlyHostCalls, DoNotPreventTheDriverFromStarting) {
  // These calls are not made: the answer to a request of the firmware, the start of the driver, waiting for a swap, and
  // the announcement of the host's sleep.
  constexpr u32 kLeftOut[] = {'A300', 'A401', 'A459', 'A500'};
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.link.open();
  for (const bool is_display_started : {false, true}) {
    if (is_display_started) {
      EXPECT_EQ(machine.boot_loader.start_display(), IoStatus::ok);
    }
    for (const auto& [selector, input, output] : kCalls) {
      if (std::ranges::count(kLeftOut, selector)) continue;
      std::vector<u8> answer(output);
      driver.link.send_call(selector, std::vector<u8>(input), answer);
    }
  }
  driver.connect_host_driver();
  EXPECT_TRUE(driver.wait(driver.show({}, 0x123456)).is_shown);
  driver.start_burn_in_tracking();
}

TEST_F(HostCalls, AreAcceptedInAnyOrder) {
  // These calls are not made: the answer to a request of the firmware, and the announcement of the host's sleep.
  constexpr u32 kLeftOut[] = {'A300', 'A500'};
  driver.registry.set_frame_timing();
  for (u32 i = 0; i < 3000; ++i) {
    if (i % 8 == 0) driver.show({}, i);
    const HostCall& next = kCalls[random() % std::size(kCalls)];
    if (std::ranges::count(kLeftOut, next.selector)) continue;
    std::vector<u8> input(next.input);
    const u32 largest = random() % 3 ? 4 : 256;
    for (u8& byte : input) byte = random() % 4 ? 0 : static_cast<u8>(random() % largest);
    // Sets the flag "do not wait", because nothing would end the wait.
    if (next.selector == 'A459') input[8] |= 0x80;
    SCOPED_TRACE(host::unpack_characters(next.selector, 4));
    transmit(next.selector, input);
  }
  driver.connect_host_driver();
  EXPECT_TRUE(driver.wait(driver.show({}, 0x123456)).is_shown);
}
}  // namespace
