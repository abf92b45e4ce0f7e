import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { countOf } from "#bridge/shared/count-of.ts";
import { isWithin, safeJoin } from "#host/base/safe-paths.ts";
import { fromAppRoot } from "#host/apps/files/from-app-root.ts";
import { projectTreeSkippedFolders } from "../../project-folders.ts";
import { fitLines } from "../../tool-set/fit.ts";
import { defineTool, everyAgent, ToolFailure } from "../../tool-set/tool.ts";

const levels = 4;

interface Folder {
  name: string;
  folders: Folder[];
  /** Links are among them, and not followed. */
  files: string[];
}

export const listFilesTool = defineTool({
  name: "list_files",
  effect: "reads",
  offeredTo: everyAgent,
  summary: "List files and directories in the current app's project.",
  description: "List files and folders of the project, without node_modules and build output.",
  input: z.object({ path: z.string().describe("List only this folder.").optional() }),
  failure: () => "Error listing files",
  run: ({ path = "" }, { inFolder, maxLength }) =>
    inFolder(async (appPath) => {
      const place = safeJoin(appPath, fromAppRoot(appPath, path));
      const folder = await realpath(place).catch(() => null);
      if (!folder) throw new ToolFailure(`No such directory: ${path || "."}`);
      if (!isWithin(await realpath(appPath), folder))
        throw new Error(`Cannot list files outside the app: ${path}`);
      return renderProjectTree(await readFolder(folder, "", levels + 1), maxLength);
    }),
});

async function readFolder(path: string, name: string, depth: number): Promise<Folder> {
  const entries = (depth === 0 ? [] : await readdir(path, { withFileTypes: true }).catch(() => []))
    .filter((entry) => !entry.name.startsWith("."))
    .toSorted((a, b) => a.name.localeCompare(b.name));
  const isFolder = (entry: (typeof entries)[number]) => entry.isDirectory();
  const folders = entries
    .filter((entry) => isFolder(entry) && !projectTreeSkippedFolders.has(entry.name))
    .map((entry) => readFolder(join(path, entry.name), entry.name, depth - 1));
  const files = entries.filter((entry) => !isFolder(entry)).map((entry) => entry.name);
  return { name, folders: await Promise.all(folders), files };
}

/** Opens as many levels as fit. A folder that stays closed says what it holds. */
function renderProjectTree(root: Folder, maxLength: number): string {
  const render = ({ folders, files }: Folder, depth: number, indent: string): string[] => [
    ...folders.flatMap((folder) =>
      depth > 1
        ? [`${indent}${folder.name}/`, ...render(folder, depth - 1, `${indent}  `)]
        : `${indent}${folder.name}/${describeContent(folder)}`,
    ),
    ...files.map((file) => indent + file),
  ];
  for (let depth = levels; ; depth--) {
    const lines = render(root, depth, "");
    if (lines.length === 0) return "(empty directory)";
    if (lines.join("\n").length <= maxLength || depth === 1)
      return fitLines(
        lines,
        maxLength,
        (shown) => `[${lines.length - shown} more entries. List one of the folders with path.]`,
      );
  }
}

function describeContent({ folders, files }: Folder): string {
  const parts = [
    folders.length > 0 && countOf(folders.length, "folder"),
    files.length > 0 && countOf(files.length, "file"),
  ];
  const text = parts.filter(Boolean).join(", ");
  return text && ` (${text})`;
}
