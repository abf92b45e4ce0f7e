import type { EntityRef } from "#bridge/shared/window-sessions.ts";

/** What request handlers may ask of the product windows. */
export interface WindowProductController {
  /** Opens a window that shows the entity; returns its session id. */
  openEntityInNewWindow(entity: EntityRef): Promise<string>;
  /** What the window of this session was opened, or last seen, to show. */
  initialEntityForSession(windowSessionId: string): EntityRef | undefined;
  setVisibleEntities(windowSessionId: string, entities: readonly EntityRef[]): void;
  isUserAtChat(chatId: number): boolean;
  /** Only the oldest open window takes over chat tabs that older versions stored. */
  mayMigrateLegacyChatTabSession(windowSessionId: string): boolean;
  restorableWindowSessionIds(): string[];
}

let controller: WindowProductController | undefined;

export function setWindowInfrastructure(value: WindowProductController): void {
  controller = value;
}

/** Absent until start-up has registered it. */
export function getWindowInfrastructure(): WindowProductController | undefined {
  return controller;
}
