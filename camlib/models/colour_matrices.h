// The colour matrices of the sensors. Monochrome models have none.
#pragma once
#include "camlib/helper/member_info.h"

// clang-format off

// USB3 cameras with a Sony sensor. Models with an image processor use the matrix of their sensor, too, unless there is
// one with "Isp" in its name.
inline constexpr ColorMatrix kMatrixUsb3Sony1M2 = {  // Usb2FpgaCmos1M2 has this matrix, too
    1.435878, -0.262339, -0.173539,
    -0.267113, 1.464192, -0.197079,
    0.097605, -0.607669, 1.510064};
inline constexpr ColorMatrix kMatrixUsb3Sony2M3 = {
    1.242792, -0.148056, -0.094737,
    -0.408063, 1.540885, -0.132822,
    -0.125065, -0.458971, 1.584036};
inline constexpr ColorMatrix kMatrixUsb3Sony2M3Alt = {
    1.38093, -0.290931, -0.089999,
    -0.123706, 1.111394, 0.012312,
    0.103921, -0.55941, 1.455489};
inline constexpr ColorMatrix kMatrixUsb3Sony3M1 = {
    1.279319, -0.320761, 0.041442,
    -0.277759, 1.428, -0.150241,
    0.122248, -0.650094, 1.527846};
inline constexpr ColorMatrix kMatrixUsb3Sony6M3 = {  // Usb2FpgaCmos5M3 has this matrix, too
    1.358517, -0.385351, 0.026834,
    -0.140172, 1.18355, -0.043378,
    0.108396, -0.592409, 1.484013};
inline constexpr ColorMatrix kMatrixUsb3Sony12M0 = {
    1.381781, -0.413124, 0.031342,
    -0.166946, 1.249711, -0.082765,
    0.103121, -0.615071, 1.51195};
inline constexpr ColorMatrix kMatrixUsb3SonyIsp5M0 = {
    1.396354, -0.030585, -0.365769,
    -0.231197, 1.336206, -0.105008,
    -0.031336, -0.32257, 1.353906};
inline constexpr ColorMatrix kMatrixUsb3SonyIsp19M8 = {
    1.376664, -0.300068, -0.076595,
    -0.193335, 1.282028, -0.088693,
    0.068079, -0.578624, 1.510545};

// USB2 cameras with an FPGA
inline constexpr ColorMatrix kMatrixUsb2Fpga2M1 = {
    1.401976, -0.343364, -0.058612,
    -0.229086, 1.352875, -0.123788,
    0.145635, -0.683079, 1.537444};
inline constexpr ColorMatrix kMatrixUsb2Fpga3M1 = {
    1.277592, -0.365244, 0.087652,
    -0.20856, 1.316861, -0.108301,
    -0.02804, -0.556305, 1.584345};

// Cameras with a CCD
inline constexpr ColorMatrix kMatrixCcd1M39 = {
    1.267239, -0.312888, -0.028034,
    -0.093572, 1.189703, -0.184900,
    0.078343, -0.444512, 1.240670};
inline constexpr ColorMatrix kMatrixCooledCcd1M43 = {
    1.801116, 0.489228, -1.290344,
    -0.593068, 2.659261, -1.066193,
    -0.344534, 0.273793, 1.070741};
inline constexpr ColorMatrix kMatrixAfeCcd1M43 = {
    1.255130, -0.272180, 0.017050,
    -0.309011, 1.441553, -0.132541,
    0.033922, -0.238077, 1.204155};
inline constexpr ColorMatrix kMatrixCcd2M8 = {
    1.207408, -0.202043, -0.005365,
    -0.123718, 1.149408, -0.025689,
    0.090248, -0.433927, 1.343679};
inline constexpr ColorMatrix kMatrixCcd6M0 = {
    1.472340, -0.482594, 0.010254,
    -0.233591, 1.405095, -0.171505,
    0.189322, -0.811780, 1.622458};
inline constexpr ColorMatrix kMatrixUsb2CcdA1M39 = {
    1.61359, -0.576641, -0.0369465,
    -0.246383, 1.64853, -0.402151,
    0.0333748, -0.752198, 1.71882};
inline constexpr ColorMatrix kMatrixUsb2CcdA1M9 = {
    1.52735, -0.588822, 0.0614695,
    -0.255836, 1.67844, -0.422601,
    0.031961, -0.795947, 1.76398};
inline constexpr ColorMatrix kMatrixUsb2CcdA3M1 = {
    1.34701, -0.322637, -0.031562,
    -0.103847, 1.356682, -0.277828,
    0.087038, -0.516015, 1.340615};
inline constexpr ColorMatrix kMatrixUsb2CcdA4M9 = {
    1.65185, -0.591291, -0.0605603,
    -0.194473, 1.6106, -0.416127,
    -0.00247032, -0.797703, 1.80017};
inline constexpr ColorMatrix kMatrixUsb2CcdA5M0 = {
    1.49381, -0.469627, -0.066095,
    -0.185461, 1.45248, -0.345314,
    0.060192, -0.581342, 1.46551};

// Cameras without an FPGA, ordered by the size of their sensors
inline constexpr ColorMatrix kMatrix0M3 = {
    1.56337, -0.584334, 0.0209608,
    -0.318806, 1.48052, -0.161712,
    -0.0280176, -0.937636, 1.96565};
inline constexpr ColorMatrix kMatrix1M3 = {
    1.97787, -0.895394, -0.0824724,
    -0.411348, 1.77948, -0.368129,
    -0.0926084, -1.29428, 2.38689};
inline constexpr ColorMatrix kMatrixUsb2CmosF3M1 = {  // Usb2CmosA1M9 has this matrix, too
    1.80786, -0.802389, -0.0054749,
    -0.491062, 1.71535, -0.224286,
    -0.1532, -1.11831, 2.27151};
inline constexpr ColorMatrix kMatrixUsb2CmosB3M1 = {  // Usb2CmosC3M1 and Usb2CmosA3M1 have this matrix, too
    1.464067, -0.603282, 0.139215,
    -0.285173, 1.233113, 0.05206,
    -0.059892, -0.868386, 1.928278};
inline constexpr ColorMatrix kMatrixUsb3Cmos3M1 = {
    1.343064, -0.187384, -0.15568,
    -0.412542, 1.377785, 0.034757,
    -0.140301, -0.412295, 1.552596};
inline constexpr ColorMatrix kMatrix5M0 = {  // Usb3CmosB4M9 has this matrix, too
    2.05365, -1.15287, 0.0992214,
    -0.420908, 1.83723, -0.41632,
    -0.180996, -1.2638, 2.4448};
inline constexpr ColorMatrix kMatrixUsb3CmosA4M9 = {
    1.234212, -0.28853, 0.054318,
    -0.260892, 1.149447, 0.111445,
    -0.020743, -0.414195, 1.434938};
inline constexpr ColorMatrix kMatrix8M0 = {  // for sensors of 8 to 9.8 megapixels
    2.08355, -1.15422, 0.0706676,
    -0.373879, 1.91444, -0.540561,
    -0.0656124, -0.981795, 2.04741};
inline constexpr ColorMatrix kMatrix13M5 = {
    2.068172, -0.947522, -0.121386,
    -0.326285, 1.577588, -0.213528,
    0.022662, -0.813646, 1.760265};
inline constexpr ColorMatrix kMatrix16M2 = {
    1.283077, -0.326853, 0.043776,
    -0.312312, 1.221577, 0.090735,
    -0.107046, -0.611722, 1.718768};
inline constexpr ColorMatrix kMatrix18M1 = {
    1.191714, -0.237004, 0.04529,
    -0.451213, 1.499421, -0.048208,
    -0.160369, -0.515478, 1.675847};
