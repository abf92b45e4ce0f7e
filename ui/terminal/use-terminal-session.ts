import { useEffect, useEffectEvent, useReducer, useRef, useState } from "react";
import type { TerminalOpenResult } from "#bridge/contracts/terminal.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import {
  connectTerminal,
  type TerminalExit,
  type TerminalListener,
  type TerminalSize,
} from "./connection.ts";

/** The host takes at most a million characters at once. */
const maxWriteLength = 500_000;

interface SessionState {
  session?: TerminalOpenResult;
  isReplayed?: boolean;
  exit?: TerminalExit | undefined;
  error?: string;
}

const merge = (state: SessionState, change: SessionState | "reset"): SessionState =>
  change === "reset" ? {} : { ...state, ...change };

function statusOf({ isReplayed, exit, error }: SessionState) {
  // A key that comes just after the end fails, and is no failure of the terminal.
  if (isReplayed && exit) return "exited";
  if (error !== undefined) return "error";
  return isReplayed ? "ready" : "connecting";
}

/** Connects to the shell of one app; a new shell starts in the size that `getSize` returns. */
export function useTerminalSession({
  appId,
  getSize,
  onReplay,
  onData,
}: Pick<TerminalListener, "onReplay" | "onData"> & {
  appId: number;
  getSize: () => TerminalSize;
}) {
  const { t } = useTranslator("chat");
  const [state, update] = useReducer(merge, {});
  // A new record connects anew.
  const [target, setTarget] = useState({ appId });
  const fail = (error: unknown) => update({ error: errorMessage(error) });

  const replay = useEffectEvent(onReplay);
  const receive = useEffectEvent(onData);
  const readSize = useEffectEvent(getSize);
  const announce = useEffectEvent(({ created, appName, evicted }: TerminalOpenResult) => {
    if (created) showSuccess(t("terminal.readyToast", { appName }));
    if (evicted) showWarning(t("terminal.evictedToast", { appName: evicted.appName }));
  });
  useEffect(() => {
    const connection = new AbortController();
    const listener: TerminalListener = {
      onOpen: (session) => update({ session, exit: session.exited, error: undefined }),
      onReplay: (text, size) => replay(text, size),
      onData: (text) => receive(text),
      onExit: (exit) => update({ exit }),
    };
    connectTerminal({ ...target, ...readSize() }, listener, connection.signal).then(
      (session) => {
        update({ isReplayed: true });
        announce(session);
      },
      (error: unknown) => {
        if (!connection.signal.aborted) update({ error: errorMessage(error) });
      },
    );
    return () => connection.abort();
  }, [target]);

  const status = statusOf(state);
  const sessionId = state.session?.sessionId;
  /** What was typed and not sent yet, since the shell was not there. */
  const waiting = useRef("");
  const sendWaiting = () => {
    const text = waiting.current;
    waiting.current = "";
    for (const [data] of text.matchAll(new RegExp(`.{1,${maxWriteLength}}`, "gsu")))
      if (sessionId) ipcClient.terminal.write({ sessionId, data }).catch(fail);
  };
  const sendFirst = useEffectEvent(sendWaiting);
  useEffect(() => {
    if (status === "ready") sendFirst();
  }, [status]);
  const endShell = async () => {
    if (sessionId) await ipcClient.terminal.kill({ sessionId }).catch(console.warn);
  };
  return {
    ...state,
    status,
    write(text: string) {
      if (status !== "ready" && status !== "connecting") return;
      // A key may come before the effect that sends the first ones, and must not overtake them.
      waiting.current += text;
      if (status === "ready") sendWaiting();
    },
    resize(size: TerminalSize, mustRedraw: boolean) {
      if (sessionId) ipcClient.terminal.resize({ sessionId, ...size, mustRedraw }).catch(() => {});
    },
    kill() {
      void endShell();
      update({ exit: { exitCode: null, signal: null } });
    },
    async restart() {
      update("reset");
      await endShell();
      setTarget({ appId });
    },
  } as const;
}
