/*
 * Reads a folder of the app into a tree, without ignored entries and sorted by name, and prints as
 * many levels of it as the call's length allows. Ignore rules travel down with the reading, each
 * folder adding its own to those of its parent. The tree is read once, one level deeper than it is
 * ever opened, and may then be rendered several times with fewer levels.
 */
import { existsSync } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { countOf } from "#bridge/shared/count-of.ts";
import { isWithin, safeJoin } from "#host/base/safe-paths.ts";
import { fromAppRoot } from "#host/apps/files/from-app-root.ts";
import {
  addRulesOf,
  type IgnoreRules,
  ignoreTestFor,
  loadRules,
} from "#host/apps/files/gitignore.ts";
import { inFolderOfPath } from "#host/chat/mentions/apps.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { missionsFolder } from "../../missions/paths.ts";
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
  isEssential: true,
  offeredTo: everyAgent,
  summary: "List files and directories in the current app's project.",
  description: "List files and folders of the project, without those that git ignores.",
  input: z.object({ path: z.string().describe("List only this folder.").optional() }),
  failure: () => "Error listing files",
  run: ({ path: named = "" }, call) =>
    inFolderOfPath(named, call, async (appPath, path) => {
      const place = safeJoin(appPath, fromAppRoot(appPath, path));
      // Links are resolved before the check below, which would otherwise accept a link inside the
      // app that leads out of it. A folder that can't be resolved counts as missing.
      const folder = await realpath(place).catch(() => null);
      if (!folder) throw new ToolFailure(`No such directory: ${named || "."}`);
      // The app's own path is resolved as well: if it went through a link, no resolved folder
      // would seem to lie within it.
      const root = await realpath(appPath);
      if (!isWithin(root, folder)) throw new Error(`Cannot list files outside the app: ${path}`);
      // An ignored folder that the model asks for is shown as it is.
      const rules = (await loadRules(root, folder)) ?? [];
      const note = folder === root && existsSync(join(root, missionsFolder)) ? missionsNote : "";
      // With 4 levels, folders of the fourth are printed closed, yet they are read, with depth 1,
      // so that their content can be counted. Those of the fifth get depth 0 and are counted but
      // not read.
      const tree = await readFolder(folder, "", levels + 1, rules);
      return renderProjectTree(tree, call.maxLength - note.length) + note;
    }),
});

/** Git ignores them, and yet the user asks for what a mission has delivered. */
const missionsNote = `\n[What missions have made is in ${missionsFolder}/<mission>/artifacts.]`;

/**
 * This holds at every depth and whatever the ignore rules say, but only for entries: a listing can
 * still start in such a folder when its path is given.
 */
const neverListed = new Set([".git", "node_modules"]);

async function readFolder(
  path: string,
  name: string,
  depth: number,
  rules: IgnoreRules,
): Promise<Folder> {
  const isIgnored = ignoreTestFor(rules, path);
  // A folder that can't be read appears empty, so that it doesn't fail the whole listing. A link
  // is no directory for `isDirectory`, so it lands among the files and can't lead the reading in
  // circles.
  const entries = (depth === 0 ? [] : await readdir(path, { withFileTypes: true }).catch(() => []))
    .filter((entry) => !neverListed.has(entry.name) && !isIgnored(entry.name, entry.isDirectory()))
    .toSorted((a, b) => a.name.localeCompare(b.name));
  const folders = entries
    .filter((entry) => entry.isDirectory())
    .map(async (entry) => {
      const inner = join(path, entry.name);
      return readFolder(inner, entry.name, depth - 1, await addRulesOf(inner, rules));
    });
  const files = entries.filter((entry) => !entry.isDirectory()).map((entry) => entry.name);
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
  // Tries 4, 3, 2 and then 1 level. The last one is taken even if it is too long, and `fitLines`
  // shortens it; without that condition the loop would not end.
  for (let depth = levels; ; depth--) {
    const lines = render(root, depth, "");
    if (lines.length === 0) return "(empty directory)";
    if (lines.join("\n").length > maxLength && depth > 1) continue;
    const note = describeOtherLetters(lines);
    const list = fitLines(
      lines,
      maxLength - note.length,
      (shown) => `[${lines.length - shown} more entries. List one of the folders with path.]`,
    );
    return list + note;
  }
}

/** Our tools find such a file from a Mac by the name that a model writes. A browser asks for the one in the page. */
function describeOtherLetters(lines: string[]): string {
  // `normalize` joins a letter and its separate accent into one sign, so a name stored in two
  // parts differs from its normalized form. Only the first such name is told, without its indent.
  const name = lines.find((line) => line !== line.normalize())?.trim();
  return name === undefined
    ? ""
    : `\n[No link in a page finds "${name}": its letters are stored in another form than you write. Rename such files to plain letters before a page uses them.]`;
}

function describeContent({ folders, files }: Folder): string {
  const parts = [
    folders.length > 0 && countOf(folders.length, "folder"),
    files.length > 0 && countOf(files.length, "file"),
  ];
  // A count of zero has left `false` in the list, which is dropped here. An empty folder gives an
  // empty text, so its line ends with the slash.
  const text = parts.filter(Boolean).join(", ");
  return text && ` (${text})`;
}
