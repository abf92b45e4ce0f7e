import { z } from "zod";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText } from "#host/base/project-folder.ts";

const log = createLogger("socket_firewall");

/** A dependency whose build scripts pnpm has skipped. */
export interface IgnoredBuild {
  packageName: string;
  /** As pnpm has reported it, maybe with a version. */
  packageSpec: string;
}

/** Reads pnpm's state in the app's folder; when that names none, the output of the install. */
export async function detectIgnoredBuilds(appPath: string, output = ""): Promise<IgnoredBuild[]> {
  const state = await readProjectText(appPath, "node_modules/.modules.yaml").catch(
    (error: unknown) => log.debug("Failed to read pnpm ignored builds:", error),
  );
  const builds = parseIgnoredBuilds(state ?? "");
  return builds.length > 0 ? builds : parseIgnoredBuildsFromOutput(output);
}

const jsonState = z.object({ ignoredBuilds: z.array(z.unknown()).default([]) });

/** Newer versions of pnpm write JSON into the file, older ones YAML. */
export function parseIgnoredBuilds(state: string): IgnoredBuild[] {
  try {
    const { ignoredBuilds } = jsonState.parse(JSON.parse(state));
    return toBuilds(ignoredBuilds.filter((spec) => typeof spec === "string"));
  } catch {
    return toBuilds(readYamlList(state).map((item) => item.trim().replace(/^["']|["']$/g, "")));
  }
}

function readYamlList(state: string): string[] {
  const [, inline = "", below = ""] =
    /^ignoredBuilds:(.*)((?:\r?\n(?:[ \t-].*)?)*)/m.exec(state) ?? [];
  return [
    ...(/\[(.*)\]/.exec(inline)?.[1]?.split(",") ?? []),
    ...Array.from(below.matchAll(/^[ \t]*-(.+)$/gm), ([, item = ""]) => item),
  ];
}

export function parseIgnoredBuildsFromOutput(output: string): IgnoredBuild[] {
  const [, list = ""] = /Ignored build scripts:\s*(.*)/i.exec(output) ?? [];
  // pnpm draws a box around the line, and may go on with advice. A spec holds no blank.
  return toBuilds(list.split(",").map((piece) => piece.trim().replace(/\.*([\s│].*)?$/, "")));
}

function toBuilds(specs: string[]): IgnoredBuild[] {
  return [...new Set(specs)]
    .map((packageSpec) => ({ packageName: packageNameFromSpec(packageSpec), packageSpec }))
    .filter(({ packageName }) => isPackageName(packageName));
}

/** A spec may name other packages behind the version: `a@1.0.0(b@2.0.0)`. */
export function packageNameFromSpec(spec: string): string {
  return /^@?[^@]*/.exec(spec.trim())?.[0] ?? "";
}

export function isPackageName(text: string): boolean {
  return /^(@[\w.-]+\/|(?!-))[\w.-]+$/.test(text);
}
