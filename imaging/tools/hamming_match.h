// Matches the binary descriptors of two images, both ways at once.
#pragma once
#include <cstdint>
#include <vector>

namespace cv {
class Mat;
}

// The two nearest descriptors of the other image, with the least distance in bits, and of equals the least index. An
// index is -1 where there are fewer descriptors.
struct NearestTwo {
  int32_t index[2] = {-1, -1}, distance[2] = {-1, -1};
  bool operator==(const NearestTwo&) const = default;
};

// Each row has a descriptor of up to 64 bytes, as cv::AKAZE and cv::ORB make them, and the results have one entry for
// each row. They are the same as those of two runs of cv::BFMatcher::knnMatch. Throws cv::Exception for other matrices.
void match_both_ways(const cv::Mat& descriptors, const cv::Mat& others, std::vector<NearestTwo>& forward,
                     std::vector<NearestTwo>& backward);
