import { existsSync, realpathSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, relative, resolve } from "node:path";
import { z } from "zod";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { listPackageFolders } from "#host/apps/files/list-files.ts";
import { readProjectText, readProjectTextSync } from "#host/base/project-folder.ts";
import type { TypeCheckFailureKind } from "#host/apps/requests/check-problems.ts";
import {
  findInstalledPackage,
  findTsconfig,
  findTypeScriptPackage,
  ownTypeScriptPackage,
  readTypeScriptPackage,
  tsconfigNames,
} from "#host/apps/find-typescript.ts";
import type { Diagnostic } from "./diagnostics.ts";

/** The project lacks what a type check needs. */
class TypeCheckPreconditionError extends VelkrinStudioError {
  readonly typeCheckKind: TypeCheckFailureKind;

  constructor(message: string, typeCheckKind: TypeCheckFailureKind) {
    super(message, ErrorKind.Precondition);
    this.name = "TypeCheckPreconditionError";
    this.typeCheckKind = typeCheckKind;
  }
}

const notFound = (message: string) =>
  new TypeCheckPreconditionError(message, "typescript-not-found");

/**
 * The script of the command-line compiler: the app's own if that may run, else ours. For Vue that is
 * `vue-tsc`, which takes the same arguments: TypeScript alone finds no module in a `.vue` file.
 */
export function resolveTypeScriptCli(appPath: string, mayRunTools: boolean): string {
  const packagePath = mayRunTools ? findTypeScriptPackage(appPath) : ownTypeScriptPackage();
  if (!packagePath)
    throw notFound(`Failed to load TypeScript from ${appPath}: package is not installed`);
  let cliPath: string | undefined;
  try {
    const ofVue = mayRunTools && findInstalledPackage(appPath, "vue-tsc");
    ({ cliPath } = readTypeScriptPackage(ofVue || packagePath));
  } catch {
    throw notFound(`Failed to read TypeScript package metadata at ${packagePath}`);
  }
  if (!cliPath) throw notFound(`No local TypeScript CLI declared in ${packagePath}`);
  if (!existsSync(cliPath)) throw notFound(`No local TypeScript CLI found at ${cliPath}`);
  return cliPath;
}

/** Such a configuration has no code of its own. */
const onlyRefers = (appPath: string, path: string) =>
  /"(?:files|include)"\s*:\s*\[\s*\]/.test(readConfig(appPath, path));

/**
 * Vite apps have a second configuration for what runs in Node, such as their server. The root of a
 * workspace often has none, but its parts do.
 */
export async function findTypeCheckConfigs(
  appPath: string,
  mayRunTools: boolean,
): Promise<string[]> {
  const path = findTsconfig(appPath);
  const found = new Set<string>();
  const parts = path && namesFiles(appPath, path) ? [] : await listPartConfigs(appPath);
  if (path && !parts.some((part) => isExtendedBy(appPath, path, part))) {
    const ofServer = join(appPath, "tsconfig.node.json");
    const hasServer = existsSync(join(appPath, "server")) && existsSync(ofServer);
    // Its own options count too: with one that the compiler refuses, the project can't be built.
    const root = join(appPath, "tsconfig.json");
    if (path !== root && onlyRefers(appPath, root)) found.add(root);
    addWithReferences(appPath, path, found);
    return [...(hasServer ? found.add(ofServer) : found)];
  }
  for (const part of parts) addWithReferences(appPath, part, found);
  if (found.size > 0) return [...found];
  // That it has no compiler either says more.
  resolveTypeScriptCli(appPath, mayRunTools);
  throw new TypeCheckPreconditionError(
    `No TypeScript configuration file found in ${appPath}. Expected one of: ${tsconfigNames.join(", ")}`,
    "tsconfig-not-found",
  );
}

export function readConfig(appPath: string, path: string): string {
  try {
    return readProjectTextSync(appPath, relative(appPath, path)) ?? "";
  } catch {
    // A link, which the compiler follows.
    return "";
  }
}

/**
 * Whether the compiler misses a part of a workspace only because nobody has built it yet: that is no fault
 * of the code, and a model would mend it in vain.
 */
export function lacksOnlyBuild({ absolutePath, message }: Diagnostic): boolean {
  const [, name] = /^Cannot find module '((?:@[^/']+\/)?[^./'][^/']*)/.exec(message) ?? [];
  if (!name) return false;
  const places = createRequire(absolutePath).resolve.paths("any") ?? [];
  const link = places.map((place) => join(place, name)).find((place) => existsSync(place));
  const part = link && realpathSync(link);
  if (!part || /[\\/]node_modules[\\/]/.test(part)) return false;
  const manifest = readConfig(part, join(part, "package.json"));
  const files = Array.from(manifest.matchAll(/"([\w./-]+\.[cm]?[jt]sx?)"/g), ([, file]) => file!);
  return files.some((file) => !existsSync(join(part, file)));
}

const namesFiles = (appPath: string, path: string) =>
  /"(?:files|include|references)"\s*:/.test(readConfig(appPath, path));

const listPartConfigs = async (appPath: string) =>
  (await listPackageFolders(appPath)).flatMap(
    (folder) => findTsconfig(join(appPath, folder)) ?? [],
  );

/** Then its options are those of the parts, which add their own: with these alone, their code has other errors. */
function isExtendedBy(appPath: string, path: string, part: string): boolean {
  const [, name = ""] = /"extends"\s*:\s*"(\.[^"]*)"/.exec(readConfig(appPath, part)) ?? [];
  return [name, `${name}.json`].some((file) => resolve(dirname(part), file) === path);
}

/** Adds a configuration, and where it only refers to others, those too. In a workspace, they may do the same. */
function addWithReferences(appPath: string, path: string, found: Set<string>): void {
  if (found.has(path) || !existsSync(path)) return;
  found.add(path);
  if (!onlyRefers(appPath, path)) return;
  for (const [, to = ""] of readConfig(appPath, path).matchAll(/"path"\s*:\s*"([^"]+)"/g)) {
    const file = to.endsWith(".json") ? to : join(to, "tsconfig.json");
    addWithReferences(appPath, join(dirname(path), file), found);
  }
}

export function typeCheckFailureKind(error: unknown): TypeCheckFailureKind | undefined {
  return error instanceof TypeCheckPreconditionError ? error.typeCheckKind : undefined;
}

/** Why no check could run, and what to do about it. */
export async function typeCheckUnavailableMessage({
  kind,
  appPath,
}: {
  kind: TypeCheckFailureKind;
  appPath: string;
}): Promise<string> {
  if (kind === "tsconfig-not-found")
    return "Type checking could not run: TypeScript is installed but no tsconfig was found (expected `tsconfig.app.json` or `tsconfig.json`). You can create a suitable tsconfig for this project and retry.";
  return (await packageListsTypeScript(appPath))
    ? "Type checking could not run: TypeScript is listed in package.json but is not installed (node_modules is missing or incomplete). Install dependencies, then retry."
    : "Type checking is unavailable: this project does not use TypeScript (no `typescript` entry in package.json). Add TypeScript to enable type checking.";
}

const withTypeScript = z.object({ typescript: z.string() });
const listingSchema = z.union([
  z.object({ dependencies: withTypeScript }),
  z.object({ devDependencies: withTypeScript }),
]);

/** In a workspace, often only its parts do. */
async function packageListsTypeScript(appPath: string): Promise<boolean> {
  for (const folder of ["", ...(await listPackageFolders(appPath))]) {
    const text = await readProjectText(appPath, join(folder, "package.json")).catch(() => null);
    if (listingSchema.safeParse(parseJson(text ?? "")).success) return true;
  }
  return false;
}
