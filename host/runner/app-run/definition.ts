import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  type AppRunIntent,
  appRunIntentContract,
  type AppRunWindowTypes,
  appRunWindowMachine,
} from "#bridge/shared/machines/app-run.ts";
import { requireApp } from "#host/machines/access.ts";
import { defineFrameworkCoveredMachine, hostHeldLifecycle } from "#host/machines/definition.ts";
import { standIn } from "#host/machines/stand-in.ts";
import { appRunOperationHost, appRunOperationRegistry } from "./operations.ts";

/** An intent with whoever waits for it. */
export type AppRunRequest = AppRunIntent & { requestId?: string; windowSessionId: string };

interface AppRunTypes extends AppRunWindowTypes {
  state: null;
  event: AppRunRequest;
  command: never;
  outcome: never;
}

const { id, remote } = appRunWindowMachine;

/** Runs the development server of each app. */
export const appRunMachine = defineFrameworkCoveredMachine<AppRunTypes>({
  ...standIn,
  id,
  host: "main",
  initialState: () => null,
  // A running command keeps reporting while other events change the state.
  commandSinkRevisionPolicy: "allow-advance",
  lifecycle: {
    ...hostHeldLifecycle,
    flushOnShutdown: true,
    settleWaiters: ({ metadata }) =>
      void appRunOperationRegistry.settleActor(metadata.actorInstanceId),
  },
  remote: {
    ...remote,
    projectSnapshot: (_state, key) => remote.unavailableSnapshot(key),
    authorizeSubscribe: ({ key }) => requireApp(key.appId),
    authorizeDispatch: ({ key }) => requireApp(key.appId),
  },
  remoteIntent: {
    ...appRunIntentContract,
    keyIntentRelationship: {
      kind: "validate",
      validate: ({ appId }, intent) =>
        intent.type !== "STOP_REQUESTED" || intent.activeInvocationRef.entityKey === appId,
    },
    refusalMap: { keyIntentMismatch: "unauthorized" },
    toInternalEvent: ({ intent, requestIdentity, sender }) => {
      if (intent.type !== "MANUAL_RELOAD" && !requestIdentity)
        throw new VelkrinStudioError("App run request identity is missing", ErrorKind.Validation);
      const { windowSessionId } = sender;
      return { ...intent, requestId: requestIdentity?.requestId, windowSessionId };
    },
  },
  remoteOperation: {
    prepare: ({ key, intent, sender, actor, requestIdentity, fingerprint }) => {
      if (!requestIdentity) return undefined;
      return {
        registry: appRunOperationRegistry,
        identity: {
          requestId: requestIdentity.requestId,
          fingerprint,
          owner: {
            hostId: appRunOperationHost,
            machineId: id,
            keyId: remote.keyToString(key),
            actorInstanceId: actor.actorInstanceId,
            actorRevision: actor.snapshotRevision,
            windowSessionId: sender.windowSessionId,
          },
        },
        createInvocationRef: () => ({
          kind: "app-run",
          entityKey: key.appId,
          operationId: intent.operationId,
        }),
      };
    },
    disposeWindowSession: (windowSessionId) =>
      void appRunOperationRegistry.settleWindowSession(windowSessionId),
  },
});
