// All that the library asks of the operating system and the processor beside threads, which
// parallel.h holds.
#pragma once

#include <cfenv>
#include <clocale>
#include <csignal>
#include <cstddef>
#include <cstdint>
#include <ctime>

namespace platform {

bool local_time(std::tm& time, std::time_t seconds = std::time(nullptr));
size_t page_size();

// The standard heap keeps what a thread has freed for that thread, or gives it back to the system
// though the next stage needs it. So while there is a heap_user, blocks from 64 KB on come from a
// heap of their own: they lie in large pages, which are the cheaper to write for the first time,
// and stay there for any thread.
void* allocate(size_t size);  // null without memory
void deallocate(void* block);

// The standard heap has small pages. While there is no heap_user, a large block of it, such as a
// frame that a host makes before its instance, gains from lying in whole large ones.
constexpr size_t large_page = 2 << 20;
bool gains_from_large_pages(size_t size);
void ask_for_large_pages(void* start, size_t size);  // both multiples of large_page

// Every instance has one. After the last has ended, that heap keeps nothing but the blocks in use.
class heap_user {
 public:
  heap_user();
  ~heap_user();
  heap_user(const heap_user&) = delete;
  heap_user& operator=(const heap_user&) = delete;
};

// While it lives, this thread and those that it starts round to the nearest, keep denormals and
// trap nothing. Then it has its own floating-point state back, with the flags that it had.
class default_arithmetic {
 public:
  default_arithmetic();
  ~default_arithmetic();
  default_arithmetic(const default_arithmetic&) = delete;
  default_arithmetic& operator=(const default_arithmetic&) = delete;

 private:
  std::fenv_t before;
};

// Lets forked processes find zeros in these pages, even in fork handlers that are older than the
// library. Where the system cannot do that, `clear` is called in them, after such handlers.
void clear_in_forks(void* pages, size_t size, void (*clear)());

// While it lives, no handler of a signal runs on this thread, except for the thread's own faults.
class deferred_signals {
 public:
  deferred_signals();
  ~deferred_signals();
  deferred_signals(const deferred_signals&) = delete;
  deferred_signals& operator=(const deferred_signals&) = delete;

 private:
  sigset_t before;
};

// While it lives, this thread prints numbers as programs read them, whatever the host's language.
class decimal_point {
 public:
  decimal_point();
  ~decimal_point();
  decimal_point(const decimal_point&) = delete;
  decimal_point& operator=(const decimal_point&) = delete;

 private:
  locale_t plain, before;
};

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

uint64_t time_stamp();      // the processor's own count of its ticks
uint32_t control_mask();    // the bits that its SSE control word has, or 0 where it does not say
void clear_upper_halves();  // of the 256-bit registers, which the processor must have

// The calling thread's x87 unit.
uint16_t x87_control();
void set_x87_control(uint16_t word);
uint16_t x87_status();
void clear_x87_exceptions();

}  // namespace platform
