// All endpoints of the image, in the order in which they are opened.
#pragma once
#include "hub/framework/endpoints/interrupt_endpoint.h"
#include "hub/framework/endpoints/mailbox_endpoint.h"

std::span<HMXEndpoint* const> all_endpoints();
HMXEndpoint* HMX_endpoint_find(EndpointKind kind, std::string_view name);  // null if there is none

// Those with kept reports or answers that found no room try again soon: the other side does not say when it has read. From
// any thread.
void HMX_endpoints_serve_readers_later();

void _hmx_endpoints_init();  // from now on they are found
// Each is opened when the other side has answered for the one before it.
void _hmx_endpoints_attach_services();

// Of the links to the sensing coprocessor, which waits until its DMA has power. The main one may be busy with a sensor.
extern RunLoop HMX_sensing_runloop;

extern InterruptSharedMemoryEndpoint controller_endpoint;  // "smc"
extern MailboxSharedMemoryEndpoint display_endpoint;       // "pyx"
extern EndpointSharedMemoryAllocator display_memory;       // its owner has to fill it before the start

// "pelmo-bluetooth", if some file of the image has it:
//
//   constinit BluetoothEndpoint endpoint;
//   constinit HMXEndpoint* const bluetooth_endpoint = &endpoint;
extern HMXEndpoint* const bluetooth_endpoint;
