import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { readProjectText } from "#host/base/project-folder.ts";
import { applicationFolder } from "#host/core/project-files.ts";

const serverLayerRulesPath = join(applicationFolder, "host", "apps", "server-layer-rules.md");
const serverLayerMarker = "<!-- nitro:start -->";

/** The app's lasting guidance for the model. */
export const aiRulesName = "AI_RULES.md";

/** The guidance with the block that says where API routes go; null when it has that already. */
export async function readRulesWithServerLayer(appFolder: string): Promise<string | null> {
  const rules = await readProjectText(appFolder, aiRulesName);
  if (rules?.includes(serverLayerMarker)) return null;
  const before = rules ? `${rules.replace(/\n$/, "")}\n\n` : "";
  return before + (await readFile(serverLayerRulesPath, "utf8"));
}
