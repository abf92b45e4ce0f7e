/*
 * Runs apps whose ports are held by somebody else and checks who has to give way. A holder is the
 * test's own process, a separate Node program, another app, or a server left behind in the app's
 * folder. Each test lets the holder listen first and starts the app only then, since a start in
 * the other order would meet no conflict. The outcome is read from what the app printed, from its
 * page or URL, and from findPortConflict, asked through the app's window.
 */
import { once } from "node:events";
import { cpSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { startProcess } from "#host/base/processes.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { startTestHost } from "#testing/host.ts";
import { freePort } from "#testing/ports.ts";
import { isAlive } from "#testing/processes.ts";
import { addRunnableApp } from "../test-support/test-run.ts";
import { getProxyFallbackPortStart } from "./ports.ts";

const host = startTestHost();

/**
 * Holds a port from within the test's process, whose own pid endListeners passes over.
 */
async function listen(port: number): Promise<void> {
  // Connections are dropped at once, so that a probe such as isInUse leaves none open to delay the
  // closing.
  const server = createServer((socket) => socket.destroy()).listen(port, "localhost");
  onTestFinished(() => void server.close());
  await once(server, "listening");
}

/**
 * Holds a port from a process of its own. It runs in the host's home and not in an app's folder,
 * so runsIn does not count it as left by the app.
 */
async function listenElsewhere(port: number): Promise<void> {
  const source = `require("node:net").createServer().listen(${port}, "localhost", () => console.log("ready"))`;
  const program = startProcess("node", ["-e", source], { cwd: host.home });
  onTestFinished(() => void program.kill());
  // The program prints only once it listens, so the first output means that the port is held.
  await once(program.stdout, "data");
}

test.each([
  ["a server", ""],
  ["a server that is started again at the next change", "|| sleep 600"],
])("%s gets another port when its own is taken", async (_what, afterwards) => {
  const other = createServer().listen(0, "0.0.0.0");
  onTestFinished(() => void other.close());
  await once(other, "listening");
  const taken = (other.address() as AddressInfo).port;
  // The shell falls back to the taken port only while PORT is unset, so a start without it
  // collides and one with it does not. With the sleep appended the command lives on after its
  // server has failed, and its exit can't serve as the sign.
  const startCommand = `node server.cjs \${PORT:-${taken}} ${afterwards}`;
  const app = addRunnableApp(host, {}, { installCommand: "true", startCommand });
  await app.start();
  await expect.poll(async () => (await app.snapshot()).url?.originalUrl).toContain(`${app.port}`);
  expect(app.printed()).toContain("The app's port is taken");
});

/** As Express does, whose callback also runs where the port is taken. Its text may be in any language. */
const serverThatSaysAnyway = (port: number, text: string) => `
  const port = process.env.PORT || ${port};
  const say = () => console.log("${text}" + port);
  const answer = (_, response) => response.setHeader("content-type", "text/html").end("<head></head>Shop");
  require("node:http").createServer(answer).listen(port, say).on("error", say);`;

/** As Vite does inside of another server. */
const serverForUpdates = `require("node:http")
  .createServer((_, response) => response.writeHead(426).end("Upgrade Required")).listen(0);`;

test.each([
  ["the same project in a terminal", "Tienda en http://localhost:", "", ""],
  ["another project, although its watcher waits on,", "Servidor en el puerto ", "", "; sleep 600"],
  ["another project, beside one for updates,", "Tienda, puerto ", serverForUpdates, ""],
])(
  "a server that only says that it listens on the port of %s gets another one",
  async (holder, text, beside, afterwards) => {
    const port = await freePort();
    const source = beside + serverThatSaysAnyway(port, text);
    const files = { "package.json": "{}", "shop.cjs": source };
    const startCommand = `node shop.cjs${afterwards}`;
    const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
    const copy = join(host.home, "elsewhere");
    cpSync(app.folder, copy, { recursive: true });
    // In the app's own folder the holder looks like a server of the same project; in the copy it
    // belongs to another one.
    const cwd = holder.startsWith("the same") ? app.folder : copy;
    const other = startProcess("node", ["server.cjs", String(port)], { cwd });
    await once(other.stdout, "data");
    await app.start();
    // Shop is the answer of shop.cjs, while the holder runs server.cjs, so this tells whose page
    // is shown.
    expect(await app.get()).toContain("Shop");
    expect(app.printed()).toContain("The app's port is taken");
  },
);

test("the page of another program on the port of an app is not shown as that app's", async () => {
  // The command sets PORT itself and so overrides one given from outside: the app can't be moved
  // to another port, and its start has to fail.
  const startCommand = "PORT=$(cat port) node shop.cjs; sleep 600";
  const files = { "shop.cjs": serverThatSaysAnyway(0, "Tienda en http://localhost:") };
  const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
  const copy = join(host.home, "another");
  cpSync(app.folder, copy, { recursive: true });
  const other = startProcess("node", ["server.cjs", String(app.port)], { cwd: copy });
  onTestFinished(() => void other.kill());
  await once(other.stdout, "data");
  await expect(app.start()).rejects.toThrow("exited before the preview became ready");
});

test.each([
  ["an app that insists on its port", ""],
  ["one whose watcher waits on", "|| sleep 600"],
])("%s ends with the name of the app that holds it", async (_what, afterwards) => {
  const first = addRunnableApp(host);
  await first.start();
  // The echoed port 1 is a decoy. The takenPort pattern wants EADDRINUSE or the word already on
  // the same line, so only the port of the failed listen is noted.
  const startCommand = `echo --port 1; node server.cjs ${first.port} ${afterwards}`;
  const second = addRunnableApp(host, {}, { installCommand: "true", startCommand });
  await expect(second.start()).rejects.toThrow("exited before the preview became ready");
  const find = () => second.window.request(appContracts.findPortConflict, { appId: second.appId });
  const { name } = loadApp(first.appId);
  expect(await find()).toEqual({ port: first.port, holder: { appId: first.appId, name } });
  await first.stop();
  // The missed port is still noted, but nothing listens there any more, so isInUse ends the search
  // with null.
  expect(await find()).toBeNull();
});

/** As tools do that end unless somebody agrees to the free port that they have found. */
const toolThatAsks = (...ports: number[]) => `
  const look = ([port, ...others]) => {
    const server = require("node:net").createServer().on("error", () => look(others));
    server.listen(port, () => server.close());
  };
  look(${JSON.stringify([...ports, 0])});`;

test.each([
  ["API", (port: number) => serverThatSaysAnyway(port, "API escuchando en el puerto ")],
  ["page", toolThatAsks],
])("an app whose %s alone misses its port runs, and names the holder", async (_part, source) => {
  const first = addRunnableApp(host);
  await first.start();
  const files = { "part.cjs": source(first.port, first.proxyPort) };
  // The part handles its failed listen and exits with 0, so the shell goes on to the real server.
  // The start succeeds although a port was missed.
  const startCommand = "node part.cjs && node server.cjs $(cat port)";
  const second = addRunnableApp(host, files, { installCommand: "true", startCommand });
  await second.start();
  const find = () => second.window.request(appContracts.findPortConflict, { appId: second.appId });
  await expect.poll(find).toMatchObject({ port: first.port, holder: { appId: first.appId } });
  await first.stop();
  expect(await find()).toBeNull();
});

test("an app that shows the address of another one names that", async () => {
  const first = addRunnableApp(host);
  await first.start();
  const previewUrl = `http://localhost:${first.port}/`;
  // This command opens no port at all. The conflict comes from the preview address alone, which
  // noteHolderOfPreview compares with the ports of running apps.
  const commands = { installCommand: "true", startCommand: "sleep 600", previewUrl };
  const second = addRunnableApp(host, {}, commands);
  await second.start();
  const conflict = second.window.request(appContracts.findPortConflict, { appId: second.appId });
  expect(await conflict).toMatchObject({ port: first.port, holder: { appId: first.appId } });
});

test("what an app has left on its port is ended, and one on the proxy's port is left alone", async () => {
  const app = addRunnableApp(host);
  const stranger = startProcess("node", ["server.cjs", String(app.port)], { cwd: app.folder });
  await once(stranger.stdout, "data");
  await listen(app.proxyPort);
  await app.start();
  // The stranger ran in the app's folder, which is how runsIn recognizes it.
  expect(isAlive(stranger.pid ?? 0)).toBe(false);
  // The first of them may be taken, too.
  const { port } = new URL((await app.snapshot()).url?.appUrl ?? "");
  // App 3 in a block of 10,000 ports per kind has its proxy at first + 10,003; with that one
  // taken, the search goes on from first + 20,000.
  expect(Number(port)).toBeGreaterThanOrEqual(getProxyFallbackPortStart());
});

test.each([
  ["the host itself", listen],
  ["another program of the user", listenElsewhere],
])("%s keeps the port of an app, which says so", async (_who, hold) => {
  const app = addRunnableApp(host);
  await hold(app.port);
  await expect(app.start()).rejects.toThrow("exited before the preview became ready");
  expect(app.printed()).toContain("EADDRINUSE");
  const conflict = app.window.request(appContracts.findPortConflict, { appId: app.appId });
  // The holder is null because findHolder looks only through the processes of running apps.
  expect(await conflict).toEqual({ port: app.port, holder: null });
});

test.each([
  ["a server", ""],
  ["a server with a log", "> log 2>&1"],
])("%s that a command has left on the port of an app makes way for it", async (_what, output) => {
  const port = await freePort();
  const commands = { installCommand: "true", startCommand: `node server.cjs ${port}` };
  const app = addRunnableApp(host, {}, commands);
  // The server goes to the background, and the sleep gives it a second to listen before the
  // command ends and leaves it behind.
  const command = `node server.cjs ${port} ${output} & sleep 1`;
  await spawnBuffered({ command, cwd: app.folder });
  await app.start();
  expect(app.printed()).toContain("A command has left a server");
});
