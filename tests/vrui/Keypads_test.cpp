/*
 * Drives the distance and text keypads as a hand does: a scripted tip clicks keys found by name,
 * and frames are stepped until a dialog has opened or answered. The fixture opens the keypads with
 * callbacks that store the answer in its members, and the tests compare the text field, those
 * members and whether the dialog still exists. Some tests write into the input field directly, so
 * that the reading of the text is tested apart from the keys. Others watch the log, or put an
 * obstacle into the view and check where the keypad stands.
 */
#include "engine/frame/Log.h"
#include "vrui/DialogsTest.h"
#include "vrui/DistanceKeypad.h"
#include "vrui/IModelSight.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/TextKeypad.h"

using namespace engine;

namespace {

using Unit = Model::LengthFormat;

class KeypadsTest : public DialogsTest {
protected:
    KeypadsTest()
    {
        TipAt({0, 1.3f, 0.4f});
        Frames(2);
    }
    // What the keypad hands over, as "+ 2"; empty: nothing yet.
    NumberRecognized Note()
    {
        // Counts the calls besides keeping the last answer, so that a refused input can be told
        // from one that gave the same numbers as before.
        return [this](char op, double value) {
            ++results;
            this->op = op;
            this->value = value;
        };
    }
    // The value shown is in metres whatever the format. An accepted input closes the keypad, so
    // the returned reference serves for one answer and the next input needs a new call.
    DistanceKeypad& Open(Unit format, double shown)
    {
        SceneLoader::Get<Model>()->length_format = format;
        DistanceKeypad::OpenKeypad(&Hand(), 0, shown, Note());
        Frames(6);
        return *PopupDialogsContainer::GetDialog<DistanceKeypad>();
    }
    Ref<SceneObject> Key(const std::string& name)
    {
        for (auto& found : OpenCanvas()->object->Below<SceneObject>())
            if (found->name == name)
                return found;
        // Ends the test with the name of the key, rather than clicking on nothing.
        throw std::runtime_error("no key " + name);
    }
    void Type(std::initializer_list<const char*> keys)
    {
        // Looks each key up just before its click, so no reference is kept across a click that may
        // change or close the keypad.
        for (const char* key : keys)
            Click(Key(key));
    }
    TextKeypad& OpenText(const std::string& shown)
    {
        TextKeypad::OpenKeypad(&Hand(), "Name", shown,
                               [this](const std::string& text) { entered = text; });
        Frames(6);
        return *PopupDialogsContainer::GetDialog<TextKeypad>();
    }

    int results = 0;
    char op = 0;
    double value = 0;
    // Stays without a value until the keypad answers, which keeps "no answer" apart from an empty
    // text.
    std::optional<std::string> entered;
};

} // namespace

TEST_F(KeypadsTest, ShowsALengthAsTheModelDoesAndTakesItBack)
{
    // 1.7145 m are 67.5 inches, so 5 feet and 7 ½. A hair less than 36 inches must become 3'0 and
    // not 2'12. The tolerance covers what the text rounds away: 11.811 inches are 0.2999994 m, not
    // 0.3.
    struct Case {
        Unit format;
        double metres;
        const char* text;
        double tolerance;
    } cases[] = {{Unit::Architectural, 1.7145, "5'7 ½", 1e-9},
                 {Unit::Architectural, 0.3, "0'11.811", 1e-6},
                 {Unit::Architectural, 0.9144 - 1e-9, "3'0", 1e-8},
                 {Unit::Decimal, 2, "2", 0},
                 {Unit::Decimal, 0.29999992, "0.3", 1e-7}, // as a hand draws 300 mm
                 {Unit::Fractional, 0.08255, "3 ¼", 1e-12},
                 {Unit::Engineering, 3.048, "10", 1e-12}};
    for (const Case& c : cases) {
        DistanceKeypad& keypad = Open(c.format, c.metres);
        EXPECT_EQ(keypad.inputField->Value(), c.text);
        EXPECT_EQ(keypad.inputField->anchor, 0); // the first key takes the place of all
        EXPECT_GT(keypad.inputField->caret, 0);
        // A bare number gets its unit from the button that accepts it, so the button has to fit
        // the format: "10" gives 3.048 m with feet.
        if (c.format == Unit::Engineering)
            keypad.ClickFeet();
        else if (c.format == Unit::Decimal)
            keypad.ClickM();
        else
            keypad.ClickInches();
        EXPECT_EQ(op, ' ') << c.text;
        EXPECT_NEAR(value, c.metres, c.tolerance) << c.text;
        EXPECT_FALSE(PopupDialogsContainer::GetDialog<DistanceKeypad>());
    }
}

TEST_F(KeypadsTest, ReadsWhatIsTyped)
{
    auto m = [](DistanceKeypad& k) { k.ClickM(); };
    auto mm = [](DistanceKeypad& k) { k.ClickMm(); };
    auto feet = [](DistanceKeypad& k) { k.ClickFeet(); };
    auto inches = [](DistanceKeypad& k) { k.ClickInches(); };
    // A foot mark settles the unit whichever button is used: "5'13" is 60 + 13 = 73 inches, or
    // 1.8542 m, although m accepts it. In "1.2.5" the second point is dropped, which leaves 1.25
    // mm.
    struct Case {
        const char* text;
        void (*accept)(DistanceKeypad&);
        char op; // none: refused
        double value;
    } cases[] = {{"+2", m, '+', 2},
                 {"*3", m, '*', 3},
                 {"1.2.5", mm, ' ', 0.00125},
                 {"1.5", feet, ' ', 0.4572},
                 {"5'13", m, ' ', 1.8542},
                 {"5'", m, ' ', 1.524},
                 {"'6", m, ' ', 0.1524},
                 {" ½", inches, ' ', 0.0127},
                 {"-", m, 0, 0},
                 {"", m, 0, 0},
                 {"inf", m, 0, 0},
                 {"nan", m, 0, 0},
                 {"1e5", m, 0, 0},
                 {"--5", m, 0, 0},
                 {"1'x", m, 0, 0},
                 {"+", m, 0, 0}};
    for (const Case& c : cases) {
        DistanceKeypad& keypad = Open(Unit::Decimal, 1);
        // The members op and value still hold the answer of an earlier case, so the count decides
        // first whether there was a new one.
        results = 0;
        keypad.inputField->Set(c.text);
        c.accept(keypad);
        EXPECT_EQ(results, c.op ? 1 : 0) << c.text;
        EXPECT_EQ(bool(PopupDialogsContainer::GetDialog<DistanceKeypad>()), !c.op) << c.text;
        if (c.op) {
            EXPECT_EQ(op, c.op) << c.text;
            EXPECT_NEAR(value, c.value, 1e-12) << c.text;
        }
    }
}

TEST_F(KeypadsTest, AHandTypesALength)
{
    DistanceKeypad& keypad = Open(Unit::Architectural, 1);
    Type({"K-3"});
    EXPECT_EQ(keypad.inputField->Value(), "3");
    // The fraction completes the input: 3 ½ inches are 0.0889 m. The answer is delayed, so the
    // count is still zero right after the click.
    Click(ButtonWith("½\""));
    EXPECT_EQ(results, 0);
    Frames(20); // by itself, when the fraction has been seen
    EXPECT_NEAR(value, 0.0889, 1e-12);

    Open(Unit::Decimal, 1);
    // Replaces the selected "1", so the text becomes "+1.5".
    Click(ButtonWith("+"));
    Type({"K-1", "K-.", "K-5"});
    Click(ButtonWith("m"));
    EXPECT_EQ(op, '+');
    EXPECT_EQ(value, 1.5);
}

TEST_F(KeypadsTest, ALabelOpensTheKeypadForAHandThatRestedOnIt)
{
    struct Label : IDistanceLabel {
        bool lit = false, cleared = false;
        ClickZone GetClickZone() const override
        {
            return {{0, 1.3f, 0.4f}, {1, 0, 0, 0}, {0.1f, 0.02f}};
        }
        void SetHighlighted() override { lit = true; }
        void ClearText() override { cleared = true; }
    } label, behind;
    // Both labels cover the same place. The first one asked in a frame gets the light and the
    // pulse; the call for the second returns true as well but changes nothing on it.
    auto show = [&](Label& shown, bool click) {
        return DistanceKeypad::SetClickZone(Hand(), click, shown, 1, Note());
    };
    Frames();
    EXPECT_TRUE(show(label, true)); // just arrived: a pulse, no more
    EXPECT_TRUE(show(behind, true));
    EXPECT_TRUE(label.lit);
    EXPECT_FALSE(behind.lit);
    EXPECT_EQ(device->TakePulses().size(), 1u);
    EXPECT_FALSE(PopupDialogsContainer::GetDialog<DistanceKeypad>());
    Frames();
    EXPECT_TRUE(DistanceKeypad::ControllerWasOverClickZone());
    EXPECT_TRUE(show(label, true));
    EXPECT_TRUE(label.cleared);
    EXPECT_TRUE(PopupDialogsContainer::GetDialog<DistanceKeypad>());
    // 20 cm above the middle of the label, so the hand no longer counts as over it.
    TipAt({0, 1.5f, 0.4f});
    Frames();
    EXPECT_FALSE(show(label, false));
}

TEST_F(KeypadsTest, ShiftHoldsForOneKey)
{
    TextKeypad& keypad = OpenText("Sofa");
    // A tapped Shift is spent by the next key, hence a capital and then a small letter.
    Type({"SShift", "S16", "S16"});
    EXPECT_EQ(keypad.inputField->Value(), "Qq");

    keypad.SetText("");
    // Shift is pressed but the release happens over the letter, which types it as a capital. That
    // uses the shift up too, so the later click gives a small one.
    TipAt(Middle(Key("SShift")));
    Frames();
    Trigger(true);
    Frames();
    TipAt(Middle(Key("S17"))); // slides to the letter
    Frames(2);
    Trigger(false);
    Frames(2);
    Type({"S17"});
    EXPECT_EQ(keypad.inputField->Value(), "Ww");
}

TEST_F(KeypadsTest, EditsTheText)
{
    // The key that eats spaces takes trailing spaces and one character before them: "ab  " becomes
    // "a", but "a b" keeps its space. The emoji is four bytes in UTF-8 and must go as a whole.
    // Deleting in an empty text is allowed.
    struct Case {
        const char* before;
        std::initializer_list<const char*> keys;
        const char* after;
    } cases[] = {{"ab  ", {"K-back-eat-spaces"}, "a"},
                 {"a b", {"K-back-eat-spaces"}, "a "},
                 {"  ", {"K-back-eat-spaces"}, ""},
                 {"ab", {"S14", "S14", "S14"}, ""},
                 {"a🪑", {"S14"}, "a"},
                 {"", {"S30", "S57", "S48"}, "a b"}};
    TextKeypad& keypad = OpenText("");
    for (const Case& c : cases) {
        keypad.inputField->Set(c.before);
        keypad.inputField->SelectAll();
        // Drops the selection but leaves the caret at the end; otherwise the first key would
        // replace the whole text.
        keypad.inputField->anchor = keypad.inputField->caret;
        Type(c.keys);
        EXPECT_EQ(keypad.inputField->Value(), c.after) << c.before;
    }
    // Enter hands over what the last case left, so that case has to stay last.
    Type({"S28"});
    EXPECT_EQ(entered, "a b");
    EXPECT_FALSE(PopupDialogsContainer::GetDialog<TextKeypad>());
    Frames(3);
}

TEST_F(KeypadsTest, ShiftThenEnterEndsQuietly)
{
    OpenText("Sofa");
    // Atomic, as log lines can come from other threads. The listener refers to this local, so it
    // is removed before the test returns.
    std::atomic<int> failures = 0;
    auto listening =
        Log::Listen([&](const LogLine& line) { failures += line.level >= LogLevel::Error; });
    Type({"SShift", "S28"});
    Frames(3);
    Log::Unlisten(listening);
    EXPECT_EQ(entered, "Sofa");
    EXPECT_EQ(failures, 0);
}

TEST_F(KeypadsTest, WhatIsTypedIsNotLogged)
{
    OpenText("");
    std::string logged;
    auto listening = Log::Listen([&](const LogLine& line) { logged += line.text + "\n"; });
    Type({"S8", "S14"});
    Log::Unlisten(listening);
    // The character appears as a star while the delete key is named. Comparing the whole log also
    // catches additional lines that would give the text away.
    EXPECT_EQ(logged, "Send key press: *\nSend key press: ⌫\n");
}

TEST_F(KeypadsTest, APoleDoesNotStandBeforeItsKeys)
{
    struct : IModelSight { // 5 cm wide, at the hand
        // Returns the free share of the way, 1 if nothing is hit. From z = 0 to z = 0.4 the pole's
        // plane is met at 0.35 / 0.4 = 0.875; a target at x = 0.06, seen from x = 0, passes there
        // at 0.0525 and is hidden.
        float FreeWay(Vector3 from, Vector3 to) const override
        {
            constexpr float FRONT = 0.35f;
            if (to.z <= FRONT)
                return 1;
            const float way = (FRONT - from.z) / (to.z - from.z);
            const float x = glm::mix(from.x, to.x, way);
            return x > 0.04f && x < 0.09f ? way : 1;
        }
    } model;
    // Offered before the keypad opens, so that its place can be chosen with the pole in view, and
    // taken back before the local object ends.
    Offer<IModelSight>(&model);
    OpenText("Anna");
    const Vector3 head = Pelmora::GetHeadTransform()->Position();
    for (auto& key : OpenCanvas()->object->Below<Button>())
        EXPECT_EQ(model.FreeWay(head, Middle(key->object)), 1) << key->object->name;
    TakeBack<IModelSight>(&model);
}
