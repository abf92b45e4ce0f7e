/*
 * Builds the machine for GitHub operations together with its shutdown. Both share one gate, so
 * fencing an app there reaches the operations that the machine runs through it. Calling `close`
 * fences at once, while settling and disposing wait until the caller asks for them.
 */
import { gitHubOpsActorKey } from "#bridge/shared/machines/github-ops.ts";
import { AppOperationGate } from "#host/apps/operation-gate.ts";
import type { AppServices, BackgroundWork } from "#host/apps/services.ts";
import type { MachineDefinition } from "#host/machines/definition.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { createGitHubOpsMachine } from "./definition.ts";
import type { GitHubOpsTypes } from "./state.ts";
import { GitHubOpsToastPresenter } from "./toast-presenter.ts";

/** The machine, and the way to stop it before an app is deleted or everything is reset. */
export function createGitHubBackgroundWork({
  returnToBranch,
}: Pick<AppServices, "returnToBranch">): BackgroundWork & {
  machine: MachineDefinition<GitHubOpsTypes>;
} {
  const gate = new AppOperationGate();
  const machine = createGitHubOpsMachine({
    gate,
    toasts: new GitHubOpsToastPresenter(),
    returnToBranch,
  });
  return {
    name: "github-operations",
    machine,
    close: (appId) => ({
      reopen: gate.fence(appId),
      // For "all" this gives false without waiting on the gate; for one app it gives what the gate
      // reports.
      settle: async () => appId !== "all" && gate.settle(appId),
      dispose: () =>
        appId === "all"
          ? mainActorHost.disposeMachine(machine.id)
          : mainActorHost.entityDeleted(machine.id, gitHubOpsActorKey(appId)),
    }),
  };
}
