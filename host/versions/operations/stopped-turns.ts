import { listChatIds } from "#host/apps/app-records.ts";
import { assertNotRecording, holdRecordingStart } from "#host/apps/recording-holds.ts";
import {
  beginAppChatActorMutation,
  waitForAppChatActorsIdle,
} from "#host/chat/turns/coordination.ts";
import { pauseWaitingPrompts } from "#host/chat/turns/dispatch.ts";
import { holdAppStreamStarts } from "#host/chat/turns/holds.ts";
import { abortStartedAppChatStreams } from "#host/chat/turns/running-streams.ts";

/**
 * Cancels the turns of an app, which would go on writing into the version that `work` restores, and
 * holds back new ones. Queued ones wait for the user, as after a Stop. `wereRunning` tells whether there
 * were any.
 */
export async function withTurnsStopped<T>(
  appId: number,
  work: (wereRunning: boolean) => Promise<T>,
): Promise<T> {
  assertNotRecording(appId, "restore this version");
  const releases = [
    holdRecordingStart(appId, "restore a version"),
    beginAppChatActorMutation(appId),
    holdAppStreamStarts(appId),
  ];
  try {
    // Waiting prompts were written for the code as it was, and would change what is restored.
    listChatIds(appId).forEach(pauseWaitingPrompts);
    const wereRunning = [
      await waitForAppChatActorsIdle(appId, { cancelActive: true }),
      await abortStartedAppChatStreams(appId),
    ].includes(true);
    return await work(wereRunning);
  } finally {
    for (const release of releases.toReversed()) release?.();
  }
}
