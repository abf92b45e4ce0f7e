import { useEffect, useEffectEvent, useState } from "react";
import type { TerminalOpenResult } from "#bridge/contracts/terminal.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showSuccess, showWarning } from "#ui/shell/toasts/toasts.tsx";
import { useTranslator } from "#ui/shell/translations/translator.ts";
import { connectTerminal, type TerminalExit, type TerminalSize } from "./connection.ts";

/** The host takes at most a million characters at once. */
const maxWriteLength = 500_000;

interface SessionState {
  session?: TerminalOpenResult;
  isReplayed?: boolean;
  exit?: TerminalExit | undefined;
  error?: string;
}

function statusOf({ isReplayed, exit, error }: SessionState) {
  if (error !== undefined) return "error";
  if (!isReplayed) return "connecting";
  return exit ? "exited" : "ready";
}

/** Connects to the app's shell, which starts in the size that `getSize` returns then. */
export function useTerminalSession({
  appId,
  getSize,
  onData,
}: {
  appId: number;
  getSize: () => TerminalSize;
  onData: (text: string) => void;
}) {
  const { t } = useTranslator("chat");
  const [state, setState] = useState<SessionState>({});
  const [restarts, setRestarts] = useState(0);
  const update = (change: SessionState) => setState((current) => ({ ...current, ...change }));
  const fail = (error: unknown) => update({ error: errorMessage(error) });

  const receive = useEffectEvent(onData);
  const connect = useEffectEvent(async (signal: AbortSignal) => {
    try {
      const { created, appName, evicted } = await connectTerminal(
        { appId, ...getSize() },
        {
          onOpen: (session) => setState({ session, exit: session.exited }),
          onData: receive,
          onExit: (exit) => update({ exit }),
        },
        signal,
      );
      update({ isReplayed: true });
      if (created) showSuccess(t("terminal.readyToast", { appName }));
      if (evicted) showWarning(t("terminal.evictedToast", { appName: evicted.appName }));
    } catch (error) {
      if (!signal.aborted) fail(error);
    }
  });
  useEffect(() => {
    const connection = new AbortController();
    void connect(connection.signal);
    return () => connection.abort();
  }, [appId, restarts]);

  const status = statusOf(state);
  const sessionId = state.session?.sessionId;
  const endShell = async () => {
    if (sessionId) await ipcClient.terminal.kill({ sessionId }).catch(console.warn);
  };
  return {
    ...state,
    status,
    write(text: string) {
      if (!sessionId || status !== "ready") return;
      for (const [data] of text.matchAll(new RegExp(`.{1,${maxWriteLength}}`, "gsu")))
        ipcClient.terminal.write({ sessionId, data }).catch(fail);
    },
    resize(size: TerminalSize) {
      if (sessionId) ipcClient.terminal.resize({ sessionId, ...size }).catch(() => {});
    },
    kill() {
      void endShell();
      update({ exit: { exitCode: null, signal: null } });
    },
    async restart() {
      setState({});
      await endShell();
      setRestarts((count) => count + 1);
    },
  } as const;
}
