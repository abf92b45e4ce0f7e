import type { Ipc } from "#host/desktop/types.ts";

type Handler = Parameters<Ipc["handle"]>[1];
type Listener = Parameters<Ipc["on"]>[1];

// Handlers are registered while their modules load, long before the shell exists.
const handlers = new Map<string, Handler>();
const listeners: [channel: string, listener: Listener][] = [];
let shellIpc: Ipc | null = null;

/** Handles the requests of one channel; a channel has one handler. */
export function addHandler(channel: string, handler: Handler): void {
  if (handlers.has(channel)) throw new Error(`A handler for "${channel}" is already registered.`);
  handlers.set(channel, handler);
  shellIpc?.handle(channel, handler);
}

/** Receives the one-way messages of one channel. */
export function addListener(channel: string, listener: Listener): void {
  listeners.push([channel, listener]);
  shellIpc?.on(channel, listener);
}

/** Hands all handlers to the shell; what is registered afterwards goes there at once. */
export function connectHandlers(ipc: Ipc): void {
  shellIpc = ipc;
  for (const [channel, handler] of handlers) ipc.handle(channel, handler);
  for (const [channel, listener] of listeners) ipc.on(channel, listener);
}

/** Every channel that has a handler, in the order of registration. */
export function handledChannels(): string[] {
  return [...handlers.keys()];
}
