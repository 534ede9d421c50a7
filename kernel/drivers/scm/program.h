// Programs from items of 8, 16 or 32 bits, in memory that the channel looks after.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

// Loads the items, unless there are none, and makes room for as many results, if they are wanted. Buffers that the
// channel owns are replaced; a fixed one is used again, and must be large enough (KSQ_ST_TOO_SMALL).
KSQ_status _ksq_scm_load_sequence(Sequencer* scm, u32 channel, const void* items, u32 count, u32 width,
                                  u32 results, bool wants_results);

// Widens the items to the words that the hardware takes, and cleans them from the cache.
KSQ_status _ksq_scm_pack_words(std::span<u32> words, const void* items, u32 count, u32 width);

// With `goes_on`, each run sends the words behind those of the last one.
inline KSQ_status _ksq_scm_program_buffer(Sequencer* scm, u32 channel, u32* buffer, u32 words,
                                          bool goes_on = false) {
  return _ksq_dev_attach_buffer(scm, channel, buffer, words, goes_on * KSQ_SCM_GOES_ON);
}
