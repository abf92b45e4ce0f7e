import {
  terminalDataChannelPrefix,
  type TerminalDataEvent,
  terminalDataEventSchema,
  terminalExitChannelPrefix,
  terminalExitEventSchema,
  type TerminalOpenResult,
} from "#bridge/contracts/terminal.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";

export interface TerminalSize {
  cols: number;
  rows: number;
}

export type TerminalExit = NonNullable<TerminalOpenResult["exited"]>;

export interface TerminalListener {
  onOpen(session: TerminalOpenResult): void;
  /** Receives what the shell has printed so far, and the size for which it was. */
  onReplay(text: string, size: TerminalSize): void;
  /** Receives each later character of the output exactly once. */
  onData(text: string): void;
  onExit(exit: TerminalExit): void;
}

export const terminalEvents = (sessionId: string) => ({
  data: { channel: terminalDataChannelPrefix + sessionId, payload: terminalDataEventSchema },
  exit: { channel: terminalExitChannelPrefix + sessionId, payload: terminalExitEventSchema },
});

/**
 * Attaches this window to an app's shell until the signal fires; the shell itself runs on.
 * Resolves when the scrollback has been replayed, and rejects when the signal came first.
 */
export async function connectTerminal(
  request: TerminalSize & { appId: number },
  listener: TerminalListener,
  signal: AbortSignal,
): Promise<TerminalOpenResult> {
  const session = await ipcClient.terminal.open(request);
  const { sessionId } = session;

  let heldBack: TerminalDataEvent[] | null = [];
  const events = createEventClient(terminalEvents(sessionId));
  const subscriptions = [
    events.onData((event) => {
      if (heldBack) heldBack.push(event);
      else listener.onData(event.chunk);
    }),
    events.onExit((exit) => listener.onExit(exit)),
  ];
  const disconnect = () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    ipcClient.terminal.close({ sessionId }).catch(console.warn);
  };
  if (signal.aborted) disconnect();
  signal.throwIfAborted();
  signal.addEventListener("abort", disconnect);
  listener.onOpen(session);

  try {
    const { scrollback, scrollbackEndOffset, ...size } = await ipcClient.terminal.serialize({
      sessionId,
    });
    signal.throwIfAborted();
    // What has arrived meanwhile may be part of the scrollback already.
    const newer = heldBack.map(({ chunk, startOffset }) =>
      chunk.slice(Math.max(0, scrollbackEndOffset - startOffset)),
    );
    listener.onReplay(scrollback + newer.join(""), size);
    return session;
  } finally {
    heldBack = null;
  }
}
