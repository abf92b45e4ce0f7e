/*
 * Speaks D-Bus over a Unix socket: it calls other programs, listens to their signals and answers
 * their calls. Outgoing messages get a serial number in #send, and call() keeps its promise in
 * #pending under that number until #receive hands the matching reply to #settle. Incoming signals
 * go to the listeners, incoming calls to the one service. Once the connection fails or is closed,
 * #fail rejects what is pending, and later calls are rejected at once.
 */
import { connect, type Socket } from "node:net";

/** Values take the form of their D-Bus signature: structures and dictionary entries are lists. */
export type BusValue = string | number | boolean | Uint8Array | BusValue[];

export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: BusValue[];
}

export type BusSignal = Omit<BusCall, "destination">;

/**
 * The serial is the sender's own number for a message; replySerial repeats the serial of the call
 * being answered. The fields of a call are optional because a reply has no path or member.
 */
interface Message extends Partial<BusCall> {
  type: number;
  serial?: number;
  replySerial?: number;
  errorName?: string;
  sender?: string;
}

interface Connection {
  message(message: Message): void;
  end(): void;
  on(event: "message", listener: (message: Message) => void): void;
  on(event: "error", listener: (error: Error) => void): void;
}

// The package's own types leave this function out.
interface BusPackage {
  createConnection(options: { stream: Socket }): Connection;
}

/**
 * The numbers by which the D-Bus protocol tells its messages apart.
 */
const messageType = { call: 1, reply: 2, error: 3, signal: 4 };

/** What the desktop's programs call: returns signature and body, or null for what it doesn't know. */
export type BusService = (call: BusSignal) => [signature: string, body: BusValue[]] | null;

/** A connection to the message bus of a Linux desktop. */
export class SessionBus {
  readonly #connection: Connection;
  readonly #pending = new Map<
    number,
    { resolve(body: BusValue[]): void; reject(error: Error): void }
  >();
  readonly #signalListeners: ((signal: BusSignal) => void)[] = [];
  /**
   * Until serve() sets another, incoming calls are answered with an UnknownMethod error.
   */
  #service: BusService = () => null;
  #lastSerial = 0;
  #closed: Error | null = null;

  /** Fails where there is no such bus. */
  static async connect(env: NodeJS.ProcessEnv = process.env): Promise<SessionBus> {
    // Most runs never speak with the bus, and none should start later for it.
    const dbus = (await import("@homebridge/dbus-native")) as unknown as BusPackage;
    const stream = connect(socketPath(env));
    const bus = new SessionBus(stream, dbus.createConnection({ stream }));
    // The bus expects Hello before anything else and answers with a unique name such as ":1.42".
    // If the socket closes first, #fail rejects this call, and connect() with it.
    const [name] = await bus.#callBus("Hello");
    bus.name = name as string;
    return bus;
  }

  /** This connection's own address on the bus. */
  name = "";

  private constructor(stream: Socket, connection: Connection) {
    this.#connection = connection;
    this.#connection.on("message", (message) => this.#receive(message));
    this.#connection.on("error", (error) => this.#fail(error));
    stream.on("close", () => this.#fail(new Error("The message bus has gone.")));
  }

  call(call: BusCall): Promise<BusValue[]> {
    if (this.#closed) return Promise.reject(this.#closed);
    return new Promise((resolve, reject) => {
      const serial = this.#send({ type: messageType.call, ...call });
      // Storing the promise after sending is early enough, as a reply can arrive only in a later
      // turn of the event loop.
      this.#pending.set(serial, { resolve, reject });
    });
  }

  emit(signal: BusSignal): void {
    if (!this.#closed) this.#send({ type: messageType.signal, ...signal });
  }

  /** Receives one kind of signal, whoever sends it. */
  async listen(
    wanted: Pick<BusSignal, "path" | "interface" | "member">,
    listener: (body: BusValue[]) => void,
  ): Promise<void> {
    const fields = Object.entries(wanted);
    // Added before the bus is asked, so that the first signal is not missed. The bus sends
    // whatever matches a rule of this connection, and #receive shows it to all listeners, so each
    // has to compare the fields itself.
    this.#signalListeners.push((signal) => {
      if (fields.every(([field, value]) => signal[field as keyof BusSignal] === value))
        listener(signal.body ?? []);
    });
    // Gives for example "type='signal',path='/a',interface='b.C',member='D'".
    const rule = ["type='signal'", ...fields.map(([field, value]) => `${field}='${value}'`)];
    await this.#callBus("AddMatch", "s", [rule.join()]);
  }

  /** Takes a well-known name and returns the calls of others. */
  async serve(name: string, service: BusService): Promise<void> {
    // Set first, because calls can arrive as soon as the bus has granted the name.
    this.#service = service;
    await this.#callBus("RequestName", "su", [name, 0]);
  }

  close(): void {
    this.#fail(new Error("The connection to the message bus is closed."));
    this.#connection.end();
  }

  #callBus(member: string, signature?: string, body?: BusValue[]): Promise<BusValue[]> {
    const name = "org.freedesktop.DBus";
    const path = "/org/freedesktop/DBus";
    return this.call({ destination: name, path, interface: name, member, signature, body });
  }

  #send(message: Message): number {
    // Counting starts at 1: D-Bus does not allow 0 as a serial, so the default replySerial of 0 in
    // #settle finds no call.
    const serial = ++this.#lastSerial;
    this.#connection.message({ ...message, serial });
    return serial;
  }

  #receive(message: Message): void {
    if (message.type === messageType.call) this.#answer(message);
    else if (message.type === messageType.signal)
      for (const listener of this.#signalListeners) listener(message as BusSignal);
    else this.#settle(message);
  }

  #settle({ type, replySerial = 0, body = [], errorName }: Message): void {
    // An answer to an unknown serial is dropped without an error.
    const call = this.#pending.get(replySerial);
    this.#pending.delete(replySerial);
    if (type === messageType.reply) call?.resolve(body);
    else call?.reject(new Error(`${errorName}: ${String(body[0])}`));
  }

  #answer(call: Message): void {
    // The answer goes back to the caller's own address, under the serial the caller chose.
    const address = { destination: call.sender, replySerial: call.serial };
    const answer = this.#service(call as BusSignal);
    if (answer) {
      const [signature, body] = answer;
      this.#send({ type: messageType.reply, ...address, signature, body });
    } else {
      const errorName = "org.freedesktop.DBus.Error.UnknownMethod";
      const text = `${call.interface}.${call.member} does not exist`;
      this.#send({ type: messageType.error, ...address, errorName, signature: "s", body: [text] });
    }
  }

  #fail(error: Error): void {
    // The first reason stays: after close(), the socket's own "close" event comes here too and
    // must not replace it.
    this.#closed ??= error;
    for (const call of this.#pending.values()) call.reject(this.#closed);
    this.#pending.clear();
  }
}

/** For example "unix:path=/run/user/1000/bus,guid=..."; "abstract" names no file. */
function socketPath(env: NodeJS.ProcessEnv): string {
  const address = env.DBUS_SESSION_BUS_ADDRESS ?? `unix:path=${env.XDG_RUNTIME_DIR ?? ""}/bus`;
  // Other keys may stand before the wanted one: "unix:guid=ab,path=/tmp/bus" gives "/tmp/bus". The
  // name ends at a comma or semicolon, where the next key or address begins.
  const [, kind, name] = /^unix:(?:.*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  if (!name) throw new Error(`No message bus at "${address}".`);
  // A leading zero byte marks an abstract socket on Linux. Bus addresses escape special characters
  // with percent signs, hence the decoding.
  return (kind === "abstract" ? "\0" : "") + decodeURIComponent(name);
}
