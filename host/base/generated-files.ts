const generated =
  /(^|\/)(package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb?|\.pnp\.(cjs|loader\.mjs)|composer\.lock|Cargo\.lock|poetry\.lock)$|\.(min\.(js|css)|map|tsbuildinfo)$/;

/** Git would ignore neither a source file nor data by these names. */
const madeAgain =
  /(?:^|\/)(?:\.(?:output|parcel-cache|angular|astro|docusaurus|expo|nx|nyc_output|yarn|pnp\.[^/]+|DS_Store|eslintcache)(?:\/.+)?|coverage|test-results|playwright-report|next-env\.d\.ts|[^/]+\.(?:log|tsbuildinfo))$/;

/** A file or folder that programs make again, such as a cache or the report of a test. */
export const isMadeAgain = (path: string): boolean => madeAgain.test(path);

/** Written by programs and long: nobody reads their text to understand an app. */
export function isGeneratedFile(path: string): boolean {
  return generated.test(path);
}
