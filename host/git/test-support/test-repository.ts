import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import { setShellUserData } from "#host/core/folders.ts";
import { commitAll, commitFirst, startRepository } from "#testing/repository.ts";

/**
 * Gives each test of a file an app folder, a home and user data of its own. The folder is a
 * repository with one commit that holds `files`; without them it is empty and has none.
 */
export function temporaryRepository(files?: Record<string, string>) {
  let root = "";
  const app = (...parts: string[]) => join(root, "app", ...parts);

  const repository = {
    get path() {
      return app();
    },
    get home() {
      return join(root, "home");
    },
    /** Git as a person would run it; returns what it prints. */
    git: (...args: string[]) => execFileSync("git", args, { cwd: app(), encoding: "utf8" }).trim(),
    read: (path: string) => readFileSync(app(path), "utf8"),
    write(newFiles: Record<string, string>) {
      for (const [path, text] of Object.entries(newFiles)) {
        mkdirSync(dirname(app(path)), { recursive: true });
        writeFileSync(app(path), text);
      }
    },
    commit(newFiles: Record<string, string> = {}, message = "Change") {
      repository.write(newFiles);
      return commitAll(app(), message, "--force");
    },
  };

  beforeEach(() => {
    root = mkdtempSync(join(tmpdir(), "git-"));
    mkdirSync(app());
    mkdirSync(repository.home);
    vi.stubEnv("HOME", repository.home);
    vi.stubEnv("XDG_CONFIG_HOME", join(repository.home, ".config"));
    setShellUserData(join(root, "user-data"));
    if (!files) return;
    startRepository(app());
    repository.write(files);
    commitFirst(app(), "--force");
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    setShellUserData(null);
    rmSync(root, { recursive: true, force: true });
  });
  return repository;
}
