/*
 * Registers the three groups of requests on mobile projects. Building and opening share one
 * toolchain, while the check needs none because it runs node itself.
 */
import type { AppToolchain } from "../../upgrades/toolchain.ts";
import { registerIsCapacitor } from "./is-capacitor.ts";
import { registerOpenMobileProject } from "./open-mobile-project.ts";
import { registerSyncCapacitor } from "./sync-capacitor.ts";

/** Handles the requests on apps for phones. */
export function registerCapacitorHandlers(toolchain: AppToolchain): void {
  registerIsCapacitor();
  registerSyncCapacitor(toolchain);
  registerOpenMobileProject(toolchain);
}
