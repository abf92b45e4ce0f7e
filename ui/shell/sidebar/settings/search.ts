import Fuse from "fuse.js";
import { settingsSearchIndex } from "#ui/base/settings-page/search-index.ts";
import { settingsSectionLabel } from "#ui/base/settings-page/sections.ts";
import type { Translate } from "#ui/base/translations/text-keys.ts";

/** Finds settings by a few words of the shown language, best first. */
export const settingsSearch = (t: Translate) =>
  new Fuse(settingsSearchIndex, {
    keys: [
      { name: "label", weight: 2, getFn: ({ label }) => t(label) },
      { name: "keywords", weight: 1.5 },
      {
        name: "description",
        weight: 1,
        getFn: ({ description }) => (description ? t(description) : ""),
      },
      {
        name: "sectionLabel",
        weight: 0.5,
        getFn: ({ sectionId }) => t(settingsSectionLabel(sectionId)),
      },
    ],
    // Each word anywhere in the entry: "supabase integration" stands nowhere as a whole.
    useTokenSearch: true,
    tokenMatch: "all",
    threshold: 0.4,
    ignoreLocation: true,
    includeScore: true,
  });
