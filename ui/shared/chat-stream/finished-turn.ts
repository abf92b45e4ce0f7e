/*
 * Carries the result of a completed turn into the window: stale queries, warnings, a notice about
 * extra files, the chat itself and the preview panel. The steps start in a fixed order within one
 * call, and they share nothing but the completion and the dependencies handed in. The chat is read
 * over IPC and so ends later than the rest. That read alone asks `isLatest`, because by then
 * another turn may have begun.
 */
import type { QueryClient } from "@tanstack/react-query";
import type { Chat } from "#bridge/contracts/chat.ts";
import type { ChatTurnCompletion } from "#bridge/shared/chat-turns/chat-stream.ts";
import {
  shouldWarnPnpmMinimumReleaseAge,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { isPreviewOpenAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showExternalFilesCommitNotice } from "#ui/base/toasts/external-files-notice.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import type { PackageManagerWarningManager } from "../app-run/package-manager-warnings.ts";
import { takeStoredMessages } from "./messages.ts";

/** What a finished turn changes in the rest of the window. */
export interface ChatStreamRuntimeDeps {
  store: Pick<WindowStateStore, "get" | "set">;
  queryClient: QueryClient;
  getSettings(): UserSettings | null;
  setPackageManagerWarning: PackageManagerWarningManager["setWarning"];
  requestCapture(appId: number, reason: "stream"): void;
}

/**
 * Shows what a turn has done. `isLatest` tells whether the chat has gone on since: what was read
 * for this turn is then out of date.
 */
export function showFinishedTurn(
  chatId: number,
  turn: ChatTurnCompletion,
  deps: ChatStreamRuntimeDeps,
  isLatest: () => boolean,
): void {
  refreshQueries(chatId, turn, deps);
  showWarnings(turn, deps);
  // A missing list and an empty one both show no notice.
  if (turn.extraFiles?.length)
    showExternalFilesCommitNotice({ files: turn.extraFiles, error: turn.extraFilesError });
  // Not awaited, so the panel and the capture don't wait for the read. `refreshChat` catches its
  // own failures, which leaves no rejection unhandled.
  void refreshChat(chatId, deps, isLatest);
  if (turn.updatedFiles) showChangedApp(chatId, turn, deps);
}

function refreshQueries(
  chatId: number,
  { targetAppId: appId }: ChatTurnCompletion,
  { queryClient }: ChatStreamRuntimeDeps,
): void {
  // A turn without a target app leaves the three app queries alone: three keys are invalidated
  // instead of six.
  const changed = [
    queryKeys.chats.all,
    queryKeys.proposals.detail({ chatId }),
    queryKeys.tokenCount.all,
    ...(appId === null
      ? []
      : [
          queryKeys.apps.detail({ appId }),
          queryKeys.versions.list({ appId }),
          queryKeys.uncommittedFiles.byApp({ appId }),
        ]),
  ];
  for (const queryKey of changed) void queryClient.invalidateQueries({ queryKey });
}

function showWarnings(
  { warningMessages = [], targetAppId }: ChatTurnCompletion,
  { getSettings, setPackageManagerWarning }: ChatStreamRuntimeDeps,
): void {
  const wantsReleaseAge = shouldWarnPnpmMinimumReleaseAge(getSettings());
  for (const message of warningMessages) {
    // The kind of a warning is known by its text alone, so a change to this wording at the sender
    // turns it into a plain toast. For app 3, "Install pnpm 10" goes to the package manager
    // warning; without an app it becomes a toast like the others.
    const isReleaseAge = message.startsWith("Install pnpm ");
    if (isReleaseAge && !wantsReleaseAge) continue;
    if (isReleaseAge && targetAppId !== null)
      setPackageManagerWarning(targetAppId, { kind: "release-age", message });
    else showWarning(message);
  }
}

async function refreshChat(
  chatId: number,
  { store, queryClient }: ChatStreamRuntimeDeps,
  isLatest: () => boolean,
): Promise<void> {
  try {
    const chat = await ipcClient.chat.getChat(chatId);
    // Must come after the await, since the chat can go on while the read is under way. The cache
    // and the messages are then both left as they are.
    if (!isLatest()) return;
    queryClient.setQueryData<Chat>(queryKeys.chats.detail({ chatId }), chat);
    takeStoredMessages(store, chatId, chat.messages);
  } catch (error) {
    console.error("[chat-stream] Failed to refresh completed chat", error);
  }
}

function showChangedApp(
  chatId: number,
  { targetAppId }: ChatTurnCompletion,
  { getSettings, requestCapture, store }: ChatStreamRuntimeDeps,
): void {
  const isShown = store.get(selectedChatIdAtom) === chatId;
  if (isShown && getSettings()?.autoExpandPreviewPanel) store.set(isPreviewOpenAtom, true);
  // Asked for even when another chat is selected; only the panel depends on the selection.
  if (targetAppId !== null) requestCapture(targetAppId, "stream");
}
