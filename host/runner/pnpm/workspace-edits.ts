import { sortedNames } from "./allow-builds-list.ts";
import { isPackageName, packageNameFromSpec } from "./ignored-builds.ts";
import {
  type Entry,
  findSection,
  hasTopLevelKey,
  isPlainMapping,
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
  allowedPackages: string[];
  deniedPackages: string[];
}

/**
 * Returns the text of a pnpm-workspace.yaml in which these builds are decided: the listed packages
 * may run theirs. What the user has decided stays, and a file that needs nothing stays as it is.
 */
export function decideBuilds(
  content: string,
  listed: ReadonlySet<string>,
  names: readonly string[],
): WorkspaceEdit {
  const original = splitLines(content);
  const open = sectionEntries(original).filter(
    (entry) => undecidedValue.test(entry.value) || isOutdated(original, entry, listed),
  );
  const removed = new Set(open.map(({ line }) => line));
  const lines = original.filter((_text, line) => !removed.has(line));
  const decided = new Set(sectionEntries(lines).map(({ key }) => key));
  const added = sortedNames([...names, ...open.map(({ key }) => packageNameFromSpec(key))]).filter(
    (name) => isPackageName(name) && !decided.has(name),
  );
  const allowedPackages = added.filter((name) => listed.has(name));
  const deniedPackages = added.filter((name) => !listed.has(name));
  if (removed.size === 0 && added.length === 0) return { content, allowedPackages, deniedPackages };
  if (!isPlainMapping(original)) throw new Error("The file has another form than pnpm gives it.");
  const entries = [
    ...allowedPackages.map((name) => `${writeKey(name)}: true`),
    ...deniedPackages.map((name) => `${writeKey(name)}: false ${denialMarker}`),
  ];
  return {
    content: ensureWorkspaceYamlDefaults(insertIntoSection(lines, entries)),
    allowedPackages,
    deniedPackages,
  };
}

/** Whether we have denied a build that is allowed by now, or once a name that stops every install. */
export function hasOutdatedDenial(content: string, listed: ReadonlySet<string>): boolean {
  const lines = splitLines(content);
  return sectionEntries(lines).some((entry) => isOutdated(lines, entry, listed));
}

const isOurDenial = (lines: string[], { line }: Entry) =>
  lines[line]?.includes(denialMarker) ?? false;

const isOutdated = (lines: string[], entry: Entry, listed: ReadonlySet<string>) =>
  isOurDenial(lines, entry) && (!isPackageName(entry.key) || listed.has(entry.key));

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
