// A decoder and an encoder for each image file format. They read and write bytes in memory, not files. A decoder fails
// if the bytes end too early. After any failure of a decoder, `file` is unspecified. An encoder that fails returns no
// bytes. Both set `error` when they fail.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "morvessa/morvessa.h"

namespace morvessa {

using Bytes = std::vector<uint8_t>;

// The part of a file that a caller wants. By default that is the whole picture.
struct Want {
  ImageShape* shape = nullptr;  // if this is set, only the picture's shape is read, and written here
  int side = 0;  // if above 0, a smaller picture is good enough when its longer side has at least this many pixels
};
using Decoder = bool (*)(std::span<const uint8_t> bytes, ImageFile& file, std::string& error, const Want& want);
using Encoder = Bytes (*)(const ImageFile& file, const SaveOptions& options, std::string& error);

bool decode_bmp(std::span<const uint8_t>, ImageFile&, std::string& error, const Want& = {});
bool decode_jpeg(std::span<const uint8_t>, ImageFile&, std::string& error, const Want& = {});
bool decode_png(std::span<const uint8_t>, ImageFile&, std::string& error, const Want& = {});
bool decode_tiff(std::span<const uint8_t>, ImageFile&, std::string& error, const Want& = {});  // reads DNG, too
bool decode_fits(std::span<const uint8_t>, ImageFile&, std::string& error, const Want& = {});
bool decode_container(std::span<const uint8_t>, ImageFile&, std::string& error, const Want& = {});

Bytes encode_bmp(const ImageFile&, const SaveOptions&, std::string& error);
Bytes encode_jpeg(const ImageFile&, const SaveOptions&, std::string& error);
Bytes encode_png(const ImageFile&, const SaveOptions&, std::string& error);
Bytes encode_tiff(const ImageFile&, const SaveOptions&, std::string& error);
Bytes encode_dng(const ImageFile&, const SaveOptions&, std::string& error);   // takes raw frames only
Bytes encode_fits(const ImageFile&, const SaveOptions&, std::string& error);  // takes raw frames, too
Bytes encode_container(const ImageFile&, const SaveOptions&, std::string& error);

// Returns the block `INFO`: capture information, calibration, the length of a short colour table. The block is empty if
// nothing is known. `size` is the picture's size, for formats in which other programs may resize the picture and keep
// the block.
Bytes pack_info(const ImageFile&, Point32 size = {});
// Reads a block `INFO`. Skips records of an unknown kind or a wrong length. Returns false if another program has
// resized the picture; then the picture gets no scale.
bool unpack_info(std::span<const uint8_t>, ImageFile&, Point32 size = {});
// Returns the pixels per metre to write into a file: the picture's scale if it has one, since programs that measure
// read the scale there, or else the resolution for printing.
Point32 resolution_to_write(const ImageFile&);
std::string_view text_for_file(std::string_view);  // returns at most 4096 bytes of the text; no character is split

// These functions return false, and set `error` to the text of this key or this errno.
bool refuse(std::string& error, const char* key);
bool refuse_errno(std::string& error, int code);
// Does the same as refuse() for an error of an outside library. The library's own words, which don't help the user, go
// to the log.
bool refuse_logged(std::string& error, const char* key, std::string_view library_text);
inline constexpr const char* kDamaged = "ids_file_damaged";
inline constexpr const char* kEndsEarly = "ids_file_endsearly";
inline constexpr const char* kNoMemory = "ids_file_nomemory";
inline constexpr const char* kUnknownKind = "ids_file_unknownkind";
inline constexpr const char* kRawOnly = "ids_file_rawonly";
inline constexpr const char* kNoLayers = "ids_file_nolayers";
inline constexpr const char* kRawKind = "ids_file_rawkind";
inline constexpr const char* kNotRaw = "ids_file_notraw";
inline constexpr const char* kNewerContainer = "ids_layer_errorfile";

}  // namespace morvessa
