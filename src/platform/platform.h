// All that the library asks of the operating system and the processor beside threads, which
// parallel.h holds.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>

namespace platform {

int64_t counter();            // ticks of a monotonic clock of high resolution
int64_t counter_frequency();  // its ticks a second
bool local_time(std::tm& now);
size_t page_size();

// Memory that is written for the first time costs a fault for each page, and a large page costs
// about as much as fifty of its 512 small ones. `block` and `size` are multiples of its size.
constexpr size_t large_page_size = 2 << 20;
void ask_for_large_pages(void* block, size_t size);

// Where the library looks for its configuration and writes its log and dumps. Variables, so that
// tests keep to their own files.
extern const char* config_path;
extern const char* log_path;
extern const char* dump_folder;

struct cpu_registers {
  uint32_t eax, ebx, ecx, edx;
};

// How a processor describes itself. Tests hand records of their own to what classifies one.
struct cpu {
  cpu_registers (*identify)(uint32_t leaf, uint32_t subleaf);
  uint64_t (*extended_state)();  // asked only where leaf 1 reports OSXSAVE
};
extern const cpu processor;

}  // namespace platform
