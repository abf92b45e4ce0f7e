/*
 * Checks how servers are located: by the ports computed for an app, by addresses in printed
 * output, and by the listener tables of three system tools. The cases are plain text and numbers,
 * so no server or tool has to run.
 */
import { expect, test } from "vitest";
import { readLsof, readNetstat, readSs } from "./listeners.ts";
import { getAppPort, getProxyFallbackPortStart, getProxyPort } from "./ports.ts";
import { createAddressFinder } from "./process-output.ts";

// App 12345 keeps its last four digits, 32100 + 2345 = 34445. A block index of -1 changes nothing.
// In the range 2000-2149 each kind of port gets 50, so app 57 wraps to 7: 2007 and 2057.
test.each([
  [12_345, {}, [34_445, 44_445, 52_100]],
  [7, { VELKRIN_STUDIO_E2E_PORT_BLOCK_INDEX: "2" }, [36_207, 37_207, 38_200]],
  [7, { VELKRIN_STUDIO_E2E_PORT_BLOCK_INDEX: "-1" }, [32_107, 42_107, 52_100]],
  [57, { MORVINT_APP_PORTS: "2000-2149" }, [2_007, 2_057, 2_100]],
])("the ports of app %i with %j", (appId, env, ports) => {
  expect([
    getAppPort(appId, env),
    getProxyPort(appId, env),
    getProxyFallbackPortStart(env),
  ]).toEqual(ports);
});

// Each row gets a finder of its own, which must remember unfinished text between pieces: "51" and
// "73" make port 5173, not 51.
test.each([
  [["  Local: http://localhost:5173/\n"], ["http://localhost:5173/"]],
  [["on http://localhost:51", "73\n", "more\n"], ["http://localhost:5173"]],
  [["htt", "ps://[::1]:80", "80/app\n"], ["https://[::1]:8080/"]],
  [["http://0.0.0.0:5173/\n", "http://localhost.evil.test:80/\n"], []],
  [
    ["api: http://localhost:4100\nweb: http://localhost:5173/\nhttp://loc", "alhost:80/\n"],
    ["http://localhost:4100", "http://localhost:5173/", "http://localhost:80/"],
  ],
])("the addresses in the output %j", (pieces, addresses) => {
  expect(pieces.flatMap(createAddressFinder())).toEqual(addresses);
});

test("the listeners are read from what each system prints", () => {
  // The state is translated on some systems, so a reader can't rely on the word LISTENING.
  const netstat = [
    "  TCP    0.0.0.0:3000       0.0.0.0:0          ABHÖREN         11",
    "  TCP    [::]:3000          [::]:0             LISTENING       11",
    "  TCP    127.0.0.1:50000    127.0.0.1:3000     ESTABLISHED     22",
  ].join("\r\n");
  const one = { pid: 11, port: 3000 };
  expect(readNetstat(netstat)).toEqual([one, one]);

  const lsof = [
    "COMMAND   PID USER   FD   TYPE   DEVICE SIZE/OFF NODE NAME",
    "node       11  ann   22u  IPv6 5367975      0t0  TCP *:3000 (LISTEN)",
    "node       11  ann   22u  IPv4 5367975      0t0  TCP 127.0.0.1:3000 (LISTEN)",
  ].join("\n");
  expect(readLsof(lsof)).toEqual([one, one]);

  // Two processes share the first socket and both count; the second row names no process and gives
  // nothing.
  const ss = [
    `LISTEN 0 511 *:3000 *:* users:(("node",pid=11,fd=23),("node",pid=12,fd=3))`,
    "LISTEN 0 5 [::1]:631 [::]:*",
  ].join("\n");
  expect(readSs(ss)).toEqual([one, { pid: 12, port: 3000 }]);
});
