#pragma once
#include <QIcon>

QIcon app_icon();
