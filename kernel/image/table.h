// Tables whose records stand in many files: the linker collects them, in the order of files and lines, for an image
// that names the table in its TABLES or CONST_TABLES.
//
//   TABLE_RECORD(_hmx_service) Service gyroscope{"gyroscope", ...};
//   extern "C" Service __start__hmx_service[], __stop__hmx_service[];
#pragma once

#define TABLE_RECORD(table) [[gnu::section(#table), gnu::used, gnu::aligned(8)]] constinit
