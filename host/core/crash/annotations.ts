import type { DumpBytes } from "./dump-bytes.ts";

/** What the crashed process had noted about itself. */
export type Annotations = Record<string, string>;

const mostAnnotations = 32;
const longestKey = 64;
const longestValue = 512;
const mostModules = 64;
// A page that ran out of memory notes some 40 facts about it before its process type.
const mostItems = 256;
const stringType = 1;

// What the script engine notes; builds differ in how they join its words.
const engineAnnotations = [
  "v8-oom-location",
  "v8-oom-detail",
  "v8-oom.is_heap_oom",
  "v8-oom.location",
  "v8-oom.detail",
  "v8-oom.heap.used",
  "v8-oom.heap.total",
  "v8-oom.heap.limit",
  "v8-oom.heap.total_available",
  "v8-fatal.message",
  "v8-fatal.location",
];

const allowed: ReadonlySet<string> = new Set([
  "app_version",
  "os",
  "arch",
  "_productName",
  "_companyName",
  "_version",
  "ptype",
  "process_type",
  "platform",
  "plat",
  "prod",
  "ver",
  "pid",
  "osarch",
  "lsb-release",
  "service-name",
  "chrome-trace-id",
  "num-experiments",
  "oom-size",
  "total-discardable-memory-allocated",
  "gpu_webgl",
  "gpu_compositing",
  ...engineAnnotations,
]);

/** True for notes that say nothing about the user; no others leave the machine. */
export function isAllowedAnnotation(key: string): boolean {
  return allowed.has(key);
}

/** Reads the notes of all modules, then those of the process; of equal keys the first one counts. */
export function readAnnotations(bytes: DumpBytes, reporterAt: number): Annotations {
  const annotations: Annotations = {};
  const add = (fullKey: string, value: string) => {
    const key = fullKey.slice(0, longestKey);
    if (key === "" || Object.hasOwn(annotations, key)) return;
    if (Object.keys(annotations).length >= mostAnnotations && !allowed.has(key)) return;
    annotations[key] = value.slice(0, longestValue);
  };
  attempt(() => {
    const moduleLinks = bytes.u32(reporterAt + 48);
    const modules = bytes.list(moduleLinks, 12, (at) => bytes.u32(at + 8), mostModules);
    for (const module of modules) attempt(() => readModuleAnnotations(bytes, module, add));
  });
  attempt(() => readDictionary(bytes, bytes.u32(reporterAt + 40), add));
  return annotations;
}

type Add = (key: string, value: string) => void;

function readModuleAnnotations(bytes: DumpBytes, module: number, add: Add): void {
  bytes.slice(module, 28);
  attempt(() => readDictionary(bytes, bytes.u32(module + 16), add));
  const objects = bytes.u32(module + 24);
  if (objects === 0) return;
  bytes.list(
    objects,
    12,
    (at) => {
      if (bytes.u16(at + 4) === stringType)
        add(bytes.utf8(bytes.u32(at)), bytes.utf8(bytes.u32(at + 8)));
    },
    mostItems,
  );
}

function readDictionary(bytes: DumpBytes, dictionary: number, add: Add): void {
  if (dictionary === 0) return;
  const addEntry = (at: number) => add(bytes.utf8(bytes.u32(at)), bytes.utf8(bytes.u32(at + 4)));
  bytes.list(dictionary, 8, addEntry, mostItems);
}

/** A damaged part must not hide the others. */
function attempt(read: () => void): void {
  try {
    read();
  } catch {
    // Nothing was noted there.
  }
}
