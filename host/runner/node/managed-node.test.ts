/*
 * Drives the install, upgrade, removal and choice of Node.js through a test host, with shell
 * scripts that print a version as the programs and a local server as the download site. `publish`
 * packs such a script into an archive and describes it in the shape that `installManagedNode`
 * takes. Results are checked from two sides: `status` asks the host what it reports, and
 * `nodeOfApps` spawns `node` to see what the search path really leads to. Stubbed variables are
 * undone after each test.
 */
import { createHash } from "node:crypto";
import { chmodSync, mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { systemContracts, systemEvents } from "#bridge/contracts/system.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { hang } from "#testing/services/server.ts";
import { pickNodeArchive } from "./archives.ts";
import { installManagedNode, upgradeManagedNodeInBackground } from "./install.ts";
import { getManagedNodeRoot, getManagedNodeVersion, managedNodeVersion } from "./installation.ts";

// `getNodejsStatus` can begin a pnpm install in the background, and these tests ask for the status
// repeatedly.
process.env.VELKRIN_STUDIO_SKIP_MANAGED_PNPM_INSTALL = "true";
const server = serveForTests();
const host = startTestHost();
afterEach(() => void vi.unstubAllEnvs());

const status = () => host.window.request(systemContracts.getNodejsStatus, undefined);
const nodeOfApps = async () => (await spawnBuffered({ command: "node --version" })).stdout.trim();

/** Returns the folder of a "Node.js" that can do nothing but report a version. */
function writeNode(version: string): string {
  // The random folder holds nothing but `release`, so packing it gives an archive with one top
  // folder, which `extract` then looks into.
  const folder = join(mkdtempSync(join(host.home, "node-")), "release");
  // The script ignores its arguments, so `--version` works; an empty version prints a blank line,
  // which `findNodeIn` trims and takes for no Node.js.
  writeFiles(folder, { "bin/node": `#!/bin/sh\necho ${version}` });
  chmodSync(join(folder, "bin", "node"), 0o755);
  return folder;
}

/** Serves a release at "/mirror"; "/site" has none unless a test scripts it. */
async function publish(reportedVersion = managedNodeVersion) {
  const cwd = dirname(writeNode(reportedVersion));
  await spawnBuffered({ command: "tar -czf node.tar.gz release", cwd });
  const bytes = readFileSync(join(cwd, "node.tar.gz"));
  server.reset();
  const headers = { "content-length": String(bytes.length) };
  // A response body can be read only once, so each request gets a new one.
  server.script(/mirror/, () => new Response(bytes, { headers }), { times: Infinity });
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const urls = [`${server.url}/site`, `${server.url}/mirror`];
  // The pinned version is claimed whatever the script prints. That way `publish("")` passes the
  // checksum and fails only when the unpacked program is run.
  return { name: "node.tar.gz", sha256, version: managedNodeVersion, urls };
}

test("two windows share one install, after which apps run on it until it is removed", async () => {
  const { urls, sha256 } = await publish();
  vi.stubEnv("VELKRIN_STUDIO_TEST_MANAGED_NODE_ARCHIVE_URL", urls[1]);
  vi.stubEnv("VELKRIN_STUDIO_TEST_MANAGED_NODE_SHA256", sha256);
  // An empty file is enough for `hasExecutable`, but it can't run, so this old version counts as
  // installed without being usable.
  writeFiles(getManagedNodeRoot(), { "v22.0.0/bin/node": "" });
  const systemNode = await nodeOfApps();

  const windows = [host.window, host.openWindow()];
  // Both requests are under way before either ends, so the single download counted below proves
  // that they shared it.
  await Promise.all(
    windows.map((one) => one.request(systemContracts.installManagedNode, undefined)),
  );
  expect(server.requests).toHaveLength(1);
  for (const window of windows)
    expect(window.received(systemEvents.managedNodeInstallProgress.channel).slice(-2)).toEqual([
      { phase: "installing", percent: 99 },
      { phase: "done", percent: 100 },
    ]);
  expect(await status()).toMatchObject({ source: "managed", nodeVersion: managedNodeVersion });
  expect(await nodeOfApps()).toBe(managedNodeVersion);
  // Apps may still run on the old one.
  expect(readdirSync(getManagedNodeRoot())).toEqual(["tmp", "v22.0.0", managedNodeVersion]);
  await upgradeManagedNodeInBackground({ fetch });
  expect(readdirSync(getManagedNodeRoot())).toEqual(["tmp", managedNodeVersion]);

  await host.window.request(systemContracts.removeManagedNode, undefined);
  expect(await status()).toMatchObject({ source: "system", managedNodeInstalled: false });
  expect(await nodeOfApps()).toBe(systemNode);
});

test("an archive that is not the published one is never run; the mirror's is taken", async () => {
  const archive = await publish();
  server.script(/site/, () => new Response("tampered"), { times: 2 });
  // With the site as the only address the checksum error has to come out; with the mirror behind
  // it, the install goes on to that one.
  await expect(
    installManagedNode({ fetch }, () => {}, { ...archive, urls: archive.urls.slice(0, 1) }),
  ).rejects.toMatchObject({ category: "checksum" });
  expect(await installManagedNode({ fetch }, () => {}, archive)).toBe(managedNodeVersion);
});

test("a blocked executable and a cancelled download leave the installed version as it is", async () => {
  await installManagedNode({ fetch }, () => {}, await publish());
  const blocked = await publish("");
  await expect(installManagedNode({ fetch }, () => {}, blocked)).rejects.toMatchObject({
    category: "av-blocked",
  });

  // Also forgets the requests of the installs above, so that the poll below counts just the one
  // that hangs.
  server.reset();
  server.script(/site/, hang);
  // The rejection is turned into a value at once, because it may come while the test still waits
  // for the cancel request.
  const cancelled = installManagedNode({ fetch }, () => {}, blocked).catch(
    (error: unknown) => error,
  );
  // Cancelling has to hit a running download, so the test waits until the server has seen it.
  await expect.poll(() => server.requests).toHaveLength(1);
  await host.window.request(systemContracts.cancelManagedNodeInstall, undefined);
  expect(await cancelled).toMatchObject({ kind: "user_cancelled" });
  expect(await getManagedNodeVersion()).toBe(managedNodeVersion);
  expect(readdirSync(join(getManagedNodeRoot(), "tmp"))).toEqual([]);
});

test("a folder that the user chooses is used until they give it up", async () => {
  const systemNode = await nodeOfApps();
  const folder = writeNode("v21.0.0");
  host.desktop.chosenPaths = [folder];
  const { path } = await host.window.request(systemContracts.selectNodeFolder, undefined);
  expect(path).toBe(join(folder, "bin"));
  // The status reads the setting itself, but a spawned `node` follows the search path, which
  // changes only with a reload.
  const use = async (customNodePath: string | null) => {
    writeSettings({ customNodePath });
    await host.window.request(systemContracts.reloadEnvPath, undefined);
    return [(await status()).source, await nodeOfApps()];
  };
  expect(await use(path)).toEqual(["custom", "v21.0.0"]);
  expect(await use(null)).toEqual(["system", systemNode]);
});

test("a Node.js that the profile names later is found by a reload, and counts as none when too old", async () => {
  // Fixes the shell, since `.bash_profile` is read by bash and not by others such as zsh.
  vi.stubEnv("SHELL", "/bin/bash");
  writeFiles(host.home, { ".bash_profile": `PATH=${writeNode("v18.0.0")}/bin:$PATH` });
  await host.window.request(systemContracts.reloadEnvPath, undefined);
  expect(await status()).toMatchObject({ nodeVersion: null, source: null, systemNodeTooOld: true });
});

test("there are archives for Windows and macOS only", () => {
  expect(pickNodeArchive("win32", "ia32")?.name).toBe(`node-${managedNodeVersion}-win-x64.zip`);
  expect(pickNodeArchive("darwin", "arm64")?.urls).toHaveLength(2);
  expect(pickNodeArchive("linux", "x64")).toBeNull();
});
