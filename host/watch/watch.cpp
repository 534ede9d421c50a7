#include "host/watch/watch.h"

#include <algorithm>

#include "common/reader.h"
#include "display/ambient_light/commands.h"
#include "display/registry/runtime_properties.h"
#include "host/sense/touches.h"
#include "host/text.h"
#include "hub/application/protocol.h"
#include "hub/links/display/protocol.h"
#include "hub/links/sensing/protocol.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"
#include "hub/sensors/light/protocol.h"
#include "sense/heart_rate/protocol.h"
#include "sense/skin_contact/protocol.h"

namespace host {
namespace {
// Load address of the always-on image. The sensing coprocessor accesses a part of this image's memory at the same
// physical address, so the two images must not overlap.
constexpr u64 kAlwaysOnImageAddress = chip::kRamAddress + (32 << 20);
constexpr u64 kSensingMemorySize = 12'288, kDisplayMemorySize = 32'768;

template <typename Kind>
std::unique_ptr<Kind> make_machine_with_image_prefix(const std::vector<std::string>& images,
                                                     std::string_view prefix) {
  const auto image =
      std::ranges::find_if(images, [&](const std::string& name) { return name.starts_with(prefix); });
  return image == images.end() ? nullptr : std::make_unique<Kind>(*image);
}

// Throws an error if an image has refused a request, such as "report steps".
void require(IoStatus status, const char* request) {
  if (status != IoStatus::ok)
    throw std::runtime_error(print("the image refuses to %s: status %#x", request, static_cast<u32>(status)));
}
}  // namespace

Watch::Watch(const std::vector<std::string>& images)
    : hub("hubfw", {.address = kAlwaysOnImageAddress}),
      sensing(make_machine_with_image_prefix<SensingMachine>(images, "sensefw_")),
      display(make_machine_with_image_prefix<DisplayMachine>(images, "dispfw")) {
  if (sensing) connect_sensing();
  if (display) connect_display();
  set_ambient_light(300);
}

void Watch::connect_sensing() {
  soc::ConnectedChips& wires = simulation.to(sensing->session);
  wires.connect(hub.chip.link(1).peer, sensing->chip.host);
  wires.share_memory(hub.session.variable("HMX_sensing_region", kSensingMemorySize).address,
                     kSensingMemorySize);
  const auto switch_dma_power = [this](bool on) {
    sensing->always_on.on_dma_power(on);  // does nothing in the first generation
  };
  hub.chip.power_manager.connect(
      chip::always_on_power_state(chip::kShimPowerDevice), [=] { switch_dma_power(false); },
      [=] { switch_dma_power(true); });
  sensing->session.is_up = [this] { return sensing->host.devices.contains(kOptical); };
  sensing->skin.pulse = [this](double) { return pulse; };
  sensing->skin.acceleration = [this](double seconds) {
    const soc::Vector now = hub.board.wrist.readings_at(seconds).acceleration;
    return soc::Skin::WristAcceleration{now.x, now.y, now.z};
  };
  sensing->host.on_report = [this](const SensingReport& report) {
    handle_report(report);
    sensing->host.reports.clear();
  };
}

void Watch::handle_report(const SensingReport& report) {
  if (const auto rate = heart_rate(report)) reported.heart_rate = *rate;
  if (const auto contact = decode_report<SkinContactReport>(report, kFerrane))
    reported.is_worn = contact->result;
  if (const auto touches = parse_touches(report))
    reported.touches +=
        static_cast<u32>(std::ranges::count(touches->contacts, ContactPhase::just_accepted, &Contact::phase));
}

// Connects the display's coprocessor with the always-on processor. The memory for their link belongs to the display's
// host.
void Watch::connect_display() {
  soc::ConnectedChips& wires = simulation.to(display->session);
  wires.connect(hub.chip.link(3).peer, display->chip.link(3).peer);
  display_memory_ = display->session.memory.allocate(kDisplayMemorySize);
  wires.share_memory(display_memory_.address, kDisplayMemorySize);
  display->session.image.patches().set('bevA', display_memory_.address);
  display->session.image.patches().set('bevS', kDisplayMemorySize);
  display->driver.registry.set_frame_timing();
}

void Watch::boot() {
  if (sensing) sensing->session.start();
  if (display) display->session.start();
  hub.session.start();
  const auto are_up = [&] {
    return hub.session.is_up() && (!sensing || sensing->session.is_up()) &&
           (!display || display->session.is_up());
  };
  if (simulation.run_until(are_up)) return;
  const auto late = [](const Machine* machine, const std::string& name) {
    return machine && !machine->session.is_up() ? " " + name : "";
  };
  throw std::runtime_error("not up one second after the common start:" + late(&hub, "hubfw") +
                           late(sensing.get(), "sensefw") + late(display.get(), "dispfw"));
}

void Watch::reload_firmware(Machine& machine) {
  if (&machine == sensing.get()) {
    sensing->host.reset_connection();
    sensing->touch->reset(100 * soc::kMillisecond);
  }
  if (&machine == display.get()) display->driver.reset_connection();
  if (&machine == &hub)
    hub.restart();
  else
    machine.session.start();
}

void Watch::restart(Machine& machine) {
  reload_firmware(machine);
  if (!simulation.run_until(machine.session.is_up))
    throw std::runtime_error(machine.session.image.symbols.program +
                             " is not up one second after its restart");
}

void Watch::start_host_services() {
  start_host_services(hub);
  if (sensing) start_host_services(*sensing);
  if (display) start_host_services(*display);
}

void Watch::start_host_services(Machine& machine) {
  if (&machine == &hub) {
    start_light_sensor();
    start_pedometer();
  }
  if (&machine == sensing.get()) start_sensing();
  if (&machine == display.get()) start_display_services();
  if (!display || &machine == sensing.get()) return;
  HubService& control = hub.driver.service("pyx-control");
  // The hub refuses the memory if the link is already in use, which does no harm.
  ignore(control.set(kDisplayLinkMemory, DisplayLinkMemory{display_memory_.address, kDisplayMemorySize}));
  require(control.set(kDisplayLinkEnable, u8{1}), "open its link to the display");
}

void Watch::start_sensing() {
  constexpr u8 kDetents = 9;
  SensingHost& host = sensing->host;
  require(host.set(kComm, kSetWakeMode, {kWakeByNotification}).status, "wake the host by notices");
  require(host.trigger(kOptical), "start the optical device");
  if (sensing->crown) {
    set_crown_mode(CrownMode::rotation);
    require(host.set(kMerva, kDetents, {1}).status, "report detents");
  }
  run_for(50 * soc::kMillisecond);
  require(host.set(kTelurix, kDeviceModeReportId, {kContinuousMode}).status, "measure the heart rate");
  require(host.set(kFerrane, kDeviceModeReportId, {1}).status, "detect skin contact");
  if (host.devices[kTouch].properties.contains("cal-MtCl"))
    require(calibrate_touch(host), "calibrate the touch glass");
  require(host.trigger(kTouch), "start the touch device");
}

void Watch::set_crown_mode(CrownMode mode) {
  require(host::set_crown_mode(sensing->host, mode), "change the use of the crown");
}

void Watch::start_light_sensor() {
  constexpr u32 kCrosstalk = 0x162E, kTells = 232;
  HubService& light = hub.driver.service("als");
  require(light.set(kLightCalibration, hub.board.environment.light.calibration()),
          "calibrate the light sensor");
  require(light.set(kReportInterval, u16{100}), "report the light");
  require(
      send_hub_command(kCrosstalk, static_cast<u32>(ServiceOperation::set), kTells, bytes_of(u32{1})).status,
      "send the light to the display");
}

void Watch::start_pedometer() {
  HubService& motion = hub.driver.service("qvra");
  motion.on_report = [this](const HubReport& report) {
    reported.time = 1e-6 * static_cast<double>(report.time);
    Reader reader(report.data);
    const auto report_of_steps = reader.read<StepReport>();
    if (!reader.failed() && report_of_steps.code == StepReport{}.code) reported.steps = report_of_steps.steps;
  };
  require(motion.command(kMotionCommandCode, bytes_of(Configuration{.step_reports = 1})).status,
          "report steps");
}

void Watch::start_display_services() {
  constexpr u32 kLooksAfterItself = 1, kKeepsPicture = static_cast<u32>(GXV::RuntimeProperty::enableAOT);
  display->sessions(35).connect();
  require(display->boot_loader.start_display(), "start the display");
  display->driver.connect();
  display->driver.link.call(host_calls::set_boolean, kKeepsPicture, true);
  display->sessions(42).connect();
  require(display->sessions(42)["ltqroot-service"]
              .command(LTQ::kLTQCommandAOTState, bytes_of(kLooksAfterItself))
              .status,
          "control its brightness itself");
}

void Watch::simulate_idle() {
  if (sensing && sensing->crown) set_crown_mode(CrownMode::none);
  if (display) put_host_to_sleep(*display);
  put_host_to_sleep(hub);
}

void Watch::simulate_wearer_actions() {
  wake_host(hub);
  if (display) wake_host(*display);
  if (sensing && sensing->crown) set_crown_mode(CrownMode::rotation);
}

void Watch::put_host_to_sleep(Machine& machine) {
  if (&machine == &hub) hub.driver.stop();
  if (&machine == display.get()) display->driver.link.call(host_calls::quiesce, false);
  machine.session.management.set_host_power_state(KSQ_POWER_SLEEP);
}

// Reports that the host is awake, unless the image was started while the host slept: each image receives this report at
// its start, and must not receive it twice.
void Watch::wake_host(Machine& machine) {
  if (machine.session.management.announced_host_power_state() == KSQ_POWER_SLEEP)
    machine.session.management.set_host_power_state(KSQ_POWER_ON);
  if (&machine == &hub) hub.driver.start();
}

HubAnswer Watch::send_hub_command(u32 service, u32 operation, u32 key, std::span<const std::byte> data) {
  const u32 head[] = {service, operation, key};
  return hub.driver.service("HMXApp").command(kForwardRequest, join(bytes_of(head), data));
}

template <typename Value>
Value Watch::get_detent_property(u32 key) {
  constexpr u32 kDetents = 0x482;
  return Reader(send_hub_command(kDetents, static_cast<u32>(ServiceOperation::get), key).data).read<Value>();
}
u32 Watch::detent_count() {
  constexpr u32 kCount = 209;
  return get_detent_property<u32>(kCount);
}
double Watch::last_detent_time() {
  constexpr u32 kLast = 210;
  return 1e-6 * static_cast<double>(get_detent_property<DetentEvent>(kLast).time);
}

double Watch::brightness() {
  return static_cast<double>(display->sessions(42)["ltqroot-service"].property("CurrentBrightness").number) /
         65536;
}

void Watch::set_ambient_light(double lux) {
  constexpr double kFullLight = 15'000;  // in lux; the full scale of the front end
  hub.board.environment.light.lux = lux;
  if (sensing) sensing->skin.daylight = lux / kFullLight;
}

void Watch::turn_crown(double degrees, double seconds) {
  const double start = static_cast<double>(sensing->chip.now()) / soc::kSecond;
  sensing->crown->sensor.angle = [=, from = crown_](double now) {
    return from + degrees * std::clamp((now - start) / seconds, 0.0, 1.0);
  };
  crown_ += degrees;
  run_for(static_cast<soc::Time>(seconds * soc::kSecond));
}

void Watch::touch(soc::Finger finger, double seconds) {
  sensing->touch->scan([finger](double) { return std::vector{finger}; });
  run_for(static_cast<soc::Time>(seconds * soc::kSecond));
  sensing->touch->scan([](double) { return std::vector<soc::Finger>{}; });
}

}  // namespace host
