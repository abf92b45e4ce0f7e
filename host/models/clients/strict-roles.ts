import type {
  LanguageModelV4Message,
  LanguageModelV4Middleware,
  LanguageModelV4Prompt,
} from "@ai-sdk/provider";

/**
 * Joins neighbours of one role, and puts a word of the model between a tool's result and the user's
 * next one. The templates of Mistral's and Google's open models refuse everything else, as it stands
 * in a chat after a turn that failed or was stopped.
 */
export const strictRoles: LanguageModelV4Middleware = {
  specificationVersion: "v4",
  transformParams: async ({ params }) => ({ ...params, prompt: alternateRoles(params.prompt) }),
};

function alternateRoles(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  const messages: LanguageModelV4Prompt = [];
  for (const message of prompt) {
    const last = messages.at(-1);
    const joined = last && join(last, message);
    if (joined) {
      messages[messages.length - 1] = joined;
      continue;
    }
    if (last?.role === "tool" && message.role === "user")
      messages.push({ role: "assistant", content: [{ type: "text", text: "OK." }] });
    messages.push(message);
  }
  return messages;
}

function join(
  last: LanguageModelV4Message,
  next: LanguageModelV4Message,
): LanguageModelV4Message | undefined {
  if (last.role === "user" && next.role === "user")
    return { ...next, content: [...last.content, ...next.content] };
  // A call has to stay with its results.
  const isText = last.role === "assistant" && last.content.every(({ type }) => type === "text");
  return isText && next.role === "assistant"
    ? { ...next, content: [...last.content, ...next.content] }
    : undefined;
}
