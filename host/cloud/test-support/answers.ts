import { processFullResponseActions } from "#host/chat/applier/apply-response.ts";
import { addAnswer, storedMessage, tag } from "#host/chat/test-support/answers.ts";
import type { TestHost } from "#testing/host.ts";

export const sqlTag = (query: string) => tag("execute-sql", { description: "A change" }, query);

/** Applies an answer to the app, and returns the errors and warnings that it ends with. */
export async function applyAnswer(host: TestHost, app: { id: number }, tags: string[]) {
  const response = tags.join("\n");
  const answer = addAnswer(host.addChat(app.id), response);
  await processFullResponseActions(response, answer.chatId, answer);
  const text = storedMessage(answer)?.content ?? "";
  return Array.from(
    text.matchAll(/-output type="\w+" message="([^"]*)"/g),
    ([, problem]) => problem,
  );
}
