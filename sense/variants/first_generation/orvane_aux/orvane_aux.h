// The board's auxiliary optical front end, and the functions that its host device calls.
#pragma once
#include "sense/variants/first_generation/orvane_aux/front_end.h"

extern AuxiliaryFrontEnd orvane_aux;

// `kind` 0: stop, 1: stream, 2: single measurements. Returns "not now" while the state is about to change.
CommStatus orvane_aux_request(u32 kind);
CommStatus orvane_aux_mode_set(u32 mode, u32 value);  // `mode`: an AuxStepSettingsChange
CommStatus orvane_aux_flush();                        // writes changed settings

CommStatus orvane_aux_block_write(u32 page, u32 address, const u16* values, u32 count);
CommStatus orvane_aux_reg_read(u32 page, u16* out, u32 address, u32 count);
CommStatus orvane_aux_coeff_upload();
CommStatus orvane_aux_power_set(u32 on);

void kelsund_record_client(const kelsund_record& record);  // converts the record to entries for the host
