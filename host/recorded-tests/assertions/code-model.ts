/*
 * Turns a prompt about assertions into code by asking a language model, and returns the entries as
 * id and code pairs. The reply is collected from a stream under a time limit, then the JSON is cut
 * out of the text and checked against a schema. Each failure on the way is thrown to the caller,
 * so there is never a partial result.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { extractJsonObject } from "#bridge/shared/extract-json-object.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import { resolveChatModel } from "#host/chat/records/chat-mode.ts";
import { loadChat } from "#host/chat/records/load-chat.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { chooseAutoCandidate } from "#host/models/auto-candidates.ts";
import { getModelClient } from "#host/models/clients/model-client.ts";
import { buildProviderOptions } from "#host/models/clients/provider-options.ts";

const timeLimitMs = 60_000;

const instructions = `You translate plain-English assertions into Playwright code for one recorded test.

You get the statements of the test's body, numbered from 0, followed by assertion descriptions that a human wrote. For each description, return the single Playwright statement that checks it.

Rules:
- Each "code" is exactly one statement on one line. It starts with \`await expect(\` and ends with ";". It has no comments, no \`test.step\` and no await other than the leading one.
- Prefer web-first assertions: toBeVisible, toHaveText, toHaveValue and toBeChecked on a locator, and toHaveURL on the page.
- Reuse the exact locator chain of a nearby statement wherever possible.
- Never invent text, URLs, counts, roles or test ids that appear neither in the statements nor in the description.
- Preserve every id exactly. Omit an entry that cannot be grounded in the test rather than guess.

Return only JSON, with no prose and no Markdown fences:
{"assertions":[{"id":"...","code":"await expect(...).toBeVisible();"}]}`;

/**
 * A reply without the list counts as an empty one, but a single entry without an id or code fails
 * the whole reply.
 */
const replySchema = z.object({
  assertions: z.array(z.object({ id: z.string(), code: z.string() })).default([]),
});

/** Asks the chat's model for the code of some assertions. The code is not checked yet. */
export async function callAssertionModel(chatId: number, prompt: string) {
  const abort = new AbortController();
  // The limit covers all of this call: choosing the model and making its client as well as the
  // streaming.
  const reply = streamReply(chatId, prompt, abort.signal);
  const text = await withTimeLimit(reply, timeLimitMs, "assertion model call timed out").catch(
    (error: unknown) => {
      // Running out of time only ends the waiting here. Without the abort, the request would go on
      // in the background.
      abort.abort();
      throw error;
    },
  );
  const json = extractJsonObject(text);
  if (!json) throw new Error("model returned no parseable JSON");
  return replySchema.parse(JSON.parse(json)).assertions;
}

/** Streamed, because the fallback model can do nothing else. */
async function streamReply(chatId: number, prompt: string, abortSignal: AbortSignal) {
  const settings = readSettings();
  const chat = loadChat(chatId);
  const model = await chooseAutoCandidate(await resolveChatModel(chat, settings), settings);
  const { modelClient } = await getModelClient(model, settings, model);
  // Loaded at the first call, so that starting the host doesn't have to wait for this library.
  const { streamText } = await import("ai");
  const { stream } = streamText({
    model: modelClient.model,
    instructions,
    prompt,
    temperature: 0,
    maxRetries: 1,
    providerOptions: buildProviderOptions({
      ...modelClient,
      velkrinStudioAppId: chat.appId,
      velkrinStudioRequestId: randomUUID(),
      velkrinStudioDisableFiles: true,
    }),
    abortSignal,
    // Errors also arrive as parts of the stream and are thrown below; this only replaces the
    // library's default handler, which logs them.
    onError: () => {},
  });
  let text = "";
  for await (const part of stream) {
    // A failed stream doesn't make the loop throw by itself. Without this line, a broken reply
    // would pass as a short one.
    if (part.type === "error") throw part.error;
    if (part.type === "text-delta") text += part.text;
  }
  return text;
}
