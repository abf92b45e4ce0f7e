import { existsSync } from "node:fs";
import { readdir, realpath, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import {
  ErrorKind,
  notFoundError,
  preconditionError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { readProjectFile, readProjectText } from "#host/base/project-folder.ts";
import { isMissing, isWithin } from "#host/base/safe-paths.ts";

const contentTypes: Record<string, string> = {
  ".json": "application/json",
  ".map": "application/json",
  ".ts": "application/typescript",
  ".js": "application/javascript",
  ".mjs": "application/javascript",
  ".wasm": "application/wasm",
};

/** By app: the shared modules go with every function, and are read once for each change. */
const sharedModuleCache = new Map<string, { fingerprint: string; files: File[] }>();

export const functionsFolderOf = (appPath: string) => join(appPath, "supabase", "functions");

/** The folders that stand for a function, whether they have an entry point yet or not. */
export async function listFunctionFolders(appPath: string): Promise<string[]> {
  const entries = await readdir(functionsFolderOf(appPath), { withFileTypes: true });
  return entries.flatMap((entry) =>
    entry.isDirectory() && !entry.name.startsWith("_") ? entry.name : [],
  );
}

/** Relative to the app. */
export const entryPointOf = (functionName: string) => `supabase/functions/${functionName}/index.ts`;

export const hasEntryPoint = (appPath: string, functionName: string): boolean =>
  existsSync(join(appPath, entryPointOf(functionName)));

/**
 * Whether the project has Supabase turn away callers without a valid sign-in. Its function then need not check that,
 * and would be open to everybody.
 */
export async function hasSignInCheck(appPath: string, functionName: string): Promise<boolean> {
  const lines = ((await readProjectText(appPath, "supabase/config.toml")) ?? "").split(/\r?\n/);
  const headings = [functionName, `"${functionName}"`].map((name) => `[functions.${name}]`);
  const start = lines.findIndex((line) => headings.includes(line.split("#", 1)[0]!.trim()));
  if (start === -1) return false;
  const end = lines.findIndex((line, index) => index > start && /^\s*\[/.test(line));
  const settings = lines.slice(start, end === -1 ? undefined : end);
  return settings.some((line) => /^\s*verify_jwt\s*=\s*true\b/.test(line));
}

const importMapName = "import_map.json";
/** The files that may say what a function's bare imports stand for. Supabase's own tools write the second. */
const importMapNames = [importMapName, "deno.json", "deno.jsonc"];

interface Upload {
  /** Each is named by its path below the functions folder. */
  files: File[];
  /** The name of the one that is the import map. */
  importMap: string;
}

/** What a deploy uploads. */
export async function collectUpload(appPath: string, functionName: string): Promise<Upload> {
  const own = await listFiles(appPath, functionName);
  if (!own) throw notFoundError(`Unable to locate directory for Supabase function ${functionName}`);
  if (!hasEntryPoint(appPath, functionName)) {
    throw new VelkrinStudioError(
      `Supabase function ${functionName} is missing an index.ts entrypoint`,
      ErrorKind.Validation,
    );
  }
  const files = [
    ...(await readUploadFiles(appPath, own)),
    ...(await collectSharedModules(appPath)),
  ];
  const importMap = importMapNames
    .map((name) => `${functionName}/${name}`)
    .find((name) => own.some((file) => file.name === name));
  if (importMap) return { files, importMap };
  // Older projects have one for all functions, beside them.
  const common = await readProjectFile(functionsFolderOf(appPath), importMapName);
  // The deploy names one, which not every function has.
  const added = common
    ? uploadFile(importMapName, common)
    : uploadFile(`${functionName}/${importMapName}`, JSON.stringify({ imports: {} }, null, 2));
  return { files: [...files, added], importMap: added.name };
}

async function collectSharedModules(appPath: string): Promise<File[]> {
  const listed = (await listFiles(appPath, "_shared")) ?? [];
  const fingerprint = listed.map(({ name, version }) => `${name}:${version}`).join("|");
  const cached = sharedModuleCache.get(appPath);
  if (cached?.fingerprint === fingerprint) return cached.files;
  const files = await readUploadFiles(appPath, listed);
  sharedModuleCache.set(appPath, { fingerprint, files });
  return files;
}

interface ListedFile {
  name: string;
  path: string;
  version: string;
}

/** Sorted by name. Undefined when there is no such folder. */
async function listFiles(appPath: string, folder: string): Promise<ListedFile[] | undefined> {
  const root = functionsFolderOf(appPath);
  const names = await readdir(join(root, folder)).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
  });
  if (!names) return undefined;
  const realAppPath = await realpath(appPath);
  const files: ListedFile[] = [];
  for (const name of names.toSorted().map((entry) => `${folder}/${entry}`)) {
    const path = await realpath(join(root, name));
    // A link in an imported repository must not publish a file of this machine.
    if (!isWithin(realAppPath, path))
      throw preconditionError(`supabase/functions/${name} links to a place outside the app`);
    const status = await stat(path);
    if (status.isDirectory()) files.push(...((await listFiles(appPath, name)) ?? []));
    else if (status.isFile())
      files.push({ name, path, version: `${status.mtimeMs}:${status.size}` });
  }
  return files;
}

function readUploadFiles(appPath: string, files: ListedFile[]): Promise<File[]> {
  return Promise.all(
    files.map(async ({ name, path }) => {
      const content = await readProjectFile(appPath, path);
      return uploadFile(name, content ?? "");
    }),
  );
}

function uploadFile(name: string, content: string | Buffer<ArrayBuffer>): File {
  const type = contentTypes[extname(name)] ?? "application/octet-stream";
  return new File([content], name, { type });
}
