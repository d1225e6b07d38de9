// The platform on a POSIX system with an x86-64 processor.
#include <cpuid.h>
#include <immintrin.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include "platform/platform.h"

namespace platform {

// Answers the library's questions with C library calls, system calls and single processor
// instructions. The guard classes each save one piece of the calling thread's state when they are
// made and put it back when they end. So a guard has to end on the thread that made it, and guards
// of one kind must end in reverse order.
const char* config_path = "/etc/lx.cfg";
const char* log_path = "/var/log/lx/lx.log";
const char* dump_folder = "/var/log/lx/";

bool local_time(std::tm& time, std::time_t seconds) {
  return localtime_r(&seconds, &time) != nullptr;
}

size_t page_size() { return sysconf(_SC_PAGESIZE); }

default_arithmetic::default_arithmetic() {
  std::fegetenv(&before);
  std::fesetenv(FE_DFL_ENV);
}

default_arithmetic::~default_arithmetic() { std::fesetenv(&before); }

void clear_in_forks(void* pages, size_t size, void (*clear)()) {
  constexpr int nonsense = -1;  // some emulators say yes to any advice, and do nothing
  // A kernel that reads the advice refuses -1. Success here means that a yes to MADV_WIPEONFORK
  // would prove nothing, so the handler is registered instead.
  const bool listens = madvise(pages, size, nonsense) != 0;
  if (!listens || madvise(pages, size, MADV_WIPEONFORK) != 0) {
    // Child handlers run in the order of their registration, so `clear` follows those that are
    // already there.
    pthread_atfork(nullptr, nullptr, clear);
  }
}

deferred_signals::deferred_signals() {
  sigset_t deferred;
  sigfillset(&deferred);
  // A thread's own fault cannot wait: if its signal is blocked, the system ends the process.
  constexpr int own_faults[] = {SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP};
  for (const int signal : own_faults) sigdelset(&deferred, signal);
  pthread_sigmask(SIG_BLOCK, &deferred, &before);
}

// Setting the old mask, rather than unblocking, keeps blocked what the thread had blocked before.
deferred_signals::~deferred_signals() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }

decimal_point::decimal_point()
    : plain(newlocale(LC_ALL_MASK, "C", nullptr)), before(uselocale(plain)) {}

decimal_point::~decimal_point() {
  // The thread must leave the locale before it is freed.
  uselocale(before);
  freelocale(plain);
}

static cpu_registers identify(uint32_t leaf, uint32_t subleaf) {
  cpu_registers found;
  __cpuid_count(leaf, subleaf, found.eax, found.ebx, found.ecx, found.edx);
  return found;
}

__attribute__((target("xsave"))) static uint64_t extended_state() { return _xgetbv(0); }

const cpu processor = {identify, extended_state};

uint64_t time_stamp() { return __rdtsc(); }

uint32_t control_mask() {
  // FXSAVE writes 512 bytes, hence 128 words, and faults unless they start at a multiple of 16.
  // The mask is at byte 28, which is word 7.
  alignas(16) uint32_t state[128] = {};
  _fxsave(state);
  return state[7];
}

__attribute__((target("avx"))) void clear_upper_halves() { _mm256_zeroupper(); }

uint16_t x87_control() {
  uint16_t word;
  asm volatile("fnstcw %0" : "=m"(word));
  return word;
}

void set_x87_control(uint16_t word) { asm volatile("fldcw %0" : : "m"(word)); }

uint16_t x87_status() {
  uint16_t word;
  asm volatile("fnstsw %0" : "=m"(word));
  return word;
}

void clear_x87_exceptions() { asm volatile("fnclex"); }

}  // namespace platform
