import { hash } from "node:crypto";
import { lstat, readdir } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import { basename, join, posix, resolve } from "node:path";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { isDamage } from "#host/core/database/is-damage.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { projectTreeSkippedFolders } from "../project-folders.ts";
import { parseFileSymbols } from "./parse-symbols.ts";
import { deleteStore, type SymbolRow, SymbolStore } from "./symbol-store.ts";

const log = createLogger("code_index");

const scriptFile = /\.(tsx?|jsx?|[mc]js)$/;
/** Larger scripts are generated, and parsing one would hold up the host. */
const maxFileBytes = 1024 * 1024;

const storesByPath = new Map<string, SymbolStore>();

/** Looks for changed files first: the user, a command or a restored version change them too. */
export function searchCodeSymbols(
  appPath: string,
  query: string,
  limit = 20,
): Promise<SymbolRow[]> {
  return withIndex(appPath, async (store) => {
    await refresh(store, appPath, "");
    return store.search(query, limit);
  });
}

/**
 * Brings the index up to date for files or folders that were written, moved or deleted. Never
 * fails: the change itself has succeeded.
 */
export async function reindexFileSymbols(appPath: string, ...paths: string[]): Promise<void> {
  try {
    await withIndex(appPath, async (store) => {
      for (const path of paths) await refresh(store, appPath, path);
    });
  } catch (error) {
    log.warn("Failed to update the code index:", error);
  }
}

export function closeCodeSymbolIndexes(): void {
  for (const store of storesByPath.values()) store.close();
  storesByPath.clear();
}

function withIndex<T>(appPath: string, work: (store: SymbolStore) => Promise<T>): Promise<T> {
  const path = join(
    getUserDataPath(),
    "code-index-cache",
    `${hash("sha256", resolve(appPath))}.db`,
  );
  const run = async () => {
    const store = storesByPath.get(path) ?? new SymbolStore(path);
    storesByPath.set(path, store);
    return work(store);
  };
  return withKeyedLock(path, () =>
    run().catch((error: unknown) => {
      if (!isDamage(error)) throw error;
      log.warn("The code index is damaged, and is built again:", error);
      storesByPath.get(path)?.close();
      storesByPath.delete(path);
      deleteStore(path);
      return run();
    }),
  );
}

/** File by file, so that the host serves requests in between. */
async function refresh(store: SymbolStore, appPath: string, below: string): Promise<void> {
  const known = store.stampsBelow(below);
  for await (const { path, stamp } of findScripts(appPath, below)) {
    if (known.get(path) !== stamp) {
      const text = await readProjectText(appPath, path).catch(() => null);
      store.replaceFile(path, stamp, parseFileSymbols(text ?? ""));
    }
    known.delete(path);
  }
  for (const path of known.keys()) {
    store.forget(path);
    await setImmediate();
  }
}

interface Script {
  path: string;
  /** Differs after any change of the file. */
  stamp: string;
}

/** The scripts at or below a path. Links are not followed. */
async function* findScripts(appPath: string, path: string): AsyncGenerator<Script> {
  const fullPath = join(appPath, path);
  // The app folder itself may be a link.
  const entry = await lstat(path ? fullPath : `${appPath}/.`).catch(() => null);
  if (entry?.isFile() && entry.size <= maxFileBytes && scriptFile.test(path))
    yield { path, stamp: `${entry.ino} ${entry.ctimeMs} ${entry.size}` };
  if (!entry?.isDirectory() || projectTreeSkippedFolders.has(basename(path))) return;
  for (const child of await readdir(fullPath, { withFileTypes: true }).catch(() => [])) {
    if (child.isDirectory() || scriptFile.test(child.name))
      yield* findScripts(appPath, posix.join(path, child.name));
  }
}
