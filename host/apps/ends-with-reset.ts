import type { AppWorker } from "./services.ts";

/**
 * For background work that belongs to no app, but needs the database or the settings: after a
 * reset the host runs on without both, until the user starts it again.
 */
export function endsWithReset(name: string, stop: () => Promise<unknown>): AppWorker {
  return {
    name,
    close: (appId) => ({
      async reopen(isDeleted) {
        if (appId === "all" && isDeleted) await stop();
      },
    }),
  };
}
