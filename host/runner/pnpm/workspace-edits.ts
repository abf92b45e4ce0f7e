import { type AllowBuildsList, listName, sortedNames } from "./allow-builds-list.ts";
import {
  entriesOutsideBlock,
  type Entry,
  findManagedBlock,
  findSection,
  hasTopLevelKey,
  sectionEntries,
  sectionIndentation,
  splitLines,
  writeKey,
} from "./workspace-lines.ts";

const denialMarker = "# velkrin-studio-auto-denied";

/** What pnpm writes for a build that nobody has decided on. */
const undecidedValue = /^["']?set this to true or false["']?$/i;

export interface WorkspaceEdit {
  content: string;
  /** Denied by us before, and on the list now. */
  promotedPackages: string[];
  deniedPackages: string[];
}

/**
 * Returns the text of a pnpm-workspace.yaml in which every known build is decided. What the user
 * has decided stays. Without a list, the managed block stays as it is too.
 */
export function applyAllowBuildsList(
  content: string,
  list: AllowBuildsList | null,
  namesToDeny: readonly string[] = [],
): WorkspaceEdit {
  const original = splitLines(content);
  const entries = entriesOutsideBlock(original);
  const listed = new Set(list?.packages);
  const promoted = entries.filter(
    ({ key, line }) => listed.has(key) && original[line]?.includes(denialMarker),
  );
  const undecided = entries.filter(({ value }) => undecidedValue.test(value));
  const removed = new Set([...promoted, ...undecided].map(({ line }) => line));

  let lines = original.filter((_text, line) => !removed.has(line));
  if (list) lines = withManagedBlock(lines, list);

  const decided = new Set(keysOf(sectionEntries(lines)));
  const deniedPackages = sortedNames([...namesToDeny, ...keysOf(undecided)]).filter(
    (name) => !decided.has(name),
  );
  if (deniedPackages.length > 0) {
    const denials = deniedPackages.map((name) => `${writeKey(name)}: false ${denialMarker}`);
    lines = insertIntoSection(lines, denials);
  }
  return {
    content: ensureWorkspaceYamlDefaults(lines),
    promotedPackages: sortedNames(keysOf(promoted)),
    deniedPackages,
  };
}

const keysOf = (entries: Entry[]) => entries.map(({ key }) => key);

function withManagedBlock(lines: string[], list: AllowBuildsList): string[] {
  const decidedByUser = new Set(keysOf(entriesOutsideBlock(lines)));
  const rendered = [
    `# ${listName} begin`,
    `# ${listName}-schema=${list.schema}`,
    `# ${listName}-data-version=${list.dataVersion}`,
    `# ${listName}-channel=${list.channel}`,
    ...list.packages
      .filter((name) => !decidedByUser.has(name))
      .map((name) => `${writeKey(name)}: true`),
    `# ${listName} end`,
  ];
  const block = findManagedBlock(lines);
  if (!block) return insertIntoSection(lines, rendered);
  const indentation = /^\s*/.exec(lines[block.start] ?? "")?.[0] ?? "";
  const indented = rendered.map((line) => indentation + line);
  return lines.toSpliced(block.start, block.end - block.start, ...indented);
}

function insertIntoSection(lines: string[], added: string[]): string[] {
  const indentation = sectionIndentation(lines);
  const indented = added.map((line) => indentation + line);
  const section = findSection(lines);
  if (section) return lines.toSpliced(section.start + 1, 0, ...indented);
  // With the key a second time, pnpm could not read the file any more.
  if (hasTopLevelKey(lines, "allowBuilds")) throw new Error("allowBuilds has an inline value.");
  return appendParagraph(lines, ["allowBuilds:", ...indented]);
}

function appendParagraph(lines: string[], paragraph: string[]): string[] {
  return lines.at(-1) ? [...lines, "", ...paragraph] : [...lines, ...paragraph];
}

/** The release age, in minutes, keeps out versions so new that nobody has looked at them yet. */
function ensureWorkspaceYamlDefaults(original: string[]): string {
  let lines = original;
  if (!hasTopLevelKey(lines, "packages")) lines = appendParagraph(lines, ["packages:", "  - ."]);
  if (!hasTopLevelKey(lines, "minimumReleaseAge")) lines = [...lines, "minimumReleaseAge: 1440"];
  return `${lines.join("\n")}\n`;
}
