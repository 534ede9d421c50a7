#include "display/av/base/dictionary.h"

#include <cstdio>

bool PYXAV::serializeError(ZLKSerialize& output, IoStatus status) {
  char text[24];
  std::snprintf(text, sizeof text, "ERROR(0x%08x)", static_cast<u32>(status));
  return output.addObject(*ZLKString::withCString(text));
}
