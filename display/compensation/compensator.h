// A panel's correction by some figure that changes: the table that the factory has measured, or one from the host, and those
// who program the hardware with what it says.
#pragma once
// needs: display/compensation/table_format.cpp
#include "display/block_base/block.h"
#include "display/compensation/records.h"

class CompensatorClient {
 public:
  virtual void reconfigure() = 0;  // another table
  virtual void refresh() = 0;      // another figure to look up in it

 protected:
  ~CompensatorClient() = default;
};

// For whoever has several compensators, and an operation for what each of them tells.
template <typename Owner, void (Owner::*reconfigured)(), void (Owner::*refreshed)() = reconfigured>
class CompensatorCalls final : public CompensatorClient {
 public:
  explicit CompensatorCalls(Owner& owner) : owner_(owner) {}
  void reconfigure() override { (owner_.*reconfigured)(); }
  void refresh() override { (owner_.*refreshed)(); }

 private:
  Owner& owner_;
};

// How blocks of data describe tables: by a version, which the reader of a property connects with a form.
enum class TableFormat : u8 { gains, ranged, grid, figures };
struct TableVersion {
  u32 version;
  TableFormat format;
};

class TableCompensator {
 public:
  // Null: it is none of these versions, or damaged.
  static std::unique_ptr<CompensationTable> new_from_data(std::span<const u8> data,
                                                          std::span<const TableVersion> versions);

  explicit TableCompensator(GXV::PipeServices& pipe) : pipe_(pipe) {}
  TableCompensator(const TableCompensator&) = delete;

  virtual void update(u32 /*value*/) {}
  virtual void set_enabled(bool on);
  virtual bool is_enabled() const { return is_enabled_; }
  bool is_configured() const { return is_configured_; }  // it has been told something to correct by
  bool is_active() const { return is_configured_ && is_enabled(); }

  const CompensationTable& table() const { return uses_test_table_ ? test_table() : *table_; }
  void use_test_table(bool on);
  void attach(CompensatorClient& client);
  void remove_client(CompensatorClient& client);  // who ends before the compensator does

 protected:
  ~TableCompensator() = default;

  virtual const CompensationTable& test_table() const = 0;

  // From a property of the factory's; without a good one colours stay as they are.
  bool setup_table(const char* name, std::span<const TableVersion> versions);
  void notify(void (CompensatorClient::*change)());

  GXV::PipeServices& pipe_;
  std::unique_ptr<CompensationTable> table_ = default_table();
  bool is_configured_ = false;

 private:
  static std::unique_ptr<CompensationTable> default_table();

  std::vector<CompensatorClient*> clients_;
  bool is_enabled_ = true, uses_test_table_ = false;
};

// By temperature; the colour matrix of the panel changes what the factory has measured.
class TemperatureCompensator : public TableCompensator, GXV::MatrixHandler::Listener {
 public:
  TemperatureCompensator(GXV::PipeServices& pipe, GXV::MatrixHandler& matrix)
      : TableCompensator(pipe), matrix_(matrix) {
    matrix.listen(*this);
  }

  void update(u32 row_key) override;
  bool load();
  void read_temperature();                        // of the host's power unit, which only counts once
  virtual void set_temperature(s32 degrees) = 0;  // 16.16, of all the panel

 protected:
  ~TemperatureCompensator() = default;

  const CompensationTable& test_table() const override;
  void replace(std::unique_ptr<CompensationTable> table);
  void normalize() { table_->normalize_by_matrix(matrix_); }
  u32 row_key() const { return row_key_; }
  virtual void table_changed() { notify(&CompensatorClient::reconfigure); }

 private:
  void adopt_table();  // a new one has to fit what is known already
  void matrix_changed(u32) override;

  bool has_read_temperature_ = false;
  u32 row_key_ = 0;  // that every table is to have chosen; 0: any

  const GXV::MatrixHandler& matrix_;
};
