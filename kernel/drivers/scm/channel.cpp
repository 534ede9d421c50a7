// A sequencer channel's program, result ring and runs.
#include "kernel/core/interrupts.h"
#include "kernel/drivers/scm/driver.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"

namespace sequencer {
namespace {

// Waits until the channel can be changed. If it does not finish, stops the image, since the hardware would continue to
// write to the ring.
void wait_until_ready(const Sequencer& scm, u32 channel) {
  if (!wait_until(scm.limit_ticks, [&] { return is_ready(scm, channel); })) KSQ_abort("SCMto:%u", channel);
}

// Returns the value for the channel's consumer register: the address of the word before the next unread entry. The
// hardware writes up to this word, and never changes the register.
u64 consumer_address(const scm_channel& state) { return state.ring_address + sizeof(u32) * state.index; }

KSQ_status update_ring_consumer(const Sequencer& scm, u32 channel, scm_channel& state) {
  const UnmeasuredInterruptGuard off;  // interrupt handlers also change the channel's control word
  const u64 address = consumer_address(state);
  const Control control = read<Control>(scm, at(channel));
  if (control.idle && control.run)
    modify<Control>(
        scm, [](Control& changed) { changed.run = 0; }, at(channel));
  if (state.saved_consumer)
    state.saved_consumer = address;
  else
    write_address<RingConsumer>(scm, channel, address);
  return control.idle ? KSQ_ST_CHANNEL_IDLE : KSQ_ST_OK;
}

KSQ_status reset_ring(const Sequencer& scm, u32 channel, scm_channel& state) {
  const Registers registers(scm);
  state.saved_position = state.saved_consumer = 0;
  write(registers, RingCapacity{state.capacity}, at(channel));
  state.index = state.capacity - 1;
  const KSQ_status status = update_ring_consumer(scm, channel, state);
  RingLoadRequest load;
  load.unit_words = state.unit_words;
  load.load = 1;
  write(registers, load, at(channel));
  const auto is_loaded = [&] { return !read<RingLoadRequest>(registers, at(channel)).load; };
  return wait_until(scm.limit_ticks, is_loaded) ? status : KSQ_ST_TIMED_OUT;
}

u32 count_entries(const Sequencer& scm, u32 channel) {
  const scm_channel& state = *scm.table[channel];
  if (!state.capacity) return 0;
  const Registers registers(scm);
  const u64 position =
      state.saved_position ? state.saved_position : read_two_words<RingPosition>(registers, at(channel));
  // Subtracts 1, since the consumer index points to the word before the next unread entry. Adds the capacity, since the
  // hardware's position may already have wrapped around.
  const u32 distance = static_cast<u32>((position - consumer_address(state)) / sizeof(u32));
  u32 words = (distance + state.capacity - 1) % state.capacity;
  if (words == 0 && read<Control>(registers, at(channel)).full) words = state.capacity;
  return words / state.entry_words;
}

}  // namespace

bool set_enabled(const Sequencer& scm, u32 channel, bool on) {
  const bool was_enabled = read<Control>(scm, at(channel)).enabled;
  if (was_enabled == on) return was_enabled;
  change_control_register(scm, channel, [on](Control& control) { control.enabled = on; });
  if (!on) wait_until_ready(scm, channel);
  return was_enabled;
}

void release_ring(const Sequencer& scm, u32 channel) {
  scm_channel& state = *scm.table[channel];
  const PausedChannel paused(scm, channel);
  write(scm, RingCapacity(), at(channel));
  state.capacity = 0;
  if (state.ring_options & KSQ_SCM_OWNED) free(state.ring);
  state.ring = nullptr;
  state.ring_options = 0;
}
}  // namespace sequencer

using namespace sequencer;

KSQ_status _ksq_scm_set_sequence(Sequencer* scm, u32 channel, u64 physical, u32 words, u32 options) {
  const Registers registers(*scm);
  scm_channel& state = *scm->table[channel];
  const PausedChannel paused(*scm, channel);
  if (state.sequence_options & KSQ_SCM_OWNED) free(state.sequence);
  state.sequence = nullptr;
  state.sequence_options = static_cast<u8>(options);
  write_address<ProgramAddress>(registers, channel, physical);
  ProgramLength length;
  length.words = words;
  length.continues = (options & KSQ_SCM_CONTINUES) != 0;
  write(registers, length, at(channel));
  constexpr u64 kOption3 = u64{1} << 63;
  write_address<ProgramStart>(registers, channel,
                              options & KSQ_SCM_OPTION_3 ? physical | kOption3 : physical);
  return KSQ_ST_OK;
}

KSQ_status _ksq_dev_attach_buffer(Sequencer* scm, u32 channel, u32* buffer, u32 words, u32 options) {
  u64 physical;
  if (const KSQ_status status = KSQ_vm_virt_to_phys(buffer, &physical)) return status;
  if (const KSQ_status status = _ksq_scm_set_sequence(scm, channel, physical, words, options)) return status;
  scm->table[channel]->sequence = buffer;
  scm->table[channel]->sequence_bytes = words * static_cast<u32>(sizeof(u32));
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_set_result_ring(Sequencer* scm, u32 channel, u32* ring, u32 capacity, u32 unit_words,
                                    u32 entries, u32 options) {
  constexpr u32 kTimestampWords = 2;
  scm_channel& state = *scm->table[channel];
  const u32 entry_words = unit_words + (state.has_timestamps ? kTimestampWords : 0);
  if (!entry_words || !capacity || capacity < u64{entries} * entry_words) return KSQ_ST_TOO_SMALL;
  u64 physical;
  if (const KSQ_status status = KSQ_vm_virt_to_phys(ring, &physical)) return status;
  if (state.ring != ring) release_ring(*scm, channel);
  // Removes the ring from the cache, which could otherwise write back old data later and overwrite the first results.
  KSQ_cache_clean_invalidate(ring, capacity * sizeof(u32));
  state.ring_options = static_cast<u8>(options);
  state.ring = ring;
  state.ring_address = physical;
  state.capacity = capacity;
  state.entry_words = entry_words;
  state.unit_words = unit_words;
  write_address<RingAddress>(*scm, channel, physical);
  const KSQ_status status = reset_ring(*scm, channel, state);
  return KSQ_ST_IS_ERROR(status) ? status : KSQ_ST_OK;
}

KSQ_status _ksq_scm_result_count(Sequencer* scm, u32 channel, u32* entries) {
  *entries = count_entries(*scm, channel);
  return KSQ_ST_OK;
}

std::span<u32> scm_next_result(Sequencer* scm, u32 channel) {
  const scm_channel& state = *scm->table[channel];
  const std::span<u32> entry(state.ring + (state.index + 1) % state.capacity, state.entry_words);
  KSQ_dcache_invalidate(entry.data(), entry.size_bytes());
  return entry;
}

KSQ_status _ksq_scm_result_consume(Sequencer* scm, u32 channel, u32 entries) {
  scm_channel& state = *scm->table[channel];
  state.index = static_cast<u32>((state.index + u64{state.entry_words} * entries) % state.capacity);
  return update_ring_consumer(*scm, channel, state);
}

KSQ_status _ksq_scm_result_restart(Sequencer* scm, u32 channel, u32* entries) {
  const PausedChannel paused(*scm, channel);
  if (entries) *entries = count_entries(*scm, channel);
  const KSQ_status status = reset_ring(*scm, channel, *scm->table[channel]);
  wait_until_ready(*scm, channel);
  return status;
}

KSQ_status _ksq_scm_enable_channel(Sequencer* scm, u32 channel, bool on) {
  set_enabled(*scm, channel, on);
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_set_trigger_mode(Sequencer* scm, u32 channel, bool on, bool option) {
  if (on)
    modify<Mode>(
        *scm, [option](Mode& mode) { mode.trigger_option = option; }, at(channel));
  change_control_register(*scm, channel, [on](Control& control) { control.triggered = on; });
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_run(Sequencer* scm, u32 channel) {
  const Registers registers(*scm);
  const auto has_finished = [&] { return !read<Control>(registers, at(channel)).run; };
  if (!wait_until(scm->limit_ticks, has_finished)) return KSQ_ST_TIMED_OUT;
  change_control_register(registers, channel, [](Control& control) { control.run = 1; });
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_set_aux_word(Sequencer* scm, u32 channel, bool on, u32 value) {
  if (value > Field32<0, 29>::mask) return KSQ_ST_INVALID;
  const Registers registers(*scm);
  AuxiliaryControl word;
  if (on) {
    modify<ChannelParameter>(
        registers, [](ChannelParameter& parameter) { parameter.single = 0; }, at(channel));
    word.value = value;
    word.valid = 1;
  }
  write(registers, word, at(channel));
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_set_option_word(Sequencer* scm, u32 channel, bool flag_a, bool flag_b, u32 value) {
  ChannelOptions word;
  word.flag_a = flag_a;
  word.flag_b = flag_b;
  word.value = value;
  write(*scm, word, at(channel));
  return KSQ_ST_OK;
}
