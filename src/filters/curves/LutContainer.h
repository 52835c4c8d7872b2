// The tone curves of this workstation.
#pragma once

#include "interfaces/ToneCurve.h"

// Curve 0 is the straight line for ever; the others are the user's, and lie in the global settings.
class TLutContainer : public ILUTContainer
{
public:
    QString GetServiceName() const override { return QStringLiteral("LutContainer"); }

    ToneCurve GetLutPivots(int index) const override { return m_curves.at(index); }
    void SetLutPivots(int index, const ToneCurve& curve);

    // What the file lacks, or holds as no number, stays as it is. Both raise when the file can't be used.
    void Load();
    void Save() const;

private:
    std::array<ToneCurve, kCurveCount> m_curves{};
};

std::shared_ptr<TLutContainer> GetLUTContainer();
