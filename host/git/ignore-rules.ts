import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/folders.ts";

/** Others, such as .env.production, mostly hold settings that a deployment needs. */
export const secretRules = [".env", ".env.local", ".env.*.local"];

const maxBytes = 1024 * 1024;

/**
 * Returns a file that keeps secrets out of every commit of ours. It also holds the rules that the user has
 * for all his projects, since git reads only one such file. In the project itself his own git would obey
 * our rules, too: it replaces an ignored file without asking, as when a colleague commits his `.env`.
 */
export async function writeIgnoreRules(
  cwd: string,
  named: string | undefined,
  env: Record<string, string | undefined>,
): Promise<string> {
  const home = env.HOME ?? homedir();
  const usual = join(env.XDG_CONFIG_HOME || join(home, ".config"), "git", "ignore");
  const source = named === undefined ? usual : resolve(cwd, named.replace(/^~(?=[\\/])/, home));
  const text = `${[...secretRules, await readRules(source)].join("\n")}\n`;
  const hash = createHash("sha256").update(text).digest("hex").slice(0, 16);
  const folder = join(getUserDataPath(), "git-ignore");
  const file = join(folder, hash);
  if (existsSync(file)) return file;
  await mkdir(folder, { recursive: true });
  await writeWholeFile(file, text, { flushNew: false, mode: 0o600 });
  return file;
}

/** A project may name a pipe, for which we would wait. */
async function readRules(file: string): Promise<string> {
  const status = await stat(file).catch(() => null);
  if (!status?.isFile() || status.size > maxBytes) return "";
  return readFile(file, "utf8").catch(() => "");
}
