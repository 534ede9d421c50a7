// Loads a sequencer channel's program from items of 8, 16 or 32 bits. The channel manages the memory.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

// Loads the items, if there are any, as the channel's program. With `stores_results`, also provides a ring for the
// `results` words that each run receives. Allocates memory for both, unless the channel's owner has attached a
// program buffer or a ring with KSQ_SCM_FIXED. These are reused, and must be large enough (KSQ_ST_TOO_SMALL).
KSQ_status _ksq_scm_load_sequence(Sequencer* scm, u32 channel, const void* items, u32 count, u32 width,
                                  u32 results, bool stores_results);

// Converts the items to the hardware's words, and cleans them from the cache.
KSQ_status _ksq_scm_pack_words(std::span<u32> words, const void* items, u32 count, u32 width);

// Provides the words of the channel's program. With `continues`, each run of the program starts where the previous run
// ended; otherwise at the first word.
inline KSQ_status _ksq_scm_program_buffer(Sequencer* scm, u32 channel, u32* buffer, u32 words,
                                          bool continues = false) {
  return _ksq_dev_attach_buffer(scm, channel, buffer, words, continues * KSQ_SCM_CONTINUES);
}
