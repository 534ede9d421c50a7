// Register ports of this board's chips: their buses, addresses and pins. If one of several chips may be mounted at a
// place, each chip's driver has its own port, and these ports share their sequencer channels.
#pragma once
#include "hub/buses/register_port.h"
#include "hub/buses/sequencer/i2c_scm_controller.h"
#include "hub/buses/sequencer/spi_scm_controller.h"
#include "hub/buses/two_wire/i2c_controller.h"

extern SPISCMController spi_controllers[3];  // "spi0" to "spi2"
extern I2CSCMController i2c_controllers[2];  // "i2cm0", "i2cm1"
extern I2CController i2c_master;             // "i2cm2"

extern HMXRegisterPort bmi284_port, bmi284tc_port, bmi262_port;
extern HMXRegisterPort pressure_port, early_pressure_port;
extern HMXRegisterDevice hscdtd602a_port, tld3170_port;  // the compass
extern HMXRegisterPort adc_port;
extern HMXRegisterPort light_sensor_port;
extern HMXRegisterPort amplifier_port;
extern HMXRegisterPort package_temperature_port, radio_temperature_port;
extern HMXRegisterPort ranging_radio_port;
