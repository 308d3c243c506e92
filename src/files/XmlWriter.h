#pragma once
// Writes an XML document into a file, element by element, each on a line of its own and indented.
//
//     XmlWriter xml(path);
//     xml.Start("node").Attribute("id", "ID1");
//     xml.Element("matrix").Numbers(values);
//     xml.End();
//     xml.Finish();
//
// One thread. Failures of the file throw.

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/platform/Files.h"

class XmlWriter {
public:
    explicit XmlWriter(const engine::Path& file); // with the declaration

    XmlWriter& Start(std::string_view element);
    XmlWriter& Attribute(std::string_view name, std::string_view value);
    XmlWriter& Attribute(std::string_view name, int64_t value);
    void End();    // of the latest that is open
    void Finish(); // ends all that are open; the file is whole on the disk

    // ── The content of the latest element, which then has no elements ──

    void Text(std::string_view text);
    void Numbers(std::span<const double> numbers); // six decimals, a blank between two
    void Numbers(std::span<const int> numbers);
    void TextElement(std::string_view element, std::string_view text)
    {
        Start(element).Text(text);
        End();
    }

private:
    void EndOfTag(); // of a start tag that may still get attributes
    void Line();
    void Escaped(std::string_view text);
    void Flush();

    engine::FileWriter file;
    std::string buffer;
    std::vector<std::string> open;
    bool in_tag = false, has_text = false;
};
