// The style of the graphs in all image dialogs: channels, their colours on any background, smooth curves.
#pragma once
#include <QColor>
#include <QPolygonF>
#include <array>
#include <cstdint>

class QPainter;

// A channel of a graph. For kChannelAll, histograms show the luminosity, and tone curves the curve that all colours
// share. The order is that of the lists in dialogs and of DibCurves.
enum Channel { kChannelAll, kChannelRed, kChannelGreen, kChannelBlue };
constexpr Channel kChannels[] = {kChannelAll, kChannelRed, kChannelGreen, kChannelBlue};

using LevelCounts = std::array<int64_t, 256>;
using Histograms = std::array<LevelCounts, 4>;  // one histogram for each Channel

// Returns black or white, whichever is more visible on the background. Axes, labels and the curve of all colours have
// this colour; so do grids and frames, but with less opacity.
QColor ink_on(const QColor& background, float opacity = 1);
QColor channel_colour(Channel, const QColor& background);

void draw_curve(QPainter&, const QPolygonF& points, const QColor&, double width = 1);
// Draws one line of text. `at` is the point where the text is aligned: with Qt::AlignRight the text ends there, with
// Qt::AlignTop its upper edge lies there.
void draw_label(QPainter&, QPointF at, Qt::Alignment, const QString& text);
