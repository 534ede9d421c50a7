// Corrects a property of the panel depending on a changing value. The table comes from the factory or the host. Clients
// are notified when they must update the hardware.
#pragma once
// needs: display/compensation/table_format.cpp
#include "display/block_base/block.h"
#include "display/compensation/records.h"

class CompensatorClient {
 public:
  virtual void reconfigure() = 0;  // the table has changed
  virtual void refresh() = 0;      // the value to look up has changed

 protected:
  ~CompensatorClient() = default;
};

// Forwards the notifications of one compensator to two functions of `Owner`. An owner that follows several compensators
// has one such object for each of them, with different functions.
template <typename Owner, void (Owner::*reconfigured)(), void (Owner::*refreshed)() = reconfigured>
class CompensatorClientAdapter final : public CompensatorClient {
 public:
  explicit CompensatorClientAdapter(Owner& owner) : owner_(owner) {}
  void reconfigure() override { (owner_.*reconfigured)(); }
  void refresh() override { (owner_.*refreshed)(); }

 private:
  Owner& owner_;
};

// The formats of compensation tables. Each property has its own version numbers, which are mapped to these formats.
enum class TableFormat : u8 { gains, gains_with_key_range, grid, one_value_per_entry };
struct TableVersion {
  u32 version;
  TableFormat format;
};

class TableCompensator {
 public:
  // Returns null if the data are damaged or have none of these versions.
  static std::unique_ptr<CompensationTable> new_from_data(std::span<const u8> data,
                                                          std::span<const TableVersion> versions);

  explicit TableCompensator(GXV::PipeServices& pipe) : pipe_(pipe) {}
  TableCompensator(const TableCompensator&) = delete;

  virtual void update(u32 /*value*/) {}
  virtual void set_enabled(bool on);
  virtual bool is_enabled() const { return is_enabled_; }
  bool is_configured() const { return is_configured_; }  // whether a key to look up in the table was set
  bool is_active() const { return is_configured_ && is_enabled(); }

  const CompensationTable& table() const { return uses_test_table_ ? table_for_test() : *table_; }
  void use_test_table(bool on);
  void attach(CompensatorClient& client);
  void remove_client(CompensatorClient& client);  // necessary if a client is destroyed before the compensator

 protected:
  ~TableCompensator() = default;

  virtual const CompensationTable& table_for_test() const = 0;

  // Loads a table that was measured at the factory, from the product data with this name. Without a valid table, the
  // colours stay unchanged.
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

// Corrects the panel's colours according to its temperature, with a table from the factory. The panel's colour matrix
// modifies this table.
class TemperatureCompensator : public TableCompensator, GXV::MatrixHandler::Listener {
 public:
  TemperatureCompensator(GXV::PipeServices& pipe, GXV::MatrixHandler& matrix)
      : TableCompensator(pipe), matrix_(matrix) {
    matrix.add_listener(*this);
  }

  void update(u32 row_key) override;
  bool load();
  // Uses the temperature of the host's power unit until the panel's own temperature is set. Has no effect after it has
  // succeeded once.
  void read_temperature();
  virtual void set_temperature(s32 degrees) = 0;  // degrees (16.16), for the whole panel

 protected:
  ~TemperatureCompensator() = default;

  const CompensationTable& table_for_test() const override;
  void replace(std::unique_ptr<CompensationTable> table);
  void normalize_table() { table_->normalize_by_matrix(matrix_); }
  u32 row_key() const { return row_key_; }
  virtual void on_table_changed() { notify(&CompensatorClient::reconfigure); }

 private:
  // Selects the row of a new table for the current brightness, and normalizes the gains.
  void prepare_new_table();
  void matrix_changed(u32) override;

  bool has_read_temperature_ = false;
  u32 row_key_ = 0;  // the brightness that selects the row of a table; 0: not known yet

  const GXV::MatrixHandler& matrix_;
};
