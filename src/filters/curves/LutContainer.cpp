/*
 * Keeps the tone curves in memory and moves them to and from the "LUTS" section of the global
 * settings. SetLutPivots marks what was changed here. Save reads the unmarked curves again before
 * it writes them all, so that it doesn't undo what was stored there in the meantime.
 */
#include "filters/curves/LutContainer.h"

#include "foundation/ini/Serializer.h"
#include "foundation/services/PluginServices.h"
#include "platform/DataFolder.h"

namespace {

const QString kSection = QStringLiteral("LUTS");

// "Pivot#3.2": the second pivot of curve 3.
QString KeyOf(int curve, int pivot)
{
    return QStringLiteral("Pivot#%1.%2").arg(curve).arg(pivot + 1);
}

}

void TLutContainer::SetLutPivots(int index, const ToneCurve& curve)
{
    // An equal curve isn't marked, so a later Save still takes the file's version of it.
    if (index <= 0 || m_curves.at(index) == curve)
        return;
    m_curves.at(index) = curve;
    m_changed.set(index);
}

void TLutContainer::Load()
{
    Read({});
    m_changed.reset();
}

void TLutContainer::Read(const std::bitset<kCurveCount>& kept)
{
    TDataSerializer serializer(DataPath(kGlobalDataIni), kSection);
    IDataReader& reader = serializer.GetReader();
    const ReadPass pass(reader);
    const auto read = [&](const QString& key, double current) {
        // The present value serves as the default, and 1.7 in the file becomes 1.
        return std::clamp(reader.ReadFloat(key, current), 0.0, 1.0);
    };
    for (int i = 1; i < kCurveCount; ++i) {
        for (int k = 0; k < ToneCurve::kPivotCount && !kept.test(i); ++k) {
            const QPointF current = m_curves[i].GetPivot(k);
            const QString key = KeyOf(i, k);
            m_curves[i].SetPivot(k,
                {read(key + QStringLiteral(".X"), current.x()),
                    read(key + QStringLiteral(".Y"), current.y())});
        }
    }
}

void TLutContainer::Save()
{
    // If curve 2 was changed here and curve 3 in the file, 2 is kept, 3 is read, and both are
    // written.
    Read(m_changed);
    TDataSerializer serializer(DataPath(kGlobalDataIni), kSection);
    IDataWriter& writer = serializer.GetWriter();
    WritePass pass(writer);
    for (int i = 1; i < kCurveCount; ++i) {
        for (int k = 0; k < ToneCurve::kPivotCount; ++k) {
            const QPointF pivot = m_curves[i].GetPivot(k);
            writer.WriteFloat(KeyOf(i, k) + QStringLiteral(".X"), pivot.x());
            writer.WriteFloat(KeyOf(i, k) + QStringLiteral(".Y"), pivot.y());
        }
    }
    pass.Commit();
    // Only after the commit: if that raises, the marks stay for the next attempt.
    m_changed.reset();
}

std::shared_ptr<TLutContainer> GetLUTContainer()
{
    return RequireService<TLutContainer>("ILUTContainer");
}
