// A plain Vite app has no server, so no place for database code and secrets. Nitro gives it one.
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { commitFiles } from "#host/apps/commit-files.ts";
import { readRulesWithServerLayer } from "#host/apps/ai-rules.ts";
import { noteChangedFiles } from "#host/apps/changed-files.ts";
import { detectAppFramework, hasOwnServer } from "#host/apps/framework.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, removeProjectEntry } from "#host/base/project-folder.ts";
import { listUncommittedFiles } from "#host/git/uncommitted.ts";
import { executeAddDependency } from "#host/runner/dependencies/add-dependency.ts";
import { ExecuteAddDependencyError } from "#host/runner/dependencies/install-error.ts";
import { workspaceFile } from "#host/runner/pnpm/build-policy.ts";
import { findViteVersion } from "#host/runner/servers/vite-lock.ts";
import type { Rollback } from "../rollback.ts";
import { addNitroPlugin, ViteConfigPatchError } from "./vite-config.ts";

const logger = createLogger("nitro_setup");

/** Nitro 3.0.0 lacks the exports that the config and the rules use; later ones than this need Node 22. */
const nitroPackages = ["nitro@3.0.260903-beta", "jiti"];
/** With an older Vite, no server starts that has the plugin. */
const tooOldVite = /^[1-6]\./;
/** Take Vite 7. With older ones npm refuses a new installation, as for a deployment. */
const vitePlugins = {
  "@vitejs/plugin-react": "^5",
  "@vitejs/plugin-react-swc": "^4",
  "@vitejs/plugin-vue": "^6",
  "@vitejs/plugin-vue-jsx": "^5",
  "@vitejs/plugin-legacy": "^7",
  "vite-plugin-pwa": "^1",
};
const viteConfigNames = ["js", "ts", "mjs", "cjs", "mts", "cts"].map((end) => `vite.config.${end}`);

/** The types of the code that runs in Node. */
const typesConfig = "tsconfig.node.json";

const nitroConfig = `import { defineConfig } from "nitro";

export default defineConfig({
  serverDir: "./server",
});
`;

const vercelConfig = "vercel.json";
/** What makes a static host answer every address with the page, and with it those of the routes. */
const pageRewrites = [{ source: "/(.*)", destination: "/index.html" }];

export interface ServerLayer {
  /** What the installation of the packages warned of. */
  warnings: string[];
  /** What it has changed in the app. */
  files: string[];
}

/**
 * Adds the layer to a plain Vite app; leaves any other app alone. `rollback` learns how to put every
 * file back.
 */
export async function setUpNitroServerLayer(
  appPath: string,
  rollback: Rollback,
): Promise<ServerLayer> {
  const framework = await detectAppFramework(appPath);
  const isPlainVite =
    framework === "vite" || (framework === "vite-nitro" && !(await usesNitro(appPath)));
  if (!isPlainVite || (await hasOwnServer(appPath))) return { warnings: [], files: [] };
  try {
    return await addServerLayer(appPath, rollback);
  } catch (error) {
    const reason =
      error instanceof ExecuteAddDependencyError ? error.displaySummary : errorMessage(error);
    throw externalError(`Failed to set up Nitro server layer: ${reason}`, error);
  }
}

/** Who quits in the middle of the set-up may leave the packages alone, which then make it look complete. */
async function usesNitro(appPath: string): Promise<boolean> {
  if (["ts", "js", "mjs"].some((end) => existsSync(join(appPath, `nitro.config.${end}`))))
    return true;
  const [manifest, ...configs] = await Promise.all(
    ["package.json", ...viteConfigNames].map((name) => readProjectText(appPath, name)),
  );
  const app = parseJson(manifest ?? "");
  const isInScript = isRecord(app) && JSON.stringify(app.scripts ?? {}).includes("nitro");
  return isInScript || configs.some((config) => config?.includes("nitro"));
}

/** Otherwise the next answer's version would hold these files as the user's own changes. */
export async function commitServerLayer(appPath: string, { files }: ServerLayer): Promise<void> {
  try {
    const uncommitted = await listUncommittedFiles({ path: appPath });
    const changed = uncommitted.map(({ path }) => path).filter((path) => files.includes(path));
    await commitFiles(appPath, changed, "add Nitro server layer");
  } catch (error) {
    logger.warn("Failed to commit the Nitro server layer:", error);
  }
}

async function addServerLayer(appPath: string, rollback: Rollback): Promise<ServerLayer> {
  const has = (name: string) => existsSync(join(appPath, name));
  const configName = viteConfigNames.find(has);
  if (!configName)
    throw new ViteConfigPatchError(`No vite.config.{ts,mts,cts,js,mjs,cjs} found in ${appPath}.`);
  const patchConfig = async () =>
    addNitroPlugin(configName, (await readProjectText(appPath, configName)) ?? "");
  await patchConfig();

  // First the packages: a running dev server reloads its config as soon as that changes.
  const files = await noteChangedFiles(appPath, [
    "nitro",
    "jiti",
    "vite",
    ...Object.keys(vitePlugins),
  ]);
  rollback.add(`restore the files of ${appPath}`, () => files.putBack());
  const packages = [...nitroPackages];
  if (tooOldVite.test(await findViteVersion(appPath))) {
    packages.push("vite@^7");
    const manifest = (await readProjectText(appPath, "package.json")) ?? "";
    for (const [name, range] of Object.entries(vitePlugins))
      if (manifest.includes(`"${name}"`)) packages.push(`${name}@${range}`);
  }
  const { warningMessages } = await executeAddDependency({ packages, appPath });

  const rules = await readRulesWithServerLayer(appPath);
  if (rules !== null) await files.write("AI_RULES.md", rules);
  const read = async (name: string) =>
    (await readProjectText(appPath, name).catch(() => null)) ?? "";
  const hosting = parseJson(await read(vercelConfig));
  if (isRecord(hosting) && isDeepStrictEqual(hosting.rewrites, pageRewrites)) {
    const { rewrites: _, ...others } = hosting;
    const isEmpty = Object.keys(others).length === 0;
    await files.write(vercelConfig, isEmpty ? null : `${JSON.stringify(others, null, 2)}\n`);
  }
  const created = await mkdir(join(appPath, "server/routes/api"), { recursive: true });
  if (created)
    rollback.add(`remove ${created}`, () =>
      removeProjectEntry(appPath, relative(appPath, created)),
    );
  await files.write("server/routes/api/.gitkeep", "");
  // So that type checks cover it.
  const types = await read(typesConfig);
  if (!types.includes('"server"') && types.includes('"include": ['))
    await files.write(typesConfig, types.replace('"include": [', '"include": ["server", '));
  // With this file, the layer passes for complete.
  await files.write("nitro.config.ts", nitroConfig);
  // Read again: the install took a while, in which somebody may have changed the file.
  await files.write(configName, await patchConfig());
  return { warnings: warningMessages, files: [...files.names(), workspaceFile] };
}
