import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";

interface Session {
  server: Socket;
  /** The message that began it, with its database, user and settings. */
  start: string;
  /** What the server said until it was ready. */
  greeting: Buffer[];
  /** How many requests it has yet to answer. */
  pending: number;
  /** Its last client, which may have ended it. */
  client: Socket;
  hasEnded: boolean;
}

/** Each is a process of the server, which allows a hundred. */
const maxKept = 16;

/**
 * Stands in front of a PostgreSQL server and keeps the sessions that its clients end, since for a new one
 * the server starts a process, which first has to learn the catalogs. The next client that begins one in
 * the same way finds it as if it were new.
 */
export class PostgresSessions {
  readonly #serverPort: number;
  readonly #kept = new Set<Session>();
  readonly #copied: string[] = [];
  readonly #listener = createServer((client) =>
    client
      .on("error", () => client.destroy())
      .once("data", (start: Buffer) => this.#begin(client, start)),
  );

  constructor(serverPort: number) {
    this.#serverPort = serverPort;
  }

  /** Returns the port for clients. */
  async start(): Promise<number> {
    await once(this.#listener.listen(0, "127.0.0.1"), "listening");
    return (this.#listener.address() as AddressInfo).port;
  }

  stop(): void {
    this.#listener.close();
  }

  /** PostgreSQL copies a database only while it has no sessions. */
  async withoutKept<T>(database: string, copy: () => Promise<T>): Promise<T> {
    this.#copied.push(database);
    for (const session of this.#kept) if (this.#isCopied(session)) this.#end(session);
    try {
      return await copy();
    } finally {
      this.#copied.splice(this.#copied.indexOf(database), 1);
    }
  }

  #isCopied({ start }: Session): boolean {
    return this.#copied.some((database) => start.includes(`\0database\0${database}\0`));
  }

  #begin(client: Socket, message: Buffer): void {
    const start = message.toString("latin1");
    const kept = [...this.#kept].find((session) => session.start === start);
    if (kept) {
      this.#kept.delete(kept);
      Object.assign(kept, { client, hasEnded: false });
      greet(kept);
      this.#serve(kept);
      return;
    }
    const server = connect(this.#serverPort, "127.0.0.1");
    server.on("error", () => server.destroy()).write(message);
    const isSession = message.readUInt16BE(4) === 3;
    if (isSession) {
      const session = { server, start, greeting: [], pending: 1, client, hasEnded: false };
      this.#follow(session);
      this.#serve(session);
    }
    // Such as a request to cancel a query, which has a connection of its own.
    else client.pipe(server).pipe(client);
  }

  #follow(session: Session): void {
    const { server, greeting } = session;
    let hasBegun = false;
    server.on("close", () => {
      this.#kept.delete(session);
      if (!hasBegun) greet(session);
      session.client.end();
    });
    server.on("data", (chunk: Buffer) => {
      if (hasBegun && !session.hasEnded) session.client.write(chunk);
    });
    onMessage(server, (kind, message) => {
      if (!hasBegun) greeting.push(message);
      if (kind !== "Z") return;
      if (!hasBegun) greet(session);
      hasBegun = true;
      session.pending--;
      const isInTransaction = message.toString("latin1", 5) !== "I";
      if (session.hasEnded && session.pending === 0) this.#keep(session, isInTransaction);
    });
  }

  #serve(session: Session): void {
    const { client, server } = session;
    client.on("close", () => {
      if (session.client === client && !session.hasEnded) server.destroy();
    });
    onMessage(client, (kind, message) => {
      session.hasEnded = kind === "X";
      // Those that the server answers by being ready again.
      if ("XQSF".includes(kind)) session.pending++;
      server.cork();
      server.write(session.hasEnded ? discardAll : message);
      process.nextTick(() => server.uncork());
    });
  }

  #keep(session: Session, isInTransaction: boolean): void {
    if (isInTransaction || this.#isCopied(session)) {
      this.#end(session);
      return;
    }
    this.#kept.add(session);
    const [oldest] = this.#kept;
    if (oldest && this.#kept.size > maxKept) this.#end(oldest);
    // Not before, since the next client may want what this one had locked.
    session.client.end();
  }

  /** The server takes a moment for it, in which no client may get the session. */
  #end(session: Session): void {
    this.#kept.delete(session);
    session.server.end(messageOf("X"));
  }
}

const messageOf = (kind: string, text = "") => {
  const message = Buffer.from(`${kind}....${text}`);
  message.writeUInt32BE(message.length - 1, 1);
  return message;
};
const discardAll = messageOf("Q", "DISCARD ALL\0");

/**
 * The system's `pg_dump` reads newer servers as well, but refuses to. So it is told that the server is as
 * old as itself.
 */
function greet({ client, start, greeting }: Session): void {
  const text = Buffer.concat(greeting).toString("latin1");
  const isDump = start.includes("\0pg_dump\0");
  client.write(isDump ? text.replace(/(?<=server_version\0)\d\d/, "15") : text, "latin1");
}

/** A message is a letter, the length of what follows, and that. */
function onMessage(from: Socket, listen: (kind: string, message: Buffer) => void): void {
  let rest: Buffer = Buffer.alloc(0);
  from.on("data", (chunk: Buffer) => {
    rest = rest.length === 0 ? chunk : Buffer.concat([rest, chunk]);
    while (rest.length >= 5 && rest.length > rest.readUInt32BE(1)) {
      const message = rest.subarray(0, 1 + rest.readUInt32BE(1));
      rest = rest.subarray(message.length);
      listen(message.toString("latin1", 0, 1), message);
    }
  });
}
