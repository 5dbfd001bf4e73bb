// Matches the binary descriptors of two images: finds the nearest descriptors of the other image for each descriptor,
// in both directions at once.
#pragma once
#include <cstdint>
#include <vector>

namespace cv {
class Mat;
}

// The two descriptors of the other image that differ from a descriptor in the fewest bits, the nearest first. Of
// equally near ones, the one with the least index comes first. Where the other image has too few descriptors, index and
// distance are -1.
struct NearestTwo {
  int32_t index[2] = {-1, -1}, distance[2] = {-1, -1};
  bool operator==(const NearestTwo&) const = default;
};

// Each row of a matrix is a descriptor of up to 64 bytes, as cv::AKAZE and cv::ORB make them. `forward` gets an entry
// for each row of `descriptors`, and `backward` one for each row of `others`. The results are the same as those of two
// runs of cv::BFMatcher::knnMatch. Throws cv::Exception for other matrices.
void match_both_ways(const cv::Mat& descriptors, const cv::Mat& others, std::vector<NearestTwo>& forward,
                     std::vector<NearestTwo>& backward);
