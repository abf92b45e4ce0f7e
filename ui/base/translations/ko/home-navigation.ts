/*
 * Holds the Korean texts for searching apps.
 */
import type { navigation as english } from "../en/home-navigation.ts";
import type { Translation } from "../text-keys.ts";

export const navigation: Translation<typeof english> = {
  appSearch: { searchApps: "앱 검색", apps: "앱" },
};
