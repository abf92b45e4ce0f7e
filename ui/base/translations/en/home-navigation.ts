/**
 * Holds the English texts for searching the apps.
 */
export const navigation = { appSearch: { searchApps: "Search apps", apps: "Apps" } } as const;
