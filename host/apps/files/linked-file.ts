import { realpath } from "node:fs/promises";
import { relative, sep } from "node:path";
import { isWithin, safeJoin } from "#host/base/safe-paths.ts";
import { apps, db } from "#host/core/database/index.ts";
import { folderOfApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";

interface FileOfApp {
  appId: number;
  filePath: string;
}

const realPathOf = (path: string) => realpath(path).catch(() => null);

/**
 * For a file that the user has linked from another project, returns its place in that project.
 * Any other file is returned as it is, so a link that leads elsewhere is still refused later.
 */
export async function followProjectLink(file: FileOfApp): Promise<FileOfApp> {
  const { appId, path } = await followLink(folderOfApp(file.appId), file.filePath);
  return appId === undefined ? file : { appId, filePath: path };
}

/** Finds the folder to which a link leads. Where that is in another project, `appId` names it. */
export async function followLink(
  folder: string,
  path: string,
): Promise<{ folder: string; path: string; appId?: number }> {
  const [root, target] = await Promise.all([folder, safeJoin(folder, path)].map(realPathOf));
  if (!root || !target || isWithin(root, target)) return { folder, path };
  for (const app of db.select().from(apps).all()) {
    const otherRoot = await realPathOf(resolveAppDirectory(app));
    if (!otherRoot || !isWithin(otherRoot, target)) continue;
    const segments = relative(otherRoot, target).split(sep);
    // A cloned repository brings its own links, and must not get at another one's hooks.
    if (segments.some((segment) => segment.toLowerCase() === ".git")) break;
    return { folder: otherRoot, path: segments.join("/"), appId: app.id };
  }
  return { folder, path };
}
