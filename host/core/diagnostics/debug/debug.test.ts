import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import {
  apps,
  chats,
  closeDatabase,
  db,
  initializeDatabase,
  languageModelProviders,
  mcpServers,
  messages,
} from "../../database/index.ts";
import { writeSettings } from "../../settings/index.ts";
import { temporarySettings } from "../../settings/test-support/test-store.ts";
import { registerDebugHandlers } from "./index.ts";
import { stripInlineMedia } from "./inline-media.ts";
import { readUpdaterLogs, recordUpdaterError } from "./updater-logs.ts";

const storage = temporarySettings();
const window = new TestWindow();
let focused: Partial<ShellWindow>[] = [];
const focusedWindow = (hasPicture: boolean): Partial<ShellWindow> => ({
  isFocused: () => true,
  page: { copyPicture: async () => hasPicture } as ShellWindow["page"],
});
registerDebugHandlers({
  shell: () => ({
    browserVersion: async () => "Browser/140",
    processes: async () => [],
    windows: () => focused as ShellWindow[],
  }),
  version: "1.2.3",
  telemetryUrl: "",
  pnpmEnv: () => process.env,
  runningApps: () => [],
  resolveSelectedModel: async ({ selectedModel }) => ({ ...selectedModel, effortLevel: "low" }),
  extractCodebase: async (path, { contextPaths }) => `${path} ${contextPaths.length}`,
});

beforeAll(() => void initializeDatabase(":memory:"));
afterAll(closeDatabase);

function writeLog(lines: string[]): void {
  const file = join(storage.userData, "logs", "main.log");
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `${lines.join("\n")}\n`);
}

test("a short description tells of the last trouble only", async () => {
  const trouble = ["[2026-01-01 10:00:00.000] [error] (main) Failed", "    at start (main.ts:1)"];
  const output = [
    "[2026-01-01 11:00:00.000] [debug] (app) App 1 stdout: ",
    "[11:00:00] [error] key=1",
  ];
  writeLog(["[2026-01-01 09:00:00.000] [info] (main) Fine", ...trouble, ...output]);
  writeSettings({ telemetryConsent: "opted_out", telemetryUserId: "me" });
  // A program that a busy machine starts too late is left out.
  const describe = () => window.request(systemContracts.getSystemDebugInfo, undefined);
  await expect.poll(describe).toMatchObject({
    velkrinStudioVersion: "1.2.3",
    nodeVersion: expect.stringMatching(/^v\d+/),
    telemetryId: "me",
    logs: trouble.join("\n"),
    selectedLanguageModel: "auto:auto | customId: undefined",
  });
});

test("a chat's bundle holds what happened and none of the secrets", async () => {
  writeLog(["[2026-01-01 09:00:00.000] [debug] (main) Everything"]);
  writeSettings({
    telemetryConsent: "opted_out",
    githubAccessToken: { value: "secret-1" },
    providerSettings: { openai: { apiKey: { value: "secret-2" } }, google: {} },
  });
  const secretServer = { envJson: { KEY: "secret-3" }, headersJson: { A: "secret-4" } };
  const secretArguments = [
    "--access-token=secret-6",
    "--api-key",
    "secret-7",
    "--header",
    "Authorization: Bearer secret-8",
    "postgres://ann:secret-9@db.test:5432/shop",
    "https://mcp.test/sse?apiKey=secret-10&project=shop",
    "--port",
    "3000",
    "-p",
    "secret-13",
    "-psecret-14",
    "-profile=dev",
    "--pass",
    "secret-15",
    "MYSQL_PASS=secret-16",
    "-p",
    "@scope/server",
    "key".repeat(10_000),
  ];
  db.insert(mcpServers)
    .values([
      { name: "Docs", transport: "http", ...secretServer, url: "https://secret-11@mcp.test/" },
      {
        name: "Local",
        transport: "stdio",
        command: "env TOKEN='secret-12 b' npx",
        args: secretArguments,
      },
    ])
    .run();
  db.insert(languageModelProviders).values({ id: "own", name: "Own", api_base_url: "x" }).run();
  const app = db
    .insert(apps)
    .values({ name: "Shop", path: "/apps/shop", neonProductionAuthCookieSecret: "secret-5" })
    .returning()
    .get();
  const chat = db.insert(chats).values({ appId: app.id }).returning().get();
  db.insert(messages).values({ chatId: chat.id, role: "user", content: "Build it" }).run();

  const bundle = await window.request(miscContracts.getSessionDebugBundle, chat.id);
  expect(miscContracts.getSessionDebugBundle.output.parse(bundle)).toEqual(bundle);
  expect(JSON.stringify(bundle)).not.toContain("secret-");
  expect(bundle).toMatchObject({
    system: { telemetryId: null, shellVersion: "Browser/140" },
    settings: { effortLevel: "low", providerSetupStatus: { openai: true, google: false } },
    chat: { messages: [{ role: "user", content: "Build it" }] },
    mcpServers: [
      { url: "https://[redacted]@mcp.test/" },
      {
        command: "env TOKEN=[redacted] npx",
        args: expect.arrayContaining([
          "postgres://[redacted]@db.test:5432/shop",
          "https://mcp.test/sse?apiKey=[redacted]&project=shop",
          "3000",
          "-profile=dev",
          "@scope/server",
        ]),
      },
    ],
    codebase: "/apps/shop 0",
    logs: "[2026-01-01 09:00:00.000] [debug] (main) Everything",
  });
  await expect(window.request(miscContracts.getSessionDebugBundle, 99)).rejects.toMatchObject({
    kind: "not_found",
    message: "Chat with ID 99 not found",
  });
});

test("a codeless project sends no code", async () => {
  const project = db
    .insert(apps)
    .values({ name: "Notes", path: "", type: "chat" })
    .returning()
    .get();
  const chat = db.insert(chats).values({ appId: project.id }).returning().get();
  const { codebase } = await window.request(miscContracts.getSessionDebugBundle, chat.id);
  expect(codebase).toBe("");
});

test("the window in front is captured", async () => {
  const take = () => window.request(systemContracts.takeScreenshot, undefined);
  await expect(take()).rejects.toThrow("No focused window to capture");
  focused = [focusedWindow(true)];
  await take();
  focused = [focusedWindow(false)];
  await expect(take()).rejects.toThrow("Failed to capture screenshot");
});

test("pictures and files leave the messages of a model when they are long", () => {
  const content = (size: number) => [
    { type: "text", text: "x".repeat(300) },
    { type: "image", image: "x".repeat(size) },
    { type: "file", data: "x".repeat(size) },
  ];
  const stored = (size: number) => ({ messages: [{ role: "user", content: content(size) }] });
  expect(stripInlineMedia(stored(200))).toEqual(stored(200));
  const [text] = content(0);
  const gone = { _strippedByteLength: 201 };
  expect(stripInlineMedia(stored(201))).toEqual({
    messages: [
      {
        role: "user",
        content: [
          text,
          { type: "image", image: "[stripped]", ...gone },
          { type: "file", data: "[stripped]", ...gone },
        ],
      },
    ],
  });
  expect(stripInlineMedia(null)).toBeNull();
});

test("the updater's last error comes before the tails of the installer's logs", async () => {
  expect(await readUpdaterLogs()).toBeNull();
  const { userData } = storage;
  writeFileSync(join(userData, "Squirrel-Update.log"), `old${"x".repeat(4000)}`);
  recordUpdaterError("No network");
  const text = await readUpdaterLogs("win32", join(userData, "app-1.0.0", "Studio.exe"));
  expect(text).toMatch(/^Last updater error \(this session\):\n\[[^\]]+\] No network\n\n/);
  expect(text?.endsWith(`\n\nSquirrel-Update.log (tail):\n${"x".repeat(4000)}`)).toBe(true);
});
