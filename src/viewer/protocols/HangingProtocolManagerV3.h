// The hanging protocols of this workstation.
#pragma once

#include "viewer/protocols/HangingProtocol.h"

#include <QObject>

// One file a protocol, loaded when the manager is made, in the order of their names. Main thread only.
class THangingProtocolManagerV3 : public QObject
{
    Q_OBJECT
public:
    explicit THangingProtocolManagerV3(const QString& folder);

    const std::vector<THangingProtocol>& GetProtocols() const { return m_protocols; }
    const THangingProtocol* Find(const QString& fileName) const; // null when it has gone
    const THangingProtocol* FindSameCriteria(const THangingProtocol& protocol) const;

    // Gives a new protocol its file and new layouts their sections; the last layout stays the last. In the
    // file only that changes which differs from the protocol as it was here: what others have written there
    // meanwhile stays and is read, and so does what this program doesn't understand. Raises when it can't be
    // written: the protocol is then as it was.
    const THangingProtocol& SaveProtocol(THangingProtocol protocol);
    // The protocol's file stays under another name.
    void DeleteProtocol(const QString& fileName);

Q_SIGNALS:
    void ProtocolsChanged();

private:
    QString PathOf(const QString& fileName) const { return m_folder + u'/' + fileName; }
    QString FreeFileName(const QString& name) const;

    const QString m_folder;
    std::vector<THangingProtocol> m_protocols;
};

// The manager of the protocols in the data folder.
THangingProtocolManagerV3& GetHangingProtocolManager();
