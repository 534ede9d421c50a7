#include "hub/framework/devices.h"

#include "chip/hub.h"
#include "hub/audio/drivers/krov/firmware.h"
#include "hub/audio/drivers/windows.h"
#include "hub/framework/patches.h"
#include "images/devices.h"

using namespace chip;

namespace {
consteval PowerDevice power_device(u32 id) {
  return {id, always_on_power_configuration_address(id), always_on_power_state(id)};
}
constexpr PowerDevice kPowerDevices[] = {
    power_device(0x01), power_device(0x3F), power_device(0x4D),
    power_device(0x02), power_device(0x03), power_device(0x04),
    power_device(0x05), power_device(0x06), power_device(0x07),
    power_device(0x0B), power_device(0x0C), power_device(0x0D),
    power_device(0x12), power_device(0x13), power_device(0x14),
    power_device(0x15), power_device(0x16), power_device(0x18),
    power_device(0x31), power_device(0x3D), power_device(0x42),
    power_device(0x4A), power_device(0x62), power_device(0x63),
    power_device(0x64), {},
};

constexpr RegisterWindow kPowerGates{kAlwaysOnPeripheralsAddress + 0x1'4000, 4};
constexpr u64 kRegisterPageSize = 4096;

// The chip does not report when a domain is powered, so the driver waits for a fixed time.
constexpr PowerDomainSettings power_domain(u32 bit, const char* name) {
  constexpr u64 kRamp = 50;  // in microseconds
  return {.on_mask = 1u << bit, .poll_interval = kRamp / 5, .ramp_delay = kRamp, .name = name};
}

constexpr Sequencer make_sequencer(u32 number, KSQ_dev_handle& interface, SequencerSettings::Mode mode) {
  const u32 line = sequencer_interrupt(number);
  return {{sequencer(number), kRegisterPageSize},
          {.parent = &interface,
           .mode = mode,
           .done_line = line,
           .threshold_line = line + 1,
           .error_line = line + 2}};
}

constexpr RegisterWindow shim_channel(u32 number) {
  return {kAlwaysOnShimAddress + 0x4000 * u64{number}, 0x4000};
}

constexpr RegisterPatch kTunables[] = {
    {kAlwaysOnPeripheralsAddress, kRegisterPageSize, 0x0, 4, 0xFFFF'FFFC, 0x1E8},
    {kAlwaysOnPeripheralsAddress, kRegisterPageSize, 0x40C, 4, 0xFF00'00FF, 0x23'4000},
    {sequencer(0), kRegisterPageSize, 0xC, 4, 0xFE00'0000, 0x124'9F00},
    {sequencer(1), kRegisterPageSize, 0xC, 4, 0xFE00'0000, 0x124'9F00},
    {sequencer(2), kRegisterPageSize, 0xC, 4, 0xFE00'0000, 0x124'9F00},
    {sequencer(3), kRegisterPageSize, 0xC, 4, 0xFE00'0000, 0x124'9F00},
    {sequencer(4), kRegisterPageSize, 0xC, 4, 0xFE00'0000, 0x124'9F00},
    {serial_interface_address(0), kRegisterPageSize, 0x50, 4, 0xFFFF'FFFE, 0x1},
    {serial_interface_address(1), kRegisterPageSize, 0x50, 4, 0xFFFF'FFFE, 0x1},
    {serial_interface_address(2), kRegisterPageSize, 0x50, 4, 0xFFFF'FFFE, 0x1},
};

constexpr ClockSetting kClocks[] = {
    {0x18, 0x0, 0x1FF'FFFF, 0x100'0054},
    {0x07, 0xC, 0x1FF'FFFF, 0x100'00A8},
    {0x4A, 0x10, 0x1FF'FFFF, 0x100'0054},
    {0x42, 0x14, 0x1FF'FFFF, 0x100'0054},
};

constexpr PinSetting HMX_gpio_table[] = {
    {0x7A, 0x400}, {0x74, 0x807}, {0x75, 0x400}, {0x26, 0x208}, {0x4F, 0x8},
};
}  // namespace

constinit Platform KSQ_dev_platform =
    make_platform(kAlwaysOnWrapperRegistersAddress, kAlwaysOnControlBlockAddress);
constinit PowerManager KSQ_dev_pmgr({kAlwaysOnPowerManagerAddress, kAlwaysOnPowerManagerSize}, kPowerDevices);
constinit PowerDomain power_domains[4] = {
    {kPowerGates, power_domain(0, "media")},
    {kPowerGates, power_domain(1, "dram")},
    {kPowerGates, power_domain(2, "display")},
    {kPowerGates, power_domain(3, "dev")},
};

constinit Mailbox sensing_inbox = inbox(kAlwaysOnWrapperRegistersAddress, kSensingLink);
constinit Mailbox sensing_outbox = outbox(kSensingLink);
constinit Mailbox display_inbox = inbox(kAlwaysOnWrapperRegistersAddress, kDisplayLink);
constinit Mailbox display_outbox = outbox(kDisplayLink);
constinit Mailbox bluetooth_inbox = inbox(kAlwaysOnWrapperRegistersAddress, kBluetoothLink);
constinit Mailbox bluetooth_outbox = outbox(kBluetoothLink);

// The fourth interrupt group belongs to the sensing coprocessor, which shares this block.
constinit PinController pins({kPinsAddress, kRegisterPageSize},
                             {.first_line = kFirstPinInterrupt, .reserved_groups = 1 << 3});

constinit SerialInterface serial_interfaces[3] = {
    SerialInterface({serial_interface_address(0), kRegisterPageSize}),
    SerialInterface({serial_interface_address(1), kRegisterPageSize}),
    SerialInterface({serial_interface_address(2), kRegisterPageSize}),
};
constinit TwoWireInterface two_wire_interfaces[2] = {
    {{serial_interface_address(3), kRegisterPageSize}, serial_interface_interrupt(3)},
    {{serial_interface_address(4), kRegisterPageSize}, serial_interface_interrupt(4)},
};
constinit Sequencer sequencers[5] = {
    make_sequencer(0, serial_interfaces[0], Sequencer::kSerial),
    make_sequencer(1, serial_interfaces[1], Sequencer::kSerial),
    make_sequencer(2, serial_interfaces[2], Sequencer::kSerial),
    make_sequencer(3, two_wire_interfaces[0], Sequencer::kNotifiesParent),
    make_sequencer(4, two_wire_interfaces[1], Sequencer::kNotifiesParent),
};
constinit CommandBus command_bus({kCommandBusAddress, kCommandBusSize},
                                 {.line = kCommandBusInterrupt, .time_limit = 10'000, .max_write_size = 255});

constinit RandomGenerator _ksq_prng_device({.entropy = &hub_patch_random_entropy,
                                            .chip_id = &hub_patch_chip_id,
                                            .nonce = &hub_patch_random_nonce});

constinit RegisterWindow power_gate_window{kAlwaysOnPeripheralsAddress + 0x1'4008, 12};
constinit RegisterWindow clock_window{kAlwaysOnPeripheralsAddress + 0x100, 28};
constinit RegisterWindow bluetooth_state_window{kBluetoothBlockAddress + 0x1D8, 24};
constinit RegisterWindow bluetooth_control_window{kBluetoothBlockAddress + 0x1A0, 56};
constinit RegisterWindow controller_doorbells{kSystemControllerDoorbellsAddress, kRegisterPageSize};

constinit const std::span<const RegisterPatch> HMX_register_tunables = kTunables;
constinit const std::span<const ClockSetting> HMX_clock_settings = kClocks;
std::span<const PinSetting> HMX_gpio_table_get() { return HMX_gpio_table; }

// Uses the first bank of interrupt registers. The second one belongs to the DMA shim coprocessor.
constinit DmaShim dma_shim({kAlwaysOnShimControlAddress, 0x2000}, 0,
                           {.request = kAlwaysOnShimInterrupt,
                            .done = kAlwaysOnShimInterrupt + 1,
                            .unavailable = kAlwaysOnShimInterrupt + 2});
constinit Uart baseband_uart({kBasebandUartAddress, kRegisterPageSize}, {.line = kBasebandUartInterrupt});
constinit DmaShimChannel baseband_transmitter(shim_channel(kBasebandShimChannel), dma_shim,
                                              {.number = kBasebandShimChannel,
                                               .direction = ShimDirection::transmit,
                                               .fifo_size = 256,
                                               .threshold = 256,
                                               .peripheral = kBasebandUartAddress});
constinit DmaShimChannel baseband_receiver(
    shim_channel(kBasebandShimChannel), dma_shim,
    {.number = kBasebandShimChannel, .fifo_size = 256, .threshold = 64, .peripheral = kBasebandUartAddress});
constinit const std::array<PinSetting, 2> baseband_pins{
    {{kBasebandReceivePin, KSQ_PIN_FUNCTION_1}, {kBasebandTransmitPin, KSQ_PIN_FUNCTION_1}}};

constinit RegisterWindow audio_register_windows[] = {
    {kAlwaysOnPowerManagerAddress, kAlwaysOnPowerManagerSize},
    {kAlwaysOnPeripheralsAddress, kRegisterPageSize},
    {kMicrophoneInterfaceAddress, kMicrophoneInterfaceSize},
    {kDecimatorAddress, kDecimatorSize},
    {kSerialAudioAddress, kSerialAudioSize},
    {kSerialFifosAddress, kSerialFifosSize},
    {kKrovMemoryAddress, kKrovMemorySize},
    {kKrovWrapperAddress, kKrovWrapperSize},
    {kKrovFifosAddress, kKrovFifosSize},
    {kKrovSerialAddress, kKrovSerialRegistersSize},
};
constinit const u32 krov_line = kKrovInterrupt;
constinit KSQMemoryWindow krov_firmware_window(0, kKrovMemorySize, kKrovMemoryAddress);
constinit DmaShimChannel microphone_channel(
    shim_channel(kMicrophoneShimChannel), dma_shim,
    {.number = kMicrophoneShimChannel, .fifo_start = 256, .fifo_size = 2048, .threshold = 2048});
constinit DmaShimChannel haptic_channel(shim_channel(kHapticShimChannel), dma_shim,
                                        {.number = kHapticShimChannel,
                                         .direction = ShimDirection::transmit,
                                         .fifo_start = 256,
                                         .fifo_size = kHapticFifoSize,
                                         .threshold = kHapticFifoSize});
