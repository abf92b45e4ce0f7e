import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { findEntry } from "#host/base/safe-paths.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { readFileToOpen } from "./files/bounded-reader.ts";

const serverLayerRulesPath = join(applicationFolder, "host", "apps", "server-layer-rules.md");
const serverLayerMarker = "<!-- nitro:start -->";

/** The app's lasting guidance for the model. */
export const aiRulesName = "AI_RULES.md";

/** The guidance with the block that says where API routes go; null when it has that already. */
export async function readRulesWithServerLayer(appFolder: string): Promise<string | null> {
  const filePath = join(appFolder, aiRulesName);
  const file = { rootPath: appFolder, filePath, displayPath: aiRulesName };
  const rules = (await findEntry(filePath)) ? await readFileToOpen(file) : null;
  if (rules?.includes(serverLayerMarker)) return null;
  const before = rules ? `${rules.replace(/\n$/, "")}\n\n` : "";
  return before + (await readFile(serverLayerRulesPath, "utf8"));
}
