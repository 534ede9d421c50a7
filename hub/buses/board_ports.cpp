#include "hub/buses/board_ports.h"

#include <array>

#include "hub/buses/two_wire/i2c_raw_controller.h"
#include "hub/framework/devices.h"

namespace {
using BusChannels = std::array<HMXBusChannel, 2>;

// Returns the channels of a chip. The first channel is for single transfers; the second channel is triggered by the
// chip's pin.
constexpr BusChannels channels(u16 access, u16 stream, u16 pin, u32 pin_function, u16 address,
                               const HMXBusSetup& setup = {}) {
  return {{{.channel = access, .bus_address = address, .bus_setup = setup},
           {.channel = stream,
            .bus_address = address,
            .pin_controller = &pins,
            .pin = pin,
            .pin_function = pin_function,
            .bus_setup = setup}}};
}

constexpr HMXBusSetup kBmi284Bus{.frequency = 12'000'000, .mode = 0, .bits_per_word = 16, .is_inverted = 0};
constexpr HMXBusSetup kBmi262Bus{.frequency = 8'000'000, .mode = 0, .bits_per_word = 8, .is_inverted = 0};

constexpr HMXBusSetup kRadioBus{.frequency = 12'000'000, .mode = 0, .bits_per_word = 32, .is_inverted = 1};

constexpr BusChannels kBmi284Channels = channels(1, 5, 31, KSQ_PIN_FUNCTION_1, 4, kBmi284Bus);
constexpr BusChannels kPressureChannels = channels(0, 1, 38, KSQ_PIN_FUNCTION_1, 0x76);
constexpr BusChannels kCompassChannels = channels(7, 5, 34, KSQ_PIN_FUNCTION_2, 0x0E);

constinit BusChannels bmi284 = kBmi284Channels, bmi284tc = kBmi284Channels;
constinit BusChannels bmi262 = channels(2, 1, 122, KSQ_PIN_FUNCTION_1, 0, kBmi262Bus);
constinit BusChannels pressure = kPressureChannels, early_pressure = kPressureChannels;
constinit BusChannels hscdtd602a = kCompassChannels, tld3170 = kCompassChannels;
constinit BusChannels adc = channels(0, 1, 78, KSQ_PIN_FUNCTION_2, 0x49);
constinit BusChannels light = channels(3, 2, 39, KSQ_PIN_FUNCTION_1, 0x29);
constinit BusChannels ranging_radio = channels(2, 1, 117, KSQ_PIN_FUNCTION_1, 0, kRadioBus);
constinit HMXBusChannel package_temperature[] = {{.channel = 2, .bus_address = 0x4A}};
constinit HMXBusChannel amplifier[] = {{.channel = I2CController::kAnyFreeSlot, .bus_address = 0x30}};
constinit HMXBusChannel radio_temperature[] = {{.channel = 3, .bus_address = 0x48}};

constexpr HMXRegisterPortConfig kBmi284Config{.address_bytes = 2, .value_bytes = 2, .read_bits = 0x8000};
constexpr HMXRegisterPortConfig kBmi262Config{.read_bits = 0x80};
constexpr HMXRegisterPortConfig kByteRegisterConfig{}, kPressureConfig{.big_endian = true};
constexpr HMXRegisterPortConfig kRadioConfig{.address_bytes = 4,
                                             .value_bytes = 4,
                                             .write_bits = 0xC000'0000,
                                             .read_bits = 0x4000'0000,
                                             .zero_fill = true,
                                             .max_transfer_time = 80'000};
constexpr HMXRegisterPortConfig kAmplifierConfig{.address_bytes = 4};
constexpr HMXRegisterPortConfig kWordRegisterConfig{.value_bytes = 2, .big_endian = true};
}  // namespace

constinit I2CController i2c_master(command_bus, "i2cm2");

namespace {
constinit I2CRawController i2c_raw_controller(i2c_master);
}

constinit SPISCMController spi_controllers[3] = {
    SPISCMController(sequencers[0]), SPISCMController(sequencers[1]), SPISCMController(sequencers[2])};
constinit I2CSCMController i2c_controllers[2] = {I2CSCMController(sequencers[3]),
                                                 I2CSCMController(sequencers[4])};

constinit HMXRegisterPort bmi284_port(spi_controllers[0], bmi284, kBmi284Config);
constinit HMXRegisterPort bmi284tc_port(spi_controllers[0], bmi284tc, kBmi284Config);
constinit HMXRegisterPort bmi262_port(spi_controllers[2], bmi262, kBmi262Config);
constinit HMXRegisterPort pressure_port(i2c_controllers[0], pressure, kPressureConfig);
constinit HMXRegisterPort early_pressure_port(i2c_controllers[0], early_pressure, kPressureConfig);
constinit HMXRegisterDevice hscdtd602a_port(i2c_controllers[0], hscdtd602a, kByteRegisterConfig);
constinit HMXRegisterDevice tld3170_port(i2c_controllers[0], tld3170, kByteRegisterConfig);
constinit HMXRegisterPort adc_port(i2c_controllers[1], adc, kWordRegisterConfig);
constinit HMXRegisterPort light_sensor_port(i2c_controllers[0], light, kByteRegisterConfig);
constinit HMXRegisterPort package_temperature_port(i2c_controllers[1], package_temperature,
                                                   kWordRegisterConfig);
constinit HMXRegisterPort radio_temperature_port(i2c_controllers[1], radio_temperature, kWordRegisterConfig);
constinit HMXRegisterPort ranging_radio_port(spi_controllers[1], ranging_radio, kRadioConfig);
constinit HMXRegisterPort amplifier_port(i2c_raw_controller, amplifier, kAmplifierConfig);
