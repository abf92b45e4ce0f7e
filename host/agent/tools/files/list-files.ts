import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { isWithin, safeJoin } from "#host/base/safe-paths.ts";
import { projectTreeSkippedFolders } from "../../project-folders.ts";
import { defineTool, ToolFailure } from "../../tool-set/tool.ts";

const levels = 4;

export const listFilesTool = defineTool({
  name: "list_files",
  description: "List files/dirs in project. Excludes node_modules/build.",
  input: z.object({ path: z.string().optional() }),
  failure: () => "Error listing files",
  run: ({ path = "" }, { inFolder }) =>
    inFolder(async (appPath) => {
      const folder = await realpath(safeJoin(appPath, path)).catch(() => null);
      if (!folder) throw new ToolFailure(`No such directory: ${path || "."}`);
      if (!isWithin(await realpath(appPath), folder))
        throw new Error(`Cannot list files outside the app: ${path}`);
      return (await renderProjectTree(folder, 0)).join("\n") || "(empty directory)";
    }),
});

/** Folders first. A link is listed like a file and not followed. */
async function renderProjectTree(folder: string, depth: number): Promise<string[]> {
  if (depth === levels) return [];
  const entries = (await readdir(folder, { withFileTypes: true }).catch(() => []))
    .filter(({ name }) => !name.startsWith("."))
    .toSorted(
      (a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name),
    );
  const indent = "  ".repeat(depth);
  const lines = entries.map(async (entry) => {
    if (!entry.isDirectory()) return [indent + entry.name];
    if (projectTreeSkippedFolders.has(entry.name)) return [];
    return [
      `${indent}${entry.name}/`,
      ...(await renderProjectTree(join(folder, entry.name), depth + 1)),
    ];
  });
  return (await Promise.all(lines)).flat();
}
