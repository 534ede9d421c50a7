// Intrusive doubly linked lists: adding and removing elements takes a few instructions and cannot fail. An element
// derives from one Link for each list that it can be in at the same time.
#pragma once

template <typename Tag>
struct Link {
  Link* next = nullptr;
  Link* previous = nullptr;
};

template <typename T, typename Tag>
class List {
  using Link = ::Link<Tag>;

 public:
  constexpr List() : ring_{&ring_, &ring_} {}
  List(const List&) = delete;

  bool is_empty() const { return ring_.next == &ring_; }
  T* first() const { return &static_cast<T&>(*ring_.next); }  // the list must not be empty

  // Return null at the end of the list.
  T* first_or_null() const { return at(ring_.next); }
  T* after(const T* element) const { return at(static_cast<const Link*>(element)->next); }
  T* last_or_null() const { return at(ring_.previous); }
  T* before(const T* element) const { return at(static_cast<const Link*>(element)->previous); }

  void append(T* element) { insert(link_of(element), &ring_); }
  void insert_before(T* later, T* element) { insert(link_of(element), link_of(later)); }

  // Removes an element and returns whether the list is now empty.
  static bool remove(T* element) {
    Link* const link = link_of(element);
    Link* const next = link->next;
    Link* const previous = link->previous;
    next->previous = previous;
    previous->next = next;
    return next == previous;
  }

  // Removes an element if it is in a list, and returns whether it was. To detect this, the function marks removed
  // elements. remove() does not mark them, so it must never be called for the same elements.
  [[gnu::always_inline]] static bool remove_if_linked(T* element) {
    Link* const link = link_of(element);
    if (!link->next) return false;
    remove(element);
    link->next = nullptr;
    return true;
  }

  static bool is_only_element(const T* element) {
    const Link* const link = element;
    return link->next == link->previous;
  }

  // The current element of a loop may be removed.
  class Iterator {
   public:
    explicit Iterator(Link* at) : at_(at), next_(at->next) {}
    T& operator*() const { return *static_cast<T*>(at_); }
    Iterator& operator++() {
      *this = Iterator(next_);
      return *this;
    }
    bool operator==(const Iterator& other) const { return at_ == other.at_; }

   private:
    Link* at_;
    Link* next_;
  };
  Iterator begin() const { return Iterator(ring_.next); }
  Iterator end() const { return Iterator(const_cast<Link*>(&ring_)); }

 private:
  // Casts a reference, since the cast of a pointer would include a null check.
  static Link* link_of(T* element) { return &static_cast<Link&>(*element); }
  T* at(Link* link) const { return link == &ring_ ? nullptr : static_cast<T*>(link); }

  static void insert(Link* link, Link* next) {
    Link* const previous = next->previous;
    link->next = next;
    link->previous = previous;
    previous->next = link;
    next->previous = link;
  }

  Link ring_;
};
