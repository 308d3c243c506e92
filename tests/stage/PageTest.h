#pragma once
// The program with a model, mostly "house", and the settings open at one page.

#include "peers/Pictures.h"
#include "stage/HandTest.h"

class PageTest : public HandTest {
protected:
    explicit PageTest(const std::string& tab, const std::vector<Json>& records = {},
                      const peers::Model& model = peers::MakeHouse())
    {
        Load(model);
        for (const Json& record : records)
            peer.Send({record, {}});
        peer.Flush();
        Frames(20);
        Take("Settings");
        Frames(20);
        Press(tab);
    }
    void Press(const std::string& words)
    {
        const auto place = FindText(words);
        ASSERT_TRUE(place) << words;
        Tip(*place);
        Click();
        Frames(20);
    }
    // The three dots show only under the hand.
    void OpenMenuOf(const std::string& line)
    {
        const auto place = FindText(line);
        ASSERT_TRUE(place) << line;
        Tip(*place);
        Press("⋯");
    }
};
