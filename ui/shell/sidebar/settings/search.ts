import Fuse from "fuse.js";
import { settingsSearchIndex } from "#ui/base/settings-page/search-index.ts";
import { settingsSectionLabel } from "#ui/base/settings-page/sections.ts";

/** Finds settings by a few words, best first. */
export const settingsSearch = new Fuse(settingsSearchIndex, {
  keys: [
    { name: "label", weight: 2 },
    { name: "keywords", weight: 1.5 },
    { name: "description", weight: 1 },
    {
      name: "sectionLabel",
      weight: 0.5,
      getFn: ({ sectionId }) => settingsSectionLabel(sectionId),
    },
  ],
  threshold: 0.4,
  ignoreLocation: true,
  includeScore: true,
});
