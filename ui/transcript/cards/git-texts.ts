/*
 * Turns the attributes of a git tag into the words of its card, and its body into data. Titles and
 * summary both switch on the operation, with an empty one read as "status", so a new operation
 * needs a case in each. Attributes are strings, so counts and flags are converted here before they
 * reach the translations. The parser for status details accepts a body only when each path group
 * is present and well formed.
 */
import { parseJson } from "#bridge/shared/json.ts";
import { extensionOf } from "#ui/shared/file-names.ts";
import type { TagAttributes } from "#bridge/shared/response-tags/parser.ts";
import type { Translate } from "#ui/base/translations/text-keys.ts";
import { asRecord } from "./json.ts";

/**
 * Cuts only what is longer than 10 characters: a 40-character hash keeps its first 8, "HEAD~2"
 * stays whole, and an empty or missing revision becomes "HEAD".
 */
const shortRevision = (revision = "") =>
  revision.length > 10 ? revision.slice(0, 8) : revision || "HEAD";

/** What a git card says while its operation runs, and after it. */
export function gitTitles(t: Translate<"chat">, properties: TagAttributes): [string, string] {
  const { path = "" } = properties;
  const revision = shortRevision(properties.revision);
  switch (properties.operation || "status") {
    case "status":
      return [t("git.checkingChanges"), t("git.checkedChanges")];
    case "diff":
      return path
        ? [t("git.reviewingChangesIn", { path }), t("git.reviewedChangesIn", { path })]
        : [t("git.reviewingChanges"), t("git.reviewedChanges")];
    case "log":
      return path
        ? [t("git.reviewingVersionsOf", { path }), t("git.reviewedVersionsOf", { path })]
        : [t("git.reviewingVersions"), t("git.reviewedVersions")];
    case "show_commit":
      return [t("git.inspectingVersion", { revision }), t("git.inspectedVersion", { revision })];
    case "show_file":
      return [t("git.readingFile", { path }), t("git.readFile", { path })];
    case "restore_file":
      return [t("git.restoringFile", { path }), t("git.restoredFile", { path })];
    default:
      return [t("git.working"), t("git.completedWork")];
  }
}

/** What a finished operation found. */
export function gitSummary(t: Translate<"chat">, properties: TagAttributes): string {
  // Gives false unless the result was truncated; the filter below removes it together with the
  // findings that came to nothing.
  const partial = properties.truncated === "true" && t("git.partialResult");
  return [...findings(t, properties), partial].filter(Boolean).join(" · ");
}

function findings(t: Translate<"chat">, properties: TagAttributes): (string | false)[] {
  // A missing or unreadable count becomes 0: Number(undefined) is NaN, which is not finite.
  const countOf = (name: string) => {
    const count = Number(properties[name]);
    return Number.isFinite(count) ? count : 0;
  };
  const ifAny = (name: string, text: (count: number) => string) =>
    countOf(name) > 0 && text(countOf(name));
  const from = t("git.fromRevision", { revision: shortRevision(properties.revision) });

  switch (properties.operation || "status") {
    case "status": {
      const changes = [
        ifAny("changed_count", (count) => t("git.changed", { count })),
        ifAny("untracked_count", (count) => t("git.newFiles", { count })),
        ifAny("conflicted_count", (count) => t("git.conflicts", { count })),
      ];
      // The "no changes" text stands in only when all three counts came to nothing.
      return changes.some(Boolean) ? changes : [t("git.noChanges")];
    }
    case "diff":
    case "show_commit":
      // The first entry takes the commit's subject, then the file count, then "no changes". A diff
      // with file_count "3", additions "12" and deletions "0" yields the text for 3 files, "+12"
      // and false, which the summary drops.
      return [
        (properties.operation === "show_commit" && properties.subject) ||
          ifAny("file_count", (count) => t("git.files", { count })) ||
          t("git.noChanges"),
        ifAny("additions", (count) => `+${count}`),
        ifAny("deletions", (count) => `−${count}`),
      ];
    case "log":
      return [t("git.versions", { count: countOf("result_count") })];
    case "show_file":
      return [t("git.lines", { count: countOf("line_count") }), from];
    case "restore_file":
      return [from, properties.not_staged === "true" && t("git.notStaged")];
    default:
      return [];
  }
}

/**
 * Names the keys that a parsed status must have, the order in which the card lists them, and the
 * translation keys of their headings.
 */
export const gitStatusGroups = ["staged", "unstaged", "untracked", "conflicted"] as const;

export type GitStatusDetails = Record<(typeof gitStatusGroups)[number], string[]> & {
  branch: string | null;
  detached: boolean;
};

export function parseGitStatusDetails(text: string): GitStatusDetails | null {
  const status = asRecord(parseJson(text));
  const isPathList = (list: unknown) =>
    Array.isArray(list) && list.every((path) => typeof path === "string");
  // One missing group, or one entry that is not a string, rejects the whole body, so the card can
  // read length and map without checks.
  if (!gitStatusGroups.every((group) => isPathList(status[group]))) return null;
  const branch = typeof status.branch === "string" ? status.branch : null;
  // The cast rests on the check above, which covers only the groups; branch and detached are
  // therefore set after the spread, overriding whatever the body held.
  return { ...(status as GitStatusDetails), branch, detached: status.detached === true };
}

const sameNamed = "astro css graphql html java jsx json less sass scss sql tsx vue".split(" ");
const fileLanguages = new Map([
  ...sameNamed.map((name) => [name, name] as const),
  ...Object.entries({ js: "javascript", ts: "typescript", py: "python", sh: "shell" }),
]);

/**
 * Only the detail format "file" looks at the extension: "src/a.ts" gives "typescript". Another
 * format or an unlisted extension gives "markdown".
 */
export function gitDetailHighlightLanguage(path: string, detailFormat?: string): string {
  return (detailFormat === "file" && fileLanguages.get(extensionOf(path))) || "markdown";
}
