// The README's host in C, run against the dynamic library.
#include <gtest/gtest.h>

#include "scene.h"

// Draws three exposures with post views of half their size, lets a host written in C compose them
// between its start and qz_lx_uninit, and looks at one pixel of the result.
extern "C" qz_lx_context* start_lx();
extern "C" qz_lx_err take_hdr(qz_lx_context* lx, qz_frame* out, qz_frame* out_pv,
                              const qz_frame in[3], const qz_frame in_pv[3]);

TEST(ExampleHost, ComposesTheDrawnBracket) {
  constexpr int width = 320, height = 240;
  std::vector<example::picture> pictures, post_views;
  qz_frame in[3], in_pv[3];
  for (int i = 0; i < 3; ++i) {
    in[i] = pictures.emplace_back(scene::draw(scene::bracket(width, height)[i])).frame();
    in_pv[i] = post_views.emplace_back(post_view(pictures[i], width / 2, height / 2)).frame();
  }
  example::picture result(width, height), result_pv(width / 2, height / 2);
  qz_frame out = result.frame(), out_pv = result_pv.frame();

  qz_lx_context* const lx = start_lx();
  EXPECT_EQ(take_hdr(lx, &out, &out_pv, in, in_pv), QZ_LX_ERR_NONE);
  qz_lx_uninit(lx);
  const scene::area window = scene::landmarks_of(width, height).window;
  const uint8_t sky = result.luma(window.y)[window.x];
  // The window must come out bright but not burnt out. The cast prints the value as a number
  // instead of a character.
  EXPECT_TRUE(sky > 128 && sky < 255) << int(sky);
}
