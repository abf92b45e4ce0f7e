/*
 * Defines the host's side of version preview as a machine keyed by app: it starts closed, projects
 * its state into a snapshot for windows, and decides who may subscribe and who may send intents.
 * Much of it is spread in from other definitions, and the keys written after a spread replace what
 * it brought.
 */
import {
  type VersionPreviewIntent,
  type VersionPreviewSnapshot,
  type VersionPreviewWindowTypes,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import { denial, requireApp } from "#host/machines/access.ts";
import { hostHeldLifecycle, type MachineDefinition } from "#host/machines/definition.ts";
import { standIn } from "#host/machines/stand-in.ts";

interface VersionPreviewTypes extends VersionPreviewWindowTypes {
  state: Pick<VersionPreviewSnapshot, "state" | "activeInvocationRef" | "lastSettlement">;
  event: VersionPreviewIntent;
  command: never;
  outcome: never;
}

/** Moves the repository of each app away from its branch, and back. */
export const versionPreviewMachine: MachineDefinition<VersionPreviewTypes> = {
  ...standIn,
  id: versionPreviewWindowMachine.id,
  host: "main",
  initialState: () => ({
    state: { type: "closed" },
    activeInvocationRef: null,
    lastSettlement: null,
  }),
  lifecycle: { ...hostHeldLifecycle, flushOnShutdown: true },
  remote: {
    ...versionPreviewWindowMachine.remote,
    projectSnapshot: (state, { appId }, { snapshotRevision }) => ({
      appId,
      revision: snapshotRevision,
      ...state,
    }),
    revisionPolicy: () => "reject-stale",
    authorizeSubscribe: ({ key }) => {
      // Key 0 belongs to no app. A window may subscribe with it, but every intent for it is
      // refused below.
      if (key.appId !== 0) requireApp(key.appId);
    },
    authorizeDispatch: ({ key }) => {
      if (key.appId === 0) throw denial("A real app is required for version preview");
      requireApp(key.appId);
    },
  },
};
