import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Emitter } from "./emitter.ts";
import type { EventSource } from "./types.ts";

type InstanceEvents = { "second-instance": [argv: string[]] };

/** Held by the one running instance of a user data folder. */
export interface InstanceLock extends EventSource<InstanceEvents> {
  release(): void;
}

/** An instance that has just been started is busy with its loading, on a slow machine for long. */
const answerTimeoutMs = 30_000;
const longestMessage = 4 * 1024 * 1024;
/** The longest path of a socket file on macOS, in bytes. */
const longestAddress = 103;

/**
 * Returns null when another instance runs and has taken over `argv`; fails when the other one does
 * not answer.
 */
export async function lockInstance(
  userData: string,
  argv: string[],
  platform: NodeJS.Platform = process.platform,
): Promise<InstanceLock | null> {
  const secret = sharedSecret(userData);
  const address = addressOf(userData, platform);
  for (let attempt = 1; attempt <= 5; attempt++) {
    const lock = await listen(address, secret);
    if (lock && (attempt === 1 || platform === "win32" || (await isKept(address)))) return lock;
    if (await handOver(address, secret, argv)) return null;
    // The other instance is just starting or ending, or it was killed and left its file behind.
    if (platform !== "win32" && attempt > 1) rmSync(address, { force: true });
    await wait(50);
  }
  throw new Error("Could not find out whether Morvint Studio is already running.");
}

/** Gives `argv` to the running instance; returns false when there is none. */
export async function tellRunningInstance(userData: string, argv: string[]): Promise<boolean> {
  return (
    existsSync(userData) &&
    handOver(addressOf(userData, process.platform), sharedSecret(userData), argv)
  );
}

/**
 * A file in the user's own folder: a name outside of it could be taken by another user. The temporary
 * folder of macOS is the user's own, too.
 */
function addressOf(userData: string, platform: NodeJS.Platform): string {
  const path = join(userData, "instance.sock");
  if (platform !== "win32" && Buffer.byteLength(path) <= longestAddress) return path;
  // Linux has a short path for every folder that is open. This one stays so, as the socket may.
  if (platform === "linux") return `/proc/self/fd/${openSync(userData, "r")}/instance.sock`;
  const name = `morvint-studio-${createHash("sha256").update(userData).digest("hex").slice(0, 32)}`;
  return platform === "win32" ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
}

/**
 * Two starts may both find the file that a killed instance has left. Then the later one removes the
 * new file of the earlier one, which must not close its socket: that would remove the file once more.
 */
async function isKept(address: string): Promise<boolean> {
  const fileId = () => statSync(address, { throwIfNoEntry: false })?.ino;
  const own = fileId();
  await wait(100);
  return own !== undefined && fileId() === own;
}

/** On Windows other users of the machine reach the address too, but they cannot read this file. */
function sharedSecret(userData: string): Buffer {
  const path = join(userData, "instance.key");
  mkdirSync(userData, { recursive: true });
  try {
    writeFileSync(path, randomBytes(32), { mode: 0o600, flag: "wx", flush: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  return readFileSync(path);
}

/** Returns null when the address is taken. */
function listen(address: string, secret: Buffer): Promise<InstanceLock | null> {
  const events = new Emitter<InstanceEvents>();
  const server = createServer((socket) => {
    receive(socket, secret)
      .then((argv) => argv && events.emit("second-instance", argv))
      .catch(() => {})
      .finally(() => socket.end());
  });
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(null) : reject(error),
    );
    server.listen(address, () => {
      server.unref();
      resolve({
        on: (event, listener) => events.on(event, listener),
        release: () => void server.close(),
      });
    });
  });
}

// The two sides exchange lines: a challenge, its proof, the secret with the arguments, and "ok".
// So the secret and the arguments, which may hold a login, only go to an instance of this user.

async function receive(socket: Socket, secret: Buffer): Promise<string[] | null> {
  const nextLine = lineReader(socket);
  const challenge = await nextLine();
  if (challenge === null) return null;
  socket.write(`${proofOf(secret, challenge)}\n`);
  const message = await nextLine();
  if (message === null) return null;
  const { key, argv } = JSON.parse(message) as { key: string; argv: string[] };
  const told = Buffer.from(key, "hex");
  if (told.length !== secret.length || !timingSafeEqual(told, secret)) return null;
  socket.write("ok\n");
  return argv;
}

/** Returns false when nobody has taken the arguments over. */
async function handOver(address: string, secret: Buffer, argv: string[]): Promise<boolean> {
  const socket = connect(address);
  try {
    const nextLine = lineReader(socket);
    const challenge = randomBytes(32).toString("hex");
    socket.write(`${challenge}\n`);
    const proof = await nextLine();
    if (proof === null) return false;
    if (proof !== proofOf(secret, challenge))
      throw new Error("Another program has taken the place of Morvint Studio.");
    socket.write(`${JSON.stringify({ key: secret.toString("hex"), argv })}\n`);
    return (await nextLine()) === "ok";
  } finally {
    socket.destroy();
  }
}

function proofOf(secret: Buffer, challenge: string): string {
  return createHmac("sha256", secret).update(challenge).digest("hex");
}

/** Reads line by line; null once the connection has ended or was refused. */
function lineReader(socket: Socket): () => Promise<string | null> {
  let silent = false;
  socket.setTimeout(answerTimeoutMs, () => {
    silent = true;
    socket.destroy();
  });
  const lines = linesOf(socket);
  return async () => {
    const line = await lines.next().catch(() => null);
    if (silent) throw new Error("Morvint Studio is already running, but it does not answer.");
    return line?.value ?? null;
  };
}

async function* linesOf(socket: Socket): AsyncGenerator<string, void> {
  let text = "";
  for await (const chunk of socket.setEncoding("utf8")) {
    text += chunk as string;
    if (text.length > longestMessage) return;
    const lines = text.split("\n");
    text = lines.pop() ?? "";
    yield* lines;
  }
}
