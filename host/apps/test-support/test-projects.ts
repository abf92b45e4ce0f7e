import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import { apps, closeDatabase, db, initializeDatabase } from "#host/core/database/index.ts";
import { resetAppsFolderCache, setShellUserData } from "#host/core/folders.ts";
import { commitFirst, startRepository } from "#testing/repository.ts";
import type { FolderPicker } from "../pick-folder.ts";

export interface TestProject {
  id: number;
  folder: string;
  git(...args: string[]): string;
}

/** Gives each test of a file an empty database, and a home and user data of its own. */
export function temporaryProjects() {
  let root = "";
  const writeFiles = (folder: string, files: Record<string, string>) => {
    mkdirSync(folder, { recursive: true });
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), text);
    }
    return folder;
  };

  beforeEach(() => {
    root = realpathSync(mkdtempSync(join(tmpdir(), "projects-")));
    vi.stubEnv("HOME", join(root, "home"));
    vi.stubEnv("XDG_CONFIG_HOME", join(root, "home", ".config"));
    mkdirSync(join(root, "home"));
    setShellUserData(join(root, "user-data"));
    resetAppsFolderCache();
    initializeDatabase(":memory:");
  });
  afterEach(() => {
    closeDatabase();
    vi.unstubAllEnvs();
    setShellUserData(null);
    rmSync(root, { recursive: true, force: true });
  });

  return {
    /** A folder that belongs to no project yet. */
    folder: (name: string, files: Record<string, string> = {}) =>
      writeFiles(join(root, name), files),
    /** An app or a chat project that is in a folder of its own. */
    add(
      name: string,
      files: Record<string, string> = {},
      { type = "app", withGit = false }: { type?: "app" | "chat"; withGit?: boolean } = {},
    ): TestProject {
      const folder = writeFiles(join(root, name), files);
      const place = type === "app" ? { path: folder } : { path: "", directory: folder };
      const { id } = db
        .insert(apps)
        .values({ name, type, ...place })
        .returning()
        .get();
      const git = (...args: string[]) =>
        execFileSync("git", args, { cwd: folder, encoding: "utf8" }).trim();
      if (withGit) {
        startRepository(folder);
        commitFirst(folder);
      }
      return { id, folder, git };
    },
  };
}

/** A desktop on which the user always chooses the same folder. */
export function fakeFolderPicker() {
  const picker = {
    choice: null as string | null,
    /** The titles of the dialogs that were shown. */
    titles: [] as string[],
    shell: (() => ({
      windows: () => [],
      dialogs: {
        async open(_window: unknown, { title }: { title: string }) {
          picker.titles.push(title);
          return picker.choice && [picker.choice];
        },
      },
    })) as unknown as FolderPicker,
  };
  return picker;
}
