/*
 * Checks that a result takes in only items that also derive from the counted base, and that a
 * copied result has a list of its own. ForeignItem implements just the public interface; OwnItem
 * adds LMRItemBase and sets itself as the face by which the result finds it.
 */
#include "platform/imaging/results/captured_result.h"

#include <gtest/gtest.h>

#include "platform/base/errorcodes.h"

namespace orvane::basic_structures {
namespace {

class ForeignItem : public CCapturedResultItem {
public:
    int GetType() const override { return 2; }
    const CCapturedResultItem* GetReferenceItem() const override { return nullptr; }
    const char* GetFirstItemName() const override { return ""; }
    const char* GetSecondItemName() const override { return ""; }
    CCapturedResultItem* RetainCache() override { return this; }
    void ReleaseCache() override {}
    CCapturedResultItem* Clone() const override { return nullptr; }
};

class OwnItem : public ForeignItem, public LMRItemBase {
public:
    OwnItem() { SetPublicFace(this); }
    int GetType() const override { return 2; }
    // Picks the counting version over the stub inherited from ForeignItem.
    CCapturedResultItem* RetainCache() override { return LMRItemBase::RetainCache(); }
    void ReleaseCache() override { LMRItemBase::ReleaseCache(); }
};

TEST(CapturedResult, HoldsItemsOfModulesOnly) {
    ResultImpBase result("image-1", 12, 0, "");
    const auto item = MakeOVRefOfObject<OwnItem>();
    const ForeignItem foreign;
    EXPECT_EQ(result.AddResultItemExternal(nullptr), EC_NULL_ARGUMENT);
    EXPECT_EQ(result.AddResultItemExternal(&foreign), EC_VALUE_INVALID);
    EXPECT_EQ(result.AddResultItemExternal(item.get()), EC_OK);
    EXPECT_TRUE(result.HasResultItem(item.get()));
    // One reference belongs to the variable here, the other to the list of the result.
    EXPECT_EQ(item->GetRefCount(), 2);

    // Copied before the removal, so it has to hold the item still when the first list has let it
    // go.
    const ResultImpBase copy(result);
    EXPECT_EQ(result.RemoveResultItem(&foreign), EC_INDEX_INVALID);
    EXPECT_EQ(result.RemoveResultItem(item.get()), EC_OK);
    EXPECT_EQ(result.RemoveResultItem(item.get()), EC_INDEX_INVALID);
    EXPECT_TRUE(copy.HasResultItem(item.get()));
}

}  // namespace
}  // namespace orvane::basic_structures
