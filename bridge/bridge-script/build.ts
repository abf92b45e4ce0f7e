/*
 * Turns six browser entry files into self-contained script texts, bundled side by side and
 * returned in memory.
 */
import { join } from "node:path";
import { rolldown } from "rolldown";
import type { BridgeScripts, ViewScripts } from "./settings.ts";

/** Bundles the bridge script; takes some 50 ms. */
export async function buildBridgeScripts(): Promise<
  BridgeScripts & ViewScripts & { moveAppData: string }
> {
  // Names and bundles are matched by position alone. As all are strings, a swapped pair would
  // still compile.
  const [isolated, main, viewPage, viewActions, viewWindow, moveAppData] = await Promise.all([
    bundle("isolated-world.ts"),
    bundle("main-world.ts"),
    bundle("view-page.ts"),
    bundle("view-actions.ts"),
    bundle("view-window.ts"),
    bundle("move-app-data.ts"),
  ]);
  return { isolated, main, viewPage, viewActions, viewWindow, moveAppData };
}

async function bundle(entry: string): Promise<string> {
  const build = await rolldown({ input: join(import.meta.dirname, entry), platform: "browser" });
  // The `iife` format keeps the bundle's top-level names out of the page's global scope.
  const { output } = await build.generate({ format: "iife", name: "bundled", minify: true });
  await build.close();
  return output[0].code;
}
