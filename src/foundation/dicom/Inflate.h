// Unpacks the data set of a deflated object.
#pragma once

#include <QByteArray>

struct Inflated
{
    QByteArray data;
    bool isWhole = false; // else the packed bytes are damaged or cut off behind this data
};

// Stops at two gigabytes: a few bytes can claim to be more than any memory.
Inflated Inflate(const QByteArray& deflated);
