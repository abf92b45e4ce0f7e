import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, test } from "vitest";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { installOperation } from "#host/runner/dependencies/add-dependency.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NpmRegistry } from "#testing/services/npm-registry.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { Rollback } from "../rollback.ts";
import { commitServerLayer, setUpNitroServerLayer } from "./server-layer.ts";
import { addNitroPlugin } from "./vite-config.ts";

const server = serveForTests(
  new NpmRegistry({
    nitro: ["3.0.260903-beta"],
    jiti: ["2.0.0"],
    vite: ["5.4.1", "7.1.0"],
    "@vitejs/plugin-react": ["4.3.1", "5.1.0", "6.0.0"],
  }),
);
const host = startTestHost();

const nitroImport = 'import { nitro } from "nitro/vite";';
const config = (argument: string) => `export default defineConfig(${argument})`;
const complete = `${nitroImport}\n${config("{ plugins: [nitro()] }")}`;

test.each([
  [
    `import a from 'a'\n// Mine\n${config("() => ({ plugins: [a(), (b())] })")}`,
    `import a from 'a'\n${nitroImport}\n// Mine\n${config("() => ({ plugins: [a(), (b()), nitro()] })")}`,
  ],
  [
    config('function () { log("é"); return { "plugins": [\r\n\ta(),\r\n] } }'),
    `${nitroImport}\r\n${config('function () { log("é"); return { "plugins": [\r\n\ta(),\r\n\tnitro(),\r\n] } }')}`,
  ],
  [
    `${nitroImport}\n${config("{ plugins: [isDev && a()].filter(Boolean) }")}`,
    `${nitroImport}\n${config("{ plugins: [isDev && a(), nitro()].filter(Boolean) }")}`,
  ],
  [`${nitroImport}\n${config("{ plugins: [] }")}`, complete],
  [complete, complete],
])("the plugin comes last and the rest stays: %j", async (source, expected) => {
  expect(await addNitroPlugin("vite.config.ts", source)).toBe(expected);
});

test.each([
  ["export default {", "Failed to parse"],
  ["export default { plugins: [] }", "Could not find `export default defineConfig(...)`"],
  [config("options"), "Could not locate the config object"],
  [config("{ plugins }"), "Could not find a `plugins` array"],
  [`const nitro = 1; ${config("{ plugins: [] }")}`, "bound by local variable declaration"],
  [`import nitro from "x"; ${config("{ plugins: [] }")}`, 'bound by import from "x"'],
])("%j is refused", async (source, reason) => {
  await expect(addNitroPlugin("vite.config.ts", source)).rejects.toThrow(reason);
});

const viteApp = {
  ".gitignore": "node_modules\n",
  "package.json": "{}",
  "package-lock.json": "{}",
  "vite.config.ts": config("{ plugins: [] }"),
  "vercel.json": readFileSync(join(applicationFolder, "scaffold/vercel.json"), "utf8"),
  "tsconfig.node.json": '{ "include": ["vite.config.ts"] }',
};

test("type checks cover the new server, no rewrite hides its routes, and a commit holds it", async () => {
  server.reset();
  const app = host.addApp(viteApp);
  app.write({ "mine.ts": "" });
  await commitServerLayer(app.folder, await setUpNitroServerLayer(app.folder, new Rollback()));
  expect(app.git("status", "--porcelain")).toBe("?? mine.ts");
  const hosting = JSON.parse(readFileSync(join(app.folder, "vercel.json"), "utf8")) as object;
  expect(Object.keys(hosting)).toEqual(["headers"]);
  expect(readFileSync(join(app.folder, "tsconfig.node.json"), "utf8")).toBe(
    '{ "include": ["server", "vite.config.ts"] }',
  );
});

test("an older Vite, with which no server would start, is replaced with its plugins", async () => {
  server.reset();
  const former = { "@vitejs/plugin-react": "^4.3.1", vite: "^5.4.1" };
  const manifest = JSON.stringify({ devDependencies: former });
  const { folder } = host.addApp({ ...viteApp, "package.json": manifest });
  await setUpNitroServerLayer(folder, new Rollback());
  const { devDependencies } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  expect(devDependencies).toEqual({ "@vitejs/plugin-react": "^5.1.0", vite: "^7.1.0" });
});

test.each([
  { dependencies: { express: "5", vite: "8" } },
  { dependencies: { nitro: "3", vite: "8" }, scripts: { api: "nitro dev" } },
])("an app that has a server gets no second one: %j", async (manifest) => {
  const { folder } = host.addApp({ ...viteApp, "package.json": JSON.stringify(manifest) });
  expect(await setUpNitroServerLayer(folder, new Rollback())).toEqual({ warnings: [], files: [] });
});

test("a set-up that was cut off after its installation is completed", async () => {
  server.reset();
  const manifest = JSON.stringify({
    name: "nitro-shop",
    dependencies: { nitro: "3.0.260903-beta" },
  });
  const { folder } = host.addApp({ ...viteApp, "package.json": manifest });
  await setUpNitroServerLayer(folder, new Rollback());
  expect(readFileSync(join(folder, "vite.config.ts"), "utf8")).toBe(complete);
});

test.each([
  ["the installation", /\/npm\/jiti/, "Failed to set up Nitro server layer"],
  ["a later step", /\/neon\//, "Failed to fetch Neon organizations"],
])("when %s fails, every file is as it was", async (_, failing, message) => {
  process.env.MORVINT_NEON_API_URL = `${server.url}/neon`;
  writeSettings({ neon: accountTokens() });
  const app = host.addApp({ ...viteApp, "server/mine.ts": "" });
  server.reset();
  server.script(failing, () => new Response(null, { status: 404 }), { times: Infinity });
  const creation = host.window.request(neonContracts.createProject, { appId: app.id, name: "db" });
  await expect(creation).rejects.toThrow(message);
  expect(app.git("status", "--porcelain")).toBe("");
});

test("the packages of a new server wait for another installation", async () => {
  writeSettings({ neon: accountTokens() });
  const { id: appId } = host.addApp({ "vite.config.ts": "", "package.json": "{}" });
  const other = Promise.withResolvers<void>();
  void workInFolder(appId, installOperation, () => other.promise);
  const creation = host.window
    .request(neonContracts.createProject, { appId, name: "db" })
    .catch((error: Error) => error.message);
  expect(await Promise.race([creation, delay(300, "waits")])).toBe("waits");
  other.resolve();
  expect(await creation).toContain("Failed to set up Nitro server layer");
});
