/**
 * Holds the English label for searching the library.
 */
export const library = {
  searchLibrary: "Search library",
} as const;
