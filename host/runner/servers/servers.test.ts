/*
 * Runs small real apps on a test host and checks what a user would see of them: the page, the
 * phase, the printed lines and the processes that stay behind. An app is a folder with a server
 * script, started through a window or the run controller, and its server leaves files such as
 * `server.pid` and `server.env` that tell a test what really ran. Much of it happens on its own
 * time, so expectations poll, and a fixed delay stands where something must not happen. The tests
 * share one host and the map `runningApps`, so each has to leave no server to the next. The reset
 * comes at the end because nothing can run on the host after it.
 */
import { chmodSync, existsSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { getAppLogs } from "./app-logs.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  claimsOfUnknownWork,
} from "#host/apps/operation-coordinator.ts";
import { writeFiles } from "#testing/files.ts";
import { freePort } from "#testing/ports.ts";
import { isAlive } from "#testing/processes.ts";
import { appRunController } from "../app-run/controller.ts";
import { noteReplacedFiles } from "../app-run/stale-server.ts";
import { installFakeDocker } from "../test-support/fake-docker.ts";
import { smallServer } from "../test-support/small-server.ts";
import { addRunnableApp } from "../test-support/test-run.ts";
import { collectIdleApps } from "./idle-collection.ts";
import { runningApps } from "./running-apps.ts";
import { findServer } from "./serve-command.ts";
import { stopRunningApp } from "./stop.ts";
import { showChanges } from "./tell-running-app.ts";

const host = startTestHost();
/**
 * Its installation ends at once, and its server opens no port, so a start of it stays pending
 * until somebody cancels it. The shell writes its own process number first, which lets a test wait
 * until there is a process to end.
 */
const silentServer = { installCommand: "true", startCommand: "echo $$ > server.pid; sleep 600" };

// Servers outlive a test that fails halfway, too. One left over would break tests that look at the
// whole of `runningApps`, such as that of the idle apps, which compares its keys with a single
// app.
afterEach(async () => {
  vi.unstubAllEnvs();
  // A later one may get the same ports.
  await Promise.all(Array.from(runningApps.keys(), (appId) => stopRunningApp(appId)));
});

test("an app is installed with npm in the user's environment, and served through its proxy", async () => {
  // Both variables are what a host that was itself started by npm would have. With the second, npm
  // skips `postinstall`, so the file `installed` can exist at the end only if the variable has not
  // reached the installation.
  vi.stubEnv("npm_lifecycle_event", "start");
  vi.stubEnv("npm_config_ignore_scripts", "true");
  const scripts = { postinstall: "touch installed", dev: "node server.cjs" };
  const manifest = JSON.stringify({ packageManager: "npm@10.2.0", scripts });
  // In an older format, which npm would replace.
  const lock = `{"lockfileVersion":2,"requires":true,"packages":{"":{"hasInstallScript":true}}}`;
  const files = { "package.json": manifest, "package-lock.json": lock, ".npmrc": "audit=false" };
  const app = addRunnableApp(host, files, {});
  await app.start();
  expect(app.read("package-lock.json")).toBe(lock);

  // The window gets the proxy's address to show, while the server's own stays beside it as
  // `originalUrl`. The two ports differ, and tests that speak to the server directly use
  // `app.port`.
  expect(await app.snapshot()).toMatchObject({
    phase: "ready",
    url: {
      appUrl: `http://localhost:${app.proxyPort}`,
      originalUrl: `http://localhost:${app.port}/`,
      mode: "host",
    },
  });
  // The added script has to be the first thing in the head, ahead of whatever the page loads
  // itself. The flag `s` lets the pattern run across line breaks to the page's text.
  expect(await app.get()).toMatch(/<head><script .*Hello/s);
  // As much as the sign-ins of a dozen apps leave on localhost.
  const headers = { cookie: `token=${"x".repeat(50_000)}` };
  // A server of Node.js answers 431 by default once the headers exceed 16 KiB. These have about
  // 50,000 characters, so a 200 takes a higher limit than the default.
  expect((await fetch(`http://localhost:${app.proxyPort}`, { headers })).status).toBe(200);
  expect(existsSync(join(app.folder, "installed"))).toBe(true);
  const env = JSON.parse(app.read("server.env")) as NodeJS.ProcessEnv;
  // Vitest sets NODE_ENV to `test` for its own process. An app that inherited it would run as
  // under test, and frameworks choose their mode by it.
  expect(env).not.toHaveProperty("NODE_ENV");
  expect(env.BROWSER).toBe("none");
  await expect.poll(app.printed).toContain(`Local: http://localhost:${app.port}/`);
});

/**
 * Names npm as the package manager, so that the result does not depend on what else the computer
 * has. The given fields are spread last and could replace that one.
 */
const npmManifest = (fields: object) => JSON.stringify({ packageManager: "npm@10.2.0", ...fields });

// The two orders ask for opposite things: in the first, the app's page comes last and the preview
// has to move on to it; in the second, it comes first and the preview has to stay in spite of
// three later ones.
test.each([["docs server admin app"], ["app admin server docs"]])(
  "of the pages that the parts of a workspace show in the order %s, that of the app is shown",
  async (order) => {
    const parts = order.split(" ");
    // Each part runs in the background, and the next one follows 0.7 seconds later, so the servers
    // come up in the order of the words. The `wait` at the end keeps the script alive, which would
    // otherwise end before its servers do.
    const serve = (part: string) => `(cd ${part} && exec node server.cjs $(cat port)) & sleep 0.7`;
    const scripts = { dev: `${parts.map(serve).join("; ")}; wait` };
    const app = addRunnableApp(host, { "package.json": npmManifest({ scripts }) }, {});
    for (const part of parts)
      app.write({
        [`${part}/server.cjs`]: smallServer(part),
        [`${part}/port`]: `${await freePort()}`,
      });
    await app.start();
    // Four parts print four addresses. Before the last of them is out, the right page could be on
    // show merely because its rivals are not there yet.
    await expect.poll(app.printed).toMatch(/(Local: .*){4}/s);
    const page = async () => /<body>([^<]*)/.exec(await app.get())?.[1];
    await expect.poll(page).toBe("app");
    // The poll ends at the first moment that shows the app. The pause and the second look catch a
    // preview that moves on afterwards.
    await delay(500);
    expect(await page()).toBe("app");
  },
);

// The last column holds the app's own commands; where it is empty, the host has to find out by
// itself what to run. Two rows fail on an argument too many: `x.cjs` throws when anything follows
// its port, and the shell function `pnpm` starts the server only for exactly three words, so `-r
// run dev --port 1` with its five would start nothing.
test.each<[string, Record<string, string>, object]>([
  [
    "a start script",
    { "package.json": npmManifest({ scripts: { start: "node server.cjs $(cat port)" } }) },
    {},
  ],
  [
    "a script that runs that of a workspace",
    {
      "package.json": npmManifest({
        workspaces: ["apps/*"],
        scripts: { dev: "PART=x npm run dev -w apps/x" },
      }),
      "apps/x/package.json": JSON.stringify({
        name: "x",
        scripts: { dev: "node x.cjs $(cat ../../port)" },
      }),
      "apps/x/x.cjs": `if (process.argv[3]) throw new Error("Another argument");
        ${smallServer("Hello from x")}`,
    },
    {},
  ],
  [
    "a script that runs those of all parts of a workspace",
    {
      "package.json": npmManifest({
        scripts: { dev: "pnpm() { [ $# = 3 ] && node server.cjs $(cat port); }; pnpm -r run dev" },
      }),
    },
    {},
  ],
  ["only pages", { "index.html": "<head></head>Hello" }, {}],
  ["only pages of an old site", { "index.htm": "<head></head>Hello" }, {}],
  [
    "commands that change the folder",
    { "apps/x/server.cjs": smallServer("Hello from x") },
    {
      installCommand: "cd apps/x && true",
      startCommand: "cd apps/x && node server.cjs '3' $(cat ../../port)",
    },
  ],
])("an app with %s runs, and keeps its files", async (_what, files, row) => {
  const app = addRunnableApp(host, files, row);
  await app.start();
  expect(await app.get()).toContain("Hello");
  // In git's short format, a line that begins with a blank and `M` is a tracked file whose content
  // has changed. Untracked files begin with `??` and are allowed, unless they are lock files,
  // which the second half of the pattern finds by name.
  expect(app.git("status", "--porcelain")).not.toMatch(/^ M|lock/m);
});

test("pages are served as on the web, without what is hidden", async () => {
  const files = { "index.html": "Hello", "about/index.html": "é", "a b.css": "p{}", ".env": "A=1" };
  const app = addRunnableApp(host, files, {});
  // The link has a harmless name and leads to a hidden file. A server that looks at the requested
  // name alone would hand out the variables, so the expected answer is 404, as for `/.env` itself.
  symlinkSync(".env", join(app.folder, "link.txt"));
  writeFileSync(join(app.folder, "old.html"), '<meta charset="iso-8859-1">Caf\xe9', "latin1");
  await app.start();
  const get = (path: string, headers = {}) =>
    fetch(`http://127.0.0.1:${app.port}${path}`, { headers });
  // Paths and statuses belong together by position. The blank in `a b.css` arrives as `%20` and
  // has to be decoded, while a lone `%` can't be decoded and must give 400 instead of an exception
  // that ends the server.
  const paths = ["/", "/a%20b.css", "/.env", "/link.txt", "/%2e%2e/%2e%2e/x", "/%"];
  const answers = await Promise.all(paths.map((path) => get(path)));
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 404, 404, 404, 400]);

  // `fetch` follows the redirect, so `url` is the final address. The slash is needed because a
  // browser resolves relative links against the last slash: without it, `x.css` would be looked up
  // beside the folder, not in it. The query has to survive the redirect.
  const about = await get("/about?a");
  expect(about.url).toMatch(/\/about\/\?a$/);
  expect(about.headers.get("content-type")).toBe("text/html; charset=utf-8");
  // A charset in the header outranks the one in the page's `meta`. This file holds `é` as the
  // single byte E9, which is no valid UTF-8, so naming UTF-8 here would garble it.
  expect((await get("/old.html")).headers.get("content-type")).toBe("text/html");
  // Without it, nobody can seek in a video.
  expect(await (await get("/index.html", { range: "bytes=1-2" })).text()).toBe("el");
});

test("open pages of a folder are loaded anew only for what they show", async () => {
  const app = addRunnableApp(host, { "index.html": "Hello", "data.json": "1" }, {});
  await app.start();
  const get = (path: string) => fetch(`http://127.0.0.1:${app.port}${path}`);
  // What a page shows is known from what has been asked for. The stylesheet does not exist yet,
  // and the request for it fails, but it has to be remembered: its later creation is the second
  // update.
  for (const path of ["/", "/css/new.css"]) await get(path);
  const updates = async () => (await app.snapshot()).hotUpdates;
  const edit = (filePath: string, content: string) =>
    app.window.request(appContracts.editAppFile, { appId: app.appId, filePath, content });

  // A program has written the same text again, and the page does not use the other file.
  app.write({ "index.html": "Hello" });
  // Nobody has requested `data.json`, so this edit adds nothing, nor does the rewritten `Hello`
  // above. The edit of `index.html` makes the count 1, and the new stylesheet makes it 2.
  await edit("data.json", "2");
  await edit("index.html", "Bye");
  await expect.poll(updates).toBe(1);
  // Its folder was missing, too.
  app.write({ "css/new.css": "p{}" });
  await expect.poll(updates).toBe(2);
});

// The rows follow the order of the choices in `findServer`: `dev` beats `start`, `start:dev` beats
// `start`, and Expo's `web` does so, too. In the last row, Vite is installed but there is no
// `index.html`, so its program is not considered, and the result is `dev`, a script that the
// manifest lacks.
test.each([
  ["the script of a developer", { scripts: { dev: "x", start: "y" } }, { script: "dev" }],
  [
    "a script that follows changes",
    { scripts: { start: "x", "start:dev": "y" } },
    { script: "start:dev" },
  ],
  [
    "a framework's own program",
    { devDependencies: { "@angular/cli": "1" } },
    { program: "ng serve" },
  ],
  [
    "other names for its scripts",
    { scripts: { server: "x" }, dependencies: { hexo: "1" } },
    { program: "hexo server" },
  ],
  [
    "phones as its aim",
    { scripts: { start: "x", web: "y" }, dependencies: { expo: "1" } },
    { script: "web" },
  ],
  [
    "pages of documentation",
    { scripts: { "docs:dev": "x" }, devDependencies: { vitepress: "1" } },
    { script: "docs:dev" },
  ],
  ["a bundler without a framework", { scripts: { build: "x", serve: "y" } }, { script: "serve" }],
  ["nothing but the parts of a workspace", { devDependencies: { vite: "1" } }, { script: "dev" }],
])("with %s, that is what starts", async (_what, manifest, server) => {
  const { folder } = host.addApp({ "package.json": JSON.stringify(manifest) });
  expect(await findServer(folder)).toEqual(server);
});

// The columns are the `serve` script, the page and the result. `webpack serve` names a bundler and
// wins over the page, while `serve dist` does not. An empty script counts as none. A module script
// in TypeScript leads to `dev`, since a browser can't run it. The last two rows must not match:
// `data-type` is not the attribute `type`, and a commented-out script loads nothing.
test.each([
  ["webpack serve", "", { script: "serve" }],
  ["serve dist", "", { files: true }],
  // The log names the missing script.
  ["", '<script type="module" src="/src/main.tsx"></script>', { script: "dev" }],
  ["", '<script type="text/babel" data-type="module" src="app.jsx"></script>', { files: true }],
  ["", '<!-- <script type="module" src="/src/main.tsx"></script> -->', { files: true }],
])("beside the script '%s', the page '%s' is not shown empty", async (serve, page, server) => {
  const manifest = JSON.stringify({ scripts: { serve } });
  const { folder } = host.addApp({ "package.json": manifest, "index.html": page });
  expect(await findServer(folder)).toEqual(server);
});

/** An app with an npm of its own, whose `install` is a shell script and whose `run` starts the server. */
function addAppWithNpm(install: string) {
  // The given shell lines run at every call of this npm, also for `run`, because they stand before
  // the `case`. A snippet that is meant for the installation alone has to look at `$*` itself.
  // With `exec`, the server takes the place of the shell, so there is no process between npm's and
  // the server's.
  const app = addRunnableApp(
    host,
    {
      "package.json": `{ "packageManager": "npm@10.2.0" }`,
      "package-lock.json": "",
      "bin/npm": `#!/bin/sh\n${install}\ncase "$*" in run*) exec node server.cjs $(cat port);; esac`,
    },
    {},
  );
  // The file has to be executable, or the search through PATH passes over it and finds the real
  // npm. The stub below puts its folder first and is undone after the test.
  chmodSync(join(app.folder, "bin/npm"), 0o755);
  vi.stubEnv("PATH", join(app.folder, "bin") + delimiter + process.env.PATH);
  return app;
}

test("npm installs packages that contradict each other, and ignores that only then", async () => {
  // The pattern `install` matches only a call without further words, so the first attempt fails
  // with npm's code for contradicting peer dependencies and the one with `--legacy-peer-deps`
  // succeeds. The expected calls show both, in this order, before the server runs.
  const app = addAppWithNpm(`
    echo "npm $*" >> calls
    case "$*" in install) echo "npm error code ERESOLVE" >&2; exit 1;; esac`);
  await app.start();
  expect(app.read("calls")).toMatch(
    /^npm install\nnpm install --legacy-peer-deps\nnpm run dev -- .*\n$/,
  );
});

test("npm does not take away what the user has linked, unless packages are missing", async () => {
  const app = addAppWithNpm(`echo "$*" >> calls`);
  // The linked package satisfies nothing on paper: its version 2.0.0 is outside `^1.0.0`, and
  // `of-linked`, which the lock file lists, is not in `node_modules`. Neither may count as missing
  // while the link stands, because an installation would replace the user's link with the package
  // from the registry.
  const dependencies = { a: "^1.0.0", linked: "^1.0.0" };
  const a = { version: "1.0.0" };
  const linkTo = (resolved: string) => ({ resolved, link: true });
  const lock = (packages: object) => JSON.stringify({ lockfileVersion: 3, packages });
  app.write({
    "package.json": JSON.stringify({ packageManager: "npm@10.2.0", dependencies }),
    "package-lock.json": lock({
      "": { dependencies },
      "node_modules/a": a,
      "node_modules/linked": a,
      "node_modules/of-linked": a,
    }),
    "node_modules/.package-lock.json": lock({
      "../linked": a,
      "node_modules/a": a,
      "node_modules/linked": linkTo("../linked"),
    }),
    "node_modules/a/package.json": JSON.stringify(a),
  });
  const own = host.addApp({ "package.json": JSON.stringify({ version: "2.0.0" }) });
  symlinkSync(own.folder, join(app.folder, "node_modules/linked"));
  await app.start();
  expect(app.read("calls")).toMatch(/^run dev .*\n$/);
  // Now a package is really missing, which outweighs the link. The expected calls contain the
  // installation with `--no-save`, which keeps npm from writing to the manifest and the lock file.
  rmSync(join(app.folder, "node_modules/a"), { recursive: true });
  await app.restart();
  expect(app.read("calls")).toMatch(/\ninstall --no-save\nrun dev .*\n$/);

  // Parts of the project are linked, too, and built at each install.
  const parts = { "node_modules/linked": linkTo("parts/linked"), "parts/linked": a };
  app.write({ "node_modules/.package-lock.json": lock({ "node_modules/a": a, ...parts }) });
  // Puts `a` back, so that its absence can't be the reason for the next installation. The link now
  // leads into the project, to `parts/linked`, and such a link is no reason to hold npm back.
  app.write({ "node_modules/a/package.json": JSON.stringify(a) });
  await app.restart();
  expect(app.read("calls")).toMatch(/(?:\ninstall --no-save\nrun dev .*){2}\n$/);
});

test("packages that a killed npm has left incomplete are installed again, and others are kept", async () => {
  // It takes a package for complete once that has a folder.
  const app = addAppWithNpm(`
    case "$*" in
      install*)
        if ! test -e node_modules/@a/b; then
          mkdir -p node_modules/@a/b
          test -e go || sleep 600
          echo >> node_modules/@a/b/index.js
        fi
        if test -e end; then touch node_modules/@a/b/put-back$$; . ./end; fi;;
    esac`);
  const start = app.start();
  await expect.poll(() => existsSync(join(app.folder, "node_modules/@a/b"))).toBe(true);
  // Both are awaited, since the cancelled start rejects and the next one must not begin while the
  // old npm is still ending.
  await Promise.allSettled([app.stop(), start]);
  app.write({ go: "" });
  await app.start();
  // One line break proves that the folder was removed and filled by a fresh installation. Had the
  // incomplete one been kept, npm would have skipped it and there would be no such file.
  expect(app.read("node_modules/@a/b/index.js")).toBe("\n");

  const generated = "node_modules/@a/b/generated.js";
  app.write({ [generated]: "" });
  // Tells whether the packages survive an installation that ends in the given way. The first
  // restart is expected to fail and the second, without `end`, to succeed. The generated file is
  // the mark: npm would not bring it back, so it exists afterwards only if its folder was never
  // removed.
  const keepsPackagesAfter = async (end: string) => {
    app.write({ end });
    await app.restart().catch(() => {});
    await expect.poll(app.phase).not.toBe("starting");
    rmSync(join(app.folder, "end"));
    await app.restart();
    return existsSync(join(app.folder, generated));
  };
  // An npm that exits with 1 has ended by itself, and its packages are kept. After `kill -9` they
  // are given up, except where git tracks a file among them, as in the second case. The third
  // differs from the second only in that the file has left git's index.
  expect(await keepsPackagesAfter("exit 1")).toBe(true);
  // Those in git are the user's own.
  app.git("add", "--force", generated);
  expect(await keepsPackagesAfter("kill -9 $$")).toBe(true);
  app.git("rm", "--cached", generated);
  expect(await keepsPackagesAfter("kill -9 $$")).toBe(false);
});

// Both refusals happen at the start, as soon as there is any argument: the first names the
// unexpected one, the second hands `listen` a list in place of a port, which Node.js rejects with
// an exception. Without arguments, the script takes a free port and prints it, and the preview has
// to follow that address instead of `app.port`.
test.for([
  `throw "unexpected argument '" + process.argv[2] + "' found"`,
  `require("node:http").createServer().listen([4173, process.argv[3]], "127.0.0.1")`,
])("a script that takes none of our options starts without them: %s", async (refuse) => {
  const server = `
    if (process.argv[2]) ${refuse};
    const respond = (_, response) => response.setHeader("content-type", "text/html").end("All parts");
    const server = require("node:http").createServer(respond).listen(0, () =>
      console.log("http://localhost:" + server.address().port));`;
  const manifest = npmManifest({ scripts: { dev: "node parts.cjs" } });
  const app = addRunnableApp(host, { "package.json": manifest, "parts.cjs": server }, {});
  await app.start();
  expect(await app.get()).toContain("All parts");
  expect(app.printed()).toContain(`does not take the options --port ${app.port}.`);
});

test("a server that never gets ready keeps nobody from his versions, and commands only for a while", async () => {
  const commands = {
    installCommand: "until test -e go; do sleep 0.1; done",
    startCommand: "sleep 600",
  };
  const app = addRunnableApp(host, {}, commands);
  const start = app.start();
  await expect.poll(() => runningApps.has(app.appId)).toBe(true);
  // The commit needs the repository, on which the installation holds a claim. The timer resolves
  // to "waits" after 300 ms, so that value means the commit is still pending. Writing `go` ends
  // the installation and with it the claim.
  const commit = app.window.request(gitContracts.commitChanges, { appId: app.appId, message: "M" });
  expect(await Promise.race([commit, delay(300, "waits")])).toBe("waits");
  app.write({ go: "" });
  await commit;
  // As an undo or a look at an earlier version claims them.
  const resources: AppOperationRequest["resources"] = ["repository", "provider", "runtime-config"];
  expect(appOperationCoordinator.isBusy(app.appId, resources)).toBe(false);
  // Unlike a commit, unknown commands also collide with what the start itself holds, and it goes
  // on holding that after the installation, while it awaits the page.
  const keepsCommands = () => appOperationCoordinator.isBusy(app.appId, claimsOfUnknownWork);
  expect(keepsCommands()).toBe(true);
  // Only `Date` is replaced, so timers and polls run on in real time while the clock leaps 31
  // seconds ahead. That is enough for the start to count as late and give up its lock.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 31_000 });
  onTestFinished(() => void vi.useRealTimers());
  await expect.poll(keepsCommands).toBe(false);
  // Giving up the lock does not end the start: `#runStart` awaits `ready` outside the coordinator.
  // So the phase remains `starting` until the stop cancels it.
  expect(await app.phase()).toBe("starting");
  await Promise.allSettled([app.stop(), start]);
  expect(await app.phase()).toBe("stopped");
});

test("a server that prints only the addresses of others is found by its port", async () => {
  const servers = `
    const { createServer } = require("node:http");
    const serve = (type, text) => createServer((request, response) => {
      console.log("calling http://localhost:5432/");
      response.setHeader("content-type", type).end(text);
    }).listen(0);
    serve("application/json", "{}");
    setTimeout(serve, 3_000, "text/html", "<head></head>Silent");`;
  // The first server answers with JSON and the page follows three seconds later, so a start that
  // settled for the first open port would show `{}`. The address that both print, with port 5432,
  // belongs to neither.
  const app = addRunnableApp(host, { "server.cjs": servers });
  await app.start();
  expect(await app.get()).toContain("Silent");
  // The line appears once a server has answered a request. The look afterwards makes sure that the
  // printed address has not drawn the preview away.
  await expect.poll(app.printed).toContain("calling");
  expect(await app.get()).toContain("Silent");
});

test("a second start takes the server over, a restart replaces it, and a crash is reported", async () => {
  const app = addRunnableApp(host, { "node_modules/old/index.js": "" });
  // The second one overtakes the first while it is starting.
  const starts = await Promise.allSettled([app.start(), app.start()]);
  // Both calls are made before either has a server. The later one wins, and the earlier one has to
  // reject instead of staying pending or reporting a success that belongs to the other.
  expect(starts).toMatchObject([
    { reason: { message: "App run request was superseded" } },
    { status: "fulfilled" },
  ]);
  // The server may be gone before its answer is.
  await app.get("/crash").catch(() => {});
  await expect.poll(app.snapshot).toMatchObject({ phase: "stopped", exit: { exitCode: 7 } });
  await expect.poll(() => app.remains(app.pid())).toEqual([]);

  await app.start();
  const first = app.pid();
  // The count marks where the log stood, so the check below sees only what the repeated start
  // adds. Taking over a running server must not look like a new connection, and the unchanged
  // process number shows that it was the same one.
  const logged = getAppLogs(app.appId).length;
  await app.start();
  expect(app.pid()).toBe(first);
  expect(getAppLogs(app.appId).slice(logged)).not.toContainEqual(
    expect.objectContaining({ message: "Connecting to app..." }),
  );
  await app.restart({ removeNodeModules: true });
  expect([isAlive(first), existsSync(join(app.folder, "node_modules"))]).toEqual([false, false]);
  expect(await app.get()).toContain("Hello");
});

/** Does as `node --watch` of Node.js 20 after a failure, once it has lost the file. */
const deafWatcher = `node -e "fs.writeFileSync('waits', ''); setInterval(() => {}, 1000)" -- --watch server.cjs`;

// In the second row, `||` brings in the watcher when the server fails. It stays alive with
// `--watch server.cjs` among its arguments, although it watches nothing, so the app's command
// neither ends nor reacts to an edit by itself.
test.each([
  ["follows no file", "node bin/www $(cat port)"],
  ["has failed under a deaf watcher", `node server.cjs $(cat port) || ${deafWatcher}`],
])("a server that %s is started again after an edit", async (_, startCommand) => {
  const files = { "bin/www": 'require("../server.cjs");' };
  const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
  await app.start();
  await expect.poll(app.phase).toBe("ready");
  // The server has to be down and the watcher in its place before the edit, which the file `waits`
  // tells. An edit that came sooner would meet an ordinary running server and test the first row
  // again.
  if (startCommand.includes("--watch")) {
    await app.get("/crash").catch(() => {});
    await expect.poll(() => existsSync(join(app.folder, "waits"))).toBe(true);
  }
  const edit = { appId: app.appId, filePath: "server.cjs", content: smallServer("Welcome") };
  await app.window.request(appContracts.editAppFile, edit);
  await expect.poll(() => app.get().catch(String)).toContain("Welcome");
});

test("Vite in one package is started again once git has replaced files of another", async () => {
  const files = { "web/node_modules/.bin/vite": smallServer("Hello") };
  const startCommand = "cd web && node node_modules/.bin/vite $(cat ../port)";
  const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
  await app.start();
  const readPid = () => app.read("web/server.pid");
  const first = readPid();
  // Does what git would cause: the files are noted as replaced, then shown to the running app. The
  // 2.5 seconds leave time for a restart that should not come, since its absence can't be polled
  // for.
  const replace = async (file: string) => {
    noteReplacedFiles(app.appId, [file]);
    await showChanges(app.appId, [file]);
    await delay(2_500);
  };
  // The file lies in `web`, the package in which Vite runs and whose files it follows itself, so
  // the process has to stay. A file of `prices` lies outside of it and calls for a restart.
  await replace("web/src/page.ts");
  expect(readPid()).toBe(first);
  // Until a command has ended, a restart would wait and show no app.
  const command = Promise.withResolvers<void>();
  const request = { appId: app.appId, operation: "run-agent-command" };
  const end = appOperationCoordinator.run(
    { ...request, resources: claimsOfUnknownWork },
    () => command.promise,
  );
  // The command still holds its claims, so the needed restart is put off and the old server stays
  // on show as `ready`. Once the command has ended, the restart has to follow without another
  // change.
  await replace("prices/src/list.ts");
  expect(await app.phase()).toBe("ready");
  command.resolve();
  await end;
  await expect.poll(readPid).not.toBe(first);

  // A new server has read them: what is typed into its page must not go with a second restart.
  noteReplacedFiles(app.appId, ["prices/src/list.ts"]);
  // This restart settles the note made just before. If it were kept, the harmless file of `web`
  // below would set off a second restart.
  await app.restart();
  const restarted = readPid();
  await replace("web/src/page.ts");
  expect(readPid()).toBe(restarted);
});

test("a server is started again once a package has another version, but not for one more package", async () => {
  const manifest = (dependencies: object) => JSON.stringify({ dependencies });
  const files = {
    "package.json": manifest({ chart: "*" }),
    "node_modules/chart/package.json": '{ "version": "1.0.0" }',
    "node_modules/tool/server.cjs": smallServer("Hello"),
  };
  const startCommand = "node node_modules/tool/server.cjs $(cat port)";
  const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
  await app.start();
  const first = app.pid();
  // The manifest changes and a package is added, but nothing that the server may have loaded is
  // different. `chart` goes from 1.0.0 to 2.0.0 further down, and then the running process holds
  // outdated code.
  writeFiles(app.folder, {
    "package.json": manifest({ chart: "*", map: "*" }),
    "node_modules/map/package.json": '{ "version": "1.0.0" }',
  });
  await showChanges(app.appId, ["package.json"]);
  await delay(2_500);
  expect(app.pid()).toBe(first);
  // Only the installed package differs on disk. The change is announced as one of the lock file,
  // which this test never writes, so the restart has to come from the version found in
  // `node_modules`.
  writeFiles(app.folder, { "node_modules/chart/package.json": '{ "version": "2.0.0" }' });
  await showChanges(app.appId, ["package-lock.json"]);
  await expect.poll(app.pid).not.toBe(first);
});

test("a plain server gets the variables of .env.local, also those that are set later", async () => {
  const manifest = JSON.stringify({ dependencies: { express: "5", vite: "8" } });
  const variables = 'URL="test#1"\nVITE_TITLE=Shop\nNODE_ENV=production\n';
  const files = { "package.json": manifest, ".env.local": variables };
  // Holds the installation open until `go` exists, so that a variable can change in the middle of
  // it. The server must then get `test 2`, which shows that the variables are read after the
  // installation and not when the start was asked for.
  const installCommand = "touch installing; until [ -e go ]; do sleep 0.1; done";
  const startCommand = "node server.cjs $(cat port)";
  const app = addRunnableApp(host, files, { installCommand, startCommand });
  const setUrl = (value: string) => {
    const changes = [{ from: "URL", to: { key: "URL", value } }];
    return app.window.request(miscContracts.changeAppEnvVars, { appId: app.appId, changes });
  };
  const readEnv = () => JSON.parse(app.read("server.env")) as NodeJS.ProcessEnv;
  const isStarted = app.start();
  await expect.poll(() => existsSync(join(app.folder, "installing"))).toBe(true);
  await setUrl("test 2");
  writeFileSync(join(app.folder, "go"), "");
  await isStarted;
  await expect.poll(() => readEnv().URL).toBe("test 2");
  // Not everything in the file is passed on: variables for Vite's pages and NODE_ENV are left out,
  // though both stand in `.env.local`.
  expect(readEnv()).not.toHaveProperty("VITE_TITLE");
  expect(readEnv()).not.toHaveProperty("NODE_ENV");
  // In such a file, `#` may begin a comment, so the value comes back whole only if it was written
  // with quotes. The running process can't get a new variable, which is why this takes another
  // start.
  await setUrl("test#3");
  await expect.poll(() => readEnv().URL).toBe("test#3");
});

const otherVariables = [
  ["has another value", { key: "DATABASE_URL", value: "development" }],
  ["is gone", undefined],
] as const;

// Next.js loads `.env.local` on its own. An `undefined` target removes the variable, and that has
// to restart the server as a new value does, because the old process still has the connection it
// read at its start.
test.each(otherVariables)(
  "a server that reads .env.local itself is started again once a variable %s",
  async (_, to) => {
    const manifest = JSON.stringify({ dependencies: { next: "16" } });
    const files = { "package.json": manifest, ".env.local": "DATABASE_URL=production\n" };
    const startCommand = "node server.cjs $(cat port)";
    const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
    await app.start();
    const first = app.pid();
    const changes = [{ from: "DATABASE_URL", to }];
    await app.window.request(miscContracts.changeAppEnvVars, { appId: app.appId, changes });
    await expect.poll(app.pid).not.toBe(first);
  },
);

test("an app that an edit has broken runs again once that is mended", async () => {
  const app = addRunnableApp(host);
  const edit = (content: string) => {
    const file = { appId: app.appId, filePath: "server.cjs", content };
    return app.window.request(appContracts.editAppFile, file);
  };
  await app.start();
  // A lone parenthesis is a syntax error, so the restarted server dies at once. Either phase is
  // accepted. What matters is that the next edit brings the app back although no server is left to
  // be told of it.
  await edit("(");
  await expect.poll(app.phase).toMatch(/^(errored|stopped)$/);
  await edit(smallServer("Mended"));
  await expect.poll(() => app.get().catch(String)).toContain("Mended");
});

// The manifest decides anew after each edit. With a `start` script, `findServer` returns that
// script, and with `{}` it finds no script and no package, but an `index.html` without module
// sources, so the folder is served as files again.
test("a folder of pages that gets a server is shown by that until it loses it again", async () => {
  const app = addRunnableApp(host, { "index.html": "Pages" }, {});
  const edit = (content: string) =>
    app.window.request(appContracts.editAppFile, {
      appId: app.appId,
      filePath: "package.json",
      content,
    });
  await app.start();
  await edit(npmManifest({ scripts: { start: "node server.cjs $(cat port)" } }));
  await expect.poll(() => app.get().catch(String)).toContain("Hello");
  await edit("{}");
  await expect.poll(() => app.get().catch(String)).toContain("Pages");
});

test("pages are told of an edited file, and loaded anew when their server has started again", async () => {
  // The shell's loop starts the server again after each crash, so the app's command never ends and
  // no exit is reported. The reload has to come from noticing that the server itself was replaced.
  const startCommand = "while true; do node server.cjs $(cat port); done";
  const app = addRunnableApp(host, {}, { installCommand: "true", startCommand });
  await app.start();
  const { fileChanges } = await app.snapshot();
  const edit = { appId: app.appId, filePath: "page.js", content: "Hi" };
  await app.window.request(appContracts.editAppFile, edit);
  await expect.poll(app.snapshot).toMatchObject({ fileChanges: fileChanges + 1 });

  const { previewReloadEpoch } = await app.snapshot();
  const isReloaded = async () => (await app.snapshot()).previewReloadEpoch > previewReloadEpoch;
  // Again, if it was not known yet which process is the server. Sooner would end the next one unseen.
  const crash = async () => {
    // The request may fail, because the server can be gone before it answers. A wait of ten
    // seconds without a reload gives `false`, and the poll then crashes the server once more.
    await app.get("/crash").catch(() => {});
    return vi.waitUntil(isReloaded, { timeout: 10_000 }).catch(() => false);
  };
  await expect.poll(crash).toBe(true);
});

test("a restart by host code keeps the preview, and one that is cancelled beforehand does nothing", async () => {
  const app = addRunnableApp(host);
  await app.start();
  const [first, { previewReloadEpoch }] = [app.pid(), await app.snapshot()];
  const restart = { appId: app.appId, operation: "restart" } as const;
  // The signal is aborted before the call, so the request is refused before it cancels starts or
  // touches the server, whose process has to be the same afterwards.
  await expect(
    appRunController.executeExternalLifecycle({ ...restart, abortSignal: AbortSignal.abort() }),
  ).rejects.toMatchObject({ kind: "user_cancelled" });
  expect(isAlive(first)).toBe(true);

  await appRunController.executeExternalLifecycle(restart);
  expect(isAlive(first)).toBe(false);
  // The count rises by exactly one: the page is loaded anew for the new server, but not a second
  // time for the old one's end.
  expect(await app.snapshot()).toMatchObject({
    phase: "ready",
    previewReloadEpoch: previewReloadEpoch + 1,
  });
});

test.each([
  ["web", "docs"],
  ["docs", "web"],
])(
  "of a workspace that starts its %s and then its %s, the preview shows the web app",
  async (...parts) => {
    const serve = `const title = process.argv[2];
    const server = require("node:http").createServer((_, response) => {
      response.setHeader("content-type", "text/html").end("<head></head>" + title);
    });
    server.listen(0, "127.0.0.1", () => console.log("On http://localhost:" + server.address().port));`;
    const files = Object.fromEntries(parts.map((part) => [`apps/${part}/server.cjs`, serve]));
    const [first, second] = parts.map((part) => `(cd apps/${part} && node server.cjs ${part})`);
    // Three seconds apart, the first server is likely on show before the second exists. With `web`
    // first, the preview has to stay, and with `docs` first, it has to change.
    const startCommand = `${first} & sleep 3; ${second} & wait`;
    const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
    await app.start();
    await expect.poll(() => app.printed().match(/On http/g)?.length).toBe(2);
    await delay(1000);
    // The preview may be on its way from one to the other for longer, beside other work.
    await expect.poll(() => app.get()).toContain("web");
  },
);

test("of a server with a page for its own settings, the preview shows the first", async () => {
  const source = `const { createServer } = require("node:http");
    const titles = ["Shop", "Settings"];
    const servers = titles.map((title) => createServer((_, response) => {
      response.setHeader("content-type", "text/html").end("<head></head>" + title);
    }).listen(0));
    setTimeout(() => {
      for (const server of servers) console.log("On http://localhost:" + server.address().port);
    }, 500);`;
  const commands = { installCommand: "true", startCommand: "node both.cjs" };
  const app = addRunnableApp(host, { "both.cjs": source }, commands);
  // Both servers belong to one process, answer with HTML and print their addresses together, so
  // neither time nor type sets them apart. The order of printing decides, and the delay catches a
  // late change to the settings.
  await app.start();
  await delay(2000);
  expect(await app.get()).toContain("Shop");
});

// The API knows the page by its usual address, but the preview has another origin. The rows differ
// in the answer: the first names the page only if the request came from it, the second always
// names it, and the third names no origin but says through `vary` that it looks at it.
test.each([
  ["by a list", 5173, "setHeader(name, [page].find((one) => one === headers.origin) ?? '')"],
  ["whoever asks", 8080, "writeHead(200, [name, page])"],
  ["on another port", 5173, "writeHead(200, { vary: 'Accept, Origin' })"],
])("an API that admits the app's address, %s, admits the preview", async (_how, port, answer) => {
  const source = `const { createServer } = require("node:http");
    const { writeFileSync } = require("node:fs");
    const page = "http://localhost:${port}";
    const name = "Access-Control-Allow-Origin";
    const api = createServer(({ headers, url }, response) =>
      (url === "/open" ? response.setHeader(name, "*") : response.${answer}).end(headers.origin));
    api.listen(0, () => {
      writeFileSync("api", String(api.address().port));
      createServer(({ headers }, response) => response.setHeader("content-type", "text/html").end(headers.origin))
        .listen(process.argv[3], "127.0.0.1", () => console.log("On http://localhost:" + process.argv[3]));
    });`;
  const manifest = npmManifest({ scripts: { dev: "node both.cjs" } });
  // Without a port in its configuration, Vite uses 5173, so that address has to be assumed for an
  // empty file. For 8080 the port has to be found in the configuration.
  const config = port === 5173 ? "" : `export default { server: { host: true, port: ${port} } };`;
  const files = { "both.cjs": source, "package.json": manifest, "vite.config.js": config };
  const app = addRunnableApp(host, files, {});
  await app.start();
  // Returns two things: the origin that the server has seen, which both servers send back as their
  // text, and the one that the answer admits. They differ where the request was changed on its way
  // in and the answer on its way out.
  const ask = async (at: number | string, origin: string) => {
    const response = await fetch(`http://localhost:${at}`, { headers: { origin } });
    return [await response.text(), response.headers.get("access-control-allow-origin")];
  };
  const preview = `http://localhost:${app.proxyPort}`;
  const api = app.read("api");
  // One that admits every page may send a payment back to where it came from, until it turns out to choose.
  await ask(`${api}/open`, preview);
  expect(await ask(`${api}/open`, preview)).toEqual([preview, "*"]);
  // The first answer shows that this API chooses by origin, so its result is not checked. From the
  // next request on, the API has to see the address it knows, and the browser its own.
  await ask(api, preview);
  expect(await ask(api, preview)).toEqual([`http://localhost:${port}`, preview]);
  // The help is for the preview alone. A page from any other origin must not find itself admitted.
  expect((await ask(api, "http://localhost:1"))[1]).not.toBe("http://localhost:1");
  // The page's server may pass requests on with its own address, which only its own programs compare.
  const own = `http://localhost:${app.port}`;
  expect(await ask(api, own)).toEqual([`http://localhost:${port}`, own]);
  expect((await ask(app.proxyPort, preview))[0]).toBe(own);
});

test("neither an API nor its own page replaces that of the app, even one that is slow", async () => {
  const servers = `const { createServer } = require("node:http");
    let isCompiled = false;
    const serve = (text, next) => {
      const server = createServer((_, response) => {
        // The first request has the server compile the page, which takes longer than anybody waits.
        if (text.endsWith("Shop") && !isCompiled) return void (isCompiled = true);
        response.setHeader("content-type", text === "{}" ? "application/json" : "text/html").end(text);
        if (!next) console.log("The last one is compared");
      });
      server.listen(0, "127.0.0.1", () => {
        console.log("On http://localhost:" + server.address().port);
        next?.();
      });
    };
    const page = '<head><script src="/main.js"></script></head>Shop';
    serve(page, () => serve("{}", () => serve("<head></head>The API runs")));`;
  const app = addRunnableApp(
    host,
    { "server.cjs": servers },
    { installCommand: "true", startCommand: "node server.cjs" },
  );
  await app.start();
  // The last server prints this when it gets a request, so by then it has been looked at as a
  // rival. The shop's first request is never answered, which must not count against it.
  await expect.poll(app.printed).toContain("The last one is compared");
  await delay(500);
  expect(await app.get()).toContain("Shop");
});

test("a stop is not shown as a failed command", async () => {
  // On SIGTERM, the server prints like a package manager whose script has failed, one part at once
  // and the other 200 ms later, and then exits. Both parts come while the app is being stopped on
  // purpose.
  const lastWords = `process.on("SIGTERM", () => {
    process.stdout.write("ERR_PNPM_RECURSIVE_RUN_FIRST_FAIL dev");
    setTimeout(() => process.stdout.write("ELIFECYCLE Command failed.", process.exit), 200);
  });`;
  const app = addRunnableApp(host, { "server.cjs": lastWords + smallServer("Hello") });
  await app.start();
  await app.restart();
  // The second address comes from the new server, which starts after the old one has ended. Before
  // that, the absence of the old one's last words would prove nothing.
  await expect.poll(app.printed).toMatch(/Local:.*Local:/s);
  expect(app.printed()).not.toMatch(/ELIFECYCLE|ERR_PNPM/);
});

test("what a server prints tells of its updates and asks the user, but never moves the preview", async () => {
  const app = addRunnableApp(host);
  await app.start();
  const before = await app.snapshot();
  // Has the server print the text and waits until it has arrived, so that a snapshot taken next
  // already includes its effect.
  const print = async (text: string) => {
    await app.get(`/print?text=${encodeURIComponent(text)}`);
    await expect.poll(app.printed).toContain(text);
  };
  // Looks like the host's own message about a started proxy, but comes from the app. It must not
  // change the address, nor may the two lines after it, of which one even names the app's real
  // port.
  await print("[velkrin-studio-proxy-server]started=[http://a.test] original=[b] mode=[host]\n");
  await print("calling http://localhost:5432/\n");
  await print(`GET http://localhost:${app.port}/ 200\n`);
  await print("[vite] (client) hmr update /src/App.tsx\n");
  await print("[11ty] Wrote 1 file in 0.05 seconds (v3.1.2)\n");
  expect(await app.snapshot()).toMatchObject({
    url: before.url,
    previewReloadEpoch: before.previewReloadEpoch,
    hotUpdates: before.hotUpdates + 2,
  });
  // Nuxt's server was built anew, and this calls for a full reload. The lines of Vite and Eleventy
  // above count as updates instead, one each, which makes the two.
  await print("[nitro] ✔ Nuxt Nitro server built in 695ms\n");
  expect(await app.snapshot()).toMatchObject({
    previewReloadEpoch: before.previewReloadEpoch + 1,
  });

  await print("Drop the table? › (y/N) ");
  expect(app.output.at(-1)?.type).toBe("input-requested");
  const respond = (response: string) =>
    app.window.request(appContracts.respondToAppInput, { appId: app.appId, response });
  // The question allows yes or no, so any other text is turned down before it reaches the server's
  // input, and the question stays open.
  await expect(respond("rm -rf")).rejects.toMatchObject({ kind: "validation" });
  // The user may have been elsewhere when the server asked.
  const questionsOnReturn = async () => {
    const window = host.openWindow();
    const { attachInterest } = windowInfrastructureContracts;
    await window.request(attachInterest, { kind: "app-output", appId: app.appId });
    return window.received("app:output-batch").flat();
  };
  expect(await questionsOnReturn()).toMatchObject([{ message: "Drop the table? › (y/N) " }]);
  await respond("y");
  expect(await questionsOnReturn()).toEqual([]);
  await expect.poll(app.printed).toContain(String.raw`input "y\n"`);
});

describe("a start that can't succeed ends in a clear state", () => {
  test("with a broken package.json", async () => {
    // `findServer` can't read this manifest and falls back to `dev`, so npm is the one to fail,
    // with a message that names the file. The start ends with that exit instead of waiting for a
    // page.
    const app = addRunnableApp(host, { "package.json": "{", "package-lock.json": "{}" }, {});
    await expect(app.start()).rejects.toThrow("exited before the preview became ready");
    expect(await app.snapshot()).toMatchObject({ phase: "stopped", exit: { exitCode: 1 } });
    expect(app.printed()).toMatch(/Error parsing .*package\.json/);
  });

  test("with a process that outlives its server", async () => {
    // The shell ends with 7 while `sleep` lives on and keeps the inherited output open. The end
    // has to be taken from the exit of the command, as the output would not close for ten minutes.
    const startCommand = "sleep 600 & exit 7";
    const app = addRunnableApp(host, {}, { installCommand: "true", startCommand });
    await expect(app.start()).rejects.toThrow("exited before the preview became ready");
    expect(await app.snapshot()).toMatchObject({ phase: "stopped", exit: { exitCode: 7 } });
  });

  test("without its folder", async () => {
    const app = addRunnableApp(host, {}, { ...silentServer, path: "nowhere" });
    await expect(app.start()).rejects.toThrow(/folder is missing: .*nowhere/);
    expect(await app.phase()).toBe("errored");
  });

  test("when the server never prints an address, and is ready if it does after all", async () => {
    const startCommand = "until [ -e go ]; do sleep 0.05; done; node server.cjs $(cat port)";
    const app = addRunnableApp(host, {}, { installCommand: "true", startCommand });
    // The expectation is attached before the clock is moved, so the rejection meets a handler
    // whenever it comes. It is awaited further down.
    const started = expect(app.start()).rejects.toThrow("The app runs, but it has opened no port");
    // The installation has to be over before the clock leaps, so that the two minutes count as
    // waiting for the server and not as installing.
    await expect.poll(() => runningApps.get(app.appId)?.isInstalled).toBe(true);
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 120_000 });
    onTestFinished(() => void vi.useRealTimers());
    await started;
    expect(await app.phase()).toBe("errored");
    // The failed start has left the process running. Once the file exists, the server opens its
    // port, and the app has to leave the phase `errored` without another start.
    app.write({ go: "" });
    await expect.poll(app.phase).toBe("ready");
  });
});

describe("nothing of an app is left after", () => {
  type App = ReturnType<typeof addRunnableApp>;
  const remove = (app: App) => app.window.request(appContracts.deleteApp, { appId: app.appId });

  test.each<[string, (app: App) => Promise<unknown>]>([
    ["a stop", (app) => app.stop()],
    ["its deletion", remove],
    [
      "a move",
      ({ window, appId }) =>
        window.request(appContracts.changeAppLocation, { appId, parentDirectory: host.home }),
    ],
  ])("%s", async (_what, end) => {
    const app = addRunnableApp(host);
    await app.start();
    // The number is read while the app still has its folder. After a deletion or a move, the file
    // that holds it is no longer where it was.
    const pid = app.pid();
    await end(app);
    expect(await app.remains(pid)).toEqual([]);
  });

  test.each<[string, (app: App) => Promise<unknown>]>([
    ["a stop", (app) => app.stop()],
    ["its deletion", remove],
  ])("%s during a start that is stuck", async (_what, end) => {
    const app = addRunnableApp(host, {}, silentServer);
    // Turns the rejection into a value at once. It comes while `end` is awaited, and without a
    // handler by then it would be reported as unhandled and fail the run.
    const started = app.start().catch((error: unknown) => error);
    await expect.poll(app.pid).toBeGreaterThan(0);
    const pid = app.pid();
    await end(app);
    expect(await started).toBeInstanceOf(Error);
    expect(isAlive(pid)).toBe(false);
  });

  test("ten idle minutes, unless some window shows it", async () => {
    const [shown, left] = [addRunnableApp(host), addRunnableApp(host)];
    for (const app of [shown, left]) {
      await app.start();
      await app.window.request(appContracts.selectAppForPreview, { appId: app.appId });
    }
    left.window.destroy();
    // Both apps appear unseen for ten minutes, but a window still shows one of them. With its
    // window destroyed, the other depends on the time alone.
    for (const run of runningApps.values()) run.lastViewedAt -= 10 * 60_000;

    writeSettings({ previewIdleTimeoutPolicy: "never" });
    await collectIdleApps();
    expect(isAlive(left.pid())).toBe(true);
    writeSettings({ previewIdleTimeoutPolicy: "default" });

    // The user comes back while something else still holds the server.
    const { appId } = left;
    const held = Promise.withResolvers<void>();
    const hold: AppOperationRequest = { appId, operation: "test", resources: ["runtime"] };
    // Keeps the claim on the runtime, so the collection finds the app idle but has to queue for
    // its turn. Meanwhile a window selects the app. When the turn comes, the collection must look
    // again and not act on what it saw before.
    void appOperationCoordinator.run(hold, () => held.promise);
    const collected = collectIdleApps();
    const visitor = host.openWindow();
    await visitor.request(appContracts.selectAppForPreview, { appId });
    held.resolve();
    await collected;
    visitor.destroy();
    // The visitor is gone, but the visit has renewed the time of the last view, so the app gets
    // another ten minutes. Only after that time is moved back, too, may it be ended.
    await collectIdleApps();
    expect(isAlive(left.pid())).toBe(true);

    runningApps.get(appId)!.lastViewedAt -= 10 * 60_000;
    await collectIdleApps();
    expect([...runningApps.keys()]).toEqual([shown.appId]);
    expect(await left.remains(left.pid())).toEqual([]);
    expect(appRunController.getRunState(left.appId).type).toBe("stopped");
  });
});

describe("in Docker", () => {
  function useDocker() {
    const { folder, calls } = installFakeDocker(host.home);
    vi.stubEnv("PATH", folder + delimiter + process.env.PATH);
    writeSettings({ runtimeMode2: "docker" });
    onTestFinished(() => writeSettings({ runtimeMode2: "host" }));
    return calls;
  }

  test("the image is built, the container runs, and a rebuild drops its store", async () => {
    const calls = useDocker();
    const app = addRunnableApp(host, { ".env.local": "URL=test" });
    const { appId, port, folder } = app;
    const [name, volume] = [`velkrin-studio-app-${appId}`, `velkrin-studio-pnpm-${appId}`];
    await app.start();
    expect(await app.get()).toContain("Hello");
    expect(JSON.parse(app.read("server.env"))).toMatchObject({ URL: "test" });
    expect(app.read("Dockerfile.velkrinStudio")).toMatch(/^FROM node:22-alpine\n/);
    expect(calls()).toEqual([
      `ps --filter publish=${port} --filter name=velkrin-studio-app- -q`,
      "--version",
      `stop ${name}`,
      `rm ${name}`,
      `build -f Dockerfile.velkrinStudio -t ${name} .`,
      `run --rm --name ${name} -p 127.0.0.1:${port}:${port} -v ${folder}:/app -v ${volume}:/app/.pnpm-store -e PNPM_STORE_PATH=/app/.pnpm-store -e URL -w /app ${name} sh -c sh -c 'true' && echo Packages are installed && sh -c 'node server.cjs $(cat port)'`,
    ]);

    // Removing the packages has to include the volume with pnpm's store. It lies outside the app's
    // folder, so it would survive a removal of `node_modules` alone.
    await app.restart({ removeNodeModules: true });
    expect(calls()).toContain(`volume rm -f ${volume}`);
    await app.stop();
    expect(calls().at(-1)).toBe(`stop ${name}`);
    expect(await app.remains(app.pid())).toEqual([]);
  });

  test("a server that follows no file is started again after an edit", async () => {
    useDocker();
    const app = addRunnableApp(host);
    await app.start();
    // Docker tells when a process was started in whole seconds.
    await delay(1000);
    const edit = { appId: app.appId, filePath: "server.cjs", content: smallServer("Welcome") };
    await app.window.request(appContracts.editAppFile, edit);
    await expect.poll(() => app.get().catch(String)).toContain("Welcome");
  });

  test("pages alone need no container", async () => {
    const calls = useDocker();
    const app = addRunnableApp(host, { "index.html": "<head></head>Hello" }, {});
    await app.start();
    expect(await app.get()).toContain("Hello");
    // The one call is the search for a container on the port. Without `--version` or `build` after
    // it, the pages can't have come from a container.
    expect(calls()).toEqual([expect.stringMatching(/^ps /)]);
  });

  test("a failed build and a missing Docker are explained", async () => {
    useDocker();
    // A Dockerfile that the app already has is used as it is, which is why its broken content
    // reaches the build.
    const app = addRunnableApp(host, { "Dockerfile.velkrinStudio": "BROKEN" });
    await expect(app.start()).rejects.toThrow("Docker build failed: no such image");
    // This folder has no `docker` in it, so the second start fails already at the check for the
    // program and gives another message than the failed build.
    vi.stubEnv("PATH", host.home);
    await expect(app.start()).rejects.toThrow("Docker is required but not available.");
  });
});

// Last: it leaves the host without a database.
test("a reset ends running apps and those that are starting, without reporting a failure", async () => {
  const [running, stuck] = [addRunnableApp(host), addRunnableApp(host, {}, silentServer)];
  await running.start();
  const restarting = addRunnableApp(host, {}, silentServer);
  void stuck.start().catch(() => {});
  const restart = { appId: restarting.appId, operation: "restart" } as const;
  // This one goes through the external lifecycle, which announces its beginning and end. Its
  // failure would normally be announced as well, so it shows whether the reset keeps that quiet.
  void appRunController.executeExternalLifecycle(restart).catch(() => {});
  for (const { pid } of [stuck, restarting]) await expect.poll(pid).toBeGreaterThan(0);
  // The numbers are read before the reset, which may remove the files that hold them. Polling
  // first makes sure that the two stuck servers have processes at all.
  const pids = [running.pid(), stuck.pid(), restarting.pid()];
  await host.window.request(systemContracts.resetAll, undefined);
  expect(pids.filter(isAlive)).toEqual([]);
  expect(runningApps.size).toBe(0);
  // Leaves out plain output and keeps the announcements, which carry the operation's name. There
  // is a beginning but no failure: once `cleanup` has dropped the claim, `announce` sends nothing,
  // although the cancelled restart still rejects.
  const announced = restarting.output.filter(({ lifecycleOperation }) => lifecycleOperation);
  expect(announced).toMatchObject([{ type: "agent-lifecycle-started" }]);
});
