// Sockets between programs of the same user on this computer.
#pragma once

#include <QString>

// The user's own folder for sockets, made when missing; nobody else can enter it. Raises EInOutError without
// one.
QString SocketFolder();

// Whether the program at the other end of a connected local socket runs as this user.
bool PeerIsSameUser(int socket);
