#include "sense/platform/devices.h"

#include "images/devices.h"
#include "sense/model.h"
#include "soc/sense/map.h"

using namespace soc::map;

namespace {
constexpr Sensing kMap = kSensing[kModel.generation - 1];

constexpr PowerDevice kFirstGeneration[] = {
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
constexpr PowerDevice kSecondGeneration[] = {{}};  // others switch the devices on

constexpr RegisterWindow kGates{kMap.power_gates, kPowerGatesSize}, kPowered{kPoweredDomains, 4};
}  // namespace

constinit Platform KSQ_dev_platform = platform_at(kMap.wrapper, kMap.control_block);
constinit PowerManager KSQ_dev_pmgr({kMap.power_manager, kMap.power_manager_size},
                                    kModel.generation == 1 ? kFirstGeneration : kSecondGeneration);

constinit Mailbox KSQ_dev_wrapper_iop_inbox0_cvl = inbox(kMap.wrapper, kSensingManagementLink);
constinit Mailbox KSQ_dev_wrapper_iop_inbox0_smc = outbox(kSensingManagementLink);

constinit PowerDomain power_domains[kPowerDomains] = {
    {kGates, {.on_mask = 0x8}},
    {kGates, {.on_mask = 0x100}},
    {kGates,
     {.on_mask = 0x1, .status_window = kPowered, .status_mask = 0x1, .ready_value = 1, .poll_interval = 10}},
    {kGates,
     {.on_mask = 0x2000,
      .status_window = kPowered,
      .status_mask = 0x2,
      .ready_value = 1,
      .poll_interval = 1000}},
};

constinit DockChannel dock_channel({kMap.dock, kDockSize}, kDockLine, kDockInstance);
constinit DockFifo dock_fifo({kMap.dock + kDockFifo, kDockFifoSize}, 0);
constinit DmaController general_purpose_dma({kMap.dma, kMap.dma_size}, kMap.dma_line, kMap.dma_channels);
