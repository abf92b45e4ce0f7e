/*
 * Connects the recording contracts to the code that starts and stops sessions and parks test
 * drafts. Only the start passes on the answer of what it calls; the other handlers reply with the
 * same `ok` once their call is through.
 */
import { recordingContracts } from "#bridge/contracts/recording.ts";
import { registerContractHandler as register } from "#bridge/host/registrar.ts";
import { stopRecordingSessionForApp } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import { discardParkedTestDraft, parkTestDraft } from "../recording/parked-drafts.ts";
import type { SessionRequest } from "../recording/session.ts";
import { startRecording } from "../recording/start-recording.ts";

const log = createLogger("recording_handlers");

const ok = { ok: true } as const;

export function registerRecordingHandlers(
  clearPreviewStorage: SessionRequest["clearPreviewStorage"],
): void {
  // The session gets the window that sent the request, together with the one `clearPreviewStorage`
  // given at registration.
  register(recordingContracts.startRecording, ({ sender }, { appId }) =>
    startRecording({ appId, window: sender, clearPreviewStorage }),
  );

  register(recordingContracts.stopRecording, async (_event, { appId }) => {
    // Awaited, so a stop that fails rejects the handler instead of answering `ok`.
    await stopRecordingSessionForApp(appId, "stopped");
    return ok;
  });

  register(recordingContracts.saveRecordedTestDraft, (_event, { appId, draft }) => {
    parkTestDraft(appId, draft);
    log.info(
      `Parked a recorded test draft for app ${appId} with ${draft.actions.length} action(s)`,
    );
    return ok;
  });

  register(recordingContracts.discardRecordedTestDraft, (_event, { appId, draftId }) => {
    discardParkedTestDraft(appId, draftId);
    return ok;
  });
}
