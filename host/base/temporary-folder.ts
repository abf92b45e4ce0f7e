import { chmodSync, lstatSync, mkdirSync, mkdtempSync, statSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Runs `work` with a new folder outside of every project, and removes that with all it holds. */
export async function withTemporaryFolder<T>(
  name: string,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), `${name}-`));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

let otherFolder = "";

/**
 * For the user's programs. Many run code that they have kept among the temporary files, under a name
 * that anybody can foresee: a bundler a project's settings, Node.js its compiled modules. So where other
 * users may write there, ours get a folder that nobody else can enter. It stays, as temporary files do.
 */
export function ownTemporaryFolder(): string {
  const shared = tmpdir();
  const userId = process.getuid?.();
  const isShared = (statSync(shared, { throwIfNoEntry: false })?.mode ?? 0) & 0o002;
  if (userId === undefined || !isShared) return shared;
  const folder = join(shared, `morvint-studio-${userId}`);
  if (isOwnFolder(folder, userId)) return folder;
  if (otherFolder && isOwnFolder(otherFolder, userId)) return otherFolder;
  try {
    // Somebody has taken the name.
    return (otherFolder = mkdtempSync(`${folder}-`));
  } catch {
    // The disk is full, and the programs say so themselves.
    return shared;
  }
}

/** Makes the folder where it is missing: some systems remove what nobody has used for days. */
function isOwnFolder(folder: string, userId: number): boolean {
  try {
    mkdirSync(folder, { mode: 0o700 });
  } catch {
    // As a rule it is there.
  }
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (!found?.isDirectory() || found.uid !== userId || found.mode & 0o022) return false;
  // A program that still runs has made the missing folder anew, and others may look into it.
  if (found.mode & 0o077) chmodSync(folder, 0o700);
  return true;
}
