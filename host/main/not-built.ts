// Stand-ins for the services of subsystems that do not exist yet. Each is deleted by the change
// that connects the real one.
import type { AgentServices } from "#host/agent/services.ts";
import type { AppWorker } from "#host/apps/services.ts";
import { notBuiltYet } from "#host/core/not-built-yet.ts";
import type { UserSettingsServices } from "#host/core/requests/user-settings.ts";

const nothing = () => {};
const done = async () => {};
const idleWorker = (name: string): AppWorker => ({ name, close: () => ({ reopen: nothing }) });

// Office

export const mediaGenerators: AgentServices["media"] = null;

export const imageJobs = idleWorker("image-generation");

// Browser extension

export const tessorinBridge: UserSettingsServices["tessorinBridge"] = {
  status: () => notBuiltYet("The browser extension"),
  sync: done,
};
