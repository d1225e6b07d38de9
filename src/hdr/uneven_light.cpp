#include "hdr/uneven_light.h"

#include "hdr/block_colour.h"
#include "util/plane_ops.h"

namespace {

// Where lines of the grid cross.
struct node {
  float difference[3];  // of the frames around it
  float light[3];       // what of that is light
  float shown;          // the green of the other frame
};

node node_at(const frame_pair& frames, const qz_lx_deghost_params& params, ruk_point place,
             int side) {
  constexpr int samples = 5;  // across and down
  const ruk_size map = frames.reference.u.size();
  const auto sample = [&](int middle, int i, int length) {
    return std::clamp(middle + (2 * i + 1 - samples) * side / (2 * samples), 0, length - 1);
  };
  node found = {};
  float count = 0;
  for (int i = 0; i < samples * samples; i++) {
    const int x = sample(place.x, i % samples, map.width);
    const int y = sample(place.y, i / samples, map.height);
    const auto seen = block_at(frames.reference, x, y).rgb;
    const auto shown = block_at(frames.other, x, y).rgb;
    float difference[3], most = 0;
    for (int c = 0; c < 3; c++) {
      difference[c] = float(params.luts[c][seen[c]] - shown[c]);
      most = std::max(most, std::abs(difference[c]));
    }
    // From there on a difference is motion, which the bright frame shows the most, and the dark one
    // where it is bright. What is more than half of it counts less and less, or the picture would
    // jump when the hand shakes. Less leaves stains, more leaves ghosts.
    const float motion = params.direction < 0 ? std::max(0.14f * float(shown[1]), 10.0f) : 80;
    const float share = std::clamp(2 - 2 * most / motion, 0.0f, 1.0f);
    for (int c = 0; c < 3; c++) found.difference[c] += share * difference[c];
    count += share;
    found.shown += float(shown[1]) / (samples * samples);
  }
  for (int c = 0; c < 3; c++) {
    found.difference[c] /= std::max(count, 1.0f);
    found.light[c] = found.difference[c];
  }
  return found;
}

// Light rises little by little, or at an edge that both frames show. What ends in one of them alone
// has moved, so what lies behind that end keeps no more light than what lies before.
void keep_near(const node& beside, node& here) {
  constexpr float spare = 5;   // levels more than the difference rises: less leaves stains
  constexpr float faint = 20;  // the least edge: more leaves ghosts that have little contrast
  const auto rise = [&](int c) { return std::abs(here.difference[c] - beside.difference[c]); };
  const float in_other = here.shown - beside.shown;
  const float in_reference = in_other + here.difference[1] - beside.difference[1];
  const float edge = std::max({faint, std::abs(in_other), std::abs(in_reference)});
  const float share = std::max(1 - std::max({rise(0), rise(1), rise(2)}) / edge, 0.0f);
  for (int c = 0; c < 3; c++) {
    const float near = beside.light[c], step = share * (rise(c) + spare);
    here.light[c] =
        std::clamp(here.light[c], std::min(near, 0.0f) - step, std::max(near, 0.0f) + step);
  }
}

void find_light(plane<node> nodes) {
  for (int y = 0; y < nodes.height; y++) {
    for (int x = 0; x < nodes.width; x++) {
      if (x > 0) keep_near(nodes[y][x - 1], nodes[y][x]);
      if (y > 0) keep_near(nodes[y - 1][x], nodes[y][x]);
    }
  }
  for (int y = nodes.height - 1; y >= 0; y--) {
    for (int x = nodes.width - 1; x >= 0; x--) {
      if (x + 1 < nodes.width) keep_near(nodes[y][x + 1], nodes[y][x]);
      if (y + 1 < nodes.height) keep_near(nodes[y + 1][x], nodes[y][x]);
    }
  }
}

}  // namespace

uneven_light::uneven_light(const frame_pair& frames, const qz_lx_deghost_params& params) {
  const ruk_size map = frames.reference.u.size();
  side = std::max({8, map.width / 50, map.height / 50});  // some 50 cells, fewer in a small frame
  const owned_plane<node> nodes((map.width - 1) / side + 2, (map.height - 1) / side + 2);
  if (!nodes) return;
  generate_plane<node>(
      nodes, 1, [&](int x, int y) { return node_at(frames, params, {x * side, y * side}, side); });
  find_light(nodes);
  courses = owned_plane<uint8_t>(map.width, 3 * nodes.height);
  if (!courses) return;
  generate_plane<uint8_t>(courses, heavy_work, [&](int x, int row) {
    const node* const at = nodes[row / 3] + x / side;
    const float left = at[0].light[row % 3], right = at[1].light[row % 3];
    return uint8_t(128.5f + left + (right - left) * float(x % side) / float(side));
  });
}
