// lx-draw: the pictures of the demo.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <string>

#include "jpeg.h"
#include "scene.h"

namespace {

using example::picture;

constexpr char usage[] = R"(Usage:
  lx-draw bracket WIDTH DARK MIDDLE BRIGHT  photographs the drawn scene, at 4 : 3
  lx-draw burst WIDTH FIRST FURTHER...      the same as a burst in little light
  lx-draw sheet DARK MIDDLE BRIGHT HDR FIRST ULL SHEET
                                            shows what went in above what came out
)";

template <class Shots>
void photograph(const Shots& shots, char** paths) {
  // Takes one path for each shot, in order, and counts none of them: main() has to see to it that
  // enough words follow.
  for (const scene::shot& shot : shots) write_jpeg(*paths++, scene::draw(shot), 95);
}

// Copies an area whose numbers are even to the top left of another.
void copy(const picture& from, scene::area area, picture& to, int left, int top) {
  for (int y = 0; y < area.height; ++y) {
    std::copy_n(from.luma(area.y + y) + area.x, area.width, to.luma(top + y) + left);
    // A chroma row holds U and V in turn, as many bytes as a luma row, so offset and width serve
    // unchanged. An odd offset on one side would swap U with V. Each chroma row is copied twice,
    // once for each luma row of its pair.
    std::copy_n(from.chroma((area.y + y) / 2) + area.x, area.width,
                to.chroma((top + y) / 2) + left);
  }
}

// Two panels, each of three small pictures above a large one.
constexpr int small_width = 160, small_height = 120, gap = 8;
constexpr int large_width = 3 * small_width + 2 * gap, large_height = large_width * 3 / 4;

void draw_panel(picture& sheet, int left, const std::array<picture, 4>& pictures) {
  const auto paste = [&](const picture& large, int x, int y, int width, int height) {
    copy(post_view(large, width, height), {0, 0, width, height}, sheet, left + x, y);
  };
  for (int i = 0; i < 3; ++i)
    paste(pictures[i], i * (small_width + gap), 0, small_width, small_height);
  paste(pictures[3], 0, small_height + gap, large_width, large_height);
}

// A piece of the poster: noise shows only at full size.
picture detail_of(const picture& whole) {
  picture detail(std::min(small_width, whole.width), std::min(small_height, whole.height));
  // For a width of 1024 that is 864 * 0.925, cut to 799, which the mask below makes 798: copy()
  // needs even numbers.
  const int x = (whole.width - detail.width) * 0.925, y = (whole.height - detail.height) * 0.287;
  copy(whole, {x & ~1, y & ~1, detail.width, detail.height}, detail, 0, 0);
  return detail;
}

void draw_sheet(char** paths) {
  picture sheet(2 * large_width + 3 * gap, small_height + gap + large_height);
  // The planes lie back to back, so the luma ends where the chroma begins. Luma 255 with chroma
  // 128 is white, and it stays in the gaps.
  std::fill(sheet.luma(0), sheet.chroma(0), 255);
  std::fill(sheet.chroma(0), sheet.chroma(sheet.height / 2), 128);
  const auto read = [&](int i) { return example::read_jpeg(paths[i]).pixels; };
  draw_panel(sheet, 0, {read(0), read(1), read(2), read(3)});
  const picture first = read(4), clean = read(5);
  // The right panel starts at 496 + 24 = 520 of 1016, which leaves just its width of 496.
  draw_panel(sheet, large_width + 3 * gap, {first, detail_of(first), detail_of(clean), clean});
  write_jpeg(paths[6], sheet, 85);
}

}  // namespace

int main(int count, char** words) try {
  const std::string command = count > 1 ? words[1] : "";
  // A word that is no number gives 0, which has_size turns down. `sheet` has a path here and does
  // not use the result.
  const int wanted = count > 2 ? std::atoi(words[2]) : 0;
  const bool has_size = wanted >= 4 && wanted <= 16384;
  // Both sides are rounded down to even numbers: 5 gives a width of 4, and a height of 15 / 4 = 3,
  // then 2.
  const int width = wanted & ~1, height = has_size ? wanted * 3 / 4 & ~1 : 0;
  if (command == "bracket" && count == 6 && has_size) {
    photograph(scene::bracket(width, height), words + 3);
  } else if (command == "burst" && count > 3 && has_size) {
    photograph(scene::dark_burst(width, height, count - 3), words + 3);
  } else if (command == "sheet" && count == 9) {
    draw_sheet(words + 2);
  } else {
    std::fputs(usage, stderr);
    return 2;
  }
} catch (const std::exception& error) {
  std::fprintf(stderr, "lx-draw: %s\n", error.what());
  return 1;
}
