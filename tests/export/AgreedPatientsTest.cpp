/*
 * Checks that a patient who wasn't chosen is asked about once: three rounds over three images need
 * only two messages, because the No and the Yes are both remembered.
 */
#include "export/AgreedPatients.h"

#include "foundation/services/Messages.h"

#include <gtest/gtest.h>

TEST(AgreedPatients, AreAskedForOnce)
{
    const ImagedPatient anna{{"1", "Anna"}, ""};
    const ImagedPatient berta{{"2", "Berta"}, ""};
    const ImagedPatient carl{{"3", "Carl"}, ""};
    TAgreedPatients patients({anna});
    const TMessageAnswers user({Answer::No, Answer::Yes});
    for (int image = 0; image < 3; ++image) {
        EXPECT_TRUE(patients.MayLeave(anna)) << "chosen";
        EXPECT_FALSE(patients.MayLeave(berta)) << "refused";
        EXPECT_TRUE(patients.MayLeave(carl)) << "agreed to";
    }
    EXPECT_EQ(user.Texts().size(), 2);
}
