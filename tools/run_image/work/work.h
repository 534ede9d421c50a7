// What an image's work costs its core and its buses, a file for each application, and the table of them all.
#pragma once
#include "host/machine.h"
#include "host/text.h"
#include "soc/core/effort.h"

class Costs {
 public:
  explicit Costs(const std::string& image);
  ~Costs();  // shows them

  void add(const char* piece, const soc::Effort& spent, double pieces = 1);
  void add_seconds(const char* what, host::Machine& machine);  // that pass without anybody's doing

 private:
  host::Rows rows_;
};

void count_hub();
void count_sensing();
void count_display();
void count_gpu();
void count_neural();
void count_streams();
void show_work_of_images();
