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
  lx-draw bracket WIDTH DARK MIDDLE BRIGHT       photographs the drawn scene, at 4 : 3
  lx-draw sheet DARK MIDDLE BRIGHT RESULT SHEET  shows three small pictures above a larger one
)";

void draw_bracket(int width, char** paths) {
  for (const scene::shot& shot : scene::bracket(width & ~1, width * 3 / 4 & ~1)) {
    write_jpeg(*paths++, scene::draw(shot), 95);
  }
}

// Shrinks a photograph into an area whose numbers are even.
void paste(picture& sheet, scene::area area, const char* path) {
  const picture small = post_view(example::read_jpeg(path).pixels, area.width, area.height);
  for (int y = 0; y < area.height; ++y) {
    std::copy_n(small.luma(y), area.width, sheet.luma(area.y + y) + area.x);
    std::copy_n(small.chroma(y / 2), area.width, sheet.chroma((area.y + y) / 2) + area.x);
  }
}

void draw_sheet(char** paths) {
  constexpr int small_width = 272, small_height = 204, gap = 8;
  constexpr int width = 3 * small_width + 2 * gap, height = width * 3 / 4;
  picture sheet(width, small_height + gap + height);
  std::fill(sheet.luma(0), sheet.chroma(0), 255);
  std::fill(sheet.chroma(0), sheet.chroma(sheet.height / 2), 128);
  for (int i = 0; i < 3; ++i) {
    paste(sheet, {i * (small_width + gap), 0, small_width, small_height}, paths[i]);
  }
  paste(sheet, {0, small_height + gap, width, height}, paths[3]);
  write_jpeg(paths[4], sheet, 75);
}

}  // namespace

int main(int count, char** words) try {
  const std::string command = count > 1 ? words[1] : "";
  const int width = count > 2 ? std::atoi(words[2]) : 0;
  if (command == "bracket" && count == 6 && width >= 4 && width <= 16384) {
    draw_bracket(width, words + 3);
  } else if (command == "sheet" && count == 7) {
    draw_sheet(words + 2);
  } else {
    std::fputs(usage, stderr);
    return 2;
  }
} catch (const std::exception& error) {
  std::fprintf(stderr, "lx-draw: %s\n", error.what());
  return 1;
}
