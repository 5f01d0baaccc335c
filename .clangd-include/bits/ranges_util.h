// clang before version 16 checks what the members of a view require while it still reads the view. It finds that this
// isn't a range, and refuses it from then on. Here, these members require nothing.
#pragma once
#include <bits/ranges_base.h>
#if __clang_major__ < 16
namespace std::ranges {
template <class>
concept any = true;
template <class Range>
struct types {
    using iterator = int*;
    using sentinel = int*;
};
template <class Range>
    requires requires { sizeof(Range); } && range<Range>
struct types<Range> {
    using iterator = iterator_t<Range>;
    using sentinel = sentinel_t<Range>;
};
template <class Range>
using iterator_of = typename types<Range>::iterator;
template <class Range>
using sentinel_of = typename types<Range>::sentinel;
template <class Range>
bool is_empty(Range&) noexcept;
}  // namespace std::ranges
#define range any
#define forward_range any
#define bidirectional_range any
#define common_range any
#define iterator_t iterator_of
#define sentinel_t sentinel_of
#define empty(...) __VA_OPT__(is_)##empty(__VA_ARGS__)
#endif
#include_next <bits/ranges_util.h>
#undef range
#undef forward_range
#undef bidirectional_range
#undef common_range
#undef iterator_t
#undef sentinel_t
#undef empty
