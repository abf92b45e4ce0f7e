import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isMissing } from "#host/base/safe-paths.ts";
import { applicationFolder } from "#host/core/project-files.ts";

const serverLayerRulesPath = join(applicationFolder, "host", "apps", "server-layer-rules.md");
const serverLayerMarker = "<!-- nitro:start -->";

/** The app's lasting guidance for the model. */
export function aiRulesPath(appFolder: string): string {
  return join(appFolder, "AI_RULES.md");
}

function readAiRulesFile(path: string): Promise<string | null> {
  return readFile(path, "utf8").catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
}

/** The guidance with the block that says where API routes go; null when it has that already. */
export async function readRulesWithServerLayer(appFolder: string): Promise<string | null> {
  const rules = await readAiRulesFile(aiRulesPath(appFolder));
  if (rules?.includes(serverLayerMarker)) return null;
  const before = rules ? `${rules.replace(/\n$/, "")}\n\n` : "";
  return before + (await readFile(serverLayerRulesPath, "utf8"));
}
