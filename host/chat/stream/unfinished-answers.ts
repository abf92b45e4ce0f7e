// A file stands for each answer that is being written, and names the tool calls that have begun. One that
// the next start still finds belongs to a host that was killed: the answer's text would look complete, and
// may not tell yet of the last calls.
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { endsWithCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { appendInterruptionMarker } from "#bridge/shared/chat-turns/interruption.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, messages } from "#host/core/database/index.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { updateMessage } from "../records/update-message.ts";
import { tellBegun } from "./response-writer.ts";

const logger = createLogger("chat_stream_handlers");

const folder = () => join(getUserDataPath(), "unfinished-answers");

/** Named by the turn's request id, which unlike a message id never returns in another database. */
export function recordUnfinishedAnswer(requestId: string): void {
  try {
    mkdirSync(folder(), { recursive: true });
    writeFileSync(join(folder(), requestId), "");
  } catch (error) {
    logger.warn("Failed to record an unfinished answer:", error);
  }
}

/** Call it before the tool does anything. It throws unless that is noted. */
export function noteBegunCall(requestId: string, toolCallId: string): void {
  const file = join(folder(), requestId);
  // A tool may outlast the turn.
  if (existsSync(file)) appendFileSync(file, `${toolCallId}\n`);
}

export function forgetUnfinishedAnswer(requestId: string): void {
  try {
    // Scanners hold new files for a moment on Windows, where a file has to be free to go.
    rmSync(join(folder(), requestId), {
      recursive: true,
      force: true,
      maxRetries: 5,
      retryDelay: 20,
    });
  } catch (error) {
    // The answer is whole, and must not fail for this.
    logger.warn("Failed to forget an unfinished answer:", error);
  }
}

/** Runs at the start, before any turn. */
export function markInterruptedAnswers(): void {
  for (const requestId of existsSync(folder()) ? readdirSync(folder()) : []) {
    const begunCalls = new Set(readFileSync(join(folder(), requestId), "utf8").split("\n"));
    const answers = db
      .select({ id: messages.id, content: messages.content })
      .from(messages)
      .where(eq(messages.requestId, requestId))
      .all();
    for (const { id, content } of answers)
      // The host may have ended just after the user had cancelled the answer.
      if (!endsWithCancellationMarker(content))
        updateMessage(id, {
          content: appendInterruptionMarker(tellBegun(content, begunCalls)),
        });
    // Notes what a command had done that was running.
    void readRecord(requestId);
    forgetUnfinishedAnswer(requestId);
  }
}
