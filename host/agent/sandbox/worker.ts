// The program of the thread that runs one script.
import { parentPort, workerData } from "node:worker_threads";
import {
  type SandboxWorkerData,
  type SandboxWorkerMessage,
  serializeSandboxError,
} from "./protocol.ts";
import { runSandboxScriptInVm } from "./run-in-vm.ts";

const port = parentPort;
if (!port) throw new Error("Sandbox worker must run inside a worker thread.");
const post = (message: SandboxWorkerMessage) => port.postMessage(message);

// The run is awaited inside the `try`, so a script that rejects and a result that cannot be copied
// to the other thread both end as one error message.
try {
  post({
    type: "result",
    result: await runSandboxScriptInVm(workerData as SandboxWorkerData, post),
  });
} catch (error) {
  post({ type: "error", error: serializeSandboxError(error) });
}
