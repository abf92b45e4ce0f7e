import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";
import { runProgram } from "#host/base/run-program.ts";

/**
 * Whether the program at the other end of a connection from this machine runs for our own user. Any
 * program can send the headers of a browser. On Windows this is not looked at.
 */
export async function isOfThisUser(socket: Socket): Promise<boolean> {
  const userId = process.getuid?.();
  if (userId === undefined) return true;
  const { remoteAddress = "", remotePort = 0, localAddress = "", localPort = 0 } = socket;
  if (process.platform === "linux") {
    const ends = `${kernelAddress(remoteAddress, remotePort)} ${kernelAddress(localAddress, localPort)}`;
    const connections = (await readFile("/proc/net/tcp", "utf8")).split("\n");
    const found = connections.find((line) => line.includes(` ${ends} `));
    return Number(found?.trim().split(/\s+/)[7]) === userId;
  }
  const ends = `${remoteAddress}:${remotePort}->${localAddress}:${localPort}`;
  const { output } = await runProgram("lsof", ["-a", "-u", `${userId}`, "-nP", "-iTCP"]);
  return output.includes(` ${ends} `);
}

/** As "/proc/net/tcp" writes it: 127.0.0.1:80 is "0100007F:0050". */
function kernelAddress(address: string, port: number): string {
  const hex = (value: number, digits: number) =>
    value.toString(16).toUpperCase().padStart(digits, "0");
  const bytes = address.split(".").map((part) => hex(Number(part), 2));
  return `${bytes.toReversed().join("")}:${hex(port, 4)}`;
}
