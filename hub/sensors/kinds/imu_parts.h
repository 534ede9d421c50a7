// The accelerometer and the gyroscope of a combined chip. They handle their clients, and call the driver to access the
// chip. If its chip is missing, the driver detaches them.
#pragma once
#include "hub/sensors/inertial/imu_driver.h"
#include "hub/sensors/kinds/accel.h"
#include "hub/sensors/kinds/gyro.h"

template <typename Kind, HMXImuDriver::Part part>
class ImuSensorBase : public Kind {
 public:
  constexpr ImuSensorBase(HMXImuDriver& driver, SensorController& controller)
      : Kind(controller), driver_(&driver) {}

  void detach() { driver_ = nullptr; }

  IoStatus probe(u32&) override {
    return call_driver([&] { return driver_->readIdentity(); });
  }
  // Properties that the driver does not support are handled by the base class.
  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    const IoStatus status = call_driver([&] { return driver_->getProperty(key, out, client); });
    return status == IoStatus::unsupported ? Kind::getProperty(key, out, client) : status;
  }
  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    const IoStatus status = call_driver([&] { return driver_->setProperty(key, data, client); });
    return status == IoStatus::unsupported ? Kind::setProperty(key, data, client) : status;
  }
  IoStatus checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) override {
    const IoStatus status = call_driver([&] { return driver_->runSelfTest(part, from, to, configuration); });
    return status == IoStatus::unsupported ? Kind::checkOperatingMode(from, to, configuration) : status;
  }

  bool canChangeOperatingMode(u32 feature) override {
    return !driver_ || driver_->canChangeOperatingMode(part, feature);
  }
  IoStatus setPower(bool on) override {
    return call_driver([&] { return driver_->restoreRegisters(part, on); });
  }
  IoStatus setEnabled(bool on) override {
    return call_driver([&] { return driver_->setPartEnabled(part, on); });
  }
  IoStatus setActive(bool on) override {
    return call_driver([&] { return driver_->setDataInterrupt(part, on); });
  }
  IoStatus configureRate(u32 interval, u32 latency, u32 mode, u32 secondary_interval) override {
    return call_driver(
        [&] { return driver_->configureRates(part, interval, latency, mode, secondary_interval); });
  }
  u32 noiseAmplitude(u32 level) override { return driver_ ? driver_->scaleSample(part, level) : 0; }
  IoStatus readRegisters(u32 address, std::span<std::byte> out) override {
    return call_driver([&] { return driver_->readRegister(address, out); });
  }
  IoStatus writeRegisters(u32 address, Bytes data) override {
    return call_driver([&] { return driver_->writeRegister(address, data); });
  }
  IoStatus readChipInterval(u32& interval) override {
    return call_driver([&] { return driver_->getInterval(part, interval); });
  }
  IoStatus readChipState(Writer& out) override {
    return call_driver([&] { return driver_->readChipState(part, out); });
  }
  RegisterList getRegisterList() override { return driver_ ? driver_->registerDumpList() : RegisterList{}; }
  void dumpComponentCheck(u32 section, TaggedWriter& out) override {
    if (driver_) driver_->printStatus(section, out);
    Kind::dumpComponentCheck(section, out);
  }

  IoStatus getFilterTable(Writer& out) override {
    return call_driver([&] { return driver_->filterTable(part, out); });
  }
  IoStatus applyFullScale(u32 range) override {
    return call_driver([&] { return driver_->setRange(part, range); });
  }
  IoStatus readFullScale(u32& range) override {
    return call_driver([&] { return driver_->getRange(part, range); });
  }
  IoStatus setFilter(u32 filter) override {
    return call_driver([&] { return driver_->setFilter(part, filter); });
  }
  IoStatus getFilter(u32& filter) override {
    return call_driver([&] { return driver_->getFilter(part, filter); });
  }
  IoStatus setChipMode(u32 mode) override {
    return call_driver([&] { return driver_->setMode(part, mode); });
  }
  IoStatus getChipMode(u32& mode) override {
    return call_driver([&] { return driver_->getMode(part, mode); });
  }

 protected:
  template <typename Function>
  IoStatus call_driver(Function function) const {
    return driver_ ? function() : IoStatus::no_device;
  }

  HMXImuDriver* driver_;
};

class ImuAccelPart final : public ImuSensorBase<Accel, HMXImuDriver::kAccelerometer> {
 public:
  constexpr explicit ImuAccelPart(HMXImuDriver& driver,
                                  AccelController::Filters filters = AccelController::kSelectableFilters)
      : ImuSensorBase(driver, controller_), controller_(*this, filters) {}

 private:
  // Maximum number of clients that are services or the host's endpoint. There is additional space for processes of the
  // host.
  static constexpr u32 kMaxServiceClients = 12;
  ControllerWithClientStorage<AccelController, kMaxHostProcessClients + kMaxServiceClients> controller_;
};

class ImuGyroPart : public ImuSensorBase<Gyro, HMXImuDriver::kGyroscope> {
 public:
  IoStatus getRangeTable(Writer& out) override {
    return call_driver([&] { return driver_->rangeTable(HMXImuDriver::kGyroscope, out); });
  }

 protected:
  using ImuSensorBase::ImuSensorBase;
  ~ImuGyroPart() = default;
};

template <typename Controller>
class ImuGyroPartWithController final : public ImuGyroPart {
 public:
  template <typename... Arguments>
  constexpr explicit ImuGyroPartWithController(HMXImuDriver& driver, Arguments... arguments)
      : ImuGyroPart(driver, controller_), controller_(*this, arguments...) {}

 private:
  ControllerWithClientStorage<Controller, 8> controller_;
};
