import {
  newQuickJSWASMModuleFromVariant,
  newVariant,
  type QuickJSContext,
  type QuickJSHandle,
  RELEASE_SYNC,
} from "quickjs-emscripten";
import { z } from "zod";
import { Semaphore } from "#host/base/semaphore.ts";
import type { HostCalls } from "./host-calls.ts";
import { rebuildSandboxError, serializeSandboxError } from "./protocol.ts";

/** Node has it, but only the browser's types declare it. */
declare const WebAssembly: { Memory: new (pages: { initial: number; maximum: number }) => object };

const heapLimitBytes = 128 * 1024 * 1024;
/** Room for more than 512 nested calls, and far less than the stack of the thread. */
const stackLimitBytes = 256 * 1024;
const maxOutstandingHostCalls = 32;
const mostArguments = 2;
/** In characters; longer than any path. */
const maxArgumentLength = 8192;

const wasmPageBytes = 64 * 1024;
const initialWasmPages = 256;
/** Global code with top-level `await`; evaluates to a promise of `{ value }`. */
const evalAsAsyncScript = 1 << 7;

const guestErrorSchema = z.object({
  name: z.string().optional(),
  message: z.string(),
  kind: z.string().optional(),
});

/** Runs a script and returns its completion value as text. */
export type Interpret = (script: string) => Promise<string>;

/**
 * An interpreter for one script. It has a WebAssembly instance of its own, which the garbage
 * collector frees as a whole, so only handles that pile up are disposed of.
 */
export async function loadSandboxInterpreter(
  hostCalls: HostCalls,
  shouldInterrupt: () => boolean,
): Promise<Interpret> {
  // The engine's own limit misses small allocations; that of the instance's memory can't.
  const wasmMemory = new WebAssembly.Memory({
    initial: initialWasmPages,
    maximum: initialWasmPages + heapLimitBytes / wasmPageBytes,
  });
  const engine = await newQuickJSWASMModuleFromVariant(newVariant(RELEASE_SYNC, { wasmMemory }));
  const runtime = engine.newRuntime({
    memoryLimitBytes: heapLimitBytes,
    maxStackSizeBytes: stackLimitBytes,
    interruptHandler: shouldInterrupt,
  });
  const vm = runtime.newContext();
  // As JSON, since the engine ends a text that it hands over at the first NUL.
  const format = vm.unwrapResult(
    vm.evalCode(
      `((stringify, String) => (value) =>
        stringify(typeof value === "string" ? value : String(stringify(value, null, 2)))
      )(JSON.stringify, String)`,
    ),
  );

  return (script) =>
    new Promise((resolve, reject) => {
      let completion: QuickJSHandle;
      // Runs what is ready to run, and ends the run once the script has settled.
      const advance = () => {
        try {
          const jobs = runtime.executePendingJobs();
          if (jobs.error) throw toHostError(vm, jobs.error);
          const state = vm.getPromiseState(completion);
          if (state.type === "rejected") throw toHostError(vm, state.error);
          if (state.type === "pending") return;
          const text = vm.callFunction(format, vm.undefined, state.value);
          if (text.error) throw toHostError(vm, text.error);
          resolve(JSON.parse(vm.getString(text.value)));
        } catch (error) {
          reject(error);
        }
      };
      exposeHostCalls(vm, hostCalls, advance, reject);
      completion = start(vm, script);
      advance();
    });
}

/** Returns a promise of the script's value. Models also like to end a script with `return`. */
function start(vm: QuickJSContext, script: string): QuickJSHandle {
  // Only compiling fails here; what the script throws rejects the promise.
  const asScript = vm.evalCode(script, "script.js", evalAsAsyncScript);
  if (!asScript.error) {
    const takeValue = vm.unwrapResult(
      vm.evalCode("async (completion) => (await completion).value"),
    );
    return vm.unwrapResult(vm.callFunction(takeValue, vm.undefined, asScript.value));
  }
  const asFunction = vm.evalCode(`(async () => {${script}\n})()`, "script.js", { type: "global" });
  if (asFunction.error) throw toHostError(vm, asFunction.error);
  return asFunction.value;
}

function exposeHostCalls(
  vm: QuickJSContext,
  hostCalls: HostCalls,
  onSettled: () => void,
  onFailure: (error: unknown) => void,
): void {
  const parseJson = vm.unwrapResult(vm.evalCode("JSON.parse"));
  const toGuest = (value: unknown) =>
    typeof value === "string" && !value.includes("\0")
      ? vm.newString(value)
      : vm
          .newString(JSON.stringify(value))
          .consume((json) => vm.unwrapResult(vm.callFunction(parseJson, vm.undefined, json)));
  // Measured before it is copied: the heap's limit ends at the host.
  const toJson = vm.unwrapResult(
    vm.evalCode(
      `((stringify, RangeError) => (value) => {
        const check = (text) => {
          if (text?.length > ${maxArgumentLength}) throw new RangeError("An argument is too long.");
          return text;
        };
        return check(stringify(typeof value === "string" ? check(value) : value));
      })(JSON.stringify, RangeError)`,
    ),
  );
  const toHost = (handle: QuickJSHandle): unknown => {
    const json = vm.callFunction(toJson, vm.undefined, handle);
    if (json.error) throw toHostError(vm, json.error);
    return json.value.consume((text) =>
      vm.typeof(text) === "string" ? JSON.parse(vm.getString(text)) : undefined,
    );
  };
  const slots = new Semaphore(maxOutstandingHostCalls);

  for (const [name, call] of Object.entries(hostCalls)) {
    const guestFunction = vm.newFunction(name, (...handles) => {
      const args = handles.slice(0, mostArguments).map(toHost);
      const result = vm.newPromise();
      slots
        .run(() => call(...args))
        .then(
          (value) => toGuest(value).consume(result.resolve),
          (error: unknown) => toGuestError(vm, error).consume(result.reject),
        )
        .then(onSettled, onFailure);
      return result.handle;
    });
    vm.setProp(vm.global, name, guestFunction);
  }
}

function toGuestError(vm: QuickJSContext, error: unknown): QuickJSHandle {
  const { name = "Error", message, kind } = serializeSandboxError(error);
  const handle = vm.newError({ name, message });
  if (kind) vm.newString(kind).consume((text) => vm.setProp(handle, "kind", text));
  return handle;
}

function toHostError(vm: QuickJSContext, handle: QuickJSHandle): Error {
  const thrown: unknown = vm.dump(handle);
  const record = guestErrorSchema.safeParse(thrown).data;
  if (record) return rebuildSandboxError(record);
  // With no memory left for an error object, the engine throws null.
  if (thrown === null || thrown === "") return new Error("out of memory");
  return new Error(typeof thrown === "string" ? thrown : JSON.stringify(thrown));
}
