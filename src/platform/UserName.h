#pragma once

#include <QString>

#include <pwd.h>
#include <unistd.h>

// Who is logged on at this machine; empty when nobody knows.
inline QString SystemUserName()
{
    const passwd* user = getpwuid(geteuid());
    return user ? QString::fromLocal8Bit(user->pw_name) : QString();
}
