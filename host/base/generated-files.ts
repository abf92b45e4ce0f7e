const generated =
  /(^|\/)(package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb?|\.pnp\.(cjs|loader\.mjs)|composer\.lock|Cargo\.lock|poetry\.lock)$|\.(min\.(js|css)|map|tsbuildinfo)$/;

/** Written by programs and long: nobody reads their text to understand an app. */
export function isGeneratedFile(path: string): boolean {
  return generated.test(path);
}
