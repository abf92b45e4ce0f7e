/*
 * Connects the terminal requests of a window to the one shared session manager. Each handler
 * passes the sender along with the session's id or the input. Opening and serializing answer with
 * what the manager returns, the others with a fixed value.
 */
import { terminalContracts } from "#bridge/contracts/terminal.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ptySessionManager as terminals } from "../terminal/session-manager.ts";

/**
 * Tells only that the manager's call did not throw; its result is dropped.
 */
const ok = { ok: true } as const;

export function registerTerminalHandlers(): void {
  // The sender stands after the spread, so a field of that name in the input can't replace it.
  registerContractHandler(terminalContracts.open, ({ sender }, input) =>
    terminals.openSession({ ...input, sender }),
  );
  registerContractHandler(terminalContracts.close, ({ sender }, { sessionId }) => {
    terminals.closeSession(sessionId, sender);
    return ok;
  });
  registerContractHandler(terminalContracts.kill, ({ sender }, { sessionId }) => {
    terminals.killSession(sessionId, sender);
    return ok;
  });
  registerContractHandler(terminalContracts.write, ({ sender }, { sessionId, data }) => {
    terminals.write(sessionId, data, sender);
    return ok;
  });
  registerContractHandler(terminalContracts.resize, ({ sender }, { sessionId, ...size }) => {
    terminals.resize(sessionId, size, sender);
    return ok;
  });
  registerContractHandler(terminalContracts.serialize, ({ sender }, { sessionId }) =>
    terminals.serialize(sessionId, sender),
  );
}
