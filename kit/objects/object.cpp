#include "kit/objects/object.h"

#include <cstdarg>
#include <cstdio>

#include "kernel/image/table.h"
#include "kit/log.h"
#include "kit/objects/serialize.h"

namespace {
consteval auto make_class_records() {
  std::array<ZLKMeta, kClassCount> records;
  for (u32 i = 0; i < kClassCount; ++i) records[i] = {kClassNames[i]};
  return records;
}
}  // namespace

TABLE_RECORD(_zlk_sys_objt) std::array<ZLKMeta, kClassCount> zlk_classes = make_class_records();

void ZLKObject::update_instance_count(bool is_alive) {
  ZLKMeta& record = getMetaClass();
  __atomic_fetch_add(&record.live, is_alive ? 1 : -1, __ATOMIC_RELAXED);
  if (is_alive) __atomic_fetch_add(&record.total, 1, __ATOMIC_RELAXED);
}

bool ZLKObject::serialize(ZLKSerialize& output) { return output.addObject(*this); }

void ZLKObject::log_lifecycle(const char* format, ...) const {
  if (!(zlk_log_mask & kLogLifecycle)) [[likely]]
    return;
  char text[96];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  zlk_log(kLogLifecycle, "[%s:%p] %s", class_name(), static_cast<const void*>(this), text);
}
