/*
 * Works out which Node.js and pnpm apps run with, and what the set-up screens show about them. A
 * working custom folder wins, then the managed Node.js if the settings prefer it, then the one on
 * the system's own path. Callers wait for the search path first, then look up the managed
 * installation once and hand it down, so that the ranking and the report agree. A pretended status
 * replaces the lookup of tools, but not the facts about the managed installation.
 */
import type { NodejsStatus } from "#bridge/contracts/system.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { ensureManagedPnpmInBackground } from "../pnpm/managed-pnpm.ts";
import { findPnpm } from "../pnpm/probes.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { runShellCommand } from "../processes/run-shell-command.ts";
import { nodeInstallerUrl, pickNodeArchive } from "./archives.ts";
import {
  findNodeIn,
  type FoundNode,
  managedNodeBinFolder,
  managedNodeVersion,
} from "./installation.ts";
import { searchPathReady, systemEnvironment } from "./search-path.ts";

const log = createLogger("node_handlers");

const oldestSystemNode = "20.0.0";

type NodeInUse = Pick<NodejsStatus, "nodeVersion" | "source" | "nodePath" | "systemNodeTooOld">;

const noNode: NodeInUse = {
  nodeVersion: null,
  source: null,
  nodePath: null,
  systemNodeTooOld: false,
};

/** Which Node.js and pnpm apps run with. Begins to install pnpm when there is no good one. */
export async function getNodejsStatus(): Promise<NodejsStatus> {
  await searchPathReady();
  const managed = await findNodeIn(managedNodeBinFolder());
  const tools = pretendedTools(managed) ?? (await findTools(managed));
  return {
    ...tools,
    nodeDownloadUrl: nodeInstallerUrl(),
    managedNodeInstalled: managed !== null,
    managedNodeVersion: managed?.version ?? null,
    managedNodeSupported: pickNodeArchive() !== null,
  };
}

/**
 * Goes straight to the ranking, so a pretended status has no effect here and no pnpm install is
 * begun.
 */
export async function getNodePath(): Promise<string | null> {
  await searchPathReady();
  return (await findNodeInUse(await findNodeIn(managedNodeBinFolder()))).nodePath;
}

async function findTools(managed: FoundNode | null) {
  const [node, pnpm] = await Promise.all([findNodeInUse(managed), findPnpm()]);
  // Without a usable Node.js, pnpm is reported as missing whatever the probe found, and no install
  // of it is begun.
  if (!node.nodeVersion) return { ...node, pnpmVersion: null };
  if (pnpm.minimumReleaseAgeSupported)
    log.info(`Using existing pnpm ${pnpm.version}; no managed install needed.`);
  else ensureManagedPnpmInBackground(pnpm.version);
  return { ...node, pnpmVersion: pnpm.version ?? null };
}

async function findNodeInUse(managed: FoundNode | null): Promise<NodeInUse> {
  const { customNodePath, nodeRuntimePreference } = readSettings();
  const custom = await findNodeIn(customNodePath);
  if (custom) return inUse(custom, "custom");
  if (customNodePath)
    log.warn("Configured custom Node.js path is not usable; ignoring it for status resolution.");
  const system = await findSystemNode();
  // The system is asked even when the managed one wins, because its `systemNodeTooOld` is passed
  // on with the result.
  if (nodeRuntimePreference !== "managed" || !managed) return system;
  return { ...inUse(managed, "managed"), systemNodeTooOld: system.systemNodeTooOld };
}

function inUse({ version, executable }: FoundNode, source: NodeInUse["source"]): NodeInUse {
  return { ...noNode, nodeVersion: version, nodePath: executable, source };
}

async function findSystemNode(): Promise<NodeInUse> {
  // Leaves out the folder that a refresh put first; otherwise the managed or custom Node.js would
  // be found here and reported as the system's.
  const env = systemEnvironment();
  const [version, paths] = await Promise.all([
    runShellCommand("node --version", { env }),
    runShellCommand(process.platform === "win32" ? "where node" : "command -v node", { env }),
  ]);
  // `where` prints one line for each match, ending in CRLF, and the first is the one that runs.
  // Empty output becomes null.
  const nodePath = paths?.split(/\r?\n/)[0] || null;
  if (version && isVersionAtLeast(version, oldestSystemNode))
    return { ...noNode, nodeVersion: version, source: "system", nodePath };
  // For v18.0.0 this gives the path, no version and `systemNodeTooOld: true`; when the command
  // gave no version, the flag is false.
  return { ...noNode, nodePath, systemNodeTooOld: Boolean(version) };
}

let pretendedByTest: "installed" | "missing" | undefined;

export function pretendNodejsStatus(status: typeof pretendedByTest): void {
  pretendedByTest = status;
}

/** Developers and tests can see the set-up screens whatever their machine has. */
function pretendedTools(managed: FoundNode | null) {
  const status =
    buildMode() === "development" ? process.env.VELKRIN_STUDIO_DEV_NODEJS_STATUS : pretendedByTest;
  if (status === "installed") {
    const system = { folder: "", executable: "node", version: managedNodeVersion };
    return { ...inUse(system, "system"), pnpmVersion: "9.0.0" };
  }
  // "missing" hides the system's and the custom Node.js, yet a preferred managed one still shows,
  // so an install made from the set-up screen becomes visible.
  if (status !== "missing") return null;
  const isManaged = managed && readSettings().nodeRuntimePreference === "managed";
  return { ...(isManaged ? inUse(managed, "managed") : noNode), pnpmVersion: null };
}
