import type { ConnectionStatus } from "./connection.ts";

/** The way to the host's machines failed, not the machine. */
export class RemoteMachineTransportError extends Error {
  override readonly name = "RemoteMachineTransportError";
  readonly code: "incompatible" | "disconnected" | "renderer-destroyed" | "invalid-payload";

  constructor(code: RemoteMachineTransportError["code"], message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export type LostStatus = Exclude<ConnectionStatus, "connected">;

// Not translated: these are errors between window and host.
const lostMessages: Record<LostStatus, string> = {
  incompatible: "Remote machine protocol is incompatible",
  disconnected: "Remote machine transport disconnected",
};

export function connectionLost(status: LostStatus, cause?: unknown): RemoteMachineTransportError {
  return new RemoteMachineTransportError(status, lostMessages[status], { cause });
}

// Not translated: the same.
export const rendererDestroyed = (message = "Renderer was destroyed") =>
  new RemoteMachineTransportError("renderer-destroyed", message);
