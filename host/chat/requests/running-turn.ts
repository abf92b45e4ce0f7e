/*
 * Answers two requests about a turn in progress: one aborts the streams of a chat, the other
 * passes on the last sequence number that was acknowledged.
 */
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createLogger } from "#host/base/logging.ts";
import { recordChunkAck } from "../stream/canned/paced-stream.ts";
import { abortChatStreams } from "../turns/running-streams.ts";

const logger = createLogger("chat_stream_handlers");

export function registerRunningTurnHandlers(): void {
  registerContractHandler(chatContracts.cancelStream, async (_event, chatId) => {
    // Having nothing to abort is logged and is no error: the caller gets true either way.
    if (!(await abortChatStreams(chatId))) logger.warn(`No active stream found for chat ${chatId}`);
    return true;
  });
  registerContractHandler(chatContracts.responseAck, (_event, { chatId, lastSeq }) =>
    recordChunkAck(chatId, lastSeq),
  );
}
