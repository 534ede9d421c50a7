// Settings of the panel that depend on its brightness code (0 to 1023): the slew rate of its source lines, and a
// voltage.
#pragma once
#include <optional>

#include "display/compensation/compensator.h"

struct DBSRRecord {
  struct CodeValuePair {
    u32 code, value;
  };
  u32 version;
  CodeValuePair pairs[CompensationTable::kMaxEntries];
  u16 count, current_code;  // `current_code` is read-only
};
static_assert(sizeof(DBSRRecord) == 168);

class DBSRCompensator final : public TableCompensator {
 public:
  explicit DBSRCompensator(GXV::PipeServices& pipe);  // until a table is loaded, `value` returns a constant

  void load();
  u16 value() const;
  u16 code() const { return code_; }
  void set_code(u16 code);

  // The record that the host reads and writes.
  GXVStatus get_record(DBSRRecord& record);
  GXVStatus set_record(const DBSRRecord& record);

 private:
  const CompensationTable& table_for_test() const override { return *table_; }
  u16 code_ = 0;
};

class DBVVPCompensator final : public TableCompensator {
 public:
  // Until a table is loaded, `value` returns values of a typical panel.
  explicit DBVVPCompensator(GXV::PipeServices& pipe);

  void load();
  u16 value() const;
  u16 code() const { return code_; }
  void set_code(u16 code, bool is_dimmed_digitally);

 private:
  const CompensationTable& table_for_test() const override { return *table_; }
  std::optional<u16> digital_value_;
  u16 code_ = 0;
  bool is_dimmed_digitally_ = false;
};
