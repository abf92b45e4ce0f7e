import { readdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";

const tailLength = 4_000;
let lastError: string | null = null;

/** Remembers why the application could not update itself. */
export function recordUpdaterError(error: unknown): void {
  const text = error instanceof Error ? `${error.message}\n${error.stack}` : String(error);
  lastError = `[${new Date().toISOString()}] ${text}`;
}

/** What is known of the last update; null when there is nothing to tell. */
export async function readUpdaterLogs(
  platform: NodeJS.Platform = process.platform,
  executable: string = process.execPath,
): Promise<string | null> {
  const sections = [
    ...(lastError === null ? [] : [`Last updater error (this session):\n${lastError}`]),
    ...(platform === "win32" ? await readInstallerLogs(dirname(dirname(executable))) : []),
  ];
  return sections.join("\n\n") || null;
}

/** The Windows installer keeps its logs beside the folders of the versions. */
async function readInstallerLogs(folder: string): Promise<string[]> {
  try {
    const names = (await readdir(folder)).filter((name) => /^Squirrel.*\.log$/.test(name));
    return await Promise.all(
      names.map(async (name) => {
        const text = await readFile(join(folder, name), "utf8");
        return `${name} (tail):\n${text.slice(-tailLength)}`;
      }),
    );
  } catch (error) {
    return [`Error reading Squirrel logs: ${String(error)}`];
  }
}
