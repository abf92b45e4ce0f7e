import { readFile } from "node:fs/promises";
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerOptions,
} from "node:http";
import type { Socket } from "node:net";
import { runProgram } from "./run-program.ts";

/** A site that points its own name at this machine could else read in the user's browser what is served here. */
export const isLoopbackHost = ({ headers }: IncomingMessage): boolean =>
  /^(([\w-]+\.)*localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/i.test(headers.host ?? "");

/**
 * An HTTP server on this machine that only programs of our own user reach, such as the browser. Others
 * could send what a browser does: they see the addresses that it is started with, secrets included.
 */
export function createUserServer(onRequest?: RequestListener, options: ServerOptions = {}): Server {
  const server = createServer(options, (request, response) => {
    if (isLoopbackHost(request)) onRequest?.(request, response);
    else response.writeHead(403, { "content-type": "text/plain" }).end("Forbidden");
  });
  const accept = server.listeners("connection");
  server.removeAllListeners("connection").on("connection", (socket: Socket) => {
    socket.on("error", () => socket.destroy());
    void isOfThisUser(socket).then((isOwn) => {
      if (isOwn) for (const listener of accept) listener.call(server, socket);
      else socket.destroy();
    });
  });
  return server;
}

const established = "01";

/**
 * Whether the program at the other end runs for our user, or for the system's own, as what passes
 * connections on from outside of a virtual machine. On Windows this is not looked at.
 */
async function isOfThisUser(socket: Socket): Promise<boolean> {
  const userId = process.getuid?.();
  if (userId === undefined) return true;
  const { remoteAddress = "", remotePort = 0, localAddress = "", localPort = 0 } = socket;
  if (process.platform === "linux") {
    const ends = `${kernelAddress(remoteAddress, remotePort)} ${kernelAddress(localAddress, localPort)}`;
    const table = remoteAddress.includes(":") ? "/proc/net/tcp6" : "/proc/net/tcp";
    const connections = (await readFile(table, "utf8").catch(() => "")).split("\n");
    const found = connections.find((line) => line.includes(ends));
    const [, , , state, , , , owner] = found?.trim().split(/\s+/) ?? [];
    // A connection that its program has closed already belongs to the system.
    return state === established && [0, userId].includes(Number(owner));
  }
  const end = (address: string, port: number) =>
    address.includes(":") ? `[${address}]:${port}` : `${address}:${port}`;
  const ends = `${end(remoteAddress, remotePort)}->${end(localAddress, localPort)}`;
  const args = ["-a", "-u", `${userId}`, "-nP", "-iTCP"];
  const result = await runProgram("lsof", args).catch(() => null);
  return result?.output.includes(` ${ends} `) ?? false;
}

const loopbackV6 = `${"0".repeat(24)}01000000`;

/** As the kernel's tables write it: 127.0.0.1:80 is "0100007F:0050". */
function kernelAddress(address: string, port: number): string {
  const hex = (value: number, digits: number) =>
    value.toString(16).toUpperCase().padStart(digits, "0");
  const bytes = address.split(".").map((part) => hex(Number(part), 2));
  return `${address === "::1" ? loopbackV6 : bytes.toReversed().join("")}:${hex(port, 4)}`;
}
