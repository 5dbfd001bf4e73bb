// Simulated cameras whose FPGA makes the frame (camlib/models/fpga_camera.h), with one table row for each sensor. The
// size of a frame follows from the FPGA's window, and its brightness from line length, frame length, shutter and gain.
#pragma once
#include "camlib/sim/sim_boards.h"

// The values of a sensor, among them the numbers of its registers. In registers, values of several bytes begin with the
// low byte.
struct SimSensor {
  int depth = 8, phase = -1;
  struct {
    uint16_t number, value;  // register and value that identify the sensor; WaitForSensor waits until it reads them
  } identity[2]{};
  uint16_t reset = 0;  // the register that sets all other registers back to 0 when it gets the value 1
  uint16_t standby;    // the sensor runs while this register holds the value `running`
  int running = 0;
  bool gate = true;  // whether the FPGA must also have opened its gate before frames come
  struct {
    uint16_t number;
    bool of_fpga;
    int values[3];
  } mode{};  // The register of the mode, and its value for each mode. If `number` is 0, the sensor has only one mode.
  struct Mode {
    int width, height;  // size of the sensor's full picture
    double clocks;      // clock cycles in a microsecond
    int unit = 0;       // x and width of the FPGA's window count steps of this many pixels; 0 if the window isn't used
    int x = 0, y = 0;   // position of the FPGA's window when it shows the full picture; x counts steps of `unit` pixels
    double light = 1;   // how many times as much light a pixel gets as at the full size
  } modes[3];
  struct {
    uint16_t x, y;  // registers with the column and row at which the cut-out part begins
    int first_x = 0, first_y = 0;
    bool from_below = false;
    int end = 0;  // if it isn't 0, the register y counts rows down from this number
  } crop{};  // The sensor's registers that cut a part out of the full picture, or zeros if the FPGA's window does that.
  // The sensor's registers for the length of a line and of a frame; 0 if the FPGA's registers set this length.
  uint16_t line = 0, length = 0;
  uint16_t shutter;
  int shutter_bytes = 3;
  uint16_t gain;
  double (*factor)(int code);
};

struct SimFpga {
  uint16_t identity = 0;
  uint8_t version = 1;       // version of the board
  uint16_t thermometer = 0;  // register of the thermometer
  uint8_t extra = 4;         // number of bytes behind the samples
  bool framed = false;       // whether a board of version 1 or later sends the frame's number before the samples
  bool isp = false;          // whether the camera has an image processor
};

class FpgaBoard : public SimBoard {
 public:
  // fpga_code and sensor_code are the requests that write the registers of FPGA and sensor; window is the first FPGA
  // register of the window.
  FpgaBoard(const SimSensor& sensor, const SimFpga& fpga, uint8_t fpga_code, uint8_t sensor_code, uint16_t window);
  SimFrame frame(const SimRegisters&) const override;
  uint32_t identity(uint8_t request, uint16_t number) const override;
  void written(SimRegisters&, uint8_t request, uint16_t number) override;
  void take_tone(uint16_t first, std::span<const uint8_t> entries) override;

 protected:
  std::shared_ptr<const SimLook> look() const { return look_; }

 private:
  void take_look(const SimRegisters&);

  const SimSensor& sensor_;
  const SimFpga& fpga_;
  const uint8_t fpga_code_, sensor_code_;
  const uint16_t window_;
  std::shared_ptr<const SimLook> look_;
};

// Each function turns gain codes into gain factors, for one of the four kinds of codes that the sensors use.
double factor_tenth_db(int code);
double factor_third_db(int code);
double factor_offset_db(int code);
double factor_reciprocal(int code);
