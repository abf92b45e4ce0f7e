/*
 * Keeps in one atom the blueprint of each chat and how far it has come, by chat id; the
 * collections are read-only, so a change puts new ones in place.
 */
import { atom } from "jotai";
import type { AppBlueprint } from "#bridge/contracts/app-blueprint.ts";

export interface AppBlueprintState {
  plansByChatId: ReadonlyMap<number, AppBlueprint>;
  approvedChatIds: ReadonlySet<number>;
  /** The chats whose blueprint has all its visuals. */
  visualsReadyChatIds: ReadonlySet<number>;
  timedOutChatIds: ReadonlySet<number>;
}

export const appBlueprintStateAtom = atom<AppBlueprintState>({
  plansByChatId: new Map(),
  approvedChatIds: new Set<number>(),
  visualsReadyChatIds: new Set<number>(),
  timedOutChatIds: new Set<number>(),
});
