#include "platform/imaging/steps/parameter_tree.h"

#include <algorithm>

#include "platform/imaging/regions/data_cache.h"

namespace orvane {

OVParameterTree::OVParameterTree(const std::string& targetDefName, const std::string& taskName, int sectionType)
    : mTargetDefName(targetDefName),
      mTaskName(taskName),
      mSectionKey(targetDefName + "/" + taskName + "/" + std::to_string(sectionType)),
      mSectionType(sectionType) {}

OVParameterTree::~OVParameterTree() = default;

bool OVParameterTree::PushBackNode(const OVRef<ParameterNodeBase>& node) {
    if (!node) return false;
    if (node->GetNodeHashId().empty()) node->CommonFillAllHashId();
    ParameterNodeBase* parent = node->GetParentNode();
    const auto isSameStep = [&node, parent](const OVRef<ParameterNodeBase>& other) {
        return other->GetParentNode() == parent && other->GetNodeHashId() == node->GetNodeHashId();
    };
    if (std::any_of(mNodes.begin(), mNodes.end(), isSameStep)) return false;

    mNodes.push_back(node);
    mNodeIds.push_back(node->GetNodeId());
    mNodesByType[node->GetUnitType()].push_back(node.get());
    if (parent) parent->mChildren.push_back(node.get());
    return true;
}

const std::vector<ParameterNodeBase*>& OVParameterTree::GetNodesFromMap(int unitType) const {
    static const std::vector<ParameterNodeBase*> none;
    const auto found = mNodesByType.find(unitType);
    return found == mNodesByType.end() ? none : found->second;
}

const std::string& OVParameterTree::GetSectionTypeName() const {
    static const std::string names[] = {"", "RegionPredetection", "BarcodeLocalization", "BarcodeDecoding"};
    return names[mSectionType >= 1 && mSectionType <= 3 ? mSectionType : 0];
}

void OVParameterTree::Attach(OVDataManagerPool* pool, const OVRef<IntermediateResultReceiverList>& receivers) {
    mPool = pool;
    mReceivers = receivers;
}

void OVParameterTree::RemoveData(const std::string&, const std::string& regionHashId) {
    if (mPool) mPool->GetCacheManager().RemoveBound(regionHashId, mNodeIds);
}

}  // namespace orvane
