// The records of a DICOMDIR as a tree of patients, studies, series and images.
#pragma once

#include "foundation/dicom/Dataset.h"

class TDicomDirTree
{
public:
    // The numbers are depths below the directory.
    enum Level
    {
        Patient,
        Study,
        Series,
        Image // and whatever else stands for a file: reports, plans, curves...
    };
    struct Node
    {
        const TDataset* record; // null for one that was damaged or missing above records that are there
        Level level;
        int parent; // -1 for patients
        std::vector<int> children;
    };

    // Follows the links between the records. Records that no link leads to belong to the one above them that
    // comes before them. Changes the links into indices; the directory must outlive the tree.
    explicit TDicomDirTree(TDataset& directory);

    const std::vector<int>& GetPatients() const { return m_patients; }
    int GetCount() const { return static_cast<int>(m_nodes.size()); }
    const Node& GetNode(int node) const { return m_nodes[node]; }
    // The images below the record, or the record itself, in their order.
    std::vector<int> CollectImages(int node) const;

private:
    struct Record
    {
        int level; // -1 for a type that isn't listed
        int next;
        int lower;
        int node = -1;
    };

    int AddNode(int record, int level, int parent);
    void AddChain(int record, int level, int parent);
    void AddUnreached(int level);
    int AddUnnamed(int level);

    const TSequence* m_sequence;
    std::vector<Record> m_records;
    std::vector<Node> m_nodes;
    std::vector<int> m_patients;
};
