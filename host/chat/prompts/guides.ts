/*
 * Serves guide texts by name, cut to the stack of the app they are for. `readGuide` looks up the
 * framework first, while `guideText` is for callers that already know it; both leave the cutting
 * to `filterGuideForFramework`, which works on marker lines. Guides without framework sections are
 * returned as they are, with no look at the app folder.
 */
import { type AppFrameworkType, detectAppFramework } from "#host/apps/framework.ts";
import { promptText } from "./text.ts";

/** Guides whose sections differ by framework. */
const frameworkGuides = [
  "add-authentication",
  "add-email-verification",
  "add-password-reset",
] as const;
type FrameworkGuide = (typeof frameworkGuides)[number];

export const GUIDE_NAMES = [...frameworkGuides, "writing-tests", "running-tests"] as const;
type GuideName = (typeof GUIDE_NAMES)[number];

/** The guide for the app's framework, as `read_guide` serves it. */
export async function readGuide(name: GuideName, appFolder: string): Promise<string> {
  const guide = frameworkGuides.find((known) => known === name);
  return guide
    ? guideText(guide, await detectAppFramework(appFolder))
    : promptText(`guides/${name}`);
}

export function guideText(name: FrameworkGuide, framework: AppFrameworkType | null): string {
  return filterGuideForFramework(promptText(`guides/${name}`), framework);
}

/**
 * The `g` flag makes `test` remember where it stopped, so each call builds a new expression.
 */
const sectionsOf = (marker: string) => new RegExp(`^<${marker}>$.*?^</${marker}>$\\n?`, "gms");

/** Removes the sections of the other stack, and all marker lines. An unknown stack keeps both. */
export function filterGuideForFramework(guide: string, framework: AppFrameworkType | null): string {
  const isForOtherStack = {
    "nextjs-only": framework === "vite" || framework === "vite-nitro",
    "vite-nitro-only": framework === "nextjs",
  };
  // Before `\r\n` the `\n?` of the patterns would take nothing, and each removed marker would
  // leave a blank line behind.
  let text = guide.replaceAll("\r\n", "\n");
  for (const [marker, isRemoved] of Object.entries(isForOtherStack)) {
    if (!sectionsOf(marker).test(text)) {
      throw new Error(`Guide is missing required <${marker}>...</${marker}> block`);
    }
    text = text.replaceAll(
      isRemoved ? sectionsOf(marker) : new RegExp(`^</?${marker}>$\\n?`, "gm"),
      "",
    );
  }
  return text;
}
