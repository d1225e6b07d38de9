#include "hdr/uneven_light.h"

#include "hdr/block_colour.h"
#include "util/plane_ops.h"

namespace {

// What the frames show around a node of the grid.
struct view {
  colour matched, other;  // the reference at the exposure of the other frame, and that frame
  float least_edge;       // lower ones are noise
  float trust;            // whether the difference may be light: from 0 to 1
  bool is_full;           // so the reference does not tell its level

  colour difference() const { return matched - other; }
};

view view_at(const frame_pair& frames, const qz_lx_deghost_params& params,
             const noise_levels& noise, ruk_point node, int side) {
  constexpr int samples = 3;  // across and down
  constexpr float share = 1.0f / (samples * samples);
  const ruk_size map = frames.reference.u.size();
  const auto sample = [=](int middle, int i, int length) {
    return std::clamp(middle + (i - samples / 2) * side / 2, 0, length - 1);
  };
  view found = {};
  float full = 0;
  for (int i = 0; i < samples * samples; i++) {
    const int x = sample(node.x, i % samples, map.width);
    const int y = sample(node.y, i / samples, map.height);
    // The mean of the levels, for a table is bent: at the rim of a lamp, the level of the mean is
    // another.
    const auto reference = block_at(frames.reference, x, y).rgb;
    for (int c = 0; c < 3; c++) found.matched[c] += share * params.luts[c][reference[c]];
    found.other += share * colour_of(frames.other, x, y);
    found.least_edge += share * noise.edge[reference[1]];
    if (std::ranges::max(reference) >= nearly_full) full += share;
  }
  const bool is_dark = params.direction < 0;
  found.is_full = is_dark && full > 0.5f;
  // From there on a difference is motion, which the bright frame shows the most. Less leaves
  // stains.
  const float motion = is_dark ? 25 : 80;
  const float trust = 2 - 2 * distance(found.matched, found.other) / motion;
  found.trust = found.is_full ? 0 : std::clamp(trust, 0.0f, 1.0f);
  return found;
}

// By how much light rises from one node to the next: as the difference does, unless just one frame
// has an edge there. That is the outline of something that has moved.
colour rise(const view& from, const view& to) {
  if (from.is_full || to.is_full) return colour{};
  const colour before = from.difference(), after = to.difference();
  const float edge = std::max({from.least_edge, to.least_edge, distance(from.matched, to.matched),
                               distance(from.other, to.other)});
  return (after - before) * std::max(1 - distance(before, after) / edge, 0.0f);
}

// The light at a node is the mean of what the four beside it expect, each with the rise from there,
// and of a little of the difference.
struct node {
  colour sum;  // of the rises and that little: all but the light beside it
  colour light;
  float pull;  // the weight of the difference

  float weight() const { return 4 + pull; }
};

// Beyond an edge of the grid lies the node itself.
template <class T, class Step>
void for_each_beside(plane<T> grid, int x, int y, const Step& step) {
  step(grid[y][std::max(x - 1, 0)]);
  step(grid[y][std::min(x + 1, grid.width - 1)]);
  step(grid[std::max(y - 1, 0)][x]);
  step(grid[std::min(y + 1, grid.height - 1)][x]);
}

// The expected light, times the weight.
colour expected_at(plane<node> nodes, int x, int y) {
  colour sum = nodes[y][x].sum;
  for_each_beside(nodes, x, y, [&](const node& beside) { sum += beside.light; });
  return sum;
}

void smooth(plane<node> nodes) {
  // The black fields of a chessboard do not wait for each other, nor do the white ones.
  for (int pass = 0; pass < 4; pass++) {
    for (int y = 0; y < nodes.height; y++) {
      for (int x = (y + pass) % 2; x < nodes.width; x += 2) {
        nodes[y][x].light = expected_at(nodes, x, y) / nodes[y][x].weight();
      }
    }
  }
}

// The four nodes around a place on a grid of each second line. Some of them may be the same.
template <class Step>
void for_each_around(plane<node> coarse, int x, int y, const Step& step) {
  const int right = std::min((x + 1) / 2, coarse.width - 1);
  const int below = std::min((y + 1) / 2, coarse.height - 1);
  step(coarse[y / 2][x / 2]);
  step(coarse[y / 2][right]);
  step(coarse[below][x / 2]);
  step(coarse[below][right]);
}

// Brings the light near to where it settles. From node to node it would get there slowly, so a
// coarse grid first finds what is missing far and wide. That grid and still coarser ones lie below
// the nodes, in the same plane.
void settle(plane<node> nodes) {
  if (std::max(nodes.width, nodes.height) <= 2) return smooth(nodes);
  const plane<node> coarse =
      nodes.region(0, nodes.height, (nodes.width + 1) / 2, (nodes.height + 1) / 2);
  for (int round = 0; round < 2; round++) {
    fill_plane<node>(coarse, node{});
    for (int y = 0; y < nodes.height; y++) {
      for (int x = 0; x < nodes.width; x++) {
        const node& here = nodes[y][x];
        const colour missing = expected_at(nodes, x, y) - here.weight() * here.light;
        for_each_around(coarse, x, y, [&](node& near) {
          near.sum += missing / 4;
          near.pull += here.pull / 4;
        });
      }
    }
    settle(coarse);
    for (int y = 0; y < nodes.height; y++) {
      for (int x = 0; x < nodes.width; x++) {
        colour& light = nodes[y][x].light;
        for_each_around(coarse, x, y, [&](const node& near) { light += near.light / 4; });
      }
    }
    smooth(nodes);
  }
}

}  // namespace

uneven_light::uneven_light(const frame_pair& frames, const qz_lx_deghost_params& params,
                           const noise_levels& noise) {
  const ruk_size map = frames.reference.u.size();
  side = std::max({8, map.width / 100, map.height / 100});  // fewer cells in a small frame
  const owned_plane<view> views((map.width - 1) / side + 2, (map.height - 1) / side + 2);
  // The coarser grids take as many rows again, and some for rounding up.
  const owned_plane<node> grids(views.width, 2 * views.height + 8);
  if (!views || !grids) return;
  const plane<node> nodes = grids.band(0, views.height);
  generate_plane<view>(views, 1, [&](int x, int y) {
    return view_at(frames, params, noise, {x * side, y * side}, side);
  });
  generate_plane<node>(nodes, 1, [&](int x, int y) {
    const view& here = views[y][x];
    const float pull = 0.001f * here.trust;  // more leaves what has moved, if it is large
    colour sum = pull * here.difference();
    for_each_beside(views, x, y, [&](const view& beside) { sum += rise(beside, here); });
    return node{sum, {}, pull};
  });
  settle(nodes);
  courses = owned_plane<uint8_t>(map.width, 3 * nodes.height);
  if (!courses) return;
  parallel_rows(courses.size(), heavy_work, [&](int row) {
    const int y = row / 3, c = row % 3;
    // Light is a part of the difference, and none of it where that is motion.
    const auto light_at = [&](int x) {
      const float most = std::min(2 * views[y][x].trust, 1.0f) * views[y][x].difference()[c];
      return std::clamp(nodes[y][x].light[c], std::min(most, 0.0f), std::max(most, 0.0f));
    };
    uint8_t* to = courses[row];
    uint8_t* const end = to + map.width;
    for (int x = 0; to < end; x++) {
      const float left = light_at(x), slope = (light_at(x + 1) - left) / float(side);
      for (int i = 0; i < side && to < end; i++) *to++ = uint8_t(128.5f + left + slope * float(i));
    }
  });
}
