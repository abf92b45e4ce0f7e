/*
 * Times the listing and searching of 50,000 files, and the search through 100,000 chat messages,
 * each beside git, ripgrep or a bare SQL query. The files and the database share one temporary
 * folder, removed at the end even after an error. For the files, the same functions run a second
 * time to find how long they keep others waiting.
 */
import { execFile, execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { rgPath } from "@vscode/ripgrep";
import { listAppFiles } from "../host/apps/files/list-files.ts";
import { searchApps } from "../host/apps/requests/search-apps.ts";
import { ripgrepSearch } from "../host/apps/text-search.ts";
import { searchChats } from "../host/chat/requests/search-chats.ts";
import { addChatHistory } from "../host/core/database/test-support/fixtures.ts";
import { closeDatabase, initializeDatabase } from "../host/core/database/index.ts";
import { compare, type Figure, longestWait } from "./measure.ts";

const run = promisify(execFile);

/** Finding one's way in a large app, and in what was said about it for years. */
export async function benchmarkApps(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "morvint-bench-"));
  try {
    return [...(await benchmarkFiles(join(folder, "app"))), ...(await benchmarkMessages(folder))];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function benchmarkFiles(app: string): Promise<Figure[]> {
  addFiles(app, { folders: 500, filesPerFolder: 100 });
  // The list of 50,000 paths of some 27 characters takes about 1.3 MB, more than the 1 MB that
  // `execFile` accepts by default.
  const options = { cwd: app, maxBuffer: Infinity };
  // Tracked files together with untracked ones, without those that `.gitignore` excludes.
  const gitArgs = ["ls-files", "--cached", "--others", "--exclude-standard"];
  const list = () => listAppFiles(app, app);
  const listWithGit = () => run("git", gitArgs, options);
  const search = () => ripgrepSearch({ appPath: app, query: "needle" });
  return [
    { ...(await compare("list 50,000 files | git ls-files", list, listWithGit)), aim: 2 },
    { what: "  longest wait of others meanwhile", ours: await longestWait(list), unit: "ms" },
    await compare("search 50,000 files | ripgrep", search, () =>
      run(rgPath, ["--ignore-case", "--fixed-strings", "needle", "."], options),
    ),
    { what: "  longest wait of others meanwhile", ours: await longestWait(search), unit: "ms" },
  ];
}

/** One file in a hundred holds the text that is searched. */
function addFiles(
  app: string,
  { folders, filesPerFolder }: { folders: number; filesPerFolder: number },
): void {
  const code = "export const answer = 42;\n".repeat(40);
  // The first file of each folder holds the text, so 500 folders give 500 matches spread over the
  // whole tree. It is written "Needle" there, so a search for "needle" has to ignore case.
  for (let folder = 0; folder < folders; folder++) {
    const path = join(app, "src", `feature-${folder}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < filesPerFolder; file++)
      writeFileSync(join(path, `part-${file}.ts`), file === 0 ? `${code}// Needle\n` : code);
  }
  // Has to be there before `git add`, which heeds it. No commit follows, as `git ls-files
  // --cached` reads the index alone.
  writeFileSync(join(app, ".gitignore"), "node_modules\ndist\n*.log\n");
  execFileSync("git", ["init", "--quiet"], { cwd: app });
  execFileSync("git", ["add", "."], { cwd: app });
}

async function benchmarkMessages(folder: string): Promise<Figure[]> {
  const database = initializeDatabase(join(folder, "morvint.db"));
  try {
    addChatHistory(database, { chats: 1_000, messagesPerChat: 100 });
    // In one message only, so that all of them are read.
    const text = "500.50 ";
    // Prepared once, outside the measured function. With a wildcard at the start of the pattern no
    // ordinary index helps, so SQLite reads the messages one by one.
    const query = database.$client.prepare("SELECT id FROM messages WHERE content LIKE ?");
    const bare = () => query.all(`%${text}%`);
    return [
      await compare(
        "search 100,000 messages of an app | bare query",
        () => searchChats(1, text),
        bare,
      ),
      await compare(
        "search 100,000 messages of all apps | bare query",
        () => searchApps(text),
        bare,
      ),
    ];
  } finally {
    // Comes before the caller removes the folder in which the database lies.
    closeDatabase();
  }
}
