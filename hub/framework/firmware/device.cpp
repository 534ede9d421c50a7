#include "hub/framework/firmware/device.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "common/bytes.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"

namespace {
KSQ_status read_at(KSQFirmwareSource& source, u64 offset, std::span<std::byte> to) {
  return source.read({.offset = offset, .file_size = to.size(), .destination = to.data()});
}

struct SegmentTable {
  std::unique_ptr<KSQFirmwareSegment[]> list;
  u32 count = 0;

  std::span<KSQFirmwareSegment> all() const { return {list.get(), count}; }
};

KSQ_status read_table(KSQFirmwareSource& source, const FirmwareTrailer& trailer, SegmentTable& out) {
  const u64 size = source.size();
  if (trailer.version != FirmwareTrailer::kVersion || trailer.table > size ||
      trailer.segments > (size - trailer.table) / sizeof(FirmwareTableEntry))
    return KSQ_ST_UNKNOWN_STATE;
  out = {std::make_unique<KSQFirmwareSegment[]>(trailer.segments), trailer.segments};
  u64 at = trailer.table;
  for (KSQFirmwareSegment& segment : out.all()) {
    FirmwareTableEntry entry;
    if (const KSQ_status status = read_at(source, at, writable_bytes_of(entry))) return status;
    segment = {.address = entry.address,
               .offset = entry.offset,
               .file_size = entry.file_size,
               .memory_size = entry.memory_size,
               .attribute = entry.attribute,
               .flags = entry.flags & ~KSQFirmwareSegment::kWordAccessOnly};
    if (segment.file_size > segment.size()) return KSQ_ST_UNKNOWN_STATE;
    at += sizeof entry;
  }
  return KSQ_ST_OK;
}

KSQ_status read_segments(KSQFirmwareSource& source, SegmentTable& out) {
  FirmwareTrailer trailer{};
  const u64 size = source.size();
  const KSQ_status status = size < sizeof trailer
                                ? KSQ_ST_NOT_FOUND
                                : read_at(source, size - sizeof trailer, writable_bytes_of(trailer));
  if (status != KSQ_ST_OK && status != KSQ_ST_NOT_FOUND) return KSQ_ST_UNKNOWN_STATE;
  if (status == KSQ_ST_OK && trailer.tag == FirmwareTrailer::kTag) return read_table(source, trailer, out);
  out = {std::make_unique<KSQFirmwareSegment[]>(1), 1};
  out.list[0].file_size = size;
  return KSQ_ST_OK;
}

const FirmwareIdentity* find_identity(std::span<const std::byte> first) {
  for (const u32 place : FirmwareIdentity::kPossibleOffsets) {
    if (place + sizeof(FirmwareIdentity) > first.size()) continue;
    const auto* const identity = reinterpret_cast<const FirmwareIdentity*>(first.data() + place);
    if (identity->tag == FirmwareIdentity::kTag && identity->version == FirmwareIdentity::kVersion)
      return identity;
  }
  return nullptr;
}

std::byte* find_record(std::span<std::byte> area, u32 tag, u32 size) {
  FirmwareRecord record;
  while (area.size() >= sizeof record) {
    std::memcpy(&record, area.data(), sizeof record);
    area = area.subspan(sizeof record);
    if (record.size > area.size()) break;
    if (record.tag == tag) return record.size == size ? area.data() : nullptr;
    area = area.subspan(record.size);
  }
  return nullptr;
}
}  // namespace

// Closes the source and unmaps the memory at the end of a load, whatever its result.
class KSQFirmwareDevice::SegmentLoader {
 public:
  SegmentLoader(KSQFirmwareSource& source, KSQSegmentMapper& mapper) : source_(source), mapper_(mapper) {}
  ~SegmentLoader() {
    mapper_.unmap();
    source_.close();
  }
  SegmentLoader(const SegmentLoader&) = delete;

  SegmentTable segments;

 private:
  KSQFirmwareSource& source_;
  KSQSegmentMapper& mapper_;
};

KSQ_status KSQFirmwareDevice::load(KSQFirmwareSource& source) {
  if (const KSQ_status status = willLoad(source)) return status;
  if (const KSQ_status status = source.open()) return status;
  SegmentLoader loading(source, mapper_);
  if (const KSQ_status status = read_segments(source, loading.segments)) return status;
  const auto segments = loading.segments.all();
  if (const KSQ_status status = mapper_.map(segments)) return status;
  if (const KSQ_status status = source.begin()) return status;
  for (KSQFirmwareSegment& segment : segments) {
    if (const KSQ_status status = willLoadSegment(segment)) return status;
    if (const KSQ_status status = source.read(segment)) return status;
    if (const KSQ_status status = didLoadSegment(segment)) return status;
  }
  if (const KSQ_status status = source.finish()) return status;
  if (const KSQ_status status = read_identity(segments)) return status;
  return didLoad();
}

KSQ_status KSQFirmwareDevice::read_identity(std::span<const KSQFirmwareSegment> segments) {
  if (segments.empty()) return KSQ_ST_OK;
  const std::span first(segments[0].destination, segments[0].size());
  const FirmwareIdentity* const found = find_identity(first);
  if (!found) return KSQ_ST_OK;
  const FirmwareIdentity identity = *found;
  store_name(name_, segments[0].address, identity.name);
  store_name(second_name_, segments[0].address, identity.second_firmware_name);
  u64 identifier = 0;
  if (const KSQ_status status = identify(identifier)) return status;
  if (identifier) const_cast<FirmwareIdentity*>(found)->identifier = identifier;
  std::ranges::copy(identity.uuid, uuid_.begin());
  return process_firmware_records(first, identity, segments.size() > 1);
}

KSQ_status KSQFirmwareDevice::process_firmware_records(std::span<std::byte> first,
                                                       const FirmwareIdentity& identity, bool is_segmented) {
  if (identity.records > first.size() || identity.records_size > first.size() - identity.records)
    return KSQ_ST_OK;
  const auto area = first.subspan(identity.records, identity.records_size);
  if (is_segmented)
    if (std::byte* const flag = find_record(area, FirmwareRecord::kLoaderTag, 1)) *flag = {};
  if (const KSQ_status status = processRecords(area, first.size())) return status;
  KSQ_cache_clean(area.data(), area.size());
  return KSQ_ST_OK;
}

KSQFirmwareDevice::~KSQFirmwareDevice() {
  free_name(name_);
  free_name(second_name_);
}
void KSQFirmwareDevice::free_name(const char* name) {
  if (name != kUnknownName) free(const_cast<char*>(name));
}
void KSQFirmwareDevice::store_name(const char*& name, u64 start, u32 offset) {
  const char* const copy = offset ? mapper_.copyString(start + offset) : nullptr;
  if (!copy) return;
  free_name(name);
  name = copy;
}

KSQ_status KSQFirmwareDevice::powerUp() {
  for (const u32 domain : {domains_.second, domains_.main})
    if (domain)
      if (const KSQ_status status = _ksq_pmgr_set_target_state(domain, KSQ_DEVICE_ON)) return status;
  return KSQ_ST_OK;
}
KSQ_status KSQFirmwareDevice::powerDown() {
  for (const u32 domain : {domains_.main, domains_.second})
    if (domain)
      if (const KSQ_status status = _ksq_pmgr_set_target_state(domain, KSQ_DEVICE_OFF)) return status;
  return KSQ_ST_OK;
}
KSQ_status KSQFirmwareDevice::reset() { return KSQ_dev_pmgr.reset(domains_.main, 1, false); }
