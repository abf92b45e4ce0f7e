import { useQueryClient } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { useRef, useState } from "react";
import type { AppBlueprint } from "#bridge/contracts/app-blueprint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { restoreWhenRefused } from "#ui/shared/drafts.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type Application, applyBlueprint, approvalPrompt } from "./approval.ts";
import type { BlueprintEditor } from "./edits.ts";

const followUpFailure = phrase("chat:transcript.cards.blueprintApprovedButFollow");

/** Turns the blueprint into the app, and hands the work back to the agent. */
export function useBlueprintApproval(editor: BlueprintEditor) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const appId = useAtomValue(selectedAppIdAtom);
  const queryClient = useQueryClient();
  const { streamMessage } = useChatStream();
  const { restartApp } = useRunApp();
  const [isApplying, setApplying] = useState(false);
  const [message, setMessage] = useState<string>();
  const [rejectedName, setRejectedName] = useState<string>();
  /** Unlike state it is set at once, so that a second click finds it. */
  const isRunning = useRef(false);

  const report = (text: string) => {
    setMessage(text);
    showError(text);
  };

  const applyToApp = async (blueprint: AppBlueprint): Promise<Application> => {
    if (appId === null) return { kind: "applied", appName: blueprint.appName };
    // With the packages that are there: a template brings a folder without any.
    const restart = () => restartApp({ appId });
    const application = await applyBlueprint(blueprint, { appId, editor, restartApp: restart });
    for (const { all } of [queryKeys.apps, queryKeys.appTheme, queryKeys.tokenCount])
      void queryClient.invalidateQueries({ queryKey: all });
    return application;
  };

  /** Resolves to whether the approval stands. */
  const carryOut = async (blueprint: AppBlueprint): Promise<boolean> => {
    const application = await applyToApp(blueprint);
    if (application.kind === "name-conflict") setRejectedName(blueprint.appName);
    else if (application.report) report(application.report);
    if (application.kind !== "applied") return false;

    const { chatId } = editor;
    await ipcClient.appBlueprint.approve({ chatId });
    const prompt = approvalPrompt({ ...blueprint, appName: application.appName });
    const reportFailure = () => report(String(followUpFailure));
    // Nothing else tells the agent what the user has changed in the blueprint.
    streamMessage({
      chatId,
      prompt,
      ...restoreWhenRefused(store, chatId, { text: prompt, attachments: [] }),
      onAcceptanceError: reportFailure,
      onAcceptanceRejected: reportFailure,
    });
    return true;
  };

  const approveAppBlueprint = async (newName?: string) => {
    if (editor.isApproved || isRunning.current) return;
    editor.addBegunVisual();
    const { blueprint } = editor;
    if (!blueprint) {
      showError(t("transcript.cards.blueprintDataUnavailablePlease"));
      return;
    }
    isRunning.current = true;
    setApplying(true);
    setMessage(undefined);
    setRejectedName(undefined);
    const appName = newName?.trim() || blueprint.appName;
    try {
      // Or the agent would build the app twice, once for each window in which it was approved.
      await navigator.locks.request(`blueprint-${editor.chatId}`, async () => {
        if (!(await ipcClient.appBlueprint.getOpen({ chatId: editor.chatId }))) return;
        if (appName !== blueprint.appName && !(await editor.editField("appName", appName))) return;
        editor.markApproved(true);
        if (!(await carryOut({ ...blueprint, appName }))) editor.markApproved(false);
      });
    } catch (error) {
      console.error("Failed to approve the app blueprint:", error);
      editor.markApproved(false);
      report(t("transcript.cards.failedApproveAppBlueprint"));
    } finally {
      isRunning.current = false;
      setApplying(false);
    }
  };

  return {
    approveAppBlueprint,
    isApplying,
    /** What went wrong in the last run. */
    message,
    /** Set while the user has to choose another name. */
    rejectedName,
    giveUpName: () => setRejectedName(undefined),
  };
}
