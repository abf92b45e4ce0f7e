/*
 * Answers questions about undone turns and restores: which turn a chat has undone, what changed
 * after a turn, and what a restore would mean for the app's data. The handlers look up the chat,
 * version or branch concerned and leave the reasoning to the operations, whose plans they only
 * condense into a reply.
 */
import { versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp, requireChatAppId } from "#host/apps/app-records.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { readForkPoint } from "../operations/chat-fork.ts";
import {
  describeReturn,
  momentOfMessage,
  momentOfVersion,
  planRestore,
  planUndo,
  unchangedData,
} from "../operations/data-return.ts";
import { resolveRestoreBranch } from "../operations/restore-version.ts";
import { findLaterChanges } from "../operations/undo-turn.ts";
import { findUndoneTurn } from "../operations/undone-turns.ts";

export function registerTurnChanges(): void {
  registerContractHandler(versionContracts.getUndoneTurn, (_event, { chatId }) => {
    const undone = findUndoneTurn(chatId);
    if (!undone) return null;
    const { firstMessageId, messages } = undone;
    const app = loadApp(requireChatAppId(chatId));
    // An undo forgets the statements once it has taken them back.
    const plans = messages.map((message) => planUndo(app, message));
    // One message whose plan has a moment is enough, even if the plans of the others have none.
    const isDatabaseBehind = plans.some(({ moment }) => moment);
    return { firstMessageId, isDatabaseBehind, staying: plans.flatMap(({ staying }) => staying) };
  });
  registerContractHandler(versionContracts.findLaterChanges, (_event, turn) =>
    findLaterChanges(turn),
  );
  registerContractHandler(versionContracts.describeRestoredData, (_event, { appId, to, branch }) =>
    workInFolder(appId, "describe-restored-data", async (path, app) => {
      // A target is either a version or a place in a chat; the latter is first turned into its
      // fork point.
      const moment =
        "versionId" in to
          ? await momentOfVersion(appId, path, to.versionId)
          : momentOfMessage(readForkPoint({ appId, ...to }));
      // Resolved even when no moment was found, so a branch that can't be resolved fails the
      // request either way. Without a moment there is no plan, and the reply describes unchanged
      // data.
      const { head } = await resolveRestoreBranch(path, branch);
      const plan = moment && planRestore(app, moment, head);
      return describeReturn(app, plan ?? unchangedData);
    }),
  );
}
