// The spot in the patient that the user points at.
#pragma once

#include "interfaces/Geometry.h"
#include "interfaces/RegisteredInterface.h"

#include <QString>

#include <optional>

struct PatientPoint
{
    Vector3 position; // millimetres
    QString frameOfReferenceUID;

    // Whether an image with this frame of reference lies in the same space. An unknown one lies nowhere.
    bool IsIn(const QString& uid) const { return !uid.isEmpty() && uid == frameOfReferenceUID; }
};

// Those who draw the spot ask for it while a view is rendered; views are drawn again when it moves.
class ICursor3D : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{0E6F2C3B-7C5A-4B8E-9C64-35D1E2A7F8B1}";

    // From any thread; nothing while the user doesn't point.
    virtual std::optional<PatientPoint> GetPoint() const = 0;
};
