// A plain Vite app has no server, so no place for database code and secrets. Nitro gives it one.
import { existsSync } from "node:fs";
import { mkdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { appendServerLayerRules, restoreAiRulesFile } from "#host/apps/ai-rules.ts";
import { detectAppFramework } from "#host/apps/framework.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { executeAddDependency } from "#host/runner/dependencies/add-dependency.ts";
import type { Rollback } from "../rollback.ts";
import { addNitroPlugin, ViteConfigPatchError } from "./vite-config.ts";

/** Nitro 3.0.0 lacks the exports that the config and the rules use; later ones than this need Node 22. */
const nitroPackages = ["nitro@3.0.260903-beta", "jiti"];
const viteConfigNames = ["js", "ts", "mjs", "cjs", "mts", "cts"].map((end) => `vite.config.${end}`);
/** With `nitro` left among the dependencies, a second attempt would take the layer for complete. */
const installedFiles = ["package.json", "package-lock.json", "pnpm-lock.yaml"];

const nitroConfig = `import { defineConfig } from "nitro";

export default defineConfig({
  serverDir: "./server",
});
`;

/**
 * Adds the layer to a plain Vite app and returns the installation's warnings; leaves any other app
 * alone. `rollback` learns how to put every file back.
 */
export async function setUpNitroServerLayer(
  appPath: string,
  rollback: Rollback,
): Promise<string[]> {
  if ((await detectAppFramework(appPath)) !== "vite") return [];
  try {
    return await addServerLayer(appPath, rollback);
  } catch (error) {
    throw externalError(`Failed to set up Nitro server layer: ${errorMessage(error)}`, error);
  }
}

async function addServerLayer(appPath: string, rollback: Rollback): Promise<string[]> {
  const has = (name: string) => existsSync(join(appPath, name));
  const backUp = async (name: string) => {
    const path = join(appPath, name);
    const backup = has(name) ? await readFile(path) : null;
    rollback.add(`restore ${path}`, () =>
      backup ? writeWholeFile(path, backup) : rm(path, { force: true }),
    );
  };
  const write = async (name: string, text: string) => {
    await backUp(name);
    await writeWholeFile(join(appPath, name), text);
  };

  const configName = viteConfigNames.find(has);
  if (!configName)
    throw new ViteConfigPatchError(`No vite.config.{ts,mts,cts,js,mjs,cjs} found in ${appPath}.`);
  const config = await addNitroPlugin(
    configName,
    await readFile(join(appPath, configName), "utf8"),
  );

  // First the packages: a running dev server reloads its config as soon as that changes.
  for (const name of installedFiles) await backUp(name);
  const { warningMessages } = await executeAddDependency({ packages: nitroPackages, appPath });

  const { backup, wasAppended } = await appendServerLayerRules(appPath);
  if (wasAppended) rollback.add("restore AI_RULES.md", () => restoreAiRulesFile(appPath, backup));
  await write("nitro.config.ts", nitroConfig);
  const created = await mkdir(join(appPath, "server/routes/api"), { recursive: true });
  if (created) rollback.add(`remove ${created}`, () => rm(created, { recursive: true }));
  await write("server/routes/api/.gitkeep", "");
  await write(configName, config);
  return warningMessages;
}
