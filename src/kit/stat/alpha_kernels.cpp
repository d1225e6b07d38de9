// The alpha kernels: the rules of the public function, for alphas that lie in the pixels or in a
// plane beside them.
#include "kit/core/rows.h"
#include "kit/stat/alpha_rules.h"

namespace LEVEL {
namespace {

// Three colours and their alpha. Two bytes share an element: taken one by one, the compiler would
// shuffle them apart and together again.
struct rgba {
  element<uint16_t> half[2];

  template <class Colour>
  static rgba made_of(Colour colour, uint8_t alpha) {
    return {{uint16_t(colour(0) | colour(1) << 8), uint16_t(colour(2) | alpha << 8)}};
  }

  uint8_t colour(int c) const { return c % 2 == 0 ? half[c / 2] : half[c / 2] >> 8; }
  uint8_t alpha() const { return half[1] >> 8; }
};

template <class Pixel, class Rule, class... Source>
void map_row(ptrdiff_t len, Rule rule, uint8_t* dst, const Source*... src) {
  map(len, 1, rule, rows(reinterpret_cast<Pixel*>(dst), 0),
      rows(reinterpret_cast<const Pixel*>(src), 0)...);
}

// The colours multiplied by an alpha, which becomes their own.
rgba scaled(rgba source, uint8_t alpha) {
  return rgba::made_of([=](int c) { return scaled(source.colour(c), alpha); }, alpha);
}

void premultiply(const uint8_t* src, uint8_t* dst, int64_t len) {
  const auto rule = [](rgba source) { return scaled(source, source.alpha()); };
  map_row<rgba>(len, rule, dst, src);
}

template <class Pixel>
void premultiply_c(const uint8_t* src, uint8_t* dst, uint8_t alpha, int64_t len) {
  const auto rule = [=](Pixel source) { return scaled(source, alpha); };
  map_row<Pixel>(len, rule, dst, src);
}

void premultiply_plane(const uint8_t* src, const uint8_t* srcAlpha, uint8_t* dst, int64_t len) {
  const auto rule = [](uint8_t colour, uint8_t alpha) { return scaled(colour, alpha); };
  map_row<uint8_t>(len, rule, dst, src, srcAlpha);
}

// An operation on premultiplied colours.
template <ruk_alpha_type operation>
constexpr auto mixed = [](uint8_t colour1, uint8_t alpha1, uint8_t colour2, uint8_t alpha2) {
  return shares_of(operation, alpha1, alpha2).mix(colour1, colour2);
};

// The same for others, which are multiplied first.
template <ruk_alpha_type operation>
constexpr auto composed = [](uint8_t colour1, uint8_t alpha1, uint8_t colour2, uint8_t alpha2) {
  return mixed<operation>(scaled(colour1, alpha1), alpha1, scaled(colour2, alpha2), alpha2);
};

// Calls `body` with the one that suits the sources.
template <ruk_alpha_type operation, class Body>
void with_rule(int premul, Body body) {
  if (premul == 1) {
    body(mixed<operation>);
  } else {
    body(composed<operation>);
  }
}

// Atop keeps the second alpha, from which the sum of the two shares may lose one.
template <ruk_alpha_type operation>
uint8_t composed_alpha(uint8_t alpha1, uint8_t alpha2) {
  return operation == ruk_alpha_atop ? alpha2 : mixed<operation>(alpha1, alpha1, alpha2, alpha2);
}

template <ruk_alpha_type operation>
void compose(const uint8_t* src1, const uint8_t* src2, uint8_t* dst, int64_t len, int premul) {
  with_rule<operation>(premul, [=](auto rule) {
    const auto compose_pixel = [=](rgba first, rgba second) {
      const uint8_t alpha1 = first.alpha();
      const uint8_t alpha2 = second.alpha();
      const auto colour = [=](int c) {
        return rule(first.colour(c), alpha1, second.colour(c), alpha2);
      };
      return rgba::made_of(colour, composed_alpha<operation>(alpha1, alpha2));
    };
    map_row<rgba>(len, compose_pixel, dst, src1, src2);
  });
}

template <ruk_alpha_type operation>
void compose_c(const uint8_t* src1, uint8_t alpha1, const uint8_t* src2, uint8_t alpha2,
               uint8_t* dst, int len, int premul) {
  if (!takes_second(operation)) src2 = src1;
  with_rule<operation>(premul, [=](auto rule) {
    const auto compose_colour = [=](uint8_t colour1, uint8_t colour2) {
      return rule(colour1, alpha1, colour2, alpha2);
    };
    map_elements<ac4>(4 * ptrdiff_t(len), 1, compose_colour, rows(dst, 0), rows(src1, 0),
                      rows(src2, 0));
  });
}

template <ruk_alpha_type operation>
void compose_plane(const uint8_t* src1, const uint8_t* src1Alpha, const uint8_t* src2,
                   const uint8_t* src2Alpha, uint8_t* dst, int len, int premul) {
  // A plane without a part in the result may be any pointer, so another is read in its place. Of
  // premultiplied sources, an alpha has a part only if the shares depend on it.
  constexpr shares clear = shares_of(operation, 0, 0);
  constexpr shares solid = shares_of(operation, opaque, opaque);
  if (!takes_second(operation)) src2 = src1;
  if (premul == 1 && clear.second == solid.second) src1Alpha = src1;
  if (premul == 1 && clear.first == solid.first) src2Alpha = src1;
  with_rule<operation>(premul, [=](auto rule) {
    map_row<uint8_t>(len, rule, dst, src1, src1Alpha, src2, src2Alpha);
  });
}

template <ruk_alpha_type operation>
void compose_alpha(const uint8_t* src1Alpha, const uint8_t* src2Alpha, uint8_t* dst, int64_t len) {
  if (operation == ruk_alpha_atop) src1Alpha = src2Alpha;
  map_row<uint8_t>(len, composed_alpha<operation>, dst, src1Alpha, src2Alpha);
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/alpha_kernels.h"
