/*
 * Sets up an app whose server starts quickly, with a window that collects what the app prints, and
 * returns helpers to run and inspect it. The helpers send the same requests as a window would,
 * while the process id comes from a file that the server writes into the app's folder. Tests can
 * thus compare the reported state with what is really running.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { appContracts } from "#bridge/contracts/app.ts";
import { distributedMachineContracts } from "#bridge/contracts/distributed-machine.ts";
import type { AppOutputEvent } from "#bridge/contracts/misc.ts";
import { appOutputFanout } from "#bridge/host/payload-fanout.ts";
import { appRunSnapshotSchema } from "#bridge/shared/machines/app-run.ts";
import type { apps } from "#host/core/database/index.ts";
import type { TestHost } from "#testing/host.ts";
import { isAlive } from "#testing/processes.ts";
import { isInUse } from "../servers/free-port.ts";
import { getAppPort, getProxyPort } from "../servers/ports.ts";
import { smallServer } from "./small-server.ts";

/** An app with a small server, and a window that watches it. Without a row it has own commands. */
export function addRunnableApp(
  host: TestHost,
  files: Record<string, string> = {},
  row: Partial<typeof apps.$inferInsert> = {
    installCommand: "true",
    startCommand: "node server.cjs $(cat port)",
  },
) {
  // The caller's files come last, so a test can replace `server.cjs` with its own.
  const app = host.addApp({ "server.cjs": smallServer("Hello"), ...files }, row);
  const appId = app.id;
  const [port, proxyPort] = [getAppPort(appId), getProxyPort(appId)];
  // The port follows from the app's id, so it can be written only once the app exists. The default
  // start command reads this file and passes the number as the server's last argument.
  app.write({ port: String(port) });

  const window = host.openWindow();
  const output: AppOutputEvent[] = [];
  void appOutputFanout.attach(window.id, { kind: "app-output", appId });
  // Output arrives singly or in batches, and both go into the same array in the order of arrival.
  window.listen("app:output", (event) => output.push(event as AppOutputEvent));
  window.listen("app:output-batch", (events) => output.push(...(events as AppOutputEvent[])));

  const address = { protocolVersion: 1, machineId: "app_run", encodedKey: { appId } };
  // Subscribes anew on each call and parses the answer, so a test sees the state of that moment
  // and not a cached one.
  const snapshot = async () => {
    const { encodedState } = await window.request(distributedMachineContracts.subscribe, address);
    return appRunSnapshotSchema.parse(encodedState);
  };
  const read = (name: string) => readFileSync(join(app.folder, name), "utf8");
  return {
    ...app,
    appId,
    port,
    proxyPort,
    window,
    output,
    snapshot,
    read,
    phase: async () => (await snapshot()).phase,
    printed: () => output.map(({ message }) => message).join(""),
    // Throws until the server has written its file, so a test has to wait for the start first.
    pid: () => Number(read("server.pid")),
    start: () => window.request(appContracts.runApp, { appId }),
    stop: () => window.request(appContracts.stopApp, { appId }),
    restart: (options: { removeNodeModules?: boolean; recreateSandbox?: boolean } = {}) =>
      window.request(appContracts.restartApp, { appId, ...options }),
    /** Through the address that windows are given, as one of their frames. */
    async get(path = "/"): Promise<string> {
      const headers = { "sec-fetch-dest": "iframe" };
      // The address is taken from the current snapshot, so the app has to be running and to have a
      // URL by then.
      return (await fetch((await snapshot()).url?.appUrl + path, { headers })).text();
    },
    /** What of the server with this process id is still there. */
    async remains(pid: number): Promise<string[]> {
      const found = {
        process: isAlive(pid),
        port: await isInUse(port),
        proxy: await isInUse(proxyPort),
      };
      // Gives the names of what is left: a dead process with a free port and a busy proxy port
      // gives ["proxy"], and a full stop gives an empty list.
      return Object.entries(found).flatMap(([name, isThere]) => (isThere ? name : []));
    },
  };
}
