import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isMissing } from "#host/base/safe-paths.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { applicationFolder } from "#host/core/project-files.ts";

const serverLayerRulesPath = join(applicationFolder, "host", "apps", "server-layer-rules.md");
const serverLayerMarker = "<!-- nitro:start -->";

export interface AiRulesAppendResult {
  /** The text before the call; null when there was no file. */
  backup: string | null;
  wasAppended: boolean;
}

/** The app's lasting guidance for the model. */
export function aiRulesPath(appFolder: string): string {
  return join(appFolder, "AI_RULES.md");
}

export function readAiRulesFile(path: string): Promise<string | null> {
  return readFile(path, "utf8").catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
}

/** Tells every later turn where API routes go. Adds the block only once. */
export async function appendServerLayerRules(appFolder: string): Promise<AiRulesAppendResult> {
  const path = aiRulesPath(appFolder);
  const backup = await readAiRulesFile(path);
  if (backup?.includes(serverLayerMarker)) return { backup, wasAppended: false };
  const before = backup ? `${backup.replace(/\n$/, "")}\n\n` : "";
  await writeWholeFile(path, before + (await readFile(serverLayerRulesPath, "utf8")));
  return { backup, wasAppended: true };
}

export async function restoreAiRulesFile(appFolder: string, backup: string | null): Promise<void> {
  const path = aiRulesPath(appFolder);
  await (backup === null ? rm(path, { force: true }) : writeWholeFile(path, backup));
}
