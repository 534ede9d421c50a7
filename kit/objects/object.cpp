#include "kit/objects/object.h"

#include <cstdarg>
#include <cstdio>

#include "kernel/boot/table.h"
#include "kit/formats/serialize.h"
#include "kit/log.h"

namespace {
consteval auto named_records() {
  std::array<ZLKMeta, kClasses> records;
  for (u32 i = 0; i < kClasses; ++i) records[i] = {kClassNames[i]};
  return records;
}
}  // namespace

TABLE_RECORD(_zlk_sys_objt) std::array<ZLKMeta, kClasses> zlk_classes = named_records();

void ZLKObject::count_as_alive() {
  ZLKMeta& record = getMetaClass();
  __atomic_fetch_add(&record.live, 1, __ATOMIC_RELAXED);
  __atomic_fetch_add(&record.total, 1, __ATOMIC_RELAXED);
}

u32 ZLKObject::retainRelease(s32 delta) {
  const u32 before = __atomic_fetch_add(&holders_, static_cast<u32>(delta), __ATOMIC_ACQ_REL);
  ZLK_ASSERT(before != 0, "reference_count != 0");
  if (before + static_cast<u32>(delta) == 0) {
    __atomic_fetch_sub(&getMetaClass().live, 1, __ATOMIC_RELAXED);
    delete this;
  }
  return before;
}

bool ZLKObject::serialize(ZLKSerialize& output) { return output.addObject(*this); }

void ZLKObject::log_life(const char* format, ...) const {
  if (!(zlk_log_mask & kLogLife)) [[likely]]
    return;
  char text[96];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  zlk_log(kLogLife, "[%s:%p] %s", class_name(), static_cast<const void*>(this), text);
}
