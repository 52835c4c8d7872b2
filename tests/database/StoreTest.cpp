#include "database/DBStore.h"
#include "database/TestDatabase.h"
#include "support/TestFiles.h"

class Store : public DatabaseTest
{
protected:
    TDBStore m_store{m_file, m_application->GetPicDir(), m_application->GetSmallPicDir()};
};

TEST_F(Store, Samples)
{
    int n = 0, bad = 0;
    QElapsedTimer t;
    t.start();
    for (const QString& f : SampleFiles() + PydicomFiles()) {
        try {
            m_store.Store(f);
            ++n;
        } catch (const Exception& e) {
            ++bad;
            printf("%s: %s\n", qPrintable(QFileInfo(f).fileName()), e.what());
        }
    }
    printf("%d stored, %d not, %lld ms\n", n, bad, t.elapsed());
    printf("%d %d %d %d\n", Count("dicpat"), Count("dicstud"), Count("dicseries"), Count("dicinstance"));
    ExpectSound(m_file);
}

TEST_F(Store, Speed)
{
    QElapsedTimer t;
    t.start();
    const QStringList files = QDir(qEnvironmentVariable("CT")).entryList(QDir::Files);
    for (const QString& f : files)
        m_store.Store(qEnvironmentVariable("CT") + "/" + f);
    printf("%lld files, %lld ms\n", qint64(files.size()), t.elapsed());
}
