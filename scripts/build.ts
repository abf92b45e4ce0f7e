import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { glob } from "tinyglobby";
import { builtWorkersFolder, workerEntries } from "#host/core/worker-files.ts";
import { buildPageScripts } from "./page-scripts.ts";

const root = join(import.meta.dirname, "..");
const stampFile = join(root, "dist", ".built");

/** Builds the host and the pages, unless nothing has changed since the last time. */
export async function build(say: (text: string) => void = console.log): Promise<void> {
  const sources = await fingerprint();
  if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === sources) return;
  say("Building Morvint Studio.");
  await Promise.all([
    buildForNode({ main: "host/main/index.ts" }, join(root, "dist", "host")),
    buildForNode(workerEntries, builtWorkersFolder),
    buildBridge(),
    buildPageScripts(),
    buildPages(),
  ]);
  writeFileSync(stampFile, sources);
}

// The bundlers are loaded only when there is something to build: a start should take no longer.
async function buildPages(): Promise<void> {
  // Otherwise a build within the tests would leave React's slow form for developers to the user.
  process.env.NODE_ENV = "production";
  const vite = await import("vite");
  await vite.build({ configFile: join(root, "vite.config.ts"), logLevel: "warn" });
}

async function buildForNode(input: Record<string, string>, dir: string): Promise<void> {
  const { rolldown } = await import("rolldown");
  const bundle = await rolldown({
    cwd: root,
    input,
    platform: "node",
    // Packages stay as they are installed: several bring native code. These two consist of many
    // small files, which would take longer to load than all of ours.
    external: (id) => !/^([./#]|\w:[\\/]|(zod|drizzle-orm)(\/|$))/.test(id),
  });
  await bundle.write({
    dir,
    format: "esm",
    sourcemap: true,
    cleanDir: true,
    // Node reads a file several times as fast when it is all ASCII. Names and lines stay, for the log.
    comments: false,
    minify: {
      compress: false,
      mangle: false,
      codegen: { removeWhitespace: false, asciiOnly: true },
    },
  });
  await bundle.close();
}

/** Writes the script that every window runs before its page. */
export async function buildBridge(): Promise<void> {
  const { buildBridgeScripts } = await import("#bridge/bridge-script/build.ts");
  const folder = join(root, "dist", "bridge");
  mkdirSync(folder, { recursive: true });
  for (const [name, source] of Object.entries(await buildBridgeScripts()))
    writeFileSync(join(folder, `${name}.js`), source);
}

/** Changes whenever a source file does; reads no contents, so that a start loses no time. */
async function fingerprint(): Promise<string> {
  const files = await glob(["{bridge,host,ui,worker,assets}/**/*", "*.{json,ts}", "scripts/*.ts"], {
    cwd: root,
    ignore: ["**/*.test.*", "**/*.tsbuildinfo", "**/__pycache__"],
  });
  const hash = createHash("sha256");
  // The settings that are built into the pages.
  hash.update(
    JSON.stringify(
      Object.entries(process.env).filter(([name]) => name.startsWith("VITE_MORVINT_")),
    ),
  );
  for (const file of files.toSorted()) {
    const { mtimeMs, size } = statSync(join(root, file));
    hash.update(`${file} ${mtimeMs} ${size}\n`);
  }
  return hash.digest("hex");
}
