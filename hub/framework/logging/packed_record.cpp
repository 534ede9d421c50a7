#include "hub/framework/logging/packed_record.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "common/reader.h"
#include "common/writer.h"
#include "kernel/image/link.h"

extern "C" const char __hmx_log_strings[];

namespace {
// Writes the items of a log record, followed by the strings of these items.
class LogRecordPacker {
 public:
  explicit LogRecordPacker(const u8* arguments) : arguments_(arguments) {}

  KSQ_status pack(Writer& out) {
    out.write(arguments_[0]);
    u8& count = out.free_space()[0];
    out.write(u8{0});
    const u8* item = arguments_ + 2;
    for (u32 left = arguments_[1]; left-- > 0; item += 2 + item[1]) {
      if (item[0] == kLogLength) {
        std::memcpy(&length_, item + 2, sizeof length_);
        continue;
      }
      if (!pack_item(out, item)) return KSQ_ST_BAD_STATE;
      ++count;
    }
    for (const auto& text : std::span(strings_).first(string_count_)) out.write(text.data(), text.size());
    return out.fits() ? KSQ_ST_OK : KSQ_ST_INVALID;
  }

 private:
  static constexpr u32 kMaxStrings = 16;

  bool pack_item(Writer& out, const u8* item) {
    switch (item[0]) {
      case kLogScalar: out.write(item, 2 + item[1]); return true;
      case kLogString: {
        if (string_count_ == kMaxStrings) return false;
        const char* const text = pointer<char>(item);
        const std::string_view string = text ? text : "<null>";
        const u16 place[] = {string_bytes_, static_cast<u16>(std::min<u64>(string.size(), kMaxLogItemSize))};
        strings_[string_count_++] = string.substr(0, place[1]);
        string_bytes_ = static_cast<u16>(string_bytes_ + place[1]);
        write_header(out, kLogString, sizeof place);
        out.write(place);
        return true;
      }
      case kLogBytes: {
        const u8 size = static_cast<u8>(std::min(std::exchange(length_, 0u), kMaxLogItemSize));
        write_header(out, kLogBytes, size);
        out.write(pointer<u8>(item), size);
        return true;
      }
      default: return false;
    }
  }
  static void write_header(Writer& out, LogItem kind, u8 size) {
    out.write(kind);
    out.write(size);
  }

  template <typename T>
  static const T* pointer(const u8* item) {
    const T* value;
    std::memcpy(&value, item + 2, sizeof value);
    return value;
  }

  const u8* const arguments_;
  u32 length_ = 0;
  std::array<std::string_view, kMaxStrings> strings_;
  u32 string_count_ = 0;
  u16 string_bytes_ = 0;
};
}  // namespace

KSQ_status _ksq_os_log_write(LogCoalescer* coalescer, u8 level, const char* format, const u8* arguments) {
  if (!coalescer || level < coalescer->minimum_level) return LogCoalescer::kBelowMinimumLevel;
  std::array<u8, PackedLogEntry::kMaxRecordSize> record;
  Writer out(record);
  out.write(static_cast<u32>(format - __hmx_log_strings));
  if (const KSQ_status status = LogRecordPacker(arguments).pack(out)) return status;
  return _ksq_log_coalescer_write(coalescer, level, static_cast<u32>(out.used()), record.data());
}
