// Texts in stored records. Each text is in a field of fixed length, and ends at the first zero.
#pragma once
#include <QString>
#include <span>

#include "platform/bytes.h"

QString read_text(platform::ByteReader&, size_t units);  // reads a field of this many UTF-16 units
// Writes a field of this many UTF-16 units. The text is shortened if there is no room for the zero at its end.
void write_text(platform::ByteWriter&, const QString&, size_t units);
// Decodes a text of older records, which is in the code page of the user's language.
QString from_code_page(std::span<const uint8_t>);
