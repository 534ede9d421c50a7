// All endpoints of the image, in the order in which they are opened.
#pragma once
#include "hub/framework/endpoints/interrupt_endpoint.h"
#include "hub/framework/endpoints/mailbox_endpoint.h"

std::span<HMXEndpoint* const> all_endpoints();
HMXEndpoint* HMX_endpoint_find(EndpointKind kind, std::string_view name);  // null if there is none

// Endpoints whose stored reports or answers did not fit try again soon, because the other side does not report when it
// has read. Can be called from any thread.
void HMX_endpoints_serve_readers_later();

void _hmx_endpoints_init();  // makes the endpoints available
// Opens the endpoints one after another; each waits for the other side's answer.
void _hmx_endpoints_attach_services();

// Run loop of the links to the sensing coprocessor, which waits until its DMA has power. The main run loop could be
// busy with a sensor.
extern RunLoop HMX_sensing_runloop;

extern InterruptSharedMemoryEndpoint controller_endpoint;  // "smc"
extern MailboxSharedMemoryEndpoint display_endpoint;       // "pyx"
extern EndpointSharedMemoryAllocator display_memory;  // its owner has to provide the memory before the start

// The endpoint "pelmo-bluetooth". The file that implements it defines it like this; without that file it does not
// exist:
//
//   constinit BluetoothEndpoint endpoint;
//   constinit HMXEndpoint* const bluetooth_endpoint = &endpoint;
extern HMXEndpoint* const bluetooth_endpoint;
