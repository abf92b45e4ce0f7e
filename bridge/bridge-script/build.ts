import { join } from "node:path";
import { rolldown } from "rolldown";
import type { BridgeScripts, ViewScripts } from "./settings.ts";

/** Bundles the bridge script; takes some 50 ms. */
export async function buildBridgeScripts(): Promise<BridgeScripts & ViewScripts> {
  const [isolated, main, viewPage, viewActions, viewWindow] = await Promise.all([
    bundle("isolated-world.ts"),
    bundle("main-world.ts"),
    bundle("view-page.ts"),
    bundle("view-actions.ts"),
    bundle("view-window.ts"),
  ]);
  return { isolated, main, viewPage, viewActions, viewWindow };
}

async function bundle(entry: string): Promise<string> {
  const build = await rolldown({ input: join(import.meta.dirname, entry), platform: "browser" });
  const { output } = await build.generate({ format: "iife", name: "bundled", minify: true });
  await build.close();
  return output[0].code;
}
