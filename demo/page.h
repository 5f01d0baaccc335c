#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "picture_file.h"

/// The HTML page with the results of the demo, `index.html`, in a folder with its pictures.
class Page {
public:
    /// A section of the page.
    struct Entry {
        std::string file;  ///< beginning of the names of its PNG files
        std::string title;
        std::string sentence;  ///< says what the pictures show
        std::string how;       ///< the setting or call that did it
    };
    struct Shot {
        std::string caption;
        Picture picture;
    };

    /// Empties the folder.
    explicit Page(std::filesystem::path folder);

    /// Adds a heading, which also appears at the terminal as progress.
    void BeginChapter(const std::string& title);
    /// Adds a section with pictures side by side.
    void Add(const Entry& entry, const std::vector<Shot>& shots);
    /// Writes the page, and returns its path.
    std::filesystem::path Write() const;

    const std::filesystem::path& Folder() const { return folder_; }

private:
    const std::filesystem::path folder_;
    std::string chapters_;
};
