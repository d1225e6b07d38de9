// Engines: stages behind one table of operations, so that firmware and its reference on the
// processor can stand in for each other.
//
// An engine's life is create, init, any number of runs, uninit, destroy. A run is `process`, or
// `process_start` and later `process_wait`; an engine on the processor does all its work in the
// start. Creators check nothing. Uninit also follows an init that failed or never came.
#pragma once

#include <new>

#include "base/owned.h"
#include "base/status.h"

struct qz_lx_engine;

inline qz_lx_err nothing_to_do(qz_lx_engine*) { return QZ_LX_ERR_NONE; }

struct qz_lx_engine_ops {
  using operation = qz_lx_err (*)(qz_lx_engine* engine);

  operation init = nothing_to_do;
  operation uninit = nothing_to_do;
  operation reserved1 = nothing_to_do;
  operation reserved2 = nothing_to_do;
  operation process_start = nothing_to_do;
  operation process_wait = nothing_to_do;
  operation process = nothing_to_do;
  operation reserved3 = nothing_to_do;
  void (*destroy)(qz_lx_engine* engine) = nullptr;
};

// The start of every engine's record. Its own data follows in a type that derives from this.
struct qz_lx_engine : qz_lx_engine_ops {};

// For drivers -------------------------------------------------------------------------------------

class owned_engine {
 public:
  explicit owned_engine(qz_lx_engine* engine = nullptr) : record(engine) {}
  explicit operator bool() const { return bool(record); }

  qz_lx_err init() const { return record->init(record.get()); }
  qz_lx_err process() const { return record->process(record.get()); }
  qz_lx_err process_start() const { return record->process_start(record.get()); }
  qz_lx_err process_wait() const { return record->process_wait(record.get()); }

  qz_lx_engine* get() const { return record.get(); }

 private:
  static void end(qz_lx_engine* engine) {
    engine->uninit(engine);
    engine->destroy(engine);
  }

  owned<qz_lx_engine, end> record;
};

// For engines -------------------------------------------------------------------------------------

// How an engine speaks in the log.
struct engine_texts {
  log_source module;
  const char* start_failed;
  const char* wait_failed;
  const char* process = "process";  // the name of that function
};

// Runs an operation that takes the engine's own type.
template <class Engine>
qz_lx_err operate(qz_lx_err (*operation)(Engine*), qz_lx_engine* engine) {
  return operation(static_cast<Engine*>(engine));
}

// Such an operation as a slot of the table.
template <auto Operation>
qz_lx_err slot(qz_lx_engine* engine) {
  return operate(Operation, engine);
}

template <class Engine>
qz_lx_err start_and_wait(qz_lx_engine* engine) {
  constexpr engine_texts texts = Engine::texts;
  constexpr log_source source = texts.module.as(texts.process);
  qz_lx_err status = engine->process_start(engine);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, source, "%s", texts.start_failed);
  status = engine->process_wait(engine);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, source, "%s", texts.wait_failed);
  return QZ_LX_ERR_NONE;
}

template <class Engine>
void qz_lx_engine_destroy(qz_lx_engine* engine) {
  delete static_cast<Engine*>(engine);
}

// The record {ops, data...} of an Engine, which has its `texts` as a static member. `process` and
// `destroy` are filled in here. Without memory it tests false, after a line in the creator's name.
template <class Engine, class... Data>
owned_engine create_engine(const char* creator, qz_lx_engine_ops ops, Data... data) {
  ops.process = start_and_wait<Engine>;
  ops.destroy = qz_lx_engine_destroy<Engine>;
  owned_engine engine(new (std::nothrow) Engine{{ops}, data...});
  LX_CHECK(engine, engine, Engine::texts.module.as(creator), "Memory allocation failed.");
  return engine;
}
