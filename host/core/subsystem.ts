import type { UserSettings } from "#bridge/shared/settings-record.ts";
import type { CleanupStep } from "#host/core/shutdown.ts";
import type { MachineDefinition } from "#host/machines/definition.ts";

/**
 * What the `subsystem.ts` of each folder gives to `host/main`, beside the services that it offers
 * to others. Creating one has no side effects: the database is not open yet.
 */
export interface Subsystem {
  /** Called before the first window can send a request. */
  registerHandlers?(): void;
  machines?: readonly MachineDefinition[];
  /** Called once the database is open. The first window waits for it: start slow work unawaited. */
  start?(settings: UserSettings): Promise<void> | void;
  /**
   * Called once the first window is there, or at once in a start without any. Chats that nobody has
   * sent begin here: a turn works in the window that it finds at its start.
   */
  resumeWork?(): void;
  /** Run side by side while the quit is held, for two seconds at most. */
  cleanupSteps?: readonly CleanupStep[];
  /** Called when nothing can stop the quit any more. */
  dispose?(): void;
}
