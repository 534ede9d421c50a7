// The sensing coprocessor's devices, besides those that every image has.
#pragma once
#include "kernel/devices/dev_dma.h"
#include "kernel/devices/dev_pmgr.h"
#include "kernel/devices/dev_power_domain.h"
#include "kernel/devices/mailbox.h"
#include "sense/platform/dock/dock_fifo.h"

// From and to the system management controller.
extern Mailbox KSQ_dev_wrapper_iop_inbox0_cvl, KSQ_dev_wrapper_iop_inbox0_smc;

// They share a control register.
enum PowerDomainNumber { kFirstDomain, kCoprocessorDomain, kDramDomain, kLastDomain, kPowerDomains };
extern PowerDomain power_domains[kPowerDomains];

extern DockChannel dock_channel;
extern DockFifo dock_fifo;  // to the host
extern DmaController general_purpose_dma;
