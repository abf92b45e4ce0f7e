/*
 * Defines the events that views send about an app's versions and converts some of them into
 * intents for the host. `toVersionPreviewIntent` adds an operation id, which the caller supplies
 * and `newVersionPreviewOperationId` can create, and drops the app's id where the event carries
 * one. Events that only change what the window shows have no intent.
 */
import type { DataReturn } from "#bridge/shared/data-return.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import type { VersionPreviewIntent } from "#bridge/shared/machines/version-preview.ts";

type ToldLoss = DataReturn["lost"];

/** One file of a version's diff. */
export interface VersionDiffFile {
  versionId: string;
  path: string;
}

/** What views send to the version preview of an app. */
export type VersionPaneEvent =
  | { type: "OPEN"; appId: number }
  | { type: "SELECT_VERSION"; versionId: string }
  | { type: "VIEW_VERSION_DIFF"; appId: number; versionId: string; file: VersionDiffFile | null }
  | { type: "SELECT_DIFF_FILE"; file: VersionDiffFile | null }
  | { type: "CLOSE_VERSION_DIFF" }
  | { type: "CLOSE" }
  | { type: "APP_CHANGED"; nextAppId: number | null }
  | { type: "SWITCH_BRANCH"; appId: number; branch: string }
  | { type: "RESTORE"; appId: number; versionId: string; leavesData?: boolean; toldLoss?: ToldLoss }
  | {
      type: "RESTORE_TO_MESSAGE";
      appId: number;
      chatId: number;
      messageId: number;
      restoreCodebase: boolean;
      leavesData?: boolean;
      toldLoss?: ToldLoss;
    }
  | {
      type: "UNDO";
      appId: number;
      chatId: number;
      messageId: number;
      overwrite: boolean;
      leavesData?: boolean;
      toldLoss?: ToldLoss;
      leavesDoubtful?: boolean;
    }
  | { type: "REDO"; appId: number; chatId: number; overwrite: boolean }
  | { type: "RETRY_RETURN" };

export const newVersionPreviewOperationId = (): string => defaultIdSource.next("version-preview");

/** Returns null for the events that stay in the window. */
export function toVersionPreviewIntent(
  event: VersionPaneEvent,
  operationId: string,
): VersionPreviewIntent | null {
  switch (event.type) {
    case "CLOSE":
    case "RETRY_RETURN":
    case "APP_CHANGED":
    case "SELECT_VERSION":
      // These events have no `appId`, so they pass whole; `APP_CHANGED` keeps its `nextAppId`.
      return { ...event, operationId };
    case "SWITCH_BRANCH":
    case "RESTORE":
    case "RESTORE_TO_MESSAGE":
    case "UNDO":
    case "REDO": {
      // The actor's key names the app.
      const { appId: _, ...intent } = event;
      // A `RESTORE` with `appId` 7 and `versionId` "v" becomes type, `versionId` and
      // `operationId`, with the optional fields kept if present.
      return { ...intent, operationId };
    }
    default:
      // `OPEN`, `VIEW_VERSION_DIFF`, `SELECT_DIFF_FILE` and `CLOSE_VERSION_DIFF` end here. So
      // would a newly added event type, without a type error, until it gets a case above.
      return null;
  }
}
