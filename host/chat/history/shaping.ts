// Keeps the history that reaches the model small.

interface HistoryMessage {
  role: string;
  content: string;
}

const pageSnapshots =
  /(<velkrin-studio-mcp-tool-result server="Tessorin" tool="read_page" call-id="[^"]*">).*?(<\/velkrin-studio-mcp-tool-result>)/gs;
const staleSnapshotNote =
  "[stale Tessorin page snapshot omitted — superseded by a later read_page in this conversation]";

const toolResults =
  /(<velkrin-studio-mcp-tool-result[^>]*>)(.*?)(<\/velkrin-studio-mcp-tool-result>)/gs;
const toolResultLimit = { length: 1800, head: 900, tail: 400 };

const transcriptLimit = { head: 2, tail: 6 };

/** A history that is cut begins with a message of the user. */
export function limitHistoryToRecentTurns<M extends HistoryMessage>(
  history: M[],
  turns: number,
): M[] {
  if (history.length <= turns * 2) return history;
  const recent = history.slice(-turns * 2);
  const firstPrompt = recent.findIndex(({ role }) => role === "user");
  return firstPrompt < 0 ? [] : recent.slice(firstPrompt);
}

/** Only the newest snapshot of a browser page keeps its body. */
export function omitStalePageSnapshots<M extends HistoryMessage>(history: M[]): M[] {
  const answers = history.filter(({ role }) => role === "assistant");
  let remaining = answers.flatMap(({ content }) => content.match(pageSnapshots) ?? []).length;
  return rewriteAnswers(history, history.length, (content) =>
    content.replace(pageSnapshots, (snapshot, open: string, close: string) =>
      --remaining > 0 ? `${open}\n${staleSnapshotNote}\n${close}` : snapshot,
    ),
  );
}

/** Shortens the long tool results of all answers but the last. */
export function compactEarlierToolResults<M extends HistoryMessage>(history: M[]): M[] {
  const { length, head, tail } = toolResultLimit;
  const lastAnswer = history.findLastIndex(({ role }) => role === "assistant");
  return rewriteAnswers(history, lastAnswer, (content) =>
    content.replace(toolResults, (result, open: string, body: string, close: string) => {
      if (body.length <= length) return result;
      const note = `[… ${body.length - head - tail} chars from earlier turn omitted …]`;
      // Providers refuse a text with half a character.
      return `${open}${body.slice(0, head)}\n${note}\n${body.slice(-tail)}${close}`.toWellFormed();
    }),
  );
}

function rewriteAnswers<M extends HistoryMessage>(
  history: M[],
  end: number,
  rewrite: (content: string) => string,
): M[] {
  return history.map((message, index) =>
    message.role === "assistant" && index < end
      ? { ...message, content: rewrite(message.content) }
      : message,
  );
}

/** The beginning and the end of a chat as one text. */
export function formatChatTranscript(messages: readonly HistoryMessage[]): string {
  const { head, tail } = transcriptLimit;
  const omitted = messages.length - head - tail;
  const note = { role: "system", content: `[... ${omitted} messages omitted ...]` };
  const shown = omitted > 0 ? messages.toSpliced(head, omitted, note) : messages;
  return shown
    .map(({ role, content }) => `<message role="${role}">${content}</message>`)
    .join("\n");
}
