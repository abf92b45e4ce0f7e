/*
 * Builds the parts of the host in the order of their dependencies, then drives them as one. Each
 * factory takes pieces of earlier results, so the order of the constants in `createSubsystems` is
 * part of the wiring. The finished list goes to `combine`, whose loops register handlers, start
 * and resume in list order and dispose in reverse. Creation order and list order are separate: the
 * first follows who needs whom, the second decides who starts before whom. The result adds a few
 * services that draw on several subsystems or modules.
 */
import type { ActivitySnapshot } from "#bridge/shared/performance-snapshot.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { createBrowserSubsystem } from "#host/agent/browser/subsystem.ts";
import { createMcpSubsystem } from "#host/agent/mcp/subsystem.ts";
import { createAgentSubsystem } from "#host/agent/subsystem.ts";
import { createAppsSubsystem } from "#host/apps/subsystem.ts";
import { createAutomationSubsystem } from "#host/automation/subsystem.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  extractCodebase,
  isCodebaseExtractionActive,
} from "#host/chat/codebase/extract-codebase.ts";
import { createChatSubsystem } from "#host/chat/subsystem.ts";
import { appTurns } from "#host/chat/turns/coordination.ts";
import { activeChatStreamCount } from "#host/chat/turns/running-streams.ts";
import { createCloudSubsystem } from "#host/cloud/subsystem.ts";
import { applicationVersion } from "#host/core/project-files.ts";
import { type CleanupStep, quitRelaunchRequest } from "#host/core/shutdown.ts";
import type { Shell } from "#host/desktop/types.ts";
import { createGitHubSubsystem } from "#host/github/subsystem.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { resolveSelectedModel } from "#host/models/catalog/selection.ts";
import { validateProviderApiKey } from "#host/models/key-validation.ts";
import { createModelsSubsystem } from "#host/models/subsystem.ts";
import { createOfficeSubsystem } from "#host/office/subsystem.ts";
import { createRelaySubsystem } from "#host/relay/subsystem.ts";
import { exclusiveWorkerSlot } from "#host/runner/processes/exclusive-worker-slot.ts";
import { getRunningAppProcessPids } from "#host/runner/servers/running-apps.ts";
import { createRunnerSubsystem } from "#host/runner/subsystem.ts";
import { createTestsSubsystem } from "#host/recorded-tests/subsystem.ts";
import { createVersionsSubsystem } from "#host/versions/subsystem.ts";
import { createCoreSubsystem } from "./core-subsystem.ts";
import { serveMachines } from "./machines.ts";

const logger = createLogger("main");

/**
 * Creates every subsystem and hands each the services of those above it. `shell` is available as
 * soon as a window can send a request.
 */
export function createSubsystems(shell: () => Shell) {
  const mcp = createMcpSubsystem({ shell });

  const versions = createVersionsSubsystem();
  // Shared by the cloud, chat, GitHub and apps subsystems. Calling through `versions.previews`
  // keeps the method's receiver, which handing over the bare method would lose.
  const returnToBranch = (appId: number) => versions.previews.returnToBranch(appId);

  const cloud = createCloudSubsystem({
    shell,
    workspaceServers: mcp.workspaceServers,
    returnToBranch,
  });

  // Has to follow the cloud, because `leaveTestBranch` is read from it right here. Moving this
  // above `cloud` would throw, as a `const` cannot be read before its line has run.
  const runner = createRunnerSubsystem({
    shell,
    reconcileNeonTestBranch: cloud.apps.leaveTestBranch,
  });

  const models = createModelsSubsystem();

  const office = createOfficeSubsystem({ shell });

  const automation = createAutomationSubsystem();

  const tests = createTestsSubsystem({ shell });

  const browser = createBrowserSubsystem({ shell });

  // Collects what four earlier subsystems offer to an agent, so tests, browser, automation and MCP
  // all have to exist by now. Chat and apps in turn read from the agent and come after it.
  const agent = createAgentSubsystem({
    turnTools: tests.turnTools,
    browserTool: browser.tool,
    tools: automation.tools,
    mcp: mcp.clients,
  });

  const chat = createChatSubsystem({ agent: agent.agentTools, returnToBranch });

  const relay = createRelaySubsystem({ shell });

  const gitHub = createGitHubSubsystem({ returnToBranch });

  const apps = createAppsSubsystem({
    shell,
    applicationVersion: () => applicationVersion,
    restart: () => {
      // Requested before `quit`, so that the wish to relaunch already stands when the shutdown
      // begins.
      quitRelaunchRequest.request({});
      shell().quit();
    },
    servers: runner.servers,
    tellRunningApp: runner.tellRunningApp,
    newFileContent: office.newFileContent,
    toolchain: runner.toolchain,
    cloud: cloud.apps,
    turns: appTurns,
    returnToBranch,
    typeChecks: agent.typeChecks,
    // The runner, chat and cloud have services of their own above, and the phones' shells belong to
    // the runner. What core, models, mcp, browser and agent keep belongs to no app.
    backgroundWork: [
      automation.backgroundWork,
      tests.backgroundWork,
      versions.previews,
      gitHub.operations,
      office.imageJobs,
    ],
    // `all` is declared further down and contains this very subsystem. The arrow function puts off
    // reading it until the call, whereas passing `all.end` itself would throw here. For the same
    // reason nothing may call `endEverything` while the subsystems are still being created.
    endEverything: () => all.end(),
  });

  const core = createCoreSubsystem({
    shell,
    validateProviderApiKey,
    tessorinBridge: browser.tessorinBridge,
    debug: {
      pnpmEnv: runner.toolchain.managedPnpmEnv,
      runningApps: getRunningAppProcessPids,
      resolveSelectedModel,
      extractCodebase: async (appPath, chatContext) =>
        // As much as the largest models read. The window could not take all data of some projects.
        (await extractCodebase({ appPath, chatContext, room: 4_000_000 })).formattedOutput,
    },
  });

  // The order here is the order of starting: core is first to start and last to be disposed, relay
  // the reverse. Core was created last because it needs the browser and the runner, which does not
  // matter here. A subsystem left out of this list would exist, but get no handlers, start or
  // disposal from `combine`.
  const all = combine([
    core,
    apps,
    runner,
    models,
    cloud,
    office,
    chat,
    agent,
    mcp,
    browser,
    tests,
    versions,
    gitHub,
    automation,
    relay,
  ]);
  // The login by deep link is joined to the cloud's account links here, since neither the cloud
  // nor the relay is handed the other. `activity` is a function, so its numbers are those of the
  // moment of the call.
  return {
    ...all,
    accountLinks: { ...cloud.accountLinks, completeDeepLinkLogin: relay.completeDeepLinkLogin },
    /** What the host is busy with, for the performance monitor. */
    activity: (): ActivitySnapshot => ({
      activeStreams: activeChatStreamCount(),
      runningApps: runner.servers.runningAppIds().length,
      extractCodebase: isCodebaseExtractionActive(),
      tsUtilityProcess: exclusiveWorkerSlot.activeOperationKind(),
    }),
    background: relay.background,
  };
}

/** A subsystem that fails to start or to end keeps none of the others from it. */
function combine(subsystems: readonly Subsystem[]) {
  // Subsystems without machines or clean-up steps add nothing. Both lists are gathered once, at
  // this point, so an entry that a subsystem adds to its own list later is not seen.
  const machines = subsystems.flatMap((subsystem) => subsystem.machines ?? []);
  const cleanupSteps: readonly CleanupStep[] = [
    ...subsystems.flatMap((subsystem) => subsystem.cleanupSteps ?? []),
    { name: "remote-machine-host", run: () => mainActorHost.dispose() },
  ];
  // Goes backwards, so that a subsystem ends before those that started ahead of it. `toReversed`
  // makes a copy; `reverse` would turn the shared list around for the other loops too. Nothing is
  // awaited here, unlike the clean-up steps in `end`.
  const dispose = () => {
    for (const subsystem of subsystems.toReversed()) {
      try {
        subsystem.dispose?.();
      } catch (error) {
        logger.error("A subsystem failed to end:", error);
      }
    }
  };
  return {
    machines,
    // Errors are not caught here, unlike in `start`: a failure reaches the caller, and the
    // subsystems further down the list stay without handlers.
    registerHandlers(): void {
      serveMachines(machines);
      for (const subsystem of subsystems) subsystem.registerHandlers?.();
    },
    // Waits for each subsystem before it starts the next, so a later one can count on the earlier
    // ones having finished or failed. If the runner rejects, for example, that is logged and
    // models start next.
    async start(settings: UserSettings): Promise<void> {
      for (const subsystem of subsystems) {
        try {
          await subsystem.start?.(settings);
        } catch (error) {
          logger.error("A subsystem failed to start:", error);
        }
      }
    },
    resumeWork(): void {
      for (const subsystem of subsystems) {
        try {
          subsystem.resumeWork?.();
        } catch (error) {
          logger.error("A subsystem failed to go on with its work:", error);
        }
      }
    },
    cleanupSteps,
    dispose,
    /** As at a quit, for a host that goes on without any data until it is started again. */
    async end(): Promise<void> {
      // The `async` wrapper turns an error that `run` throws at once into a rejection. Without it,
      // such an error would leave `map` early, and the steps after it would never begin. All steps
      // run side by side, so none may rely on another having finished.
      const ends = await Promise.allSettled(cleanupSteps.map(async ({ run }) => run()));
      for (const end of ends)
        if (end.status === "rejected") logger.error("A clean-up failed:", end.reason);
      // Comes after every step has settled, so that the steps still find the subsystems
      // undisposed.
      dispose();
    },
  };
}
