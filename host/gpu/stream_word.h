// The first word of a command without operands.
#pragma once
#include "gpu/protocol/streams.h"

namespace host {

inline u32 stream_word(KPQSKUCommandType type) {
  GpuStreamWord word;
  word.type = type;
  return word.word;
}

}  // namespace host
