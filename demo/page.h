#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "picture_file.h"

/// The page on which everything is seen, in the folder of its pictures.
class Page {
public:
    struct Entry {
        std::string file;  ///< what the names of its pictures begin with
        std::string title;
        std::string sentence;  ///< on what is seen
        std::string how;       ///< the setting or call that did it
    };
    struct Shot {
        std::string caption;
        Picture picture;
    };

    /// Empties the folder.
    explicit Page(std::filesystem::path folder);

    /// Also says so to whoever waits at the terminal.
    void BeginChapter(const std::string& title);
    /// Pictures side by side.
    void Add(const Entry& entry, const std::vector<Shot>& shots);
    /// Returns the page's file.
    std::filesystem::path Write() const;

    const std::filesystem::path& Folder() const { return folder_; }

private:
    const std::filesystem::path folder_;
    std::string chapters_;
};
