#include "hdr/usual_colours.h"

#include "base/owned.h"
#include "platform/parallel.h"

namespace {

// A place between two of `count` neighbours.
struct between {
  between(float place, int count) {
    place = std::clamp(place, 0.0f, float(count - 1));
    first = std::min(int(place), count - 2);
    shares[1] = place - float(first);
    shares[0] = 1 - shares[1];
  }

  int first;
  float shares[2];
};

float highest_of(colour levels) { return std::max({levels[0], levels[1], levels[2]}); }

// Of the levels of blocks. In floats, the spread of one plain colour would come out as several
// levels.
struct sums {
  typedef double exact __attribute__((vector_size(32)));  // R, G, B, and 1

  exact levels, squares;

  void add(const sums& other, double weight) {
    levels += weight * other.levels;
    squares += weight * other.squares;
  }

  void add(colour dark, double weight) {
    dark[3] = 1;
    const exact same = __builtin_convertvector(dark, exact);
    add({same, same * same}, weight);
  }

  // The fourth lane has the spread of the others.
  colour mean() const {
    const exact mean = levels / levels[3], variance = squares / levels[3] - mean * mean;
    colour result = __builtin_convertvector(mean, colour);
    result[3] = float(std::sqrt(std::max(variance[0] + variance[1] + variance[2], 0.0)));
    return result;
  }
};

bool is_still(const ghost_maps<uint8_t>& ghosts, int x, int y) {
  x = std::clamp(x, 0, ghosts.luma.width - 1);
  y = std::clamp(y, 0, ghosts.luma.height - 1);
  return ghosts.luma[y][x] == 0 && ghosts.chroma[y][x] == 0;
}

// Whether what lies around a block, at a distance, stands still, or all of it has moved.
bool are_around(const ghost_maps<uint8_t>& ghosts, int x, int y, int distance, bool still) {
  return is_still(ghosts, x - distance, y) == still && is_still(ghosts, x + distance, y) == still &&
         is_still(ghosts, x, y - distance) == still && is_still(ghosts, x, y + distance) == still;
}

// How the dark frame shows a colour of the reference, and how much that counts as something that
// stands still and as something that has moved.
struct lesson {
  colour reference = {}, dark = {};
  float still = 0, moved = 0;
};

// Knows what each block teaches.
struct teacher {
  const frame_pair& frames;
  const ghost_maps<uint8_t>& ghosts;
  const uint8_t (&tables)[3][256];
  const usual_colours& usual;  // of which white is known

  lesson operator()(int x, int y) const {
    const colour reference = colour_of(frames.reference, x, y);
    const colour dark = colour_of(frames.other, x, y);
    if (is_still(ghosts, x, y)) return {reference, dark, trust(x, y, dark), 0};
    if (!has_moved(x, y, reference, dark)) return {};
    // What is far above white is a light that stands still, as the sun. Someone hides it in the
    // reference.
    const float moved = std::clamp(2 - 2 * usual.above_white(dark), 0.0f, 1.0f);
    return {in_reference(dark), dark, 1 - moved, moved};
  }

 private:
  int reach() const { return std::max(ghosts.luma.width, ghosts.luma.height) / 24; }

  // What moves is seldom found as a whole. So what lies near a ghost counts little, and so does
  // what is in doubt, unless it is brighter than white, as a lamp.
  float trust(int x, int y, colour dark) const {
    constexpr float least = 0.05f;
    if (!are_around(ghosts, x, y, reach(), true)) return least;
    if (!ghosts.reliability.data || ghosts.reliability[y][x] != in_doubt) return 1;
    return std::clamp(2 * usual.above_white(dark), least, 1.0f);
  }

  // Not every ghost has moved. Where the tables are wrong by a few levels, dark ground seems to,
  // and the edge of a ghost may be that of a lamp.
  bool has_moved(int x, int y, colour reference, colour dark) const {
    constexpr float table_error = 20;
    const auto differs = [&](int c) {
      return std::abs(dark[c] - tables[c][int(reference[c])]) > table_error;
    };
    return (differs(0) || differs(1) || differs(2)) && are_around(ghosts, x, y, reach() / 6, false);
  }

  // In which colour the reference shows what has moved, in another place: the tables tell.
  colour in_reference(colour dark) const {
    colour reference = {};
    for (int c = 0; c < 3; c++) {
      reference[c] = float(std::ranges::lower_bound(tables[c], int(dark[c])) - tables[c]);
    }
    return reference;
  }
};

}  // namespace

// At 255 times the sixth root of 0, 1/4 ... 1, so the nodes of a channel are finest near white.
constexpr int node_levels[] = {0, 202, 227, 243, 255};

// What a part of the frame has taught.
struct usual_colours::part_colours {
  sums still[colours], moved[colours];
};

float usual_colours::above_white(colour dark) const {
  return (highest_of(dark) - white) / (256 - white);
}

// Calls step(node, its share) for the four nodes around a colour, whose brightest channel counts as
// full.
template <class Step>
void usual_colours::around(colour reference, const Step& step) {
  constexpr int strides[] = {nodes * nodes, nodes, 1};
  const int brighter = reference[0] < reference[1];
  const int full = reference[brighter] < reference[2] ? 2 : brighter;
  const int c = (full + 1) % 3, d = (full + 2) % 3;
  const colour part = reference * (1 / 255.0f), cube = part * part * part;
  const colour place = cube * cube * float(nodes - 1);  // node_levels has the inverse
  const between of_c(place[c], nodes), of_d(place[d], nodes);
  const int first = (nodes - 1) * strides[full] + of_c.first * strides[c] + of_d.first * strides[d];
  for (int i = 0; i < 2; i++) {
    for (int k = 0; k < 2; k++) {
      const float share = of_c.shares[i] * of_d.shares[k];
      step(first + i * strides[c] + k * strides[d], share);
    }
  }
}

bool usual_colours::learn(const frame_pair& frames, const ghost_maps<uint8_t>& ghosts,
                          const uint8_t (&tables)[3][256]) {
  const auto learned = new_array<part_colours>(parts * parts);
  if (!learned) return false;
  const ruk_size size = frames.reference.u.size();
  parts_across = float(parts) / float(size.width);
  parts_down = float(parts) / float(size.height);
  white = std::max({tables[0][255], tables[1][255], tables[2][255]});

  const teacher teach = {frames, ghosts, tables, *this};
  const int stride = std::max({1, size.width / 256, size.height / 256});
  platform::parallel_each(parts * parts, [&](int part) {
    auto& [still, moved] = learned[part] = {};
    const int row = part / parts, column = part % parts;
    for (int y = size.height * row / parts; y < size.height * (row + 1) / parts; y += stride) {
      for (int x = size.width * column / parts; x < size.width * (column + 1) / parts;
           x += stride) {
        const lesson taught = teach(x, y);
        if (highest_of(taught.reference) < nearly_full) continue;
        around(taught.reference, [&](int node, float share) {
          still[node].add(taught.dark, taught.still * share);
          moved[node].add(taught.dark, taught.moved * share);
        });
      }
    }
  });
  settle_corners(learned.get(), tables);
  return true;
}

void usual_colours::settle_corners(const part_colours* learned, const uint8_t (&tables)[3][256]) {
  const auto matched = [&](int channel, int node) {
    return float(tables[channel][node_levels[node]]);
  };
  colour by_tables[colours];
  for (int i = 0; i < colours; i++) {
    by_tables[i] = colour{matched(0, i / (nodes * nodes)), matched(1, i / nodes % nodes),
                          matched(2, i % nodes)};
  }
  // What stands still tells about its surroundings. What has moved may be anywhere by now, though
  // most likely it is near.
  constexpr float weight_of_moved = 12;  // less tints white clothes, more pales what stands still
  platform::parallel_each(corners * corners, [&](int corner) {
    sums known[colours] = {};
    for (int part = 0; part < parts * parts; part++) {
      const float down = float(part / parts) + 0.5f - float(corner / corners);
      const float across = float(part % parts) + 0.5f - float(corner % corners);
      const float square = down * down + across * across;  // of the distance
      for (int i = 0; i < colours; i++) {
        if (square < 1) known[i].add(learned[part].still[i], 1);
        known[i].add(learned[part].moved[i], weight_of_moved / (1 + square));
      }
    }
    for (int i = 0; i < colours; i++) {
      known[i].add(by_tables[i], 0.01);
      grids[i][corner] = known[i].mean();
    }
  });
}

colour usual_colours::at(int x, int y, colour reference) const {
  const between column((float(x) + 0.5f) * parts_across, corners);
  const between row((float(y) + 0.5f) * parts_down, corners);
  const int corner = row.first * corners + column.first;
  colour usual = {};
  around(reference, [&](int node, float share) {
    const colour* const at = grids[node] + corner;
    const colour above = column.shares[0] * at[0] + column.shares[1] * at[1];
    const colour below = column.shares[0] * at[corners] + column.shares[1] * at[corners + 1];
    usual += share * (row.shares[0] * above + row.shares[1] * below);
  });
  return usual;
}

bool usual_colours::is_unusual(const frame_pair& frames, int x, int y, tolerance allowed) const {
  const colour dark = colour_of(frames.other, x, y);
  if (above_white(dark) > 0.7f) return false;
  const colour usual = at(x, y, colour_of(frames.reference, x, y));
  return distance(dark, usual) > allowed.levels + allowed.spreads * usual[3];
}
