/*
 * Holds the Korean text for searching the library.
 */
import type { library as english } from "../en/home-library.ts";
import type { Translation } from "../text-keys.ts";

export const library: Translation<typeof english> = { searchLibrary: "라이브러리 검색" };
