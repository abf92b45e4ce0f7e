/*
 * Runs the flows that connect, cancel, disconnect and retry a server's OAuth sign-in. Two
 * module-level atoms hold the one server that is connecting and the last feedback, so components
 * that use the hook see the same attempt. A flow sets the id, clears the old feedback, awaits its
 * requests and clears the id again. The sign-in compares that id afterwards to tell a cancelled
 * attempt from a failed one.
 */
import { atom, useAtom, useSetAtom, useStore } from "jotai";
import type { McpServer } from "#bridge/contracts/mcp.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator, verbatim } from "#ui/base/translations/translator.ts";
import type { McpOAuthFeedback } from "./plugin.ts";
import { useMcpCallbackPort } from "./queries.ts";
import { usePluginMutations } from "./use-plugin-mutations.ts";

// A sign-in outlasts the page on which it began.
const connectingServerIdAtom = atom<number | null>(null);
/**
 * One feedback for all servers; `usePlugins` shows it only on the server whose id it carries.
 */
export const oauthFeedbackAtom = atom<McpOAuthFeedback | null>(null);

export function useMcpConnectFlows() {
  const { t } = useTranslator("settings");
  const store = useStore();
  const [connectingServerId, setConnectingServerId] = useAtom(connectingServerIdAtom);
  const setFeedback = useSetAtom(oauthFeedbackAtom);
  const { startOAuth, disconnectOAuth, updateServer } = usePluginMutations();
  const probedPort = useMcpCallbackPort();

  // Errors are logged and swallowed here, so callers can await a flow without catching.
  async function whileConnecting(serverId: number, work: () => Promise<unknown>): Promise<void> {
    setConnectingServerId(serverId);
    setFeedback(null);
    // A request that fails has shown its toast.
    await work().catch((error: unknown) => console.error("Connect flow failed", error));
    // If a flow for server 2 began while that of server 1 was pending, the id is 2 by now and must
    // stay.
    setConnectingServerId((current) => (current === serverId ? null : current));
  }

  async function signIn(
    { id: serverId, oauthCallbackPort }: McpServer,
    { isNew = false } = {},
  ): Promise<void> {
    // The probed port is sent only when none is stored, and is still undefined if the probe has
    // not answered.
    const { success, error, errorKind } = await startOAuth.mutateAsync({
      serverId,
      rendererMessageId: crypto.randomUUID(),
      // A stored port is the one that the server's client was registered with.
      callbackPort: oauthCallbackPort === null ? probedPort : undefined,
    });
    const message = error ? verbatim(error) : phrase("settings:plugins.oauthFailed");
    // Read from the store, because the `connectingServerId` of this render dates from before the
    // await.
    const wasCancelled = store.get(connectingServerIdAtom) !== serverId;
    if (success) showSuccess(t("plugins.oauthSucceeded"));
    else if (wasCancelled) return;
    else if (errorKind !== "discovery_failed") showError(message);
    else {
      setFeedback({ serverId, kind: errorKind, message });
      if (isNew) showError(t("plugins.oauthConnectionFailedServer"));
    }
  }

  async function onServerCreated(server: McpServer): Promise<void> {
    if (server.oauthEnabled) {
      showInfo(t("plugins.connectingOauth", { name: server.name }));
      await whileConnecting(server.id, () => signIn(server, { isNew: true }));
      return;
    }
    // A probe that fails counts as no answer, so only an explicit refusal shows a toast.
    const probe = await ipcClient.mcp.probeConnection(server.id).catch(() => null);
    if (probe?.status === "unauthorized") showError(t("plugins.serverConnectionFailedServer"));
  }

  return {
    connectingServerId,
    isDisconnecting: disconnectOAuth.isPending,
    onServerCreated,
    onConnect: (server: McpServer) => whileConnecting(server.id, () => signIn(server)),
    /** Whoever has closed the page in his browser would wait for minutes, with every plugin. */
    onCancel(id: number) {
      // Cleared before the disconnect, so that the pending sign-in finds another id when it ends
      // and shows no error.
      setConnectingServerId(null);
      disconnectOAuth.mutate(id);
    },
    onDisconnect: (id: number) =>
      disconnectOAuth.mutate(id, { onSuccess: () => showSuccess(t("plugins.disconnectedOauth")) }),
    // The sign-in starts only after the update has resolved, with the server that it returns.
    onEnableOAuthAndRetry: (id: number) =>
      whileConnecting(id, async () =>
        signIn(await updateServer.mutateAsync({ id, oauthEnabled: true })),
      ),
    onDisableOAuthAndRetry: (id: number) =>
      whileConnecting(id, () => updateServer.mutateAsync({ id, oauthEnabled: false })),
  };
}
