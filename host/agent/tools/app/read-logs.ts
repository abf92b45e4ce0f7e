import { join } from "node:path";
import { z } from "zod";
import { clamp } from "#bridge/shared/clamp.ts";
import { getAppLogs } from "#host/apps/app-logs.ts";
import { openFileWithinRoot } from "#host/apps/files/bounded-reader.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { defineTool } from "../../tool-set/tool.ts";

/** Far more than the most lines that can be asked for. */
const tailBytes = 1024 * 1024;

export const readLogsTool = defineTool({
  name: "read_logs",
  description: "Read the application's recent runtime logs.",
  input: z.object({
    lines: z.number().describe("Number of recent log lines to return (default 100).").optional(),
  }),
  failure: () => "Error reading logs",
  async run({ lines = 100 }, { appId, inFolder }) {
    const log = formatConsole(appId) || (await inFolder(readFirstLogFile));
    if (log === undefined) return "No recent runtime logs found.";
    return (
      log
        .trimEnd()
        .split(/\r?\n/)
        .slice(-clamp(lines, 10, 500))
        .join("\n") || "(log file is empty)"
    );
  },
});

/** What the app's server and its page have printed. */
function formatConsole(appId: number): string {
  return getAppLogs(appId)
    .map(({ type, level, message }) => `[${type}] [${level}] ${message.trimEnd()}`)
    .join("\n");
}

async function readFirstLogFile(appPath: string): Promise<string | undefined> {
  const candidates = [
    [appPath, ".velkrinStudio/logs/app.log"],
    [appPath, "logs/main.log"],
    [getUserDataPath(), "logs/main.log"],
  ] as const;
  for (const [rootPath, path] of candidates) {
    const file = await openFileWithinRoot({
      rootPath,
      filePath: join(rootPath, path),
      displayPath: path,
    }).catch(() => null);
    if (!file) continue;
    try {
      const buffer = Buffer.alloc(Math.min(file.size, tailBytes));
      const { bytesRead } = await file.handle.read({ buffer, position: file.size - buffer.length });
      return buffer.toString("utf8", 0, bytesRead);
    } finally {
      await file.handle.close();
    }
  }
  return undefined;
}
