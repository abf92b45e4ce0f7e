import { rm } from "node:fs/promises";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { Session } from "#host/desktop/types.ts";
import { getTypeScriptCachePath } from "../folders.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("session_handlers");

/** `session` is asked for at each request, since handlers are registered before the shell starts. */
export function registerClearSessionDataHandler(session: () => Pick<Session, "clear">): void {
  registerContractHandler(systemContracts.clearSessionData, async () => {
    await session().clear();
    log.info("[IPC] All session data cleared for default session");
    await rm(getTypeScriptCachePath(), { recursive: true, force: true }).catch(() => {
      // A cache that stays does no harm.
    });
  });
}
