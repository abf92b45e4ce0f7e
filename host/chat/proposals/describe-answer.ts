/*
 * Turns the response tags of an answer into a proposal of file changes, packages and SQL, and into
 * a list of suggested next steps. Both are derived from the text alone. A separate pass takes a
 * finished proposal, looks at the app's folder and returns a copy in which deleted folders are
 * spelled out.
 */
import { posix } from "node:path";
import type { CodeProposal, SuggestedAction } from "#bridge/contracts/proposal.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { listAppFiles } from "#host/apps/files/list-files.ts";
import { isSupabaseFunctionPath } from "#host/cloud/supabase/function-paths.ts";
import { stripVelkrinTags } from "../history/text.ts";
import * as tags from "../response-tags/parsers.ts";

type FileChange = CodeProposal["filesChanged"][number];

const maxFileLines = 500;

/** What approving the answer would change; undefined when there is nothing to approve. */
export function codeProposalOf(answer: string): CodeProposal | undefined {
  // Changes are grouped by kind, not in the order of the answer, and are not merged: a path with
  // both a write and a search-replace tag is listed twice.
  const edits = [...tags.parseWriteTags(answer), ...tags.parseSearchReplaceTags(answer)];
  const filesChanged = [
    ...edits.map(({ path, description }) =>
      fileChange("write", path, description ?? "(no change summary found)"),
    ),
    ...tags
      .parseRenameTags(answer)
      .map(({ from, to }) => fileChange("rename", to, `Rename from ${from} to ${to}`)),
    ...tags.parseCopyTags(answer).map(({ from, to }) => fileChange("write", to, `Copy of ${from}`)),
    ...tags.parseDeleteTags(answer).map((path) => fileChange("delete", path, "Delete file")),
  ];
  const packagesAdded = tags.parseAddDependencyTags(answer);
  const sqlQueries = tags.parseExecuteSqlTags(answer);
  // A chat summary alone makes no proposal.
  if (filesChanged.length + packagesAdded.length + sqlQueries.length === 0) return undefined;
  const subject = tags.asksOnlyForSql(answer) ? "Database" : "File";
  const title = tags.parseChatSummary(answer) ?? `Proposed ${subject} Changes`;
  return {
    type: "code-proposal",
    title,
    securityRisks: [],
    filesChanged,
    packagesAdded,
    sqlQueries,
  };
}

/** A folder that would be deleted is shown as the files that are in it. */
export async function listDeletedFiles(
  folder: string,
  proposal: CodeProposal,
): Promise<CodeProposal> {
  if (!proposal.filesChanged.some(({ type }) => type === "delete")) return proposal;
  const all = await listAppFiles(folder, folder);
  const filesOf = async (change: FileChange) => {
    // A path that can't be located keeps its entry as it is, so one bad path does not fail the
    // whole list.
    const entry = await locateEntry(folder, change.path).catch(() => null);
    if (change.type !== "delete" || !entry) return [change];
    // The slash keeps siblings out: for src/ui, src/ui/a.ts matches and src/ui-old/a.ts does not.
    // A single file matches nothing and stays one entry.
    const inside = all.filter((path) => path.startsWith(`${entry.relativePath}/`));
    return inside.length > 0 ? inside.map((path) => ({ ...change, ...named(path) })) : [change];
  };
  const filesChanged = await Promise.all(proposal.filesChanged.map(filesOf));
  return { ...proposal, filesChanged: filesChanged.flat() };
}

const named = (path: string) => ({ name: posix.basename(path), path });

function fileChange(type: FileChange["type"], path: string, summary: string): FileChange {
  return {
    ...named(path),
    summary,
    type,
    isServerFunction: isSupabaseFunctionPath(path),
  };
}

/** The next steps that follow from the answer's own text. */
export function actionsSuggestedBy(answer: string): SuggestedAction[] {
  const actions: SuggestedAction[] = [];
  const [longest] = tags
    .parseWriteTags(answer)
    .map(({ path, content }) => ({ path, lines: content.split("\n").length }))
    .toSorted((a, b) => b.lines - a.lines);
  // Lines are newlines plus one: content with 499 newlines counts as 500 and passes, while 500
  // newlines count as 501 and bring the suggestion.
  if (longest && longest.lines > maxFileLines)
    actions.push({ id: "refactor-file", path: longest.path });
  // Code in a plan or in a file that a tool has read is not code that the model failed to write.
  const hasChanges = longest !== undefined || tags.parseSearchReplaceTags(answer).length > 0;
  if (!hasChanges && stripVelkrinTags(answer).includes("```"))
    actions.push({ id: "write-code-properly" });

  const commands = tags.parseCommandTags(answer);
  // Looping over the fixed list gives each command at most once and in this order, however the
  // answer repeats them.
  for (const id of ["rebuild", "restart", "refresh"] as const) {
    if (commands.includes(id)) actions.push({ id });
  }
  return actions;
}
