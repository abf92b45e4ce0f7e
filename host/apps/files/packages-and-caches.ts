/**
 * Folders with what programs can make again: packages and caches. But people give their own folders such
 * names, too: who deletes or moves one must keep it all the same.
 */
export const packagesAndCaches: ReadonlySet<string> = new Set(
  "node_modules .pnpm-store .venv venv __pycache__ .cache .next .nuxt .svelte-kit .turbo .vite".split(
    " ",
  ),
);

/** Where the pictures of a running app are kept. They are taken at any time, also while a command runs. */
export const screenshotFolder = ".velkrinStudio/screenshot";
