import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { importContracts } from "#bridge/contracts/import.ts";
import { requestTables, unkeyedRequestTables } from "#bridge/contracts/index.ts";
import { morvintContracts } from "#bridge/contracts/morvint.ts";
import { handledChannels } from "#bridge/host/handlers.ts";
import type { IpcContract } from "#bridge/shared/contract.ts";
import type { IpcEnvelope, IpcErrorRecord } from "#bridge/shared/envelope.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { escapedName, junkInputs, type KnownValues } from "./test-support/junk-inputs.ts";

// No junk may reach a real service. Before the host starts: some handlers keep the `fetch` they find.
vi.stubGlobal("fetch", async () => Response.json({ message: "Not found" }, { status: 404 }));
vi.stubEnv("MORVINT_GITHUB_GIT_URL", "http://127.0.0.1:1");
vi.stubEnv("npm_config_registry", "http://127.0.0.1:1");

const host = startTestHost();

// Settings come last: what they accept would change what the others do.
const { settings, ...otherTables } = { ...requestTables, ...unkeyedRequestTables };
const contracts = [...Object.values(otherTables), settings]
  .flatMap((table) => Object.values<IpcContract>(table))
  // When a request takes nothing, the registrar refuses all junk.
  .filter(({ input }) => input.def.type !== "void");

/** Deep enough that what leads upwards from it stays in the home, where the test looks for it. */
const workingFolder = join(host.home, "started", "from", "this", "folder");

beforeAll(() => {
  mkdirSync(workingFolder, { recursive: true });
  process.chdir(workingFolder);
  // Signed in everywhere, so that junk gets as far as it can.
  writeSettings({
    githubAccessToken: { value: "token" },
    vercelAccessToken: { value: "token" },
    neon: accountTokens(),
    supabase: { organizations: { acme: accountTokens() } },
  });
});

let current: { id: number; folder: string; known: KnownValues } | undefined;

/** The ids and paths of one app. A new app for each request would take most of the time. */
async function knownValues(): Promise<KnownValues> {
  const isIntact =
    current &&
    existsSync(join(current.folder, "README.md")) &&
    (await host.window.request(chatContracts.getChat, current.id).catch(() => false));
  if (!current || !isIntact) current = addAppWithChat();
  return current.known;
}

/** Both have the same id, so that a bare id names either. */
function addAppWithChat() {
  const commands = { installCommand: "true", startCommand: "false" };
  const id = (current?.id ?? 0) + 1_000;
  const app = host.addApp(undefined, { id, ...commands, githubOrg: "acme", githubRepo: "shop" });
  host.addChat(id, { id });
  const commit = app.git("rev-parse", "HEAD");
  const ids = "app appId appIds chatId entityKey projectId sourceAppId targetAppId".split(" ");
  const known = {
    ...Object.fromEntries(["", ...ids].map((name) => [name, id])),
    commitHash: commit,
    versionId: commit,
    oldBranchName: "main",
    filePath: "README.md",
    sourcePath: "README.md",
    organizationSlug: "acme",
    url: "https://127.0.0.1:1/acme/shop",
  };
  return { id, folder: app.folder, known };
}

/** Such an error has passed through a handler that did not expect it, and tells the user nothing. */
function isUnclear({ name = "", message, code = "" }: IpcErrorRecord): boolean {
  return (
    /^(Type|Range|Syntax|Sqlite)Error$/.test(name) ||
    /^(E[A-Z]+$|ERR_)/.test(code) ||
    /Cannot read propert|is not a function|is not iterable|constraint failed/.test(message)
  );
}

/** Looks in the folders above those that relative paths start from. */
function escapedFiles(): string[] {
  const foldersFrom = (folder: string): string[] =>
    folder === host.home ? [folder] : [folder, ...foldersFrom(dirname(folder))];
  // The apps folder itself is left out: junk that was made a name may have its folder there.
  return [workingFolder, dirname(getAppsFolder())]
    .flatMap(foldersFrom)
    .map((folder) => join(folder, escapedName))
    .filter((path) => existsSync(path));
}

test.for(contracts)("$channel answers junk clearly", async ({ channel, input }, { skip }) => {
  skip(!handledChannels().includes(channel), "This build has no handler for it.");
  const unclear: string[] = [];
  for (const { what, value } of junkInputs(input, await knownValues())) {
    const reply = (await host.window.invoke(channel, value)) as IpcEnvelope;
    if (!reply.ok && isUnclear(reply.error)) unclear.push(`${what}: ${reply.error.message}`);
  }
  expect(unclear).toEqual([]);
  expect(escapedFiles()).toEqual([]);
});

test("a folder to import and the cloud's address must be complete", async () => {
  await expect(
    host.window.request(importContracts.importApp, { path: "", appName: "Here" }),
  ).rejects.toThrow("Source folder does not exist");
  await expect(
    host.window.request(morvintContracts.startBrowserLogin, { cloudUrl: "cloud.example.com" }),
  ).rejects.toMatchObject({ kind: "validation" });
});

test.each([
  ["a NUL byte", "a\0b"],
  ["too many characters", "a".repeat(5_000)],
])("a path with %s is a validation error", async (_what, path) => {
  const appId = host.addApp().id;
  const results = await Promise.allSettled([
    host.window.request(appContracts.readAppFile, { appId, filePath: path }),
    host.window.request(appContracts.editAppFile, { appId, filePath: path, content: "" }),
    host.window.request(appContracts.createChatProject, { name: "Notes", directory: `/${path}` }),
    host.window.request(fileManagerContracts.createFolder, { appId, path }),
  ]);
  expect(results).toMatchObject(results.map(() => ({ reason: { kind: "validation" } })));
});
