#include "hub/audio/graph/node.h"

#include <utility>

#include "hub/framework/log.h"

constinit const NodeProperties AudioNodeBase::kProperties{
    .inherited = nullptr,
    .own =
        {
            readable<&AudioNodeBase::identifier>(0),
            readable<&AudioNodeBase::kind>(1),
            readable<&AudioNodeBase::is_attachable>(2),
            readable<&AudioNodeBase::client_>(3),
            readable<&AudioNodeBase::property_count>(10),
        },
};

const NodeProperty* AudioNodeBase::find(u32 id) const {
  for (const NodeProperties* table = &properties(); table; table = table->inherited)
    for (const NodeProperty& property : table->own)
      if (property.id == id) return &property;
  return nullptr;
}

AudioNodeBase::Value* AudioNodeBase::find_value(u32 id) const {
  Value* value = values_;
  while (value && value->id != id) value = value->next;
  return value;
}

u32 AudioNodeBase::property_count() const {
  u32 count = 0;
  for (const NodeProperties* table = &properties(); table; table = table->inherited)
    count += static_cast<u32>(table->own.size());
  for (const Value* value = values_; value; value = value->next) ++count;
  return count;
}

// What nobody knows is 0, until the host has set it.
IoStatus AudioNodeBase::getProperty(u32 id, Writer& out) const {
  if (out.left() < sizeof(u32)) return IoStatus::bad_argument;
  if (const NodeProperty* const property = find(id); property && property->get)
    return property->get(*this, out);
  const Value* const value = find_value(id);
  return out.write(value ? value->value : 0) ? IoStatus::ok : IoStatus::bad_argument;
}

IoStatus AudioNodeBase::setProperty(u32 id, Bytes data) {
  const NodeProperty* const property = find(id);
  if (!property) return keep_value(id, data);
  return property->set ? property->set(*this, data) : IoStatus::bad_argument;
}

IoStatus AudioNodeBase::keep_value(u32 id, Bytes data) {
  constexpr u32 kMost = 64;
  if (data.size() != sizeof(u32)) return IoStatus::bad_argument;
  Value* value = find_value(id);
  if (!value) {
    if (property_count() >= kMost) return IoStatus::no_resources;
    value = values_ = new Value{id, 0, values_};
  }
  value->value = Reader(data).read<u32>();
  return IoStatus::ok;
}

IoStatus AudioNodeBase::attach(u32 client) {
  if (!record->attachable) return IoStatus::unsupported;
  if (client_ != kNobody) return IoStatus::busy;
  client_ = client;
  return IoStatus::ok;
}
IoStatus AudioNodeBase::detach(u32 client) {
  if (client_ == kNobody || client_ != client) return IoStatus::bad_argument;
  client_ = kNobody;
  return IoStatus::ok;
}

constinit const NodeProperties AudioNode::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            readable<&AudioNode::state_>(100),
            readable<&AudioNode::requested_state>(101),
            readable<&AudioNode::downstream_count>(102),
            readable<&AudioNode::upstream_count>(103),
            readable<&AudioNode::format>(106),
            readable<&AudioNode::format>(107),
            readable<&AudioNode::passes_>(108),
            readable<&AudioNode::read_>(109),
            readable<&AudioNode::written_>(110),
            writable<&AudioNode::is_powered_by_hand_, &AudioNode::setPowered>(111),
            writable<&AudioNode::runs_by_hand_, &AudioNode::setRunning>(112),
            readable<&AudioNode::client_states>(114),
            readable<&AudioNode::is_state_overridden>(116),
        },
};

AudioNode* AudioNode::upstream() const {
  for (const auto [from, to] : kAudioFlows)
    if (audio_node(to) == this) return audio_node(from);
  return nullptr;
}

void AudioNode::handleIOCompletion(IoStatus status) const {
  for (u32 client = 0; client < std::size(kAudioChains); ++client)
    if (wishes_[client] == AudioState::running)
      audio_record(kAudioChains[client]).node()->handleEvent(status);
}

u32 AudioNode::downstream_count() const {
  return static_cast<u32>(
      std::ranges::count_if(kAudioFlows, [this](auto flow) { return audio_node(flow.from) == this; }));
}
u32 AudioNode::upstream_count() const {
  return static_cast<u32>(
      std::ranges::count_if(kAudioFlows, [this](auto flow) { return audio_node(flow.to) == this; }));
}

std::array<u32, 1 + std::size(kAudioChains)> AudioNode::client_states() const {
  std::array<u32, 1 + std::size(kAudioChains)> states{std::size(kAudioChains)};
  for (u32 i = 0; i < std::size(kAudioChains); ++i)
    states[i + 1] = wishes_[i] == AudioState::error ? u32{'na  '} : code_of(wishes_[i]);
  return states;
}

IoStatus AudioNode::registerClientManager(u32 client) {
  if (client >= wishes_.size()) return IoStatus::not_found;
  wishes_[client] = AudioState::idle;
  return IoStatus::ok;
}

IoStatus AudioNode::requestStateChange(u32 client, AudioState wish) {
  if (wish < AudioState::idle) return IoStatus::bad_argument;
  if (wishes_[client] == AudioState::error) return IoStatus::no_mapping;
  const AudioState before = wishes_[client];
  if (is_moving_ && wish > before) return IoStatus::busy;
  wishes_[client] = wish;
  if (is_moving_) return IoStatus::ok;  // whoever moves it sees the wish
  is_moving_ = true;
  const IoStatus status = settle();
  if (status != IoStatus::ok && wish > before) {
    wishes_[client] = before;
    ignore(settle());
  }
  is_moving_ = false;
  return status;
}

IoStatus AudioNode::applyStateOverride(u32 overrider, AudioState state) {
  if (state < AudioState::idle) return IoStatus::bad_argument;
  return change_override(overrider, state, "Node cannot apply state override when busy");
}
IoStatus AudioNode::releaseStateOverride(u32 overrider) {
  return change_override(overrider, AudioState::error, "Node cannot release state override when busy");
}
IoStatus AudioNode::change_override(u32 overrider, AudioState state, const char* text_if_busy) {
  if (overrider == kNoOverrider || overrider != overrider_) return IoStatus::bad_argument;
  if (is_moving_) {
    HMX_log(kLogError, text_if_busy);
    return IoStatus::busy;
  }
  const AudioState before = std::exchange(override_, state);
  is_moving_ = true;
  const IoStatus status = settle();
  if (status != IoStatus::ok) {
    override_ = before;
    ignore(settle());
  }
  is_moving_ = false;
  return status;
}

void AudioNode::forceReset() {
  is_powered_by_hand_ = runs_by_hand_ = 0;
  if (is_moving_ || state_ == AudioState::pre_warm0 || state_ == AudioState::pre_warm1) {
    HMX_log(kLogError, "AudioNode() '%s' cannot reset from state '%s'\n",
            FourCharacters(record->identifier).text, FourCharacters(code_of(state_)).text);
    return;
  }
  override_ = AudioState::error;
  for (AudioState& wish : wishes_) wish = std::min(wish, AudioState::idle);
  is_moving_ = true;
  ignore(settle());
  is_moving_ = false;
}

IoStatus AudioNode::settle() {
  while (state_ != std::max(highest_wish(), AudioState::idle)) {
    const AudioState next = next_step(state_, std::max(highest_wish(), AudioState::idle));
    if (const IoStatus status = performStateChange(state_, next); status != IoStatus::ok) {
      HMX_log(kLogError, "AudioNode<%s> '%s'->'%s' failed 0x%x", FourCharacters(record->identifier).text,
              FourCharacters(code_of(state_)).text, FourCharacters(code_of(next)).text,
              static_cast<u32>(status));
      return status;
    }
    state_ = next;
  }
  return IoStatus::ok;
}

// By hand the whole road is switched: what a node is told, it tells its neighbours.
IoStatus AudioNode::ask_by_hand(AudioState wanted, u32& flag, bool on) {
  if (flag == on) return IoStatus::ok;
  wishes_[kHand] = std::max(wishes_[kHand], AudioState::idle);
  if (const IoStatus status = requestStateChange(kHand, wanted); status != IoStatus::ok) return status;
  flag = on;
  for (const auto [from, to] : kAudioFlows) {
    AudioNode* const neighbour = audio_node(from) == this ? audio_node(to)
                                 : audio_node(to) == this ? audio_node(from)
                                                          : nullptr;
    if (!neighbour) continue;
    u32& its_flag = &flag == &runs_by_hand_ ? neighbour->runs_by_hand_ : neighbour->is_powered_by_hand_;
    if (const IoStatus status = neighbour->ask_by_hand(wanted, its_flag, on); status != IoStatus::ok)
      return status;
  }
  return IoStatus::ok;
}
IoStatus AudioNode::setPowered(const u32& on) {
  if (!on && runs_by_hand_) {
    HMX_log(kLogError, "Power disable request on node '%s' ignored (io running), state <%s>, iorun %d",
            FourCharacters(record->identifier).text, FourCharacters(code_of(state_)).text, runs_by_hand_);
    return IoStatus::busy;
  }
  return ask_by_hand(on ? AudioState::powered : AudioState::idle, is_powered_by_hand_, on != 0);
}
IoStatus AudioNode::setRunning(const u32& on) {
  if (on && !is_powered_by_hand_) return IoStatus::not_permitted;
  return ask_by_hand(on ? AudioState::running : AudioState::powered, runs_by_hand_, on != 0);
}
