/*
 * Guesses the Vercel preset of an app folder from what lies in it. The names at its top level are
 * matched against the presets' configuration files first, and the package's dependencies are read
 * only when none fits.
 */
import { readdir } from "node:fs/promises";
import { readDependencies } from "#host/apps/framework.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("vercel_handlers");

/** Vercel's presets. The first that matches wins, and any configuration file before any package. */
const presets: { id: string; dependency: string; configFile?: RegExp }[] = [
  { id: "nextjs", dependency: "next", configFile: /^next\.config\.(m?js|ts)$/ },
  { id: "vite", dependency: "vite", configFile: /^vite\.config\.(m?js|ts)$/ },
  { id: "nuxtjs", dependency: "nuxt", configFile: /^nuxt\.config\.(js|ts)$/ },
  { id: "astro", dependency: "astro", configFile: /^astro\.config\.(m?js|ts)$/ },
  { id: "svelte", dependency: "svelte", configFile: /^svelte\.config\.js$/ },
  { id: "angular", dependency: "@angular/core" },
  { id: "vue", dependency: "vue" },
  { id: "create-react-app", dependency: "react-scripts" },
  { id: "gatsby", dependency: "gatsby" },
  { id: "remix", dependency: "remix" },
];

export async function detectVercelFramework(folder: string): Promise<string | undefined> {
  try {
    const names = await readdir(folder);
    const configured = presets.find(({ configFile }) =>
      names.some((name) => configFile?.test(name)),
    );
    if (configured) return configured.id;
    const dependencies = await readDependencies(folder);
    // A package with both vite and vue gives "vite", which stands earlier in the list.
    return presets.find(({ dependency }) => dependency in dependencies)?.id;
  } catch (error) {
    logger.error("Error detecting framework:", error);
    // An unreadable folder ends here too, so callers can't tell a failure from an app without a
    // known framework.
    return undefined;
  }
}
