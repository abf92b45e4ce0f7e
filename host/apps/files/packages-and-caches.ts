/** Folders with what programs can make again: packages and caches. */
export const packagesAndCaches: ReadonlySet<string> = new Set(
  "node_modules .pnpm-store .venv venv __pycache__ .cache .next .nuxt .svelte-kit .turbo .vite".split(
    " ",
  ),
);
