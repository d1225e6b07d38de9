// The life of an engine.
#include "base/engine.h"

#include "library_test.h"

namespace {

// Follows an engine through its life. Each step adds its letter to the string at life, and the
// start and the wait return the error that the case gives them. The test compares that string and
// the log once the engine is gone.
struct toy_engine : qz_lx_engine {
  static constexpr engine_texts texts = {{"TOY"}, "no start", "no end"};
  std::string* life;
  qz_lx_err at_start, at_wait;
};

template <char Letter>
qz_lx_err note(toy_engine* engine) {
  *engine->life += Letter;
  return Letter == 's' ? engine->at_start : Letter == 'w' ? engine->at_wait : QZ_LX_ERR_NONE;
}

TEST(engine, waits_only_for_what_has_started_and_ends_with_its_owner) {
  constexpr qz_lx_engine_ops ops = {.init = slot<note<'i'>>,
                                    .uninit = slot<note<'u'>>,
                                    .process_start = slot<note<'s'>>,
                                    .process_wait = slot<note<'w'>>};
  const struct {
    qz_lx_err at_start, at_wait;
    std::string life;
    lines logged;
  } cases[] = {{QZ_LX_ERR_NONE, QZ_LX_ERR_NONE, "iswu", {}},
               {QZ_LX_ERR_NO_MEMORY, QZ_LX_ERR_NONE, "isu", {"[TOY:process:] no start"}},
               {QZ_LX_ERR_NONE, QZ_LX_ERR_INTERNAL, "iswu", {"[TOY:process:] no end"}}};
  test_log log;
  for (const auto& expected : cases) {
    std::string life;
    {
      // The block ends the engine, which adds the u, before life is compared.
      const owned_engine engine =
          create_engine<toy_engine>("create", ops, &life, expected.at_start, expected.at_wait);
      EXPECT_EQ(engine.init(), QZ_LX_ERR_NONE);
      // At most one of the two is an error in each case, so the OR gives that one.
      EXPECT_EQ(engine.process(), expected.at_start | expected.at_wait);
    }
    EXPECT_EQ(life, expected.life);
    EXPECT_EQ(log.take(), expected.logged);
  }
}

}  // namespace
