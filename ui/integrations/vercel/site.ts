import { buildSettings } from "#ui/base/build-settings.ts";

/** A page of Vercel's website. */
export function vercelPageUrl(...segments: string[]): string {
  return [buildSettings.providerSites.vercel, ...segments.map(encodeURIComponent)].join("/");
}
