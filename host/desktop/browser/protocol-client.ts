/*
 * Sends commands to the browser as numbered messages and brings answers and events back to those
 * who wait for them. All sessions share one pipe and one count of ids; only the `sessionId` in a
 * message tells them apart. An answer finds its command by id among the pending ones, while a
 * message without an id is an event for the listeners of its session. A command that gets no
 * answer is rejected when its session or the pipe ends, and after the pipe's end new commands are
 * refused at once.
 */
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import { Emitter } from "../emitter.ts";
import type { BrowserCommands, EventSource } from "../types.ts";

export type ProtocolEvents = { [E in keyof ProtocolMapping.Events]: ProtocolMapping.Events[E] };

/** Commands to one page or worker of the browser, and its events. */
export interface ProtocolSession extends BrowserCommands, EventSource<ProtocolEvents> {}

interface Message {
  id?: number;
  method?: keyof ProtocolEvents;
  params?: never;
  result?: never;
  error?: { message: string };
  sessionId?: string;
}

interface PendingCommand {
  sessionId: string;
  method: string;
  /**
   * `never` fits every type, so each caller gets the result under the type its command declares;
   * nothing checks it at run time.
   */
  resolve(result: never): void;
  reject(error: Error): void;
}

/** Speaks the DevTools protocol over the browser's pipe: JSON texts, each ended by a zero byte. */
export class ProtocolClient implements ProtocolSession {
  readonly #output: Writable;
  readonly #pending = new Map<number, PendingCommand>();
  // The browser's own events stand under the empty session.
  readonly #events = new Map<string, Emitter<ProtocolEvents>>([["", new Emitter()]]);
  /** For each session, the one through which it was attached. */
  readonly #parents = new Map<string, string>();
  #lastId = 0;
  #closed = false;

  readonly send: BrowserCommands["send"] = (method, ...params) => this.#send("", method, params[0]);
  readonly on: ProtocolSession["on"] = (event, listener) => this.#emitter("").on(event, listener);

  constructor(pipe: { input: Readable; output: Writable }) {
    this.#output = pipe.output;
    // Whichever of the three comes first closes the client, and the others then do nothing.
    // Without a listener for `error`, a broken pipe would be an uncaught exception.
    pipe.output.on("error", () => this.#close());
    pipe.input.on("error", () => this.#close());
    pipe.input.on("close", () => this.#close());
    readTexts(pipe.input, (text) => this.#receive(JSON.parse(text) as Message));
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /** The session of an attached target; ends with `Target.detachedFromTarget`. */
  session(sessionId: string): ProtocolSession {
    return {
      send: (method, ...params) => this.#send(sessionId, method, params[0]),
      on: (event, listener) => this.#emitter(sessionId).on(event, listener),
    };
  }

  #emitter(sessionId: string): Emitter<ProtocolEvents> {
    const known = this.#events.get(sessionId);
    if (known) return known;
    const emitter = new Emitter<ProtocolEvents>();
    this.#events.set(sessionId, emitter);
    return emitter;
  }

  #send(sessionId: string, method: string, params: unknown): Promise<never> {
    if (this.#closed) return Promise.reject(new Error(`${method}: the browser has gone`));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { sessionId, method, resolve, reject });
      const session = sessionId === "" ? {} : { sessionId };
      this.#output.write(`${JSON.stringify({ id, method, params, ...session })}\0`);
    });
  }

  #receive({ id, method, params, result, error, sessionId = "" }: Message): void {
    if (id === undefined) {
      if (method) this.#events.get(sessionId)?.emit(method, ...([params] as never));
      // The message's own `sessionId` is the session that reports; the target it speaks of stands
      // in the parameters. For a frame within "page" these are "page" and "frame".
      const target = () => (params as unknown as { sessionId: string }).sessionId;
      if (method === "Target.attachedToTarget") this.#parents.set(target(), sessionId);
      if (method === "Target.detachedFromTarget") this.#endSession(target());
      return;
    }
    // An answer that arrives after its session has ended finds no command and is dropped.
    const command = this.#pending.get(id);
    this.#pending.delete(id);
    if (error) command?.reject(new Error(`${command.method}: ${error.message}`));
    else command?.resolve(result as never);
  }

  /** The browser never answers what a session was still asked, and may not report its frames' end. */
  #endSession(sessionId: string): void {
    this.#events.delete(sessionId);
    this.#parents.delete(sessionId);
    for (const [id, command] of this.#pending) {
      if (command.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      command.reject(new Error(`${command.method}: the target has gone`));
    }
    // Its own entry is gone from `#parents` before this, so the descent through nested frames
    // comes to an end.
    for (const [child, parent] of this.#parents) if (parent === sessionId) this.#endSession(child);
  }

  #close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const { method, reject } of this.#pending.values())
      reject(new Error(`${method}: the browser has gone`));
    this.#pending.clear();
  }
}

/**
 * Splits at the byte level and decodes only whole texts, so a character cut in two by a chunk's
 * border stays intact. From the chunks `{"id":1` and `}\0{"id":2}\0`, the first is kept as a part,
 * and the second completes it and brings another text.
 */
function readTexts(input: Readable, onText: (text: string) => void): void {
  // Parts of an unfinished text are joined once, however many there are.
  let parts: Buffer[] = [];
  input.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      onText(Buffer.concat(parts).toString());
      parts = [];
      start = end + 1;
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
