/*
 * Gives the Simplified Chinese texts for the search among apps.
 */
import type { navigation as english } from "../en/home-navigation.ts";
import type { Translation } from "../text-keys.ts";

export const navigation: Translation<typeof english> = {
  appSearch: { searchApps: "搜索应用", apps: "应用" },
};
