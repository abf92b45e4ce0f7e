/*
 * Binds the shared manager provider to a client built from a connection, so views below the
 * provider reach that client through a hook.
 */
import { useMemo } from "react";
import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type { RemoteMachineConnection } from "./connection.ts";
import { createManagerProvider } from "./manager-provider.tsx";
import { RemoteMachineClient } from "./remote-client.ts";

const remoteMachine = createManagerProvider<
  RemoteMachineClient,
  { connection: RemoteMachineConnection; ids?: IdSource }
>({
  name: "RemoteMachine",
  // The client is kept while both inputs stay identical; a new `connection` or `ids` object builds
  // another one.
  useOwnedManager: ({ connection, ids }) =>
    useMemo(() => new RemoteMachineClient(connection, ids), [connection, ids]),
});

/** Gives views the window's way to the host's machines. */
export const RemoteMachineProvider = remoteMachine.Provider;
export const useRemoteMachineManager = remoteMachine.useManager;
