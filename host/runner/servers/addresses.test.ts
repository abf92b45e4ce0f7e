import { expect, test } from "vitest";
import { listenersInNetstat } from "./free-port.ts";
import { getAppPort, getProxyFallbackPortStart, getProxyPort } from "./ports.ts";
import { createAddressFinder } from "./process-output.ts";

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

test.each([
  [["  Local: http://localhost:5173/\n"], ["http://localhost:5173/"]],
  [["on http://localhost:51", "73\n", "more\n"], ["http://localhost:5173"]],
  [["htt", "ps://[::1]:80", "80/app\n"], ["https://[::1]:8080/"]],
  [["http://0.0.0.0:5173/\n", "http://localhost.evil.test:80/\n"], []],
])("the addresses in the output %j", (pieces, addresses) => {
  expect(pieces.map(createAddressFinder()).filter(Boolean)).toEqual(addresses);
});

test("of the connections that Windows lists, only listeners on the port count", () => {
  const listing = [
    "  TCP    0.0.0.0:32101      0.0.0.0:0          ABHÖREN         11",
    "  TCP    [::]:32101         [::]:0             LISTENING       11",
    "  TCP    127.0.0.1:50000    127.0.0.1:32101    ESTABLISHED     22",
    "  TCP    0.0.0.0:3210       0.0.0.0:0          LISTENING       33",
  ].join("\r\n");
  expect(listenersInNetstat(listing, 32_101)).toEqual([11]);
});
