#pragma once
// A hall with its gate: stands for the warehouse. A drawing for signs::Picture.

constexpr const char* HALL_SIGN = "f 2.5 12.5 12 20.5 21.5 12.5; "
                                  "f 4.5 3.5 19.5 3.5 19.5 13 4.5 13; "
                                  "F 8.5 3 15.5 3 15.5 10 8.5 10; L 4 13 20 13";
