/*
 * Tests cloud mode from the window's requests down to the HTTP traffic. The host, the sandbox
 * service, its server and the scripted model are shared by all tests, so a test looks at its own
 * app's sandbox or compares counts. Scripts on the server take over chosen requests to make them
 * fail, wait or be observed, while the rest reach the service. Work that the host does in the
 * background is awaited with expect.poll.
 */
import { rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { CloudSandboxService } from "#testing/services/cloud-sandbox.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { stopRunningApp } from "../servers/stop.ts";
import { addRunnableApp } from "../test-support/test-run.ts";
import { scheduleCloudSandboxSync } from "./sync.ts";

const cloud = new CloudSandboxService();
const server = serveForTests(cloud);
const model = scriptModel();
const host = startTestHost();

beforeAll(() => {
  const auto = { apiKey: { value: "the-key" } };
  writeSettings({
    runtimeMode2: "cloud",
    providerSettings: { auto },
    autoApproveChanges: true,
  });
});

async function startCloudApp(files: Record<string, string> = {}) {
  const app = addRunnableApp(host, { "index.html": "<head></head>Cloudy", ...files }, {});
  await app.start();
  const save = (filePath: string, content: string) =>
    app.window.request(appContracts.editAppFile, { appId: app.appId, filePath, content });
  // Read after the start, when the newest sandbox is the one just created for this app.
  return { ...app, save, sandbox: cloud.newest };
}

/** The maker's gateway has the models, too. */
const respondAsModel = (request: Request) => model.service.respond(request, "/v1/chat/completions");

/**
 * Builds a new Response for each request, since a body can be read only once.
 */
const failWith = (status: number) => () => new Response("", { status });

test("an app runs in a sandbox that holds its files, and none that don't belong there", async () => {
  // The ignore rules leave out dist, and node_modules stays out without being listed. The
  // exception is .env.local, which is uploaded although "*.local" matches it.
  const app = await startCloudApp({
    ".gitignore": "*.local\ndist\nport\nserver.cjs",
    ".env.local": "A=1",
    "dist/built.js": "",
    "src/node_modules/a.js": "",
    "src/main.ts": "",
  });
  expect([...app.sandbox.files.keys()]).toEqual([
    ".env.local",
    ".gitignore",
    "index.html",
    "src/main.ts",
  ]);
  // The script tag has to come before the page's own text; the s flag lets the match run across
  // line breaks.
  expect(await app.get()).toMatch(/<script[^>]*>.*Cloudy/s);
  // The path must end in "/sandboxes", which passes over uploads and other requests for a single
  // sandbox.
  const creation = server.requests.findLast(({ path }) => path.endsWith("/sandboxes"));
  expect(creation?.headers.authorization).toBe("Bearer the-key");
  expect(JSON.parse(creation?.body ?? "")).toMatchObject({
    startCommand: "pnpm --config.pm-on-fail=ignore run dev",
  });

  // Lines are written only once the host is listening to the log.
  await expect.poll(() => app.sandbox.isLogOpen).toBe(true);
  // One write covers four cases: a comment that prints nothing, a JSON message whose trailing
  // space must survive, plain text, and a field name cut in two. The next write completes "da" to
  // "data", so both plain lines belong to one event and are printed with a line break between
  // them.
  app.sandbox.writeLog(
    ': ping\n\ndata: {"message":"Ignored build "}\n\ndata: scripts: odd@1.0.0\nda',
  );
  app.sandbox.writeLog("ta: second line\n\n");
  await expect.poll(app.printed).toContain("Ignored build scripts: odd@1.0.0\nsecond line");

  await app.stop();
  expect(cloud.sandboxes.has(app.sandbox.id)).toBe(false);
  // Ending the log stream as part of a stop must not show up as an error.
  expect(app.output.filter(({ type }) => type === "stderr")).toEqual([]);
});

test("changes reach the sandbox together and in their last state", async () => {
  const { sandbox, appId, folder, ...app } = await startCloudApp({ "old/a.txt": "a" });
  app.write({ "new.txt": "new", "brief.txt": "" });
  // A link that leads out of the app must not have its target uploaded; below, it is expected
  // among the deleted files.
  symlinkSync("/etc/passwd", join(folder, "link"));
  scheduleCloudSandboxSync({ appId, changedPaths: ["new.txt", "brief.txt", "link"] });
  rmSync(join(folder, "brief.txt"));
  // This call names the app by its folder and the one before by its id, yet both must end up in
  // one upload. brief.txt was reported as changed first, and its later deletion wins.
  scheduleCloudSandboxSync({ appPath: folder, deletedPaths: ["brief.txt"] });
  await expect
    .poll(() => sandbox.uploads.slice(1))
    .toEqual([
      {
        replaceAll: false,
        files: [{ path: "new.txt", fieldName: "file_0" }],
        deletedFiles: ["brief.txt", "link"],
      },
    ]);

  // Only the folders are named, so the host has to work out which files inside them moved.
  const entries = [{ from: "old", to: "moved" }];
  await app.window.request(fileManagerContracts.movePaths, { appId, entries });
  await expect.poll(() => app.get("/moved/a.txt")).toBe("a");
  expect(sandbox.files.has("old/a.txt")).toBe(false);
});

test("a change during the first upload follows it", async () => {
  const app = addRunnableApp(host, { "index.html": "<head></head>", "a.txt": "old" }, {});
  server.script(/POST .*\/files/, async (request) => {
    // The request already carries the old content when the file changes, so only a second upload
    // can bring "new" to the sandbox.
    app.write({ "a.txt": "new" });
    scheduleCloudSandboxSync({ appId: app.appId, changedPaths: ["a.txt"], immediate: true });
    // The service expects the path without the prefix under which it is served.
    return cloud.respond(request, new URL(request.url).pathname.slice(cloud.path.length));
  });
  await app.start();
  await expect.poll(() => app.get("/a.txt")).toBe("new");
});

test("the end of an answer does not wait until its files are in the sandbox", async () => {
  const app = await startCloudApp();
  // This upload stays open until the answer has ended. If the end waited for it, chat.send would
  // not return and the test would time out.
  const upload = Promise.withResolvers<Response>();
  server.script(/POST .*\/files/, () => upload.promise);
  // The model is asked twice: once for the tool call and once more for the closing text.
  server.script(/POST .*\/completions/, respondAsModel, { times: 2 });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  model.reply({ tools: { write_file: { file_path: "a.txt", content: "a" } } }, "Done.");
  const end = await chat.send("Write", { requestedChatMode: "local-agent" });
  expect(end.updatedFiles).toBe(true);
  // Lets the pending request finish, so it does not hang on into the tests that follow.
  upload.resolve(new Response("", { status: 503 }));
});

test("a folder that an answer deletes leaves the sandbox", async () => {
  const { sandbox, id } = await startCloudApp({ "old/a.txt": "a" });
  server.script(/POST .*\/completions/, respondAsModel, { times: 2 });
  const chat = await TestChat.open(host.window, host.addChat(id));
  model.reply('<velkrin-studio-delete path="old"></velkrin-studio-delete>');
  await chat.send("Delete", { requestedChatMode: "build" });
  // The answer names only the folder, while the sandbox knows files by their full path.
  await expect.poll(() => sandbox.files.has("old/a.txt")).toBe(false);
});

test("a change whose upload has failed comes along with the next one", async () => {
  const app = await startCloudApp();
  const notices = () =>
    app.output.map(({ type }) => type).filter((type) => type.startsWith("sync"));
  // Set after the start, so it hits the upload of lost.txt and not the first one.
  server.script(/POST .*\/files/, failWith(503));
  await app.save("lost.txt", "found");
  await expect.poll(notices).toEqual(["sync-error"]);
  const status = await app.window.request(appContracts.getCloudSandboxStatus, { appId: app.appId });
  expect(status?.localSyncErrorMessage).toMatch(/^Cloud sandbox sync failed: .*unavailable/);

  await app.save("next.txt", "");
  // Saving next.txt must send lost.txt again as well; a single notice then reports the recovery.
  await expect.poll(notices).toEqual(["sync-error", "sync-recovered"]);
  expect(await app.get("/lost.txt")).toBe("found");
});

test("the preview follows a new token after a restart in place, and after a status that names one", async () => {
  const app = await startCloudApp();
  const { appId, sandbox, window } = app;
  await app.restart();
  // Being the same object proves that the restart kept the sandbox instead of creating another.
  expect(cloud.newest).toBe(sandbox);
  expect(await app.get()).toContain("Cloudy");

  // The token changes on the service's side alone, so the host can learn of it only from the
  // status reply that follows.
  sandbox.previewAuthToken = crypto.randomUUID();
  await window.request(appContracts.getCloudSandboxStatus, { appId });
  await expect.poll(() => app.get()).toContain("Cloudy");
  const link = await window.request(appContracts.createCloudSandboxShareLink, { appId });
  expect(link.sandboxId).toBe(sandbox.id);

  await app.restart({ recreateSandbox: true });
  // Recreating must also delete the sandbox it replaces.
  expect(cloud.sandboxes.has(sandbox.id)).toBe(false);
});

test("a restart in place finds what has changed just before", async () => {
  const app = await startCloudApp();
  let found: string | undefined;
  server.script(/POST .*\/restart/, (request) => {
    // Looks at the files at the moment the restart request arrives, which shows that the scheduled
    // sync went out before it and not after.
    found = app.sandbox.files.get("late.txt");
    return cloud.respond(request, new URL(request.url).pathname.slice(cloud.path.length));
  });
  app.write({ "late.txt": "here" });
  scheduleCloudSandboxSync({ appId: app.appId, fullSync: true });
  await app.restart();
  expect(found).toBe("here");
});

test("after a failed restart in place the log goes on", async () => {
  const app = await startCloudApp();
  server.script(/POST .*\/restart/, failWith(503));
  await expect(app.restart()).rejects.toThrow("temporarily unavailable");
  // Writes a new line at each poll, so one sent before the log is open again does no harm.
  const print = () => {
    app.sandbox.writeLog("data: still here\n\n");
    return app.printed();
  };
  await expect.poll(print).toContain("still here");
});

test("an app whose sandbox has expired gets a new one, and a stop from outside reaches its windows", async () => {
  const app = await startCloudApp();
  // Removing it from the service stands for an expiry that the host has not noticed.
  cloud.sandboxes.delete(app.sandbox.id);
  await app.restart();
  expect(await app.get()).toContain("Cloudy");
  // Called directly and not through a window, whose phase must change all the same.
  await stopRunningApp(app.appId);
  expect(await app.phase()).toBe("stopped");
});

test("a failed first upload is explained and leaves no sandbox", async () => {
  // Earlier tests leave sandboxes running, so the number is compared with the one before and not
  // with zero.
  const count = cloud.sandboxes.size;
  server.script(/POST .*\/files/, failWith(429));
  await expect(startCloudApp()).rejects.toThrow("is rate limiting cloud sandbox requests");
  expect(cloud.sandboxes.size).toBe(count);
});
