// The tone curves of this workstation.
#pragma once

#include "interfaces/ToneCurve.h"

#include <bitset>

// Curve 0 is the straight line for ever; the others are the user's, and lie in the global settings.
class TLutContainer : public ILUTContainer
{
public:
    QString GetServiceName() const override { return QStringLiteral("LutContainer"); }

    ToneCurve GetLutPivots(int index) const override { return m_curves.at(index); }
    void SetLutPivots(int index, const ToneCurve& curve);

    // What the file lacks, or holds as no number, stays as it is. Both raise when the file can't be used.
    void Load();
    void Save(); // curves that weren't changed here are first read again from the file

private:
    void Read(const std::bitset<kCurveCount>& kept);

    std::array<ToneCurve, kCurveCount> m_curves{};
    std::bitset<kCurveCount> m_changed; // since they were loaded or saved
};

std::shared_ptr<TLutContainer> GetLUTContainer();
