import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { readManifest } from "#host/runner/servers/serve-command.ts";
import { specFolder } from "../specs/paths.ts";

/** By these, the compiler builds a server. Nest's starter has both. */
export const buildConfigs = ["tsconfig.json", "tsconfig.build.json"];

const compiles = /(?:^|[\s&;])(?:tsc|nest (?:build|start))\b(?!.*--noEmit)/;
const commentOrString = /("(?:\\.|[^"\\])*")|\/\/.*|\/\*[^]*?\*\//g;

const list = z.array(z.string()).optional();
const any = z.unknown().optional();
const configSchema = z.object({
  extends: z.union([z.string(), z.array(z.string())]).optional(),
  files: list,
  include: list,
  exclude: list,
  compilerOptions: z.object({ noEmit: any, outDir: any, declarationDir: any }).optional(),
});
type Config = z.infer<typeof configSchema>;

/**
 * Where a project lists no files, the compiler takes each that it finds for a part of the app. With tests
 * beside the sources, it fails, or builds into `dist/src`, and `dist` keeps the former server.
 */
export async function keepTestsFromBuild(appPath: string): Promise<void> {
  const scripts = Object.values((await readManifest(appPath))?.scripts ?? {});
  if (!scripts.some((script) => compiles.test(String(script)))) return;
  for (const file of buildConfigs) {
    const text = await readProjectText(appPath, file).catch(() => null);
    const changed = text && excludeTests(text, await readWhole(appPath, file));
    if (changed) await writeProjectFile(appPath, file, changed);
  }
}

/** Of the same length, so that what is found has the same place in the text. */
const withoutComments = (text: string) =>
  text.replace(commentOrString, (all, string?: string) => string ?? " ".repeat(all.length));

const parse = (text: string): Config | undefined =>
  configSchema.safeParse(parseJson(withoutComments(text).replace(/,(?=\s*[\]}])/g, ""))).data;

/** With what it takes from others beside it. */
async function readWhole(appPath: string, file: string, from: string[] = []): Promise<Config> {
  const config = parse((await readProjectText(appPath, file).catch(() => null)) ?? "") ?? {};
  const bases = [config.extends ?? []]
    .flat()
    .flatMap((base) => /^\.\/([^/]+?)(?:\.json)?$/.exec(base)?.[1] ?? [])
    .map((name) => `${name}.json`)
    .filter((base) => !from.includes(base));
  const all = await Promise.all(bases.map((base) => readWhole(appPath, base, [...from, file])));
  all.push(config);
  const compilerOptions = Object.assign({}, ...all.map((one) => one.compilerOptions)) as object;
  return Object.assign({}, ...all, { compilerOptions }) as Config;
}

/** Whether a place in the list of a project's files also stands for those beside its folders. */
const isEverywhere = (place: string) => /^(?:\.\/)*(?:\.?$|[^/]*\*)/.test(place);

function excludeTests(text: string, whole: Config): string | undefined {
  const { files, include, exclude, compilerOptions } = whole;
  const listsFiles = include ? !include.some(isEverywhere) : files;
  if (listsFiles || compilerOptions?.noEmit) return undefined;
  if (exclude?.some((place) => place.includes(specFolder))) return undefined;
  const write = (places: unknown[]) => places.map((place) => JSON.stringify(place)).join(", ");
  const added = [specFolder, "playwright*.config.*"];
  const code = withoutComments(text);
  const insert = ({ index, 0: found }: RegExpExecArray, words: string) =>
    text.slice(0, index + found.length) + words + text.slice(index + found.length);

  const own = parse(text)?.exclude;
  if (own) {
    const words = write(added) + (own.length > 0 ? ", " : "");
    // What is watched may have a list of this name, too.
    return Array.from(code.matchAll(/"exclude"\s*:\s*\[/g), (place) => insert(place, words)).find(
      (changed) => parse(changed)?.exclude?.includes(specFolder),
    );
  }
  const start = /\{/.exec(code);
  if (!start) return undefined;
  // The compiler leaves these out only as long as there is no list.
  const results = [compilerOptions?.outDir, compilerOptions?.declarationDir].filter(Boolean);
  const places = [...(exclude ?? ["node_modules", ...results]), ...added];
  const [lineStart = "\n  "] = /\r?\n[ \t]+(?=")/.exec(code) ?? [];
  const end = /^\s*\}/.test(code.slice(start.index + 1)) ? "" : ",";
  return insert(start, `${lineStart}"exclude": [${write(places)}]${end}`);
}
