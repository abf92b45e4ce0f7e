import { isDeepStrictEqual } from "node:util";
import {
  readProjectFile,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";

type Content = Buffer | null;
type Manifest = Record<string, unknown>;

const manifestName = "package.json";
const lockfiles = [
  "package-lock.json",
  "npm-shrinkwrap.json",
  "pnpm-lock.yaml",
  "yarn.lock",
  "bun.lock",
  "bun.lockb",
];
export const packageFiles = [manifestName, ...lockfiles];
/** All that an installation of packages may change. */
export const installedFiles: readonly string[] = [
  ...packageFiles,
  "pnpm-workspace.yaml",
  ".pnp.cjs",
  ".pnp.loader.mjs",
];

/**
 * Notes the files that an installation of packages and the changes around it replace, so that they can
 * be taken back when a later step fails. An install takes minutes: what somebody else saves meanwhile stays.
 */
export async function noteChangedFiles(appPath: string, packages: string[]) {
  const files = new Map<string, { before: Content; written?: Content }>();
  const read = (name: string): Promise<Content> => readProjectFile(appPath, name);
  const put = async (name: string, content: Content) => {
    if (content) await writeProjectFile(appPath, name, content);
    else await removeProjectEntry(appPath, name);
  };
  for (const name of packageFiles) files.set(name, { before: await read(name) });
  return {
    names: () => [...files.keys()],
    /** Null removes a file. */
    async write(name: string, content: string | Buffer | null): Promise<void> {
      const written = content === null ? null : Buffer.from(content);
      files.set(name, { before: await read(name), written });
      await put(name, written);
    },
    /** Leaves every file alone that is no longer as these changes have written it. */
    async putBack(): Promise<void> {
      const fields = ["dependencies", "devDependencies"].flatMap((group) =>
        packages.map((name) => [group, name]),
      );
      const isUntouched = await putBackFields(appPath, files.get(manifestName)!.before, fields);
      for (const [name, { before, written }] of files) {
        if (name === manifestName || (lockfiles.includes(name) && !isUntouched)) continue;
        if (written === undefined || isSame(await read(name), written)) await put(name, before);
      }
    },
  };
}

const isSame = (a: Content, b: Content) => (a && b ? a.equals(b) : a === b);

/**
 * Gives fields of an app's `package.json`, such as ["dependencies", "nitro"], the values back that they had.
 * Returns whether the file is now as it was.
 */
export async function putBackFields(
  appPath: string,
  before: Content,
  fields: string[][],
): Promise<boolean> {
  const now = await readProjectFile(appPath, manifestName).catch(() => null);
  if (isSame(now, before)) return true;
  if (!now || !before) return false;
  const old = parseManifest(before);
  const current = parseManifest(now);
  for (const field of fields) copyField(old, current, field);
  const isUntouched = isDeepStrictEqual(old, current);
  const text = isUntouched ? before : formatManifest(current, now.toString());
  await writeProjectFile(appPath, manifestName, text);
  return isUntouched;
}

/** Some editors of Windows begin the file with a mark. */
export const parseManifest = (content: Buffer): Manifest =>
  JSON.parse(content.toString().replace(/^\uFEFF/, "")) as Manifest;

/** With the indentation and the line ends that the file has, as package managers write it. */
export function formatManifest(manifest: Manifest, present: string): string {
  const indentation = /^[ \t]+(?=")/m.exec(present)?.[0] ?? "  ";
  const text = `${JSON.stringify(manifest, null, indentation)}\n`;
  return present.includes("\r\n") ? text.replaceAll("\n", "\r\n") : text;
}

function copyField(from: Manifest | undefined, to: Manifest, [name = "", ...rest]: string[]): void {
  if (rest.length > 0 && to[name]) {
    copyField(from?.[name] as Manifest | undefined, to[name] as Manifest, rest);
    if (Object.keys(to[name]).length === 0 && !from?.[name]) delete to[name];
  } else if (from?.[name] === undefined) delete to[name];
  else to[name] = from[name];
}
