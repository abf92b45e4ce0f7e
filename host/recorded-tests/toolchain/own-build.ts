import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { readManifest } from "#host/runner/servers/serve-command.ts";
import { specFolder } from "../specs/paths.ts";

/** By these, the compiler builds a server. Nest's starter has both. */
export const buildConfigs = ["tsconfig.json", "tsconfig.build.json"];

const compiles = /(?:^|[\s&;])(?:tsc|nest (?:build|start))\b(?!.*--noEmit)/;
const commentOrString = /("(?:\\.|[^"\\])*")|\/\/.*|\/\*[^]*?\*\//g;

const any = z.unknown().optional();
const configSchema = z.object({
  extends: any,
  files: any,
  include: any,
  exclude: z.array(z.string()).optional(),
  compilerOptions: z.object({ noEmit: any, outDir: any, declarationDir: any }).optional(),
});

/**
 * Where a project lists no files, the compiler takes each that it finds for a part of the app. With tests
 * beside the sources, it fails, or builds into `dist/src`, and `dist` keeps the former server.
 */
export async function keepTestsFromBuild(appPath: string): Promise<void> {
  const scripts = Object.values((await readManifest(appPath))?.scripts ?? {});
  if (!scripts.some((script) => compiles.test(String(script)))) return;
  for (const file of buildConfigs) {
    const text = await readProjectText(appPath, file).catch(() => null);
    const changed = text && excludeTests(text);
    if (changed) await writeProjectFile(appPath, file, changed);
  }
}

function excludeTests(text: string): string | undefined {
  // Of the same length, so that what is found has the same place in the text.
  const code = text.replace(
    commentOrString,
    (all, string?: string) => string ?? " ".repeat(all.length),
  );
  const config = configSchema.safeParse(parseJson(code.replace(/,(?=\s*[\]}])/g, ""))).data;
  if (!config || config.files || config.include || config.compilerOptions?.noEmit) return undefined;
  const { exclude, compilerOptions } = config;
  if (exclude?.some((place) => place.includes(specFolder))) return undefined;
  const list = (places: unknown[]) => places.map((place) => JSON.stringify(place)).join(", ");
  const added = list([specFolder, "playwright*.config.*"]);
  const insert = (after: RegExp, words: string) => {
    const { index, 0: found } = after.exec(code)!;
    const at = index + found.length;
    return text.slice(0, at) + words + text.slice(at);
  };
  if (exclude) return insert(/"exclude"\s*:\s*\[/, added + (exclude.length > 0 ? ", " : ""));
  // It has the list of that one.
  if (String(config.extends).startsWith(".")) return undefined;
  // The compiler leaves these out only as long as there is no list.
  const results = [compilerOptions?.outDir, compilerOptions?.declarationDir].filter(Boolean);
  const [lineStart = "\n  "] = /\r?\n[ \t]+(?=")/.exec(code) ?? [];
  return insert(/\{/, `${lineStart}"exclude": [${list(["node_modules", ...results])}, ${added}],`);
}
