// Tables whose records are defined in many files. The linker collects the records in the order of files and lines, if
// the image lists the table in its TABLES or CONST_TABLES.
//
//   TABLE_RECORD(_hmx_service) Service gyroscope{"gyroscope", ...};
//   extern "C" Service __start__hmx_service[], __stop__hmx_service[];
#pragma once

#define TABLE_RECORD(table) [[gnu::section(#table), gnu::used, gnu::aligned(8)]] constinit
