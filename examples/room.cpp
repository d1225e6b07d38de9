// The room and the view from its window, painted from the front to the back. Lengths are those of
// the picture, which the far wall has too; nearer things are drawn larger.
#include "room.h"

namespace scene {
namespace {

// Lines that run straight out from the far wall meet here. A thing drawn `scale` times larger
// about this point stands eye_distance * (1 - 1 / scale) from the wall: at a scale of 2, that is
// 2.
constexpr point vanishing_point = {2.2, 1.25};
constexpr float eye_distance = 4;  // from the far wall
constexpr float floor_y = 2.15;    // where the far wall meets the floor
constexpr float corner_x = 0.42;   // and where the left wall
constexpr box window = {1.5, 0.26, 3.0, 1.58};
constexpr box bookcase = {0.5, 0.52, 1.12, 2.2};

constexpr rgb daylight = {0.92, 0.98, 1.05};
constexpr rgb sunlight = {1.25, 1.05, 0.75};
constexpr rgb cream = {0.8, 0.74, 0.6};
constexpr rgb red = {0.62, 0.07, 0.04};
constexpr rgb ochre = {0.8, 0.45, 0.06};
constexpr rgb teal = {0.05, 0.33, 0.36};
constexpr rgb navy = {0.04, 0.1, 0.33};
constexpr rgb oak = {0.46, 0.25, 0.11};
// books() draws an index from 0 to 5, so a change in the number of colours must go with its factor
// of 2.99.
constexpr rgb palette[] = {red, cream, navy, ochre, teal, oak};

// Light -------------------------------------------------------------------------------------------

// The distance from the window's panes.
float glass(point p) {
  const float mullions = std::abs(std::abs(p.x - 2.25f) - 0.385f) - 0.016f;
  // The crossbars lie 0.44 apart, at 0.7 and 1.14, and only in the outer panes: the second term
  // cuts them off between the two mullions.
  const float transoms =
      std::max(to_grid(p.y - window.top, 0.44f) - 0.008f, 0.385f - std::abs(p.x - 2.25f));
  // The window, made smaller by 0.035 on each side, less the bars: the larger of one distance and
  // the negative of another takes the second shape out of the first.
  return std::max(window(p) + 0.035f, -std::min(mullions, transoms));
}

// The distance from the cat on the sill, as far as it matters.
float cat_outline(point p, float pixel) {
  // Stands for "far away", and spares most pixels the strokes below. Anything that reaches out of
  // the box would be cut off there.
  float outline = 1;
  if (box{1.8, 1.15, 2.25, 1.95}(p) > 2 * pixel) return outline;
  constexpr stroke body = {{2.0, 1.525}, {2.022, 1.41}, 0.09, 0.056};
  constexpr stroke head = {{2.024, 1.325}, {2.042, 1.325}, 0.048, 0.048};
  constexpr stroke ears_and_tail[] = {{{2.003, 1.305}, {1.99, 1.252}, 0.024, 0.004},
                                      {{2.063, 1.305}, {2.076, 1.252}, 0.024, 0.004},
                                      {{1.99, 1.6}, {1.968, 1.69}, 0.019, 0.016},
                                      {{1.968, 1.69}, {1.968, 1.755}, 0.016, 0.015},
                                      {{1.968, 1.755}, {1.988, 1.795}, 0.015, 0.014},
                                      {{1.988, 1.795}, {2.025, 1.805}, 0.014, 0.012}};
  for (const stroke& part : ears_and_tail) outline = std::min(outline, part(p));
  // Fills the notch between head and body. Where both are equally far, the outline moves out by
  // the full 0.01; where they differ by 0.02, by a quarter of that; from 0.04 on, not at all.
  const float neck = saturate(1 - std::abs(body(p) - head(p)) / 0.04f);
  return std::min(outline, std::min(body(p), head(p)) - 0.01f * neck * neck);
}

// The sun's share at a place `out` from the far wall. Shadows soften on their way.
float sunshine(point p, float out, float pixel) {
  const float blur = 0.004f + 0.009f * out + 4 * pixel;
  // Follows the ray back to the plane of the window. A place on the floor, at a height of 2.15 and
  // 1 out from the wall, is lit through the height 1.15. The window spans 0.26 to 1.58, so its
  // light falls between 0.57 and 1.89 out.
  const point entry = p + point{0.3f, -1.0f} * out;
  // Sun needs a place that is both inside the panes and outside the cat, hence the larger
  // distance. The ramp runs downwards, so that negative distances are the lit ones.
  return ramp(std::max(glass(entry), -cat_outline(entry, pixel)), blur, -blur);
}

// Dust in the sunbeams.
rgb haze(const canvas& c) {
  // Has one value along each ray from the point (3.4, -1.2), so the beam widens downwards. The
  // lower bound keeps the divisor from reaching 0 above the picture.
  const float across = (c.at.x - 3.4f) / std::max(c.at.y + 1.2f, 1.f);
  const float beam = ramp(across, -0.72, -0.55) * ramp(across, -0.1, -0.25) *
                     ramp(c.at.y, 1.2, 1.7) * ramp(c.at.y, 2.9, 1.7);
  // The bumps vary with `across` alone, which draws them out into streaks along the beam.
  return sunlight * (0.028f * beam * (1 + 0.7f * bumps({22 * across, 3})));
}

// What the room throws back at the far wall and at what stands before it.
rgb glow(point p) {
  // Two soft sources: one in the window, and one below the foot of the wall at 2.15, for the patch
  // of sun on the floor.
  return daylight * (0.012f + 0.2f * falloff(length(p - point{2.6, 1.1}), 1.0f)) +
         sunlight * (0.09f * falloff(length(p - point{2.0, 2.3}), 0.6f));
}

// The share of the light that is left at this distance from something that shades it.
float shade(float distance, float reach, float depth) {
  // On the outline itself half of the depth is lost: with a depth of 0.8, 0.6 of the light is
  // left. From `reach` outwards nothing is lost, and from `reach` inwards the whole depth.
  return 1 - depth * ramp(distance, reach, -reach);
}

// Outside -----------------------------------------------------------------------------------------

rgb sky(const canvas& c) {
  const rgb blue = mix(rgb{1.05, 1.75, 3.4}, rgb{3.0, 3.2, 3.5}, ramp(c.at.y, 0.2, 1.3));
  const point p = {c.at.x * 3.1f + 9.4f, c.at.y * 7};
  // The clouds are squeezed more in height than in width, so the larger factor, 7, sets the
  // pixel's size. The smaller would let through bumps too fine for the rows.
  const float cloud = texture(p, 7 * c.pixel, 0.42f);
  // Compares the cloud with the place a little above it: where more cloud lies overhead, the
  // difference is negative and the grey of the underside takes over.
  const float belly = ramp(cloud - texture(p + point{0.12, -0.3}, 7 * c.pixel, 0.3f), 0.3, -0.6);
  return mix(blue, mix(rgb{3.85, 3.8, 3.7}, rgb{2.4, 2.55, 3.0}, belly), ramp(cloud, -0.05, 0.5));
}

void tree(canvas& c) {
  if (!c.sees({2.35, 0.6, 3.1, 1.6})) return;
  const float crown = std::min({circle{{2.8, 0.98}, 0.17}(c.at), circle{{2.67, 1.13}, 0.14}(c.at),
                                circle{{2.9, 1.15}, 0.17}(c.at)});
  const float leaves = c.grain(16, 0.7);
  // The leaves make this sum change faster than a true distance would, so it is halved to keep the
  // edge from getting too hard. The trunk comes after the crown and shows only below it and
  // through its gaps.
  c.paint(0.5f * (crown + 0.04f * leaves), [&] {
    const float lit = ramp(0.25f * leaves + (c.at.x - 2.75f) - 1.5f * (c.at.y - 1.1f), -0.4, 0.6);
    return mix(rgb{0.2, 0.42, 0.25}, rgb{1.5, 2.0, 0.5}, lit);
  });
  c.paint(stroke{{2.8, 1.6}, {2.78, 1.1}, 0.022, 0.012}(c.at), rgb{0.42, 0.32, 0.24});
}

// A row of houses with their gables to the street.
void houses(canvas& c, float eaves, float width, int row) {
  if (c.at.y < eaves - width - 2 * c.pixel) return;
  const int number = whole(c.at.x / width);
  // Each house has coordinates of its own, from its middle and its eaves. The eaves move up or
  // down by as much as a fifth of the width; `row` makes the two rows differ.
  const point p = {c.at.x - (number + 0.5f) * width,
                   c.at.y - eaves - 0.2f * width * chance(number, row)};
  const float half = 0.38f * width;
  // The sides slope at 45 degrees, and 0.7, about 1 / sqrt(2), turns their term into a true
  // distance. Half the roof's width is 0.45 of the house's at the eaves and 0.18 at the flat top.
  const float roof =
      std::max({0.7f * (std::abs(p.x) - 0.45f * width - p.y), p.y, -0.27f * width - p.y});
  c.paint(roof, [&] {
    return mix(rgb{2.2, 0.75, 0.4}, rgb{1.3, 0.6, 0.45}, 0.5f + 0.5f * chance(row, number)) *
           (1 + 0.15f * c.grain(60, 0.8));
  });
  // Comes after the roof, so only the part of the chimney above the roof's top shows, from -0.36
  // to -0.27 of the width.
  c.paint(box{0.12f * width, -0.36f * width, 0.19f * width, 0}(p), rgb{1.3, 0.8, 0.6});
  c.paint(box{-half, -0.1f * width, half, 0.5f * width}(p), [&] {
    // chance() is negative for about half of the houses, and saturate() gives all of those the
    // first colour unmixed.
    const rgb wall = mix(rgb{3.2, 2.9, 2.3}, rgb{2.9, 2.0, 1.1}, saturate(chance(number, row + 7)));
    const float pane = std::max(to_grid(p.x, 0.24f * width) - 0.045f * width,
                                std::abs(p.y - 0.2f * width) - 0.07f * width);
    return mix(wall * shade(p.y - 0.05f * width, 0.03f * width + c.pixel, 0.45), rgb{0.5, 0.6, 0.8},
               c.inside(pane));
  });
}

// Hills and houses are not cut to the window. They rely on window_frame() having gone first, which
// leaves nothing open from the edge of the panes to 0.055 outside the window.
void view(canvas& c) {
  if (!c.sees(window)) return;
  tree(c);
  houses(c, 1.47, 0.23, 1);
  houses(c, 1.36, 0.14, 2);
  constexpr struct {
    float y, height;
    rgb colour;
  } hills[] = {
      {1.27, 0.04, {0.95, 1.5, 0.5}}, {1.16, 0.06, {1.0, 1.6, 1.2}}, {1.02, 0.1, {1.45, 1.9, 2.6}}};
  for (const auto& [y, height, colour] : hills) {
    // The noise stays below 1 / (1 - 0.36) = 1.57, so the highest ridge lies at 1.02 - 0.157 =
    // 0.863 at most. Above 0.82 the loop can therefore stop without working out a ridge.
    if (c.at.y < 0.82f - 2 * c.pixel || c.open == 0) break;
    // The second coordinate differs from hill to hill, so each ridge cuts the noise along a line
    // of its own.
    const float ridge = y + height * texture({3 * c.at.x, 40 * y}, 3 * c.pixel, 0.36f);
    c.paint(ridge - c.at.y,
            [&] { return colour * (1 + 1.6f * (c.at.y - ridge) + 0.09f * c.grain(14, 0.8)); });
  }
  c.paint(window(c.at) - 0.02f, [&] { return sky(c); });
}

// Things in the room ------------------------------------------------------------------------------

void beach_ball(canvas& c, circle ball) {
  // A radius of 0 means that there is no ball, and would be divided by below; floor() leaves out
  // the shadow by the same rule.
  if (ball.radius <= 0) return;
  c.paint(ball(c.at), [&] {
    const point p = (c.at - ball.centre) * (1 / ball.radius);
    // How far the surface bulges towards the eye, in radii: 0.6 from the middle it is 0.8.
    // Rounding at the rim may make the difference negative, hence saturate() before the root.
    const float towards = std::sqrt(saturate(1 - dot(p, p)));
    // Three planes through its axis cut it into six gores.
    const float u = 0.8f * p.x + 0.6f * p.y, v = 0.48f * p.y - 0.36f * p.x + 0.8f * towards;
    // Distances on the ball are in radii, while inside() compares with the width of a pixel, so
    // they are scaled back first.
    const auto side = [&](float distance) { return c.inside(distance * ball.radius); };
    const float second = side(0.5f * u + 0.87f * v), third = side(0.87f * v - 0.5f * u);
    // The sign of `u` picks one half of the ball, and the other two planes pick one of three
    // colours in it: red, cream and navy, or ochre, cream and teal.
    const rgb gores = mix(mix(mix(red, cream, third), navy * 1.6f, second),
                          mix(ochre, mix(cream, teal, third), second), side(u));
    const rgb skin = mix(gores, cream, side(length({u, v}) - 0.17f));
    const float lit = ramp(0.3f * p.x - 0.8f * p.y + 0.3f * towards, -0.5, 1.1);
    const float gleam = falloff(length(p - point{0.25, -0.66}), 0.11f);
    return skin * (0.07f + 0.75f * lit * lit) *
               (1 + 0.07f * texture(p * 5, 5 * c.pixel / ball.radius, 0.9)) +
           daylight * (0.6f * gleam * gleam);
  });
}

void plant(canvas& c) {
  if (!c.sees({3.05, 1.25, 4.15, 2.5})) return;
  constexpr point root = {3.62, 2.14};
  const float across = (c.at.x - root.x) / 0.16f;
  // Counts pixels away from the middle as lower, by 0.02 at the rim, which bends the pot's edges
  // and its band into the curves of something round.
  const float y = c.at.y + 0.02f * across * across;
  const float pot = std::max(std::abs(c.at.x - root.x) - 0.16f + 0.14f * (y - 2.14f),
                             std::abs(y - 2.29f) - 0.15f);
  c.paint(pot, [&] {
    const float band = c.inside(std::abs(y - 2.22f) - 0.012f);
    return mix(rgb{0.6, 0.2, 0.08}, cream, band) * (0.04f + 0.3f * falloff(across + 0.7f, 0.6)) *
           (1 + 0.12f * c.grain(25, 0.8));
  });
  constexpr point tips[] = {{-0.2, -0.5},  {0.16, -0.56}, {-0.42, -0.3},
                            {0.38, -0.36}, {-0.02, -0.8}, {-0.38, -0.62},
                            {0.33, -0.7},  {-0.2, -0.78}, {0.15, -0.82}};
  float lit = 1;
  for (const point tip : tips) {
    const float size = length(tip);
    const point p = c.at - root;
    const float along = dot(p, tip) / (size * size);
    // The signed distance from the middle line of the leaf. The last term is 0 at root and tip and
    // an eighth of tip.x halfway, so leaves that lean far arch upwards and upright ones stay
    // almost straight.
    const float aside = (p.y * tip.x - p.x * tip.y) / size - 0.5f * tip.x * along * (along - 1);
    // Half the width of the leaf. It is above 0 only from 0.38 of the way to the tip, with about
    // 0.067 at its widest; before that the 0.004 below takes over and draws the stalk.
    const float blade = 0.7f * (along - 0.38f) * (1 - along);
    const float leaf =
        std::max(std::abs(aside) - std::max(blade, 0.004f), (std::abs(along - 0.5f) - 0.5f) * size);
    c.paint(leaf, [&] {
      const float veins = c.inside(to_grid(along * size - std::abs(aside), 0.04f) - 0.001f);
      const rgb green = mix(rgb{0.012, 0.05, 0.014}, rgb{0.07, 0.17, 0.025}, c.inside(aside));
      return green * lit * (0.3f + along) * (1 + 0.4f * veins + 0.15f * c.grain(20, 0.8));
    });
    // The tips are listed from front to back, so later leaves are darker: the ninth gets 0.9 to
    // the eighth power, about 0.43.
    lit *= 0.9f;
  }
}

void cat(canvas& c) {
  const float outline = cat_outline(c.at, c.pixel);
  c.paint(outline, [&] {
    // A line of sun just inside the outline, which fades out towards the sill.
    const float rim = falloff(outline, 0.004f + c.pixel) * ramp(c.at.y, 1.62, 1.45);
    return (rgb{0.02, 0.014, 0.011} + sunlight * (0.3f * rim)) * (1 + 0.25f * c.grain(40, 0.9));
  });
}

// `side` is -1 for the left one and 1 for the right.
void curtain(canvas& c, float side) {
  // Measured outwards from the middle of the window, so one set of numbers serves both curtains.
  // Only the phase of the folds, 9 * side, tells them apart.
  const float x = side * (c.at.x - 2.25f), y = c.at.y;
  if (x < 0.55f - 2 * c.pixel || x > 1.05f + 2 * c.pixel) return;
  const float inner = 0.62f + 0.17f * ramp(y, 0, 1.5), outer = 0.98f;
  const float across = (x - inner) / (outer - inner);
  // The ramp flattens the folds as pixels grow from 0.008 to 0.02, before they become too coarse
  // to show them.
  const float fold = std::sin(27 * across + 1.6f * bumps({4 * across + 9 * side, 1.1f * y})) *
                     ramp(c.pixel, 0.02, 0.008);
  c.paint(box{inner, 0.13, outer, 2.08f + 0.012f * fold}({x, y}), [&] {
    const float backlit = ramp(window(c.at), 0.04f + c.pixel, -0.05);
    const rgb light = glow(c.at) * (1 + 0.5f * fold) + sunlight * backlit * (0.5f + 0.28f * fold);
    return rgb{0.85, 0.42, 0.1} * light * (1 + 0.08f * c.grain(40, 1));
  });
}

void window_frame(canvas& c) {
  if (!c.sees({1.1, 0.05, 3.4, 1.75})) return;
  c.paint(std::min(box{1.2, 0.125, 3.3, 0.143}(c.at),
                   circle{{1.06, 0.134}, 0.022}({std::abs(c.at.x - 2.25f), c.at.y})),
          rgb{0.02, 0.013, 0.006});
  const auto paintwork = [&](rgb light) {
    // `light` is copied, as the parameter is gone by the time that paint() calls this; the canvas
    // outlives the call and is only referred to.
    return [&c, light] { return cream * light * (1 + 0.05f * c.grain(18, 0.9)); };
  };
  // The sunny top of the sill goes before its front, and so wins where the two overlap, from 1.6
  // to 1.615.
  c.paint(box{1.42, 1.575, 3.08, 1.615}(c.at), paintwork(sunlight * 1.1f));
  c.paint(box{1.42, 1.6, 3.08, 1.65}(c.at), paintwork(glow(c.at) * 1.3f));
  const float panes = glass(c.at);
  c.paint(std::max(window(c.at) - 0.055f, -panes),
          paintwork(glow(c.at) * (1.5f - 0.6f * c.inside(std::abs(window(c.at)) - 0.004f)) +
                    daylight * (0.6f * falloff(panes, 0.006f + c.pixel))));
}

// Its colours are even, whatever the light: tests measure noise and sharpness on it.
void poster(canvas& c) {
  constexpr box sheet = {3.36, 0.56, 3.8, 1.23};
  c.paint(sheet(c.at), [&] {
    const rgb sun = mix(rgb{0.2, 0.17, 0.12}, rgb{0.24, 0.035, 0.015},
                        c.inside(circle{{3.55, 0.8}, 0.14}(c.at)));
    const rgb sea = mix(rgb{0.03, 0.06, 0.1}, rgb{0.14, 0.19, 0.19}, c.inside(c.at.x - 3.65f));
    return mix(sea, sun, c.inside(c.at.y - 0.88f));
  });
  // Mount and frame are whole boxes behind the sheet. Only their borders show, 0.03 and a further
  // 0.018 wide.
  c.paint(sheet(c.at) - 0.03f, rgb{0.23, 0.22, 0.19});
  c.paint(sheet(c.at) - 0.048f, [&] { return oak * (0.06f + 0.015f * c.grain(30, 0.9)); });
}

void books(canvas& c) {
  if (!c.sees({bookcase.left, bookcase.top, 1.2, bookcase.bottom})) return;
  constexpr float shelf_height = 0.325, book_width = 0.043;
  const auto light = [&] { return glow(c.at) * (1 + 0.14f * c.grain(22, 0.9)); };
  const float down = c.at.y - bookcase.top - 0.012f;
  // Boards 0.024 thick every 0.325 and uprights 0.025 wide along the edges. Inside the case
  // bookcase() is negative, so the second term falls below 0 only near an edge.
  const float boards = std::min(to_grid(down, shelf_height) - 0.012f, -0.025f - bookcase(c.at));
  c.paint(std::max(bookcase(c.at), std::min(boards, 2.15f - c.at.y)),
          [&] { return oak * light() * 1.3f; });

  const int shelf = whole(down / shelf_height);
  // The height above the board that the books stand on: 0.4 down is shelf 1, and 0.25 above its
  // board.
  const float up = (shelf + 1) * shelf_height - down;
  const float x = c.at.x + 0.016f * bumps({14 * c.at.x, 5.f * shelf});  // some are thicker
  const int number = whole(x / book_width);
  // At most 0.275, which leaves a gap below the next board.
  const float height = 0.23f + 0.045f * chance(number, shelf);
  const float to_next = to_grid(x, book_width);
  c.paint(std::max({bookcase(c.at), up - height, 0.002f - to_next}), [&] {
    // chance() stays below 1, so the product stays below 5.98 and the index within the palette's
    // six colours.
    const rgb cloth = palette[int(2.99f * (1 + chance(shelf + 40, number)))];
    const float bands = c.inside(std::abs(std::abs(up - 0.55f * height) - 0.3f * height) - 0.004f);
    return mix(cloth, ochre + 0.2f, bands * saturate(0.5f + chance(number, shelf + 9))) * light() *
           (0.8f + 25 * to_next) * shade(shelf_height - up, 0.15, 0.9);
  });
  c.paint(bookcase(c.at), [&] { return oak * light() * 0.25f; });

  // Its side runs back to the wall.
  const float back = (c.at.x - bookcase.right) / (vanishing_point.x - bookcase.right);
  // Top and bottom edge run towards the vanishing point. The box starts 0.02 inside the front,
  // which is painted already and hides the overlap, so no gap can open.
  const box side = {bookcase.right - 0.02f, mix(bookcase.top, vanishing_point.y, back),
                    bookcase.right + 0.055f, mix(bookcase.bottom, vanishing_point.y, back)};
  c.paint(side(c.at), [&] { return oak * light() * 2.2f; });
}

// The room itself ---------------------------------------------------------------------------------

// `p` is the distance along the far wall and out from it.
rgb floorboards(point p, float pixel, const canvas& c) {
  constexpr float width = 0.15;
  const int board = whole(p.x / width);
  // Shifts each board by its own amount, so that the joints of neighbours do not line up.
  const float along = p.y + 3 * chance(board, 3);
  const float tint = chance(board, whole(along / 1.3f));
  const float grain = texture({p.x * 40, along * 2.5f}, pixel * 40, 0.7);
  const float joint = std::min(to_grid(p.x, width) * 0.7f, to_grid(along, 1.3f) * 0.4f);
  // Tint and grain jump from one board to the next. They fade out within about two pixels of a
  // joint, so that the jump leaves no jagged edge.
  const rgb wood = oak * (1 + (0.22f * tint + 0.17f * grain) * c.inside(c.pixel - joint));
  return wood * (1 - 0.6f * c.inside(joint - 0.001f));
}

rgb rug(point p, float border, const canvas& c) {
  const float diamond = 0.35f * (to_grid(p.x - 2.2f, 0.34f) + to_grid(p.y - 1.48f, 0.34f));
  rgb wool = mix(rgb{0.36, 0.06, 0.04}, cream, c.inside(std::abs(diamond - 0.045f) - 0.005f));
  wool = mix(wool, teal, c.inside(diamond - 0.025f));
  wool = mix(wool, ochre, c.inside(0.098f - diamond));
  // `border` is negative on the rug, so this is a dark band along its edge, 0.13 wide. It covers
  // the diamonds because it is mixed in after them.
  wool = mix(wool, rgb{0.04, 0.08, 0.17}, c.inside(0.4f * (-0.13f - border)));
  wool = mix(wool, cream, c.inside(0.4f * (std::abs(std::abs(border + 0.075f) - 0.055f) - 0.01f)));
  return wool * (0.8f + 0.15f * c.grain(20, 1.1));
}

rgb floor(const canvas& c, circle ball) {
  // Turns the height in the picture into a place on the floor: 2.15 gives a scale of 1, at the
  // wall, and 3.05 a scale of 2, which is 2 out. The lower bound keeps the division below away
  // from 0.
  const float scale = std::max((c.at.y - vanishing_point.y) / (floor_y - vanishing_point.y), 0.5f);
  const point p = {mix(vanishing_point.x, c.at.x, 1 / scale), eye_distance * (1 - 1 / scale)};
  const float border = box{1.39, 1.1, 3.01, 1.86}(p);
  const float on_rug = c.inside(0.4f * border);
  rgb colour = {};
  // Only pixels on the rug's edge work out both floors; elsewhere one has no share and is skipped.
  if (on_rug > 0) colour += on_rug * rug(p, border, c);
  if (on_rug < 1) colour += (1 - on_rug) * floorboards(p, c.pixel, c) * shade(border, 0.04, 0.6);

  const auto shadow = [&](point centre, float radius, float blur) {
    // Heights count 3.2 times, which flattens the round shadow to an ellipse lying on the floor.
    const point off = c.at - centre;
    return shade(length({off.x, 3.2f * off.y}) - radius, blur * radius + 3 * c.pixel, 0.88);
  };
  float open = shadow({3.66, 2.43}, 0.2, 0.6) * shade(bookcase(c.at), 0.08, 0.9);
  if (ball.radius > 0) {
    // Just under the ball and a little to the left, since sunshine() has the sun on the right.
    open *= shadow(ball.centre + point{-0.2, 1.05} * ball.radius, ball.radius, 0.3);
  }
  const float skylight = 0.03f + 0.34f * falloff(length(p - point{2.4, 0.9}), 0.9f);
  const rgb light = daylight * skylight * shade(p.y, 0.5, 0.9) +
                    sunlight * (1.9f * sunshine({p.x, floor_y}, p.y, c.pixel));
  const float sheen =
      0.07f * (1 - on_rug) * ramp(std::abs(c.at.x - 2.25f), 1.1, 0.4) * ramp(p.y, 0.3, 1.3);
  return (colour * light + daylight * sheen) * open;
}

// Papered above and panelled below. `p` is the distance along the wall and the height in it.
rgb wall(point p, const canvas& c) {
  constexpr float rail_y = 1.62;
  const float stripes = c.inside(to_grid(p.x, 0.11f) - 0.012f);
  // Moved by half a period, the dots fall midway between the stripes.
  const float dots = c.inside(length({to_grid(p.x + 0.055f, 0.11f), to_grid(p.y, 0.11f)}) - 0.008f);
  const rgb paper = mix(rgb{0.2, 0.4, 0.38}, rgb{0.42, 0.56, 0.48}, 0.4f * stripes + dots);

  const float panel = std::max(to_grid(p.x - 0.05f, 0.44f) - 0.17f, std::abs(p.y - 1.86f) - 0.14f);
  const float grooves =
      std::min({std::abs(panel), std::abs(p.y - rail_y - 0.04f), std::abs(p.y - 2.06f)});
  const rgb panels = rgb{0.85, 0.72, 0.52} *
                     (0.85f - 0.38f * c.inside(grooves - 0.004f) - 0.08f * c.inside(panel));
  return mix(panels, paper, c.inside(p.y - rail_y)) * (1 + 0.07f * c.grain(7, 1.05)) *
         shade(floor_y - p.y, 0.12, 0.6);
}

void walls_and_floor(canvas& c, circle ball) {
  // The left wall comes nearer to the left of the corner. Right of it the scale is held at 1, so
  // `height` is simply that of the pixel, and one test against floor_y finds the floor before both
  // walls.
  const float scale = std::max((vanishing_point.x - c.at.x) / (vanishing_point.x - corner_x), 1.f);
  const float height = mix(vanishing_point.y, c.at.y, 1 / scale);
  c.paint(floor_y - height, [&] { return floor(c, ball); });
  const float corner = shade(std::abs(c.at.x - corner_x), 0.25, 0.8);
  c.paint(c.at.x - corner_x, [&] {
    const float out = eye_distance * (1 - 1 / scale);
    return wall({0.6f * out, height}, c) * daylight * corner *
           (0.03f + 0.13f * falloff(length({out - 1, height - 1.3f}), 0.7f));
  });
  // Lies inside any outline, so the far wall takes all that is still open and no pixel is left
  // partly unpainted.
  c.paint(-INFINITY, [&] {
    const float hung = std::min(
        {bookcase(c.at), box{1.27, 0.15, 3.23, 1.68}(c.at), box{3.33, 0.54, 3.86, 1.29}(c.at)});
    return wall(c.at, c) * glow(c.at) * corner * shade(hung, 0.07, 0.8);
  });
}

}  // namespace

// The order is that of depth, nearest first, since each paint() gets only the share that earlier
// ones left. The haze adds light without closing anything: it lies over all but the ball. Moving a
// call changes what hides what.
rgb room_light(point place, float pixel, circle ball) {
  canvas c = {place, pixel};
  beach_ball(c, ball);
  c.light += c.open * haze(c);
  plant(c);
  cat(c);
  curtain(c, -1);
  curtain(c, 1);
  window_frame(c);
  view(c);
  poster(c);
  books(c);
  walls_and_floor(c, ball);
  return c.light;
}

}  // namespace scene
