/**
 * Counts the `read_page` snapshots in the assistant messages, then replaces each but the last by a
 * note between its own tags. Both passes must meet the same snapshots in the same order, as the
 * second counts down what the first has found.
 */
interface HistoryMessage {
  role: string;
  content: string;
}

const pageSnapshots =
  /(<velkrin-studio-mcp-tool-result server="Tessorin" tool="read_page" call-id="[^"]*">).*?(<\/velkrin-studio-mcp-tool-result>)/gs;
const staleSnapshotNote =
  "[stale Tessorin page snapshot omitted — superseded by a later read_page in this conversation]";

/** Only the newest snapshot of a browser page keeps its body. */
export function omitStalePageSnapshots<M extends HistoryMessage>(history: readonly M[]): M[] {
  const answers = history.filter(({ role }) => role === "assistant");
  let remaining = answers.flatMap(({ content }) => content.match(pageSnapshots) ?? []).length;
  // With three snapshots the counter falls to 2, 1, 0: two notes, then the body that stays.
  const omitStale = (content: string) =>
    content.replace(pageSnapshots, (snapshot, open: string, close: string) =>
      --remaining > 0 ? `${open}\n${staleSnapshotNote}\n${close}` : snapshot,
    );
  return history.map((message) =>
    message.role === "assistant" ? { ...message, content: omitStale(message.content) } : message,
  );
}
