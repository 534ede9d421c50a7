#include "display/video/av_link.h"

#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/power/power_gates.h"

namespace {
// Returns the element with the identifier `id`, or null if there is none. If `id` is 0, returns the best element.
template <typename Element>
Ref<Element> find_element_or_best(const ZLKArray& elements, u32 id) {
  Ref<Element> best;
  for (u32 i = 0; i < elements.getCount(); ++i) {
    const auto element = _ZLKDynamicCast<Element>(elements.getObject(i));
    if (!element) continue;
    if (id && element->id() == id) return element;
    if (!id && element->isReal() && element->score() > (best ? best->score() : 0)) best = element;
  }
  return best;
}
}  // namespace

VideoInterfaceYOKA::VideoInterfaceYOKA(ZLKService& client, Listener& listener)
    : client_(client),
      listener_(listener),
      is_external_(PYXExpert::instance()->getRoleLinkType() >= 2),
      is_built_in_(PYXExpert::instance()->getRoleLinkType() == 0) {
  gate_.init("gxv_video_if", 4096, 16);
  power_manager_.watch();
  log_error("GXV: addNotification( VelkoPYXAVPowerController, Publish )\n");
  registrations_ = addNotification(ZLKServiceNotification::registered, [this](ZLKService& service) {
    post_if_own_service<Link>(service, &VideoInterfaceYOKA::on_link_published);
    post_if_own_service<VelkoPYXAVPowerController>(service, &VideoInterfaceYOKA::on_power_controller_found);
    if (is_built_in_) post_if_own_service<PYXAVService>(service, &VideoInterfaceYOKA::on_display_found);
    // The panel's service is registered while the panel is being switched on, and its link only after that. The host may
    // request always-on mode in between.
    const auto* const panel = _ZLKDynamicCast<PYXAVService>(&service);
    if (is_built_in_ && panel && panel->getLocation() == kAvEmbedded)
      supports_always_on_ = panel->supportsPSR();
  });
  terminations_ = addNotification(ZLKServiceNotification::terminated, [this](ZLKService& service) {
    post_if_own_service<Link>(service, &VideoInterfaceYOKA::on_link_terminated);
  });
}

VideoInterfaceYOKA::~VideoInterfaceYOKA() {
  registrations_->remove();
  terminations_->remove();
  power_manager_.end();
  gate_.runAction([this] { close_link(); });
}

template <typename Event>
void VideoInterfaceYOKA::post(Event event) {
  static_cast<void>(worker_->startThreadWithAction(std::move(event)));
}

// Handles a new or ending service if it belongs to this display. The handler runs on the worker, so that the service
// does not have to wait.
template <typename Service>
void VideoInterfaceYOKA::post_if_own_service(ZLKService& any,
                                             void (VideoInterfaceYOKA::*handle)(Service& service)) {
  auto* const service = _ZLKDynamicCast<Service>(&any);
  if (!service || service->getLocation() != (is_built_in_ ? kAvEmbedded : kAvExternal)) return;
  post([this, held = Ref<Service>(service), handle] { (this->*handle)(*held); });
}

void VideoInterfaceYOKA::notify_connection_changed(bool is_connected) {
  post([this, is_connected] { listener_.on_connection_changed(is_connected); });
}

void VideoInterfaceYOKA::on_link_published(Link& link) {
  log_error("GXV: YOKAVideoInterface published\n");
  const TracedScope traced(TraceCode::link_begin, is_external_, is_open_, is_connected_, 0);
  gate_.runAction([&] { plug_gated(link); });
}

void VideoInterfaceYOKA::on_link_terminated(Link& link) {
  gate_.runAction([&] {
    // An open link reports its end twice: first when it must be closed, and again after it was closed.
    if (!is_connected_) return;
    log_error("GXV: YOKAVideoInterface terminated\n");
    // If `link_` is null, the framebuffer could not use the link that ends now. The display is reported as disconnected
    // all the same.
    if (link_ && link_.get() != &link) return;
    log_error("%s: display HPD removed yoka=%p\n", "unplug_gated", static_cast<void*>(&link));
    is_connected_ = has_used_link_ = false;
    close_link();
    link_ = nullptr;
    colour_ = nullptr;
    timing_ = nullptr;
    notify_connection_changed(false);
  });
}

void VideoInterfaceYOKA::on_power_controller_found(VelkoPYXAVPowerController& controller) {
  log_error("GXV: VelkoPYXAVPowerController found, powering up\n");
  gate_.runAction([&] {
    power_ = &controller;
    if (is_power_requested_)
      post([this, time = switch_power(true)] { listener_.set_earliest_light_up_time(time); });
  });
}

// Wakes the built-in display as soon as its service exists, before the host does this.
void VideoInterfaceYOKA::on_display_found(PYXAVService& display) { ignore(display.wakeDisplay()); }

// Uses the link of a display that was just connected.
void VideoInterfaceYOKA::plug_gated(Link& link) {
  if (!std::exchange(is_connected_, true))
    log_error("%s: display HPD asserted yoka=%p\n", "plug_gated", static_cast<void*>(&link));
  if (link_) close_link();
  link_ = &link;
  if (supply_voltage_) ignore(link.setVSHValue(*supply_voltage_));
  if (!use_or_drop_link()) return;
  notify_connection_changed(true);
  if (is_external_ && has_video_mode())
    post([this, colour = static_cast<u32>(colour_->id()), timing = static_cast<u32>(timing_->id())] {
      static_cast<void>(listener_.on_mode_selected(colour, timing));
    });
  if (is_active_) post([this] { listener_.on_link_ready(); });
}

bool VideoInterfaceYOKA::use_or_drop_link() {
  if (use_link()) return true;
  link_ = nullptr;
  notify_connection_changed(false);
  return false;
}

// Does not start the link of an external display that was just connected: the boot loader may have started this link
// already, and its picture must continue.
bool VideoInterfaceYOKA::use_link() {
  const bool keeps_link = !std::exchange(has_used_link_, true) && !is_built_in_;
  const bool is_used = link_ && open_link() && choose_timing_and_colour() &&
                       (keeps_link || !has_video_mode() || link_->isLinkEnabled(kAvUpstream) || start_link());
  if (is_used)
    update_link_active_state();
  else
    close_link();
  return is_used;
}

bool VideoInterfaceYOKA::open_link() {
  if (!is_open_) is_open_ = link_->open(client_);
  if (is_open_)
    supports_always_on_ = link_->supportsPSR();
  else
    log_error("%s: YOKAVideoInterface open failed\n", "open_yoka_gated");
  return is_open_;
}

bool VideoInterfaceYOKA::choose_timing_and_colour() {
  if (has_video_mode()) return true;
  const bool runs = link_->isLinkEnabled(kAvUpstream);
  if (is_external_ && !runs) return true;  // the host selects the mode
  const u32 colour = runs ? static_cast<u32>(link_->getMatchingColorElementID()) : requested_colour_;
  const u32 timing = runs ? static_cast<u32>(link_->getMatchingTimingElementID()) : requested_timing_;
  if (colour && timing) {
    colour_ = find_element_or_best<Colour>(link_->copyColorElements(), colour);
    timing_ = find_element_or_best<Timing>(link_->copyTimingElements(), timing);
  }
  if (!colour_ || !timing_) {
    colour_ = find_element_or_best<Colour>(link_->copyColorElements(), 0);
    timing_ = find_element_or_best<Timing>(link_->copyTimingElements(), 0);
  }
  return has_video_mode();
}

void VideoInterfaceYOKA::configure_clock() const {
  const auto manager = power_manager_.get();
  const auto clock = find_device_of_this_display("clock-ids");
  u32 frequency = timing_->pixelClock() / 2;
  bool is_configured = false;
  if (!manager)
    log_error("GXV: PMGR Service not matched - cannot control power from PYX!\n");
  else if (!clock)
    log_error("GXV: clock-ids EDT entry missing - cannot control clocks from PYX!\n");
  else
    is_configured = manager->pmgrConfigVideoClock(static_cast<u16>(*clock), &frequency) == IoStatus::ok;
  if (is_configured) return;
  log_error("%s: call to config_vid_clock failed!\n", "config_vid_clock");
  log_error("%s: call to pixel clock platform function failed!\n", "plug_gated");
}

IoStatus VideoInterfaceYOKA::prepare_link() {
  const IoStatus status = link_->prepareLink(kAvAllDirections);
  is_prepared_ = status == IoStatus::ok;
  if (!is_prepared_)
    log_error("%s: YOKAVideoInterface prepareLink() failed with 0x%x\n", "plug_gated",
              static_cast<u32>(status));
  return status;
}

// Sets the size of compressed pictures to 80 % of the uncompressed size, rounded down to a multiple of four bits per
// pixel.
bool VideoInterfaceYOKA::choose_compression() {
  constexpr u32 kStep = 4, kSixteenths = 16;
  const u32 bits = colour_->depth() * 3 * 8 / 10 / kStep * kStep * kSixteenths;
  if (bits >= link_->dscBitsPerPixel(kAvUpstream)) return true;
  ignore(link_->completeLink(kAvAllDirections));
  ignore(link_->setDSCBitsPerPixel(static_cast<u16>(bits), kAvUpstream));
  return prepare_link() == IoStatus::ok;
}

bool VideoInterfaceYOKA::enable_compression() {
  if (!choose_compression()) return false;
  CompressionParameters parameters{};
  if (listener_.fill_compression_parameters(*mode(), parameters) == GXV_OK)
    return link_->setDSCParameters(parameters, kAvUpstream) == IoStatus::ok;
  log_error(" %s Couldnt setup dsc. \n ", "plug_gated");
  return false;
}

bool VideoInterfaceYOKA::start_link() {
  configure_clock();
  ignore(link_->setLinkMode(kAvSlave, kAvUpstream));
  ignore(link_->setColorElement(colour_.get(), kAvAllDirections));
  ignore(link_->setTimingElement(timing_.get(), kAvAllDirections));
  if (varies_refresh_) ignore(link_->setRequiresVariableRefreshRate(true, kAvUpstream));
  if (prepare_link() != IoStatus::ok) return false;
  if (link_->requiresDSC(kAvUpstream) && !enable_compression()) return false;
  ignore(link_->setScreenVirtualTemperature(temperature_));
  const IoStatus status = link_->startLink(kAvAllDirections);
  if (status == IoStatus::no_device && is_built_in_) post([this] { listener_.on_no_display_found(); });
  if (status != IoStatus::ok)
    log_error("%s: YOKAVideoInterface startLink() failed with 0x%x\n", "plug_gated",
              static_cast<u32>(status));
  return status == IoStatus::ok;
}

void VideoInterfaceYOKA::close_link() {
  if (!std::exchange(is_open_, false)) return;
  if (link_->isLinkEnabled(kAvUpstream)) stop_link();
  if (std::exchange(is_prepared_, false)) ignore(link_->completeLink(kAvAllDirections));
  link_->close(client_);
  update_link_active_state();
}

// Another program of the host can start the link of an external display before this display has a mode. The pipe does not
// know the size of the pictures then, so it must not use the link.
void VideoInterfaceYOKA::update_link_active_state() {
  const bool is_active = is_open_ && has_video_mode() && link_->isLinkEnabled(kAvUpstream);
  const bool was_active = __atomic_exchange_n(&is_active_, is_active, __ATOMIC_ACQ_REL);
  if (is_active)
    set_queue_enabled(is_queue_requested_);
  else if (was_active)
    post([this] { listener_.on_link_stopped(); });
}

// Called when the link was started or stopped. If the host has stopped the link, frames wait until it is active again. In
// always-on mode, power_on() updates the state of the link, and starts the link if necessary.
void VideoInterfaceYOKA::on_link_power_changed() {
  post([this] {
    const bool is_back = gate_.runAction([this] {
      const bool was_active = is_active_;
      if (!is_always_on_)
        update_link_active_state();
      else if (is_open_ && !link_->isLinkEnabled(kAvUpstream))
        post([this] { listener_.on_link_stopped(); });
      return is_active_ && !was_active;
    });
    if (is_back) listener_.on_link_ready();
  });
}

void VideoInterfaceYOKA::stop_link() {
  set_queue_enabled(false);
  ignore(link_->stopLink(kAvAllDirections));
}

// Enables or disables the link's command queue. Some links have none.
void VideoInterfaceYOKA::set_queue_enabled(bool on) {
  if (on != is_queue_enabled_ && link_->enableSWMPR(on) == IoStatus::ok) is_queue_enabled_ = on;
}
void VideoInterfaceYOKA::set_panel_access_by_controller(bool on) {
  gate_.runAction([&] {
    is_queue_requested_ = on;
    if (is_active_) set_queue_enabled(on);
  });
}

bool VideoInterfaceYOKA::set_mode(u32 colour_id, u32 timing_id) {
  return gate_.runAction([&] {
    requested_colour_ = colour_id;
    requested_timing_ = timing_id;
    if (!is_connected_) {
      log_error("%s: HPD removed during mode-set\n", "set_mode");
      return false;
    }
    if (!link_ || !link_->copyColorElements().getCount() || !link_->copyTimingElements().getCount()) {
      log_error("%s: WARNING: no color or timing modes from the link\n", "set_mode");
      return false;
    }
    const auto colour = find_element_or_best<Colour>(link_->copyColorElements(), colour_id);
    const auto timing = find_element_or_best<Timing>(link_->copyTimingElements(), timing_id);
    if (!colour || !timing) {
      log_error("%s: WARNING no color or timing mode found\n", "set_mode");
      return false;
    }
    close_link();
    const auto old_colour = std::exchange(colour_, colour);
    const auto old_timing = std::exchange(timing_, timing);
    if (use_link()) return true;
    colour_ = old_colour;
    timing_ = old_timing;
    static_cast<void>(use_or_drop_link());
    return false;
  });
}

bool VideoInterfaceYOKA::is_display_connected() const {
  return gate_.runAction([this] { return is_connected_; });
}
bool VideoInterfaceYOKA::supports_always_on() const {
  return gate_.runAction([this] { return supports_always_on_; });
}

namespace {
VideoTiming to_video_timing(const PYXAVVideoTimingElement& timing) {
  const auto blanking = [&](u32 axis) -> VideoTiming::Blanking {
    return {timing.axis(axis).back_porch, timing.axis(axis).front_porch, timing.axis(axis).sync_width};
  };
  return {static_cast<u32>(timing.id()),
          timing.active(0),
          timing.active(1),
          timing.preciseSyncRate(1),
          timing.isSplit(),
          blanking(0),
          blanking(1)};
}
VideoColourMode to_video_colour(const PYXAVVideoColorElement& colour) {
  return {static_cast<u32>(colour.id()), colour.colorimetry(), colour.eotf(),
          colour.pixelEncoding(),        colour.depth(),       colour.dynamicRange()};
}
}  // namespace

std::vector<VideoTiming> VideoInterfaceYOKA::timings() const {
  std::vector<VideoTiming> timings;
  gate_.runAction([&] {
    if (!link_) return;
    for (const auto& each : link_->copyTimingElements())
      if (const auto* const timing = _ZLKDynamicCast<Timing>(each.get()))
        timings.push_back(to_video_timing(*timing));
  });
  return timings;
}

std::vector<VideoColourMode> VideoInterfaceYOKA::colours() const {
  std::vector<VideoColourMode> colours;
  gate_.runAction([&] {
    if (!link_) return;
    for (const auto& each : link_->copyColorElements())
      if (const auto* const colour = _ZLKDynamicCast<Colour>(each.get()))
        colours.push_back(to_video_colour(*colour));
  });
  return colours;
}

std::optional<VideoMode> VideoInterfaceYOKA::mode() const {
  return gate_.runAction([this]() -> std::optional<VideoMode> {
    if (!has_video_mode()) return std::nullopt;
    return VideoMode{to_video_timing(*timing_), to_video_colour(*colour_)};
  });
}

VideoSink VideoInterfaceYOKA::sink() const {
  return gate_.runAction([this]() -> VideoSink {
    if (!link_ || !is_external_) return {};
    const auto property = [this](const char* name) { return link_->searchProperty(ZLKString(name)); };
    return {ZLKArray::withArray(link_->copyTimingElements()),
            ZLKArray::withArray(link_->copyColorElements()),
            link_->copyDisplayAttributes(),
            property("Transport"),
            property("EDID UUID"),
            property("DisplayContainerID")};
  });
}

// --- Power of the display (an always-on panel keeps its power and refreshes itself instead) --------------------------

u64 VideoInterfaceYOKA::switch_power(bool on) {
  u64 earliest_light = 0;
  if (!power_) return 0;
  log_error("GXV: VideoInterfaceYOKA::%s: m_power_ctrl->setPower( %u )\n", on ? "power_on" : "did_power_off",
            on);
  ignore(power_->setPower(on, &earliest_light));
  return earliest_light;
}

u64 VideoInterfaceYOKA::power_on() {
  return gate_.runAction([this]() -> u64 {
    is_power_requested_ = true;
    if (is_always_on_) {
      leave_low_power();
      return 0;
    }
    const u64 earliest_light = switch_power(true);
    reopen_link();
    return earliest_light;
  });
}

void VideoInterfaceYOKA::leave_low_power() {
  log_error("GXV: VideoInterfaceYOKA::%s: m_yoka->exitPSR()\n", "power_on");
  if (link_) ignore(link_->exitPSR());
  if (const auto measurement = std::exchange(delayed_measurement_, std::nullopt); measurement && link_)
    ignore(link_->setHIFAEnabled(*measurement));
  update_link_active_state();
  // If the host has stopped the link while the panel refreshed itself, the link must be started again.
  if (is_open_ && !is_active_) static_cast<void>(use_or_drop_link());
}

// When an external display is switched off, its link is closed, but the display still counts as connected. When it is
// switched on again, no new connection is reported, so this function opens the link.
void VideoInterfaceYOKA::reopen_link() {
  if (!is_external_ || !link_ || is_open_ || !has_video_mode()) return;
  if (use_or_drop_link() && is_active_) post([this] { listener_.on_link_ready(); });
}

void VideoInterfaceYOKA::enter_low_power() {
  gate_.runAction([this] {
    if (!is_active_) return;
    if (is_always_on_) {
      if (!link_->supportsPSR()) KSQ_abort("AOT not supported");
      set_queue_enabled(false);
      log_error("GXV: VideoInterfaceYOKA::%s: m_yoka->enterPSR()\n", "enter_low_power");
      ignore(link_->enterPSR());
    } else {
      stop_link();
      update_link_active_state();
    }
  });
}

void VideoInterfaceYOKA::did_power_off(bool comes_back) {
  gate_.runAction([&] {
    if (is_always_on_) return;
    close_link();
    if (!is_external_) {
      colour_ = nullptr;
      timing_ = nullptr;
    }
    if (comes_back) return;
    is_power_requested_ = false;
    switch_power(false);
  });
}

void VideoInterfaceYOKA::set_always_on(bool on) {
  gate_.runAction([&] { is_always_on_ = on; });
}
void VideoInterfaceYOKA::set_vsh_value(u32 value) {
  gate_.runAction([&] {
    supply_voltage_ = value;
    if (link_) ignore(link_->setVSHValue(value));
  });
}
void VideoInterfaceYOKA::enable_vsh_measurement(bool on) {
  gate_.runAction([&] {
    delayed_measurement_.reset();
    if (is_open_ && link_->isLinkEnabled(kAvUpstream))
      ignore(link_->setHIFAEnabled(on));
    else if (is_always_on_)
      delayed_measurement_ = on;
  });
}
void VideoInterfaceYOKA::set_temperature(u32 degrees) {
  gate_.runAction([&] {
    temperature_ = degrees;
    if (link_) ignore(link_->setScreenVirtualTemperature(degrees));
  });
}
void VideoInterfaceYOKA::set_variable_refresh(bool on) {
  gate_.runAction([&] { varies_refresh_ = on; });
}
void VideoInterfaceYOKA::set_display_visible(bool on) {
  gate_.runAction([&] {
    if (is_active_) ignore(link_->enableBrightnessControl(on));
  });
}
