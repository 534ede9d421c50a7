#include "common/link/conversation.h"

#include <utility>

struct LinkConversation::Step {
  enum Links : u8 {  // a bit for each LinkActivation
    no_links = 0,
    controlled_by_both_sides = 1 << static_cast<u8>(LinkActivation::controlled_by_both_sides),
    controlled_by_client = 1 << static_cast<u8>(LinkActivation::controlled_by_client),
    all_links = 0xFF,
  };

  LinkCommand command;
  State state;
  bool (LinkConversation::*handle)(LinkWord word);
  Links valid_in = all_links;            // the command is only valid in these links
  Links valid_while_open_in = no_links;  // in these links, it is valid in all states in which the rings exist
};

constexpr LinkConversation::Step LinkConversation::kSteps[] = {
    {kLinkReady, waiting_for_ready, &LinkConversation::handle_ready},
    {kLinkGo, waiting_for_go_message, &LinkConversation::begin_memory_setup},
    {kLinkClientMemoryAddress, waiting_for_memory, &LinkConversation::handle_client_memory_message},
    {kLinkRequestMemory, waiting_for_memory, &LinkConversation::handle_memory_request},
    {kLinkMemorySize, waiting_for_memory, &LinkConversation::handle_memory_size_or_address},
    {kLinkMemoryAddress, waiting_for_memory, &LinkConversation::handle_memory_size_or_address},
    {kLinkRingToOwner, waiting_for_rings, &LinkConversation::handle_ring_description},
    {kLinkRingFromOwner, waiting_for_rings, &LinkConversation::handle_ring_description},
    {kLinkHistoryRing, waiting_for_rings, &LinkConversation::handle_ring_description},
    {kLinkSetupComplete, waiting_for_owner, &LinkConversation::handle_setup_complete},
    {kLinkClientReady, waiting_for_client, &LinkConversation::handle_client_ready},
    {kLinkStart, waiting_for_start, &LinkConversation::handle_start, Step::all_links,
     Step::controlled_by_client},
    {kLinkStarted, waiting_for_start_confirmation, &LinkConversation::handle_started, Step::all_links,
     Step::controlled_by_both_sides},
    {kLinkStop, started, &LinkConversation::handle_stop, Step::all_links, Step::controlled_by_client},
    {kLinkStopped, waiting_for_stop_confirmation, &LinkConversation::handle_stopped_message},
    {kLinkQuiesce, started, &LinkConversation::handle_quiesce, Step::controlled_by_client,
     Step::controlled_by_client},
    {kLinkQuiesced, waiting_for_stop_confirmation, &LinkConversation::handle_stopped_message},
    {kLinkShutDown, started, &LinkConversation::handle_shut_down_message, Step::controlled_by_both_sides},
    {kLinkShutDownDone, started, &LinkConversation::handle_shut_down_done_message,
     Step::controlled_by_both_sides},
    {kLinkRingFull, started, &LinkConversation::handle_ring_full, Step::controlled_by_both_sides,
     Step::controlled_by_both_sides},
    {kLinkSpaceAvailable, started, &LinkConversation::handle_space_available, Step::controlled_by_both_sides,
     Step::controlled_by_both_sides},
};

namespace {
constexpr u64 kReadyWordValue = 8;
}

LinkConversation::State LinkConversation::initial_state() const {
  switch (config.handshake) {
    case LinkHandshake::wait_for_ready: return waiting_for_ready;
    case LinkHandshake::send_ready:
    case LinkHandshake::wait_for_go_message: return waiting_for_go_message;
    case LinkHandshake::send_go_message: return waiting_for_memory;
  }
  return waiting_for_ready;
}

void LinkConversation::begin() {
  report_shutdown_and_reset();
  if (config.handshake == LinkHandshake::send_ready) send_word(link_word(kLinkReady, kReadyWordValue));
  if (config.handshake != LinkHandshake::send_go_message) return;
  send_word(link_word(kLinkGo));
  if (config.owns_ring_memory()) begin_memory_setup({});
}

// Forgets the connection. Users of the link see this as a shutdown by the other side.
void LinkConversation::report_shutdown_and_reset() {
  if (activity_ != LinkActivity::shut_down) set_activity(LinkActivity::shutting_down);
  reset_state();
  set_activity(LinkActivity::shut_down);
}

void LinkConversation::reset_state() {
  announced_memory_ = preset_memory_;
  is_address_announced_ = reads_ = writes_ = false;
  state_ = initial_state();
  release_ring_memory();
}

// Returns whether the word begins a new connection. A memory size usually does, except while the client still waits for
// the memory's address: an owner that started late answers each "go" that the client has sent so far, so the client may
// receive the size several times.
bool LinkConversation::is_opening_word(LinkWord word) const {
  switch (config.handshake) {
    case LinkHandshake::send_ready: return false;
    case LinkHandshake::wait_for_ready: return word.command == kLinkReady;
    case LinkHandshake::wait_for_go_message: return word.command == kLinkGo;
    case LinkHandshake::send_go_message:
      return word.command == kLinkMemorySize && state_ != waiting_for_memory;
  }
  return false;
}

bool LinkConversation::receive(LinkWord word) {
  if (is_opening_word(word)) report_shutdown_and_reset();
  for (const Step& step : kSteps) {
    if (step.command != word.command) continue;
    const u32 link = 1u << static_cast<u8>(config.activation);
    const bool is_in_place = step.state == state_ || (is_open() && step.valid_while_open_in & link);
    return step.valid_in & link && is_in_place && (this->*step.handle)(word);
  }
  return false;
}

bool LinkConversation::handle_ready(LinkWord word) {
  send_word(link_word(kLinkGo, kReadyWordValue));
  return begin_memory_setup(word);
}

bool LinkConversation::begin_memory_setup(LinkWord) {
  state_ = waiting_for_memory;
  if (!config.owns_ring_memory()) return true;
  const LinkMemory own = owner_ring_memory(config.rings.total());
  if (!own.address) {
    send_word(make_link_ring_word(kLinkRequestMemory, config.rings.total()));
    return true;
  }
  send_word(link_word(kLinkMemorySize, own.bytes.size() / LinkWord::kBytesPerSizeUnit));
  send_word(link_word(kLinkMemoryAddress, own.address));
  lay_out_rings(own.bytes.subspan(own.offset), own.offset);
  return true;
}

bool LinkConversation::handle_client_memory_message(LinkWord word) {
  if (!config.owns_ring_memory() || !word.value) return false;
  const auto memory = map(word.value, config.rings.total());
  if (memory.size() < config.rings.total()) return false;
  lay_out_rings(memory, 0);
  return true;
}

void LinkConversation::lay_out_rings(std::span<std::byte> memory, u64 offset) {
  const struct {
    LinkCommand which;
    u32 size;
  } rings[] = {{kLinkHistoryRing, config.rings.history},
               {kLinkRingToOwner, config.rings.reads},
               {kLinkRingFromOwner, config.rings.writes}};
  for (const auto& [which, size] : rings) {
    if (!size) continue;
    set_up_ring(which, memory.first(size), true);
    send_word(make_link_ring_word(which, size, offset));
    memory = memory.subspan(size);
    offset += size;
  }
  if (config.activation != LinkActivation::always_on) {
    open(waiting_for_start);
    return;
  }
  state_ = waiting_for_client;
  send_word(link_word(kLinkSetupComplete));
}

bool LinkConversation::handle_memory_request(LinkWord word) {
  const u64 size = word.ring_size * LinkWord::kBytesPerSizeUnit;
  if (config.owns_ring_memory() || !size) return false;
  const LinkMemory memory = client_memory(size);
  if (!memory.address) return false;
  memory_ = memory.bytes;
  state_ = waiting_for_rings;
  send_word(link_word(kLinkClientMemoryAddress, memory.address));
  return true;
}

// Size and address may arrive in either order.
bool LinkConversation::handle_memory_size_or_address(LinkWord word) {
  if (config.owns_ring_memory()) return false;
  if (word.command == kLinkMemorySize) {
    if (!announced_memory_.size) announced_memory_.size = word.value * LinkWord::kBytesPerSizeUnit;
  } else {
    if (!announced_memory_.address) announced_memory_.address = word.value;
    is_address_announced_ = true;
  }
  if (!is_address_announced_ || !announced_memory_.address || !announced_memory_.size) return true;
  memory_ = map(announced_memory_.address, announced_memory_.size);
  if (memory_.empty()) {
    announced_memory_ = preset_memory_;
    is_address_announced_ = false;
    return false;
  }
  state_ = waiting_for_rings;
  return true;
}

bool LinkConversation::handle_ring_description(LinkWord word) {
  const u64 size = word.ring_size * LinkWord::kBytesPerSizeUnit,
            offset = word.ring_offset * LinkWord::kBytesPerSizeUnit;
  if (!size || offset > memory_.size() || size > memory_.size() - offset) return false;
  const LinkCommand which{static_cast<LinkCommand>(+word.command)};
  if (which == kLinkRingToOwner && std::exchange(writes_, true)) return false;
  if (which == kLinkRingFromOwner && std::exchange(reads_, true)) return false;
  set_up_ring(which, memory_.subspan(offset, size), false);
  if (!reads_ || !writes_) return true;

  if (config.activation == LinkActivation::always_on) {
    state_ = waiting_for_owner;
    if (is_ready_) send_word(link_word(kLinkClientReady));
  } else {
    open(stopped);
    if (is_start_requested_) start();
  }
  return true;
}

void LinkConversation::set_client_ready() {
  is_ready_ = true;
  if (state_ != waiting_for_owner && state_ != waiting_until_ready) return;
  send_word(link_word(kLinkClientReady));
  if (state_ == waiting_until_ready) start_packet_transfer();
}

bool LinkConversation::handle_setup_complete(LinkWord) {
  if (is_ready_)
    start_packet_transfer();
  else
    state_ = waiting_until_ready;
  return true;
}

bool LinkConversation::handle_client_ready(LinkWord) {
  start_packet_transfer();
  return true;
}

void LinkConversation::open(State state) {
  state_ = state;
  on_opened();
}

void LinkConversation::start_packet_transfer() {
  open(started);
  set_activity(LinkActivity::running);
}

void LinkConversation::set_activity(LinkActivity activity) {
  if (std::exchange(activity_, activity) != activity) on_activity_changed(activity);
}

void LinkConversation::start() {
  is_start_requested_ = true;
  if (state_ == stopped) {
    state_ = waiting_for_start_confirmation;
    send_word(link_word(kLinkStart));
  } else if (state_ == waiting_for_start && activity_ == LinkActivity::running) {
    state_ = started;
    send_word(link_word(kLinkStarted));
  }
}

bool LinkConversation::stop(LinkCommand how) {
  is_start_requested_ = false;
  if (state_ == started) request_stop(how);
  return state_ != waiting_for_start_confirmation && state_ != waiting_for_stop_confirmation;
}

void LinkConversation::request_stop(LinkCommand how) {
  state_ = waiting_for_stop_confirmation;
  send_word(link_word(how));
}

void LinkConversation::shut_down() {
  if (state_ == started) send_word(link_word(kLinkShutDown));
}

bool LinkConversation::confirm_activity_change(LinkActivity during, LinkCommand answer, LinkActivity after) {
  set_activity(during);
  send_word(link_word(answer));
  set_activity(after);
  return true;
}

bool LinkConversation::handle_start(LinkWord) {
  set_activity(LinkActivity::starting);
  if (is_start_requested_) {
    state_ = started;
    send_word(link_word(kLinkStarted));
  }
  set_activity(LinkActivity::running);
  return true;
}

bool LinkConversation::handle_started(LinkWord) {
  state_ = started;
  set_activity(LinkActivity::running);
  if (!is_start_requested_) request_stop(kLinkStop);  // stop() was called in the meantime
  return true;
}

bool LinkConversation::handle_stop(LinkWord) {
  state_ = waiting_for_start;
  return confirm_activity_change(LinkActivity::stopping, kLinkStopped, LinkActivity::stopped);
}

bool LinkConversation::handle_quiesce(LinkWord) {
  state_ = waiting_for_start;
  return confirm_activity_change(LinkActivity::quiescing, kLinkQuiesced, LinkActivity::quiesced);
}

bool LinkConversation::handle_stopped_message(LinkWord) {
  state_ = stopped;
  on_stopped();
  if (is_start_requested_) start();  // start() was called in the meantime
  return true;
}

// Records that the other side wrote before its shutdown are still read.
bool LinkConversation::handle_shut_down_message(LinkWord) {
  read_ring();
  set_activity(LinkActivity::shutting_down);
  reset_state();
  send_word(link_word(kLinkShutDownDone));
  set_activity(LinkActivity::shut_down);
  return true;
}

bool LinkConversation::handle_shut_down_done_message(LinkWord) {
  read_ring();
  reset_state();
  set_activity(LinkActivity::shut_down);
  return true;
}

bool LinkConversation::handle_ring_full(LinkWord word) {
  read_ring();
  LinkWord answer = link_word(kLinkSpaceAvailable);
  answer.waits = +word.waits;
  send_word(answer);
  return true;
}

bool LinkConversation::handle_space_available(LinkWord) {
  on_space_available();
  return true;
}
