/*
 * Streams a fixed text in growing steps and holds back when the window falls behind. The stream
 * and the acknowledgements meet in a map keyed by chat, whose entry exists only while a stream
 * runs. Each patch continues from the state the previous one left, so patches must go out in
 * order.
 */
import { setTimeout } from "node:timers/promises";
import { hashText, replaceTail } from "#bridge/shared/chat-turns/streaming-patch.ts";
import { createLogger } from "#host/base/logging.ts";
import { readModelText } from "../../response-tags/model-markup.ts";
import type { Turn } from "../turn.ts";

const logger = createLogger("chat_stream_handlers");

const sliceLength = 500;
const pauseMs = 10;

/** The last slice that each chat's window has acknowledged, while a canned answer streams. */
const lastAcked = new Map<number, number>();

export function recordChunkAck(chatId: number, lastSeq: number): void {
  // Without an entry the fallback is Infinity, so a late acknowledgement cannot recreate a deleted
  // one.
  if (lastSeq > (lastAcked.get(chatId) ?? Infinity)) lastAcked.set(chatId, lastSeq);
}

/** Reveals the text slice by slice, with at most two unacknowledged. Throws when aborted. */
export async function streamCannedResponse(turn: Turn, canned: string): Promise<string> {
  const { chatId, assistantMessageId: streamingMessageId, events, signal } = turn;
  logger.info("Using canned response for test prompt");
  const text = readModelText(canned);
  const slices = Math.ceil(text.length / sliceLength);
  let sent = hashText("");
  let lastSent = 0;
  const sendUpTo = (chunkSeq: number) => {
    const offset = sent.text.length;
    const { next, patch } = replaceTail(sent, offset, text.slice(offset, chunkSeq * sliceLength));
    events.sendChunkToSender({ streamingMessageId, streamingPatch: patch, chunkSeq });
    sent = next;
    lastSent = chunkSeq;
  };

  lastAcked.set(chatId, 0);
  try {
    for (let slice = 1; slice <= slices; slice++) {
      // With 3 sent and 1 acknowledged this step sends nothing; a later step sends the skipped
      // text in one larger patch.
      if (lastSent - (lastAcked.get(chatId) ?? 0) <= 1) sendUpTo(slice);
      await setTimeout(pauseMs, undefined, { signal });
    }
    // Whatever the held-back steps left over goes out here without waiting.
    if (lastSent < slices) sendUpTo(slices);
    return text;
  } finally {
    lastAcked.delete(chatId);
  }
}
