// Records what the display's controller reports about each frame, to analyse the timing. Records are collected while a
// property of the host is on. When the host switches the property off, it receives the records as a file.
#pragma once
#include <memory>

#include "common/io_status.h"
#include "display/protocol/frame_info.h"
#include "display/registry/runtime_properties.h"

namespace GXV {

class FrameInfoBuffer final : PropertyOwner {
 public:
  static constexpr u32 kMaxRecords = 65536;  // further records overwrite the oldest ones
  static constexpr const char* kFilePath = "/var/log/display-frames.bin";

  explicit FrameInfoBuffer(PropMgr& properties) : is_wanted_(properties, *this, false) {}

  void add(const FrameInfo& info);
  IoStatus upload_trace(bool on, const char* name);  // without a name, the records are discarded

 private:
  GXVStatus on_property_changed(RuntimeProperty, bool is_new) override;
  bool send_file_to_host(const char* name) const;
  bool upload_frame_info_chunk(u64 first, u32 count) const;

  Property<RuntimeProperty::frameInfoTraceEnable> is_wanted_;
  std::unique_ptr<FrameInfo[]> ring_;  // null while the trace is off
  u64 written_ = 0;                    // number of records since the trace was switched on
  bool is_uploading_ = false;
};

}  // namespace GXV
