/*
 * Builds a page of HTML in memory while pictures go to disk at once. Chapters and entries are
 * appended in the order of the calls, and nothing links the pictures until `Write` puts the text
 * between a fixed head and the closing tag.
 */
#include "page.h"

#include <cstdio>
#include <fstream>
#include <stdexcept>

namespace {

// Leaves `html` open; `Write` closes it. The class `part` shows enlarged details with hard pixels
// instead of blurring them.
constexpr char kHead[] = R"(<!DOCTYPE html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>mmd at work</title>
<style>
body { font: 16px/1.5 sans-serif; color: #222; background: #f4f4f2; max-width: 1332px; margin: 2em auto; padding: 0 1em }
section { background: #fff; border-radius: 6px; padding: .8em 1.2em 1.2em; margin: 1.2em 0 }
h2 { margin: 2em 0 0 } h3 { margin: 0 } p { margin: .2em 0 .6em }
.shots { display: grid; grid-template-columns: repeat(auto-fit, minmax(min(400px, 100%), 1fr)); gap: 12px }
.many { grid-template-columns: repeat(auto-fit, minmax(min(240px, 100%), 1fr)) }
figure { margin: 0; max-width: 800px } img { width: 100%; display: block }
.part { image-rendering: pixelated }
figcaption, .how { font-size: 14px } .how { color: #666 }
</style>
<h1>mmd at work</h1>
<p>mmd is the part of a display driver that decodes, processes and encodes video. It made all pictures on this page,
on a simulated computer with a simulated GPU, from drawn videos.
<span class="how">The setting or call that does it stands in grey.</span></p>
)";

}  // namespace

// Deletes all that the folder holds, so that no pictures of an earlier run remain. It must
// therefore belong to the page alone.
Page::Page(std::filesystem::path folder) : folder_(std::move(folder)) {
    std::filesystem::remove_all(folder_);
    std::filesystem::create_directories(folder_);
}

// The title also goes to the terminal as a sign of progress. Without the flush, it could appear
// only after the chapter's work.
void Page::BeginChapter(const std::string& title) {
    std::printf("  %s\n", title.c_str());
    std::fflush(stdout);
    chapters_ += "<h2>" + title + "</h2>\n";
}

// The texts go into the page as they are, so they have to be valid HTML.
void Page::Add(const Entry& entry, const std::vector<Shot>& shots) {
    constexpr uint32_t kLeastWhole = 400;  // pixels; narrower pictures are details, which the page enlarges
    chapters_ += "<section>\n<h3>" + entry.title + "</h3>\n<p>" + entry.sentence + " <span class=\"how\">" +
                 entry.how + "</span></p>\n<div class=\"shots " + (shots.size() > 4 ? "many" : "") + "\">\n";
    for (size_t i = 0; i < shots.size(); ++i) {
        // Numbers start at 1, as in overlay_1.png and overlay_2.png. Entries need different values
        // of `file`, or their names would collide.
        const std::string file = entry.file + "_" + std::to_string(i + 1) + ".png",
                          &caption = shots[i].caption;
        WritePicture(folder_ / file, shots[i].picture);
        const std::string kind = shots[i].picture.width < kLeastWhole ? "part" : "whole";
        chapters_ += "<figure><a href=\"" + file + "\"><img class=\"" + kind + "\" src=\"" + file +
                     "\" alt=\"\"></a><figcaption>" + caption + "</figcaption></figure>\n";
    }
    chapters_ += "</div>\n</section>\n";
}

std::filesystem::path Page::Write() const {
    const std::filesystem::path path = folder_ / "index.html";
    // If the file can't be opened, the stream ignores the output and tests as false, so one check
    // covers opening and writing.
    if (!(std::ofstream(path) << kHead << chapters_ << "</html>\n"))
        throw std::runtime_error("cannot write " + path.string());
    return path;
}
