// The devices of the second generation of sensing coprocessors.
#include "images/sensefw/devices.h"
#include "sense/model.h"

constinit const WatchModelConfig watch_model_config{};

namespace {
constexpr const chip::SensingAddressMap& kSensingMap = chip::kSensingAddressMaps[1];
constexpr RegisterWindow kPowerGates = power_gates(kSensingMap);

// Empty, since other coprocessors control the power of this chip's devices.
constexpr PowerDevice kPowerDevices[] = {{}};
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
                              sequencer_settings(serial_interface, kSensingMap.sequencer_interrupt, 16));
constinit SerialInterface crown_serial_interface({chip::kCrownSerialInterfaceAddress, 0x100});
constinit Sequencer crown_sequencer({chip::kCrownSequencerAddress, 0x1000},
                                    sequencer_settings(crown_serial_interface, chip::kCrownSequencerInterrupt,
                                                       16));
constinit RegisterWindow display_sync{chip::kDisplaySyncAddress, chip::kDisplaySyncSize};
constinit RegisterWindow watchdog_timer{chip::watchdog_timer_address(kSensingMap), 8};
constinit const u32 watchdog_timer_line = kSensingMap.watchdog_interrupt;
