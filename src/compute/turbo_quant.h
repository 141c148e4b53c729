// The two ingredients of the TurboQuant codecs, which searches need too: a fixed random rotation, after which the
// coordinates of any unit vector are nearly normally distributed, and the optimal quantizers of that distribution.
#pragma once

#include <array>
#include <span>

namespace quorvane {

/// The Lloyd-Max quantizer of the standard normal distribution with 2^Bits levels.
template <int Bits>
inline constexpr std::array<float, 1 << Bits> kTurboQuantLevels;
template <>
inline constexpr std::array kTurboQuantLevels<2> = {-1.510418f, -0.45278f, 0.45278f, 1.510418f};
template <>
inline constexpr std::array kTurboQuantLevels<3> = {-2.151946f, -1.343909f, -0.756005f, -0.245094f,
                                                    0.245094f,  0.756005f,  1.343909f,  2.151946f};
template <>
inline constexpr std::array kTurboQuantLevels<4> = {
    -2.732589f, -2.069017f, -1.618046f, -1.256231f, -0.942341f, -0.656759f, -0.388049f, -0.128396f,
    0.128396f,  0.388049f,  0.656759f,  0.942341f,  1.256231f,  1.618046f,  2.069017f,  2.732589f};

/// Negates the coordinates that a fixed SplitMix64 sequence picks. The rotation is this, padding with zeros to a power
/// of two, and `fast_walsh_hadamard`.
void flip_signs(std::span<float> values);

/// Transforms a power of two of values in place. It keeps their norm and is its own inverse.
void fast_walsh_hadamard(std::span<float> values);

}  // namespace quorvane
