#pragma once

// Finder patterns of GS1 DataBar: the widths of five elements in modules, in forward form.
namespace orvane::lvx {

constexpr int kDataBarOmniFinders[9][5] = {{3, 8, 2, 1, 1}, {3, 5, 5, 1, 1}, {3, 3, 7, 1, 1},
                                           {3, 1, 9, 1, 1}, {2, 7, 4, 1, 1}, {2, 5, 6, 1, 1},
                                           {2, 3, 8, 1, 1}, {1, 5, 7, 1, 1}, {1, 3, 9, 1, 1}};

// A to F.
constexpr int kDataBarExpandedFinders[6][5] = {{1, 8, 4, 1, 1}, {3, 6, 4, 1, 1}, {3, 4, 6, 1, 1},
                                               {3, 2, 8, 1, 1}, {2, 6, 5, 1, 1}, {2, 2, 9, 1, 1}};

// Values of the finders in a DataBar Expanded symbol, a row for each number of finders from 2 to 11; -1 ends a row.
// A finder has twice its number as value, 1 more when it is mirrored.
constexpr int kMostDataBarFinders = 11;
constexpr int kDataBarExpandedSequences[10][kMostDataBarFinders] = {
    {0, 1, -1, -1, -1, -1, -1, -1, -1, -1, -1}, {0, 3, 2, -1, -1, -1, -1, -1, -1, -1, -1},
    {0, 5, 2, 7, -1, -1, -1, -1, -1, -1, -1},   {0, 9, 2, 7, 4, -1, -1, -1, -1, -1, -1},
    {0, 9, 2, 7, 6, 11, -1, -1, -1, -1, -1},    {0, 9, 2, 7, 8, 11, 10, -1, -1, -1, -1},
    {0, 1, 2, 3, 4, 5, 6, 7, -1, -1, -1},       {0, 1, 2, 3, 4, 5, 6, 9, 8, -1, -1},
    {0, 1, 2, 3, 4, 5, 6, 9, 10, 11, -1},       {0, 1, 2, 3, 4, 7, 6, 9, 8, 11, 10}};

}  // namespace orvane::lvx
