// Stand-ins for the services of subsystems that do not exist yet. Each is deleted by the change
// that connects the real one.
import { notBuiltYet } from "#host/core/not-built-yet.ts";
import type { UserSettingsServices } from "#host/core/requests/user-settings.ts";

const done = async () => {};

// Browser extension

export const tessorinBridge: UserSettingsServices["tessorinBridge"] = {
  status: () => notBuiltYet("The browser extension"),
  sync: done,
};
