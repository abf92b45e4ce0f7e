import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { folderPages } from "./folder-pages.ts";

/** What starts an app's server: a script of its package.json, one of its programs, or we do. */
export type Server =
  | { script: "dev" | "start:dev" | "start" | "web" | "docs:dev" | "serve" }
  | { program: string }
  /** A folder of files that need no server of their own. */
  | { files: true };

/** The programs of frameworks, by the package that has them. */
const programs: Record<string, string> = {
  next: "next dev",
  nuxt: "nuxt dev",
  astro: "astro dev",
  gatsby: "gatsby develop",
  "@angular/cli": "ng serve",
  "@vue/cli-service": "vue-cli-service serve",
  "@11ty/eleventy": "eleventy --serve",
  hexo: "hexo server",
  "react-scripts": "react-scripts start",
  "@redwoodjs/core": "redwood dev",
};
/** These serve the folder's own page. Where there is none, as above the parts of a workspace, nothing. */
const programsForPage = { vite: "vite", parcel: "parcel" };

/** They fill a page that is empty as a file. */
const bundlers = /\b(?:webpack|rollup|esbuild|rspack|rsbuild|gulp|grunt)\b/;

const table = z.record(z.string(), z.unknown()).catch({});
const manifestSchema = z.object({ scripts: table, dependencies: table, devDependencies: table });

/** The page stays empty until a program has made scripts of such files. */
const sourceScript = /<script(?=[^>]*\stype=["']?module)[^>]*\ssrc=["'][^"']+\.(?:jsx|tsx?)["']/i;

/** Undefined for one that can't be read. */
export async function readManifest(appPath: string) {
  const text = await readProjectText(appPath, "package.json").catch(() => null);
  return manifestSchema.safeParse(parseJson(text ?? "{}")).data;
}

export async function findServer(appPath: string): Promise<Server> {
  const manifest = await readManifest(appPath);
  // One that can't be read is named in the log, too, by whoever is to run the script.
  if (!manifest || manifest.scripts.dev) return { script: "dev" };
  // Unlike the plain one, it starts a server again that has changed.
  if (manifest.scripts["start:dev"]) return { script: "start:dev" };
  const packages = { ...manifest.devDependencies, ...manifest.dependencies };
  // Otherwise, Expo answers a browser with what only phones understand.
  if ("expo" in packages && manifest.scripts.web) return { script: "web" };
  if (manifest.scripts.start) return { script: "start" };
  const ownPage = folderPages.find((name) => existsSync(join(appPath, name)));
  const isForProgram = ownPage === "index.html";
  const known = Object.entries({ ...programs, ...(isForProgram && programsForPage) });
  const [, program] = known.find(([name]) => name in packages) ?? [];
  if (program) return { program };
  // VitePress, whose starter names it so, does not know by itself in which folder the pages are.
  if (manifest.scripts["docs:dev"]) return { script: "docs:dev" };
  // Otherwise it shows what was built before, or belongs to a host: the page itself is newer, and always there.
  const fillsPage = !ownPage || bundlers.test(String(manifest.scripts.serve));
  if (manifest.scripts.serve && fillsPage) return { script: "serve" };
  // Without anything to start, the missing script is named in the log.
  if (!ownPage) return { script: "dev" };
  const page = await readProjectText(appPath, ownPage).catch(() => null);
  const shown = page?.replaceAll(/<!--.*?-->/gs, "") ?? "";
  return sourceScript.test(shown) ? { script: "dev" } : { files: true };
}
