// Binary descriptors of two images, matched both ways at once.
#pragma once
#include <cstdint>
#include <vector>

namespace cv {
class Mat;
}

// The two nearest of the other image: least distance in bits, then least index. -1 where there are fewer.
struct NearestTwo {
  int32_t index[2] = {-1, -1}, distance[2] = {-1, -1};
  bool operator==(const NearestTwo&) const = default;
};

// One descriptor of up to 64 bytes a row, as cv::AKAZE and cv::ORB make them; one entry for each row comes back. Gives
// what two runs of cv::BFMatcher::knnMatch give. Throws cv::Exception for other matrices.
void match_both_ways(const cv::Mat& descriptors, const cv::Mat& others, std::vector<NearestTwo>& forward,
                     std::vector<NearestTwo>& backward);
