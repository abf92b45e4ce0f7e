import { readdir } from "node:fs/promises";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { readPnpmWorkspaces } from "./files/workspace.ts";

export type AppFrameworkType = NonNullable<AppDetails["frameworkType"]>;

/** A configuration file outranks a dependency. Null when the folder or its package.json is unreadable. */
export async function detectAppFramework(folder: string): Promise<AppFrameworkType | null> {
  try {
    const names = await readdir(folder);
    const hasFile = (pattern: RegExp) => names.some((name) => pattern.test(name));
    if (hasFile(/^next\.config\.([mc]?js|ts)$/)) return "nextjs";

    const dependencies = await readDependencies(folder);
    if (!hasFile(/^vite\.config\.[mc]?[jt]s$/)) {
      if ("next" in dependencies) return "nextjs";
      if (!("vite" in dependencies)) return "other";
    }
    return hasFile(/^nitro\.config\.(m?js|ts)$/) || "nitro" in dependencies ? "vite-nitro" : "vite";
  } catch {
    return null;
  }
}

/** Each of them runs code of the app outside of the browser. */
const plainServer = /^(?:express|fastify|hono|koa|nuxt|polka|@hapi\/hapi|@nestjs\/core)$/;
const serverOfVite =
  /^(?:@sveltejs\/kit|@remix-run\/node|@react-router\/(?:node|serve)|@tanstack\/(?:react|solid)-start)$/;

/** Whether an app that Vite builds brings a server of its own along. */
export async function hasOwnServer(folder: string): Promise<boolean> {
  const dependencies = await readDependencies(folder).catch(() => ({}));
  return Object.keys(dependencies).some(
    (name) => plainServer.test(name) || serverOfVite.test(name),
  );
}

/**
 * Whether the packages of several programs lie in it. pnpm also keeps the settings of a single one in its file, which
 * then names only the folder itself, as in every new app.
 */
export async function isWorkspace(folder: string): Promise<boolean> {
  if ((await readPnpmWorkspaces(folder)).length > 0) return true;
  const manifest = await readProjectText(folder, "package.json").catch(() => null);
  return manifest?.includes('"workspaces"') ?? false;
}

/** Whether what runs is a part of a workspace. It reads the files of its own folder, as `.env.local`. */
export async function runsPart(folder: string): Promise<boolean> {
  const names = await readdir(folder).catch(() => []);
  if (names.some((name) => /^(?:astro|next|vite)\.config\.[mc]?[jt]s$/.test(name))) return false;
  // They need no configuration.
  const manifest = (await readProjectText(folder, "package.json").catch(() => null)) ?? "";
  if (/"(?:dev|start)"\s*:\s*"(?:astro|next|react-scripts|vite)[ "]/.test(manifest)) return false;
  return isWorkspace(folder);
}

/** These read the variables of `.env.local`, and follow it. */
const frameworks = ["vite", "next", "astro", "react-scripts"];

export const usesFramework = (dependencies: object): boolean =>
  frameworks.some((name) => name in dependencies);

/** A plain server reads `.env` at most, also beside pages that Vite builds. */
export async function readsEnvLocal(folder: string): Promise<boolean> {
  const dependencies = await readDependencies(folder).catch(() => ({}));
  const isPlain = Object.keys(dependencies).some((name) => plainServer.test(name));
  return "next" in dependencies || (usesFramework(dependencies) && !isPlain);
}

/** The first number in the declared version range: 15 for "^15.2.0". */
export async function getNextMajorVersion(folder: string): Promise<number | null> {
  const range = (await readDependencies(folder).catch(() => null))?.next;
  const digits = typeof range === "string" ? /\d+/.exec(range) : null;
  return digits && Number(digits[0]);
}

export async function readDependencies(folder: string): Promise<Record<string, unknown>> {
  const text = await readProjectText(folder, "package.json");
  const manifest = JSON.parse(text ?? "{}") as { dependencies?: object; devDependencies?: object };
  return { ...manifest.devDependencies, ...manifest.dependencies };
}
