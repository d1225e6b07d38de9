// Memory that runs out at a chosen moment.
#pragma once

#include <functional>

// While it lives, it counts what the library takes, and refuses one: the first for an `index` of 0.
class failing_allocation {
 public:
  enum kind {
    of_the_kit,
    of_any_kind,       // also the standard heap, the stand-in's memory, open files and threads
    all_from_then_on,  // the same, and none that follows succeeds
  };

  explicit failing_allocation(int index, kind which = of_the_kit);
  ~failing_allocation();
  failing_allocation(const failing_allocation&) = delete;

  bool happened() const;

  // Asked by the other allocators for each request: whether to refuse it.
  static bool strikes();

  // What body() takes is not the library's.
  static void excuse(const std::function<void()>& body);
};
