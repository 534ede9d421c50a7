// Devices of the sensing coprocessor that other images do not have.
#pragma once
#include "kernel/drivers/mailboxes/dev_mailbox32.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/drivers/peripherals/dev_dma.h"
#include "kernel/drivers/peripherals/dev_pins.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/drivers/power/dev_power_domain.h"
#include "kernel/drivers/scm/sequencer.h"
#include "sense/platform/dock/dock_fifo.h"

// Mailboxes of the always-on processor and of the system management controller.
extern Mailbox KSQ_dev_wrapper_iop_inbox0_cvl, KSQ_dev_wrapper_iop_inbox0_smc;

// The power domains, which share a control register.
enum PowerDomainNumber { kFirstDomain, kCoprocessorDomain, kDramDomain, kLastDomain, kPowerDomainCount };
extern PowerDomain power_domains[kPowerDomainCount];

extern DockChannel dock_channel;
extern DockFifo dock_fifo;  // the FIFO to the host
extern DmaController general_purpose_dma;

extern Mailbox32 coprocessor_inbox, coprocessor_outbox;  // mailboxes of the second sensing coprocessor

extern PinController always_on_pins;
extern SerialInterface serial_interface;
extern Sequencer sequencer;  // sequencer for the touch controller and the optical front ends

// These devices only exist in the second generation.
extern SerialInterface crown_serial_interface;
extern Sequencer crown_sequencer;
extern RegisterWindow display_sync;  // causes an interrupt with each frame of the display
