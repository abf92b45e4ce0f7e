import { execFile, execFileSync } from "node:child_process";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { createUserServer } from "./user-server.ts";

test.runIf(process.platform === "linux" && process.getuid?.() === 0).each(["127.0.0.1", "::1"])(
  "at %s, only programs of the same user are heard",
  async (address) => {
    const heard: (string | undefined)[] = [];
    const server = createUserServer(({ url }, response) => {
      heard.push(url);
      response.end("Hello");
    });
    await once(server.listen(0, address), "listening");
    const { port } = server.address() as AddressInfo;
    // The server may have closed the connection before anything is written.
    const scriptFor = (path: string) => `trap '' PIPE; exec 3<>/dev/tcp/${address}/${port}
      printf 'GET ${path} HTTP/1.1\\r\\nHost: localhost\\r\\nConnection: close\\r\\n\\r\\n' >&3 || true`;
    const ask = async (uid: number, path: string) => {
      const script = `${scriptFor(path)}; cat <&3 2>&1 || true`;
      return (await promisify(execFile)("bash", ["-c", script], { uid, cwd: "/" })).stdout;
    };
    expect(await ask(65_534, "/other")).not.toContain("Hello");
    // This caller has gone before we can look who it was. Then the connection belongs to the system.
    execFileSync("bash", ["-c", scriptFor("/gone")], { uid: 65_534, cwd: "/" });
    expect(await ask(0, "/own")).toContain("Hello");
    expect(heard).toEqual(["/own"]);
    server.close();
  },
);
