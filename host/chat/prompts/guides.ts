import { type AppFrameworkType, detectAppFramework } from "#host/apps/framework.ts";
import { promptText } from "./text.ts";

export const GUIDE_NAMES = [
  "add-authentication",
  "add-email-verification",
  "add-password-reset",
] as const;
export type GuideName = (typeof GUIDE_NAMES)[number];

/** The guide for the app's framework, as `read_guide` serves it; undefined for an unknown name. */
export async function readGuide(name: string, appFolder: string): Promise<string | undefined> {
  const guide = GUIDE_NAMES.find((known) => known === name);
  return guide && guideText(guide, await detectAppFramework(appFolder));
}

export function guideText(name: GuideName, framework: AppFrameworkType | null): string {
  return filterGuideForFramework(promptText(`guides/${name}`), framework);
}

const sectionsOf = (marker: string) => new RegExp(`^<${marker}>$.*?^</${marker}>$\\n?`, "gms");

/** Removes the sections of the other stack, and all marker lines. An unknown stack keeps both. */
export function filterGuideForFramework(guide: string, framework: AppFrameworkType | null): string {
  const isForOtherStack = {
    "nextjs-only": framework === "vite" || framework === "vite-nitro",
    "vite-nitro-only": framework === "nextjs",
  };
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
