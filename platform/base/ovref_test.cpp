/*
 * Follows the reference count of small nodes through copies, moves and assignments, with a counter
 * of living nodes to show when they die.
 */
#include "platform/base/ovref.h"

#include <gtest/gtest.h>

#include "platform/base/ovobjectbase.h"

namespace orvane {
namespace {

struct Node : OVObjectBase {
    explicit Node(int* alive) : alive(alive) { ++*alive; }
    ~Node() override { --*alive; }
    int* alive;
    OVRef<Node> next;
};

TEST(OVRef, LastHolderDeletesOnce) {
    int alive = 0;
    {
        OVRef<Node> first(new Node(&alive));
        EXPECT_EQ(first->GetRefCount(), 1);
        OVRef<Node> second = first;
        EXPECT_EQ(first->GetRefCount(), 2);
        // Both already hold the node, so the count ends at 2 again; the move then leaves 1.
        first = second;
        second = std::move(first);
        EXPECT_EQ(second->GetRefCount(), 1);
        EXPECT_FALSE(first);
    }
    EXPECT_EQ(alive, 0);
}

TEST(OVRef, TakesOverWhatItsOwnObjectHolds) {
    int alive = 0;
    OVRef<Node> head(new Node(&alive));
    head->next = new Node(&alive);
    // The old head owns the new one, so releasing first would delete it too early.
    head = head->next;
    EXPECT_EQ(alive, 1);
    EXPECT_EQ(head->GetRefCount(), 1);
}

TEST(OVRef, AssignedObjectsKeepTheirHolders) {
    int alive = 0;
    OVRef<Node> first(new Node(&alive));
    OVRef<Node> second = first;
    Node other(&alive);
    *first = other;
    // Assigning the node's contents leaves its count alone.
    EXPECT_EQ(first->GetRefCount(), 2);
}

}  // namespace
}  // namespace orvane
