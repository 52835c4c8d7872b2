#pragma once

#include <QString>

#include <stop_token>

struct GnuPGSettings
{
    QString program;    // its folder; empty: where the system finds it
    QString keys;       // their folder; empty: the user's own
    QString passphrase; // of the key that signs; empty: nothing is signed
};

// Encrypts the file for the owner of the key, as a text. The key is named by its whole e-mail address or its
// number. Raises EAbort with gpg's own words when it can't: the key is missing, or has expired.
void EncryptForKey(const QString& source, const QString& target, const QString& key,
    const GnuPGSettings& settings, const std::stop_token& stop);
