// The auxiliary optical front end that is on the board.
#pragma once
#include "sense/variants/first_generation/orvane_aux/front_end.h"

extern AuxiliaryFrontEnd orvane_aux;
void kelsund_record_client(const kelsund_record& record);  // makes entries for the host of it
