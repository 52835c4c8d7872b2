/*
 * Keeps the user's answers on whose images may leave, so that a patient is asked about once, and
 * puts patients' names into one line for such questions.
 */
#include "export/AgreedPatients.h"

#include "export/ExportTexts.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"

bool TAgreedPatients::MayLeave(const ImagedPatient& patient)
{
    const auto isOne = [&](const ImagedPatient& other) { return IsSamePatient(other, patient); };
    if (std::ranges::any_of(m_patients, isOne))
        return true;
    if (std::ranges::any_of(m_refused, isOne))
        return false;
    // The question names those agreed to so far beside the new patient. Either answer is
    // remembered: a yes lengthens that list for later questions, a no is returned next time
    // without asking.
    const bool isAgreed =
        AskYesNo(Text(text::ImagesOfOtherNow).arg(NamePatients(m_patients), NamePatients({patient})));
    (isAgreed ? m_patients : m_refused).push_back(patient);
    return isAgreed;
}

QString NamePatients(const std::vector<ImagedPatient>& patients)
{
    QStringList names;
    for (const ImagedPatient& patient : patients)
        names << PatientToDisplayText(patient.identity, DateOfDicomText(patient.birthDate));
    return JoinFirst(names).replace(u'\n', QLatin1String("; "));
}
