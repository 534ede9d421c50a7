#include "common/link/conversation.h"

#include <utility>

struct LinkConversation::Step {
  // Whether the command is also valid in other states than `state`. while_open: in all states in which the rings exist.
  // on_request: in the same states, but only in links with LinkFlow::on_request.
  enum Also : u8 { never, while_open, on_request };

  LinkCommand command;
  State state;
  bool (LinkConversation::*take)(LinkWord word);
  Also also = never;
};

constexpr LinkConversation::Step LinkConversation::kSteps[] = {
    {kLinkReady, waits_for_greeting, &LinkConversation::answer_greeting},
    {kLinkGo, waits_for_go, &LinkConversation::agree_on_memory},
    {kLinkMemory, waits_for_memory, &LinkConversation::use_memory},
    {kLinkWantsMemory, waits_for_memory, &LinkConversation::hand_out_memory},
    {kLinkMemorySize, waits_for_memory, &LinkConversation::note_memory},
    {kLinkMemoryAddress, waits_for_memory, &LinkConversation::note_memory},
    {kLinkOwnerReads, waits_for_rings, &LinkConversation::take_ring},
    {kLinkOwnerWrites, waits_for_rings, &LinkConversation::take_ring},
    {kLinkOwnerKeeps, waits_for_rings, &LinkConversation::take_ring},
    {kLinkSetUp, waits_for_owner, &LinkConversation::take_set_up},
    {kLinkClientReady, waits_for_client, &LinkConversation::take_client},
    {kLinkStart, waits_for_start, &LinkConversation::take_start, Step::on_request},
    {kLinkStarted, waits_for_started, &LinkConversation::take_started, Step::while_open},
    {kLinkStop, started, &LinkConversation::take_stop, Step::on_request},
    {kLinkStopped, waits_for_stopped, &LinkConversation::take_stopped},
    {kLinkQuiesce, started, &LinkConversation::take_quiesce, Step::on_request},
    {kLinkQuiesced, waits_for_stopped, &LinkConversation::take_stopped},
    {kLinkShutDown, started, &LinkConversation::take_shut_down},
    {kLinkIsShutDown, started, &LinkConversation::take_is_shut_down},
    {kLinkIsFull, started, &LinkConversation::tell_room, Step::while_open},
    {kLinkHasRoom, started, &LinkConversation::take_room, Step::while_open},
};

namespace {
constexpr u64 kReadyValue = 8;
}

LinkConversation::State LinkConversation::first_state() const {
  switch (manner.opening) {
    case LinkOpening::is_greeted: return waits_for_greeting;
    case LinkOpening::greets:
    case LinkOpening::awaits_go: return waits_for_go;
    case LinkOpening::goes: return waits_for_memory;
  }
  return waits_for_greeting;
}

void LinkConversation::begin() {
  start_over();
  if (manner.opening == LinkOpening::greets) say(link_word(kLinkReady, kReadyValue));
  if (manner.opening != LinkOpening::goes) return;
  say(link_word(kLinkGo));
  if (manner.is_owner()) agree_on_memory({});
}

// Forgets the connection. Users of the link see this as a shutdown by the other side.
void LinkConversation::start_over() {
  if (activity_ != LinkActivity::shut_down) note(LinkActivity::shutting_down);
  forget();
  note(LinkActivity::shut_down);
}

void LinkConversation::forget() {
  told_ = known_;
  address_is_told_ = reads_ = writes_ = false;
  state_ = first_state();
  drop_memory();
}

// Returns whether the word begins a new connection. A memory size usually does, except while the client still waits for
// the memory's address: an owner that started late answers each "go" that the client has sent so far, so the client may
// receive the size several times.
bool LinkConversation::begins(LinkWord word) const {
  switch (manner.opening) {
    case LinkOpening::greets: return false;
    case LinkOpening::is_greeted: return word.command == kLinkReady;
    case LinkOpening::awaits_go: return word.command == kLinkGo;
    case LinkOpening::goes: return word.command == kLinkMemorySize && state_ != waits_for_memory;
  }
  return false;
}

bool LinkConversation::receive(LinkWord word) {
  if (begins(word)) start_over();
  for (const Step& step : kSteps) {
    if (step.command != word.command) continue;
    const bool is_in_place =
        step.state == state_ ||
        (is_open() && (step.also == Step::while_open ||
                       (step.also == Step::on_request && manner.flow == LinkFlow::on_request)));
    return is_in_place && (this->*step.take)(word);
  }
  return false;
}

bool LinkConversation::answer_greeting(LinkWord word) {
  say(link_word(kLinkGo, kReadyValue));
  return agree_on_memory(word);
}

bool LinkConversation::agree_on_memory(LinkWord) {
  state_ = waits_for_memory;
  if (!manner.is_owner()) return true;
  const LinkMemory own = own_memory(manner.rings.total());
  if (!own.address) {
    say(link_place(kLinkWantsMemory, manner.rings.total()));
    return true;
  }
  say(link_word(kLinkMemorySize, own.bytes.size() / LinkWord::kUnit));
  say(link_word(kLinkMemoryAddress, own.address));
  lay_out(own.bytes.subspan(own.offset), own.offset);
  return true;
}

bool LinkConversation::use_memory(LinkWord word) {
  if (!manner.is_owner() || !word.value) return false;
  const auto memory = map(word.value, manner.rings.total());
  if (memory.size() < manner.rings.total()) return false;
  lay_out(memory, 0);
  return true;
}

void LinkConversation::lay_out(std::span<std::byte> memory, u64 offset) {
  const struct {
    LinkCommand which;
    u32 size;
  } rings[] = {{kLinkOwnerKeeps, manner.rings.kept},
               {kLinkOwnerReads, manner.rings.reads},
               {kLinkOwnerWrites, manner.rings.writes}};
  for (const auto& [which, size] : rings) {
    if (!size) continue;
    set_up_ring(which, memory.first(size), true);
    say(link_place(which, size, offset));
    memory = memory.subspan(size);
    offset += size;
  }
  if (manner.flow != LinkFlow::always) return open(waits_for_start);
  state_ = waits_for_client;
  say(link_word(kLinkSetUp));
}

bool LinkConversation::hand_out_memory(LinkWord word) {
  const u64 size = word.ring_size * LinkWord::kUnit;
  if (manner.is_owner() || !size) return false;
  const LinkMemory memory = provide_memory(size);
  if (!memory.address) return false;
  memory_ = memory.bytes;
  state_ = waits_for_rings;
  say(link_word(kLinkMemory, memory.address));
  return true;
}

// Size and address may arrive in either order.
bool LinkConversation::note_memory(LinkWord word) {
  if (manner.is_owner()) return false;
  if (word.command == kLinkMemorySize) {
    if (!told_.size) told_.size = word.value * LinkWord::kUnit;
  } else {
    if (!told_.address) told_.address = word.value;
    address_is_told_ = true;
  }
  if (!address_is_told_ || !told_.address || !told_.size) return true;
  memory_ = map(told_.address, told_.size);
  if (memory_.empty()) {
    told_ = known_;
    address_is_told_ = false;
    return false;
  }
  state_ = waits_for_rings;
  return true;
}

bool LinkConversation::take_ring(LinkWord word) {
  const u64 size = word.ring_size * LinkWord::kUnit, offset = word.ring_offset * LinkWord::kUnit;
  if (!size || offset > memory_.size() || size > memory_.size() - offset) return false;
  const LinkCommand which{static_cast<LinkCommand>(+word.command)};
  if (which == kLinkOwnerReads && std::exchange(writes_, true)) return false;
  if (which == kLinkOwnerWrites && std::exchange(reads_, true)) return false;
  set_up_ring(which, memory_.subspan(offset, size), false);
  if (!reads_ || !writes_) return true;

  if (manner.flow == LinkFlow::always) {
    state_ = waits_for_owner;
    if (is_ready_) say(link_word(kLinkClientReady));
  } else {
    open(stopped);
    if (wants_to_run_) start();
  }
  return true;
}

void LinkConversation::client_is_ready() {
  is_ready_ = true;
  if (state_ != waits_for_owner && state_ != waits_for_user) return;
  say(link_word(kLinkClientReady));
  if (state_ == waits_for_user) flow();
}

bool LinkConversation::take_set_up(LinkWord) {
  if (is_ready_)
    flow();
  else
    state_ = waits_for_user;
  return true;
}

bool LinkConversation::take_client(LinkWord) {
  flow();
  return true;
}

void LinkConversation::open(State state) {
  state_ = state;
  opened();
}

void LinkConversation::flow() {
  open(started);
  note(LinkActivity::running);
}

void LinkConversation::note(LinkActivity activity) {
  if (std::exchange(activity_, activity) != activity) changed(activity);
}

void LinkConversation::start() {
  wants_to_run_ = true;
  if (state_ == stopped) {
    state_ = waits_for_started;
    say(link_word(kLinkStart));
  } else if (state_ == waits_for_start && activity_ == LinkActivity::running) {
    state_ = started;
    say(link_word(kLinkStarted));
  }
}

bool LinkConversation::stop(LinkCommand how) {
  wants_to_run_ = false;
  if (state_ == started) ask_for_stop(how);
  return state_ != waits_for_started && state_ != waits_for_stopped;
}

void LinkConversation::ask_for_stop(LinkCommand how) {
  state_ = waits_for_stopped;
  say(link_word(how));
}

void LinkConversation::shut_down() {
  if (state_ == started) say(link_word(kLinkShutDown));
}

bool LinkConversation::answer(LinkActivity first, LinkCommand word, LinkActivity then) {
  note(first);
  say(link_word(word));
  note(then);
  return true;
}

bool LinkConversation::take_start(LinkWord) {
  note(LinkActivity::starting);
  if (wants_to_run_) {
    state_ = started;
    say(link_word(kLinkStarted));
  }
  note(LinkActivity::running);
  return true;
}

bool LinkConversation::take_started(LinkWord) {
  state_ = started;
  note(LinkActivity::running);
  if (!wants_to_run_) ask_for_stop(kLinkStop);  // stop() was called in the meantime
  return true;
}

bool LinkConversation::take_stop(LinkWord) {
  state_ = waits_for_start;
  return answer(LinkActivity::stopping, kLinkStopped, LinkActivity::stopped);
}

bool LinkConversation::take_quiesce(LinkWord) {
  if (manner.flow != LinkFlow::on_request) return false;
  state_ = waits_for_start;
  return answer(LinkActivity::quiescing, kLinkQuiesced, LinkActivity::quiesced);
}

bool LinkConversation::take_stopped(LinkWord) {
  state_ = stopped;
  has_stopped();
  if (wants_to_run_) start();  // start() was called in the meantime
  return true;
}

// Records that the other side wrote before its shutdown are still read.
bool LinkConversation::take_shut_down(LinkWord) {
  if (manner.flow != LinkFlow::by_turns) return false;
  read_ring();
  note(LinkActivity::shutting_down);
  forget();
  say(link_word(kLinkIsShutDown));
  note(LinkActivity::shut_down);
  return true;
}

bool LinkConversation::take_is_shut_down(LinkWord) {
  if (manner.flow != LinkFlow::by_turns) return false;
  read_ring();
  forget();
  note(LinkActivity::shut_down);
  return true;
}

bool LinkConversation::tell_room(LinkWord word) {
  if (manner.flow != LinkFlow::by_turns) return false;
  read_ring();
  LinkWord answer = link_word(kLinkHasRoom);
  answer.waits = +word.waits;
  say(answer);
  return true;
}

bool LinkConversation::take_room(LinkWord) {
  has_room();
  return true;
}
