// The devices of the first generation of sensing coprocessors.
#include "images/sensefw/devices.h"

namespace {
constexpr const chip::SensingAddressMap& kSensingMap = chip::kSensingAddressMaps[0];
constexpr RegisterWindow kPowerGates = power_gates(kSensingMap);

constexpr PowerDevice kPowerDevices[] = {
    {.id = 0x49, .power_state = 0x8'C000},
    {.id = 0x4A, .power_state = 0x8'C008},
    {.id = 0x4B, .power_state = 0x8'C010},
    {.id = 0x4C, .power_state = 0x8'C018},
    {.id = 0x4D, .power_state = 0x8'C030},
    {.id = 0x4E, .power_state = 0x8'C048},
    {.id = 0x4F, .power_state = 0x8'C050},
    {.id = 0x50, .power_state = 0x8'C060},
    {},
};
}  // namespace

constinit Platform KSQ_dev_platform = make_platform(kSensingMap.wrapper, kSensingMap.control_block);
constinit PowerManager KSQ_dev_pmgr({kSensingMap.power_manager, kSensingMap.power_manager_size},
                                    kPowerDevices);

constinit Mailbox KSQ_dev_wrapper_iop_inbox0_cvl = inbox(kSensingMap.wrapper, chip::kSensingManagementLink);
constinit Mailbox KSQ_dev_wrapper_iop_inbox0_smc = outbox(chip::kSensingManagementLink);

constinit PowerDomain power_domains[kPowerDomainCount] = {{kPowerGates, {.on_mask = 0x8}},
                                                          {kPowerGates, {.on_mask = 0x100}},
                                                          {kPowerGates, power_domain(0x1, 0x1, 10)},
                                                          {kPowerGates, power_domain(0x2000, 0x2, 1000)}};

constinit DockChannel dock_channel({kSensingMap.dock, chip::kDockSize}, chip::kDockInterrupt,
                                   chip::kDockInstanceIndex);
constinit DockFifo dock_fifo({kSensingMap.dock + chip::kDockFifoOffset, chip::kDockFifoSize}, 0);
constinit DmaController general_purpose_dma({kSensingMap.dma, kSensingMap.dma_size},
                                            kSensingMap.dma_interrupt, kSensingMap.dma_channels);
constinit Mailbox32 coprocessor_inbox({kSensingMap.coprocessor, kMailbox32Size}, Mailbox32::inbox);
constinit Mailbox32 coprocessor_outbox({kSensingMap.coprocessor, kMailbox32Size}, Mailbox32::outbox);
constinit PinController always_on_pins({chip::kSensingPinsAddress, 0x1000}, kPinSettings);
constinit SerialInterface serial_interface({kSensingMap.serial_interface, 0x100});
constinit Sequencer sequencer({kSensingMap.sequencer, 0x1000},
                              sequencer_settings(serial_interface, kSensingMap.sequencer_interrupt, 13,
                                                 0x0124'9F00));
constinit RegisterWindow watchdog_timer{chip::watchdog_timer_address(kSensingMap), 8};
constinit const u32 watchdog_timer_line = kSensingMap.watchdog_interrupt;
