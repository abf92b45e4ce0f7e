import { isDeepStrictEqual } from "node:util";
import {
  readProjectFile,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";

type Content = Buffer | null;
type Manifest = Record<string, unknown>;

const manifestName = "package.json";
const lockfiles = ["package-lock.json", "pnpm-lock.yaml", "yarn.lock"];
/** What an installation of packages changes. */
export const packageFiles = [manifestName, ...lockfiles];

/**
 * The files of an app that a change of several steps replaces, so that it can take itself back when
 * a later step fails. An install takes minutes: what somebody else saves meanwhile stays.
 */
export class ChangedFiles {
  readonly #appPath: string;
  readonly #packages: string[];
  readonly #files = new Map<string, { before: Content; written?: Content }>();

  /** `packages` are those that the change installs. */
  static async beforeInstalling(appPath: string, packages: string[]): Promise<ChangedFiles> {
    const files = new ChangedFiles(appPath, packages);
    for (const name of packageFiles) files.#files.set(name, { before: await files.#read(name) });
    return files;
  }

  private constructor(appPath: string, packages: string[]) {
    this.#appPath = appPath;
    this.#packages = packages;
  }

  async write(name: string, content: string | Buffer): Promise<void> {
    this.#files.set(name, { before: await this.#read(name), written: Buffer.from(content) });
    await writeProjectFile(this.#appPath, name, content);
  }

  async remove(name: string): Promise<void> {
    this.#files.set(name, { before: await this.#read(name), written: null });
    await removeProjectEntry(this.#appPath, name);
  }

  names(): string[] {
    return [...this.#files.keys()];
  }

  /** Leaves every file alone that is no longer as this change has written it. */
  async putBack(): Promise<void> {
    const manifest = this.#files.get(manifestName)!.before;
    const fields = ["dependencies", "devDependencies"].flatMap((group) =>
      this.#packages.map((name) => [group, name]),
    );
    const isUntouched = await putBackFields(this.#appPath, manifest, fields);
    for (const [name, { before, written }] of this.#files) {
      if (name === manifestName || (lockfiles.includes(name) && !isUntouched)) continue;
      const now = await this.#read(name);
      if (written !== undefined && !isSame(now, written)) continue;
      await (before
        ? writeProjectFile(this.#appPath, name, before)
        : removeProjectEntry(this.#appPath, name));
    }
  }

  #read(name: string): Promise<Content> {
    return readProjectFile(this.#appPath, name);
  }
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
  const old = JSON.parse(before.toString()) as Manifest;
  const current = JSON.parse(now.toString()) as Manifest;
  for (const field of fields) copyField(old, current, field);
  const isUntouched = isDeepStrictEqual(old, current);
  const text = isUntouched ? before : `${JSON.stringify(current, null, 2)}\n`;
  await writeProjectFile(appPath, manifestName, text);
  return isUntouched;
}

function copyField(from: Manifest | undefined, to: Manifest, [name = "", ...rest]: string[]): void {
  if (rest.length > 0 && to[name]) {
    copyField(from?.[name] as Manifest | undefined, to[name] as Manifest, rest);
    if (Object.keys(to[name]).length === 0 && !from?.[name]) delete to[name];
  } else if (from?.[name] === undefined) delete to[name];
  else to[name] = from[name];
}
