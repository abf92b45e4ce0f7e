// `.workers/consensus.md`: what the squad runs of a project have proposed and done.
import type { WorkerConsensus } from "#bridge/contracts/worker.ts";
import { listMissionSection } from "#host/agent/missions/parse-ledger.ts";
import { readProjectTextSync, writeProjectFileSync } from "#host/base/project-folder.ts";

const maxHistoryLines = 50;

const consensusPath = ".workers/consensus.md";

/**
 * Comes from the parser, so that the defaults are written down once. It must stand above
 * newConsensus, which takes its phase from here.
 */
export const defaultWorkerConsensus: WorkerConsensus = parseWorkerConsensus("");

const newConsensus = `# Consensus

## Last Updated


## Current Phase
${defaultWorkerConsensus.phase}

## Next Action


## Active Projects


## What We Did


## Key Decisions


## Open Questions


## History

`;

/** Creates the file when it is missing. */
export function readWorkerConsensus(folder: string): WorkerConsensus {
  return parseWorkerConsensus(readText(folder));
}

/** `event` goes into the history, after the time. What else people and agents wrote stays as it is. */
export function updateWorkerConsensus(
  folder: string,
  { nextAction, event }: { nextAction: string; event: string },
): void {
  const text = readText(folder);
  const now = new Date().toISOString();
  // The newest entry comes first, so the cut below drops the oldest: with 50 entries in the file,
  // the last one falls out.
  const history = [`${now} — ${oneLine(event)}`, ...parseWorkerConsensus(text).history];
  const changes = {
    "Last Updated": now,
    "Next Action": oneLine(nextAction),
    History: history
      .slice(0, maxHistoryLines)
      .map((entry) => `- ${entry}`)
      .join("\n"),
  };
  // Each replacement works on the text that the one before returned, and the file is written once.
  writeProjectFileSync(folder, consensusPath, Object.entries(changes).reduce(replaceSection, text));
}

function readText(folder: string): string {
  const text = readProjectTextSync(folder, consensusPath);
  // Only null counts as missing. A file that exists is never replaced by the template, whatever it
  // holds.
  if (text === null) writeProjectFileSync(folder, consensusPath, newConsensus);
  return text ?? newConsensus;
}

function parseWorkerConsensus(text: string): WorkerConsensus {
  const list = (title: string) => listMissionSection(text, title);
  return {
    lastUpdated: list("Last Updated")[0] ?? "",
    phase: list("Current Phase")[0] ?? "Exploring",
    nextAction: list("Next Action")[0] ?? "",
    activeProjects: list("Active Projects"),
    whatWeDid: list("What We Did"),
    keyDecisions: list("Key Decisions"),
    openQuestions: list("Open Questions"),
    history: list("History"),
  };
}

function replaceSection(text: string, [title, body]: [string, string]): string {
  // The lookahead keeps each heading at the start of its own piece, so that joining the pieces
  // gives the text back unchanged.
  const sections = text.split(/^(?=## )/m);
  // Also finds a numbered heading in any case, such as "## 2. next action". The new section then
  // has the plain title.
  const heading = new RegExp(`^## [\\d.]* *${title}`, "i");
  const index = sections.findIndex((section) => heading.test(section));
  const section = `## ${title}\n${body}\n`;
  if (index < 0) return `${text.trimEnd()}\n\n${section}`;
  // The blank line before the next heading belonged to the piece that is replaced, so it is added
  // again, except at the end of the file.
  return sections.with(index, index < sections.length - 1 ? `${section}\n` : section).join("");
}

/** A report often begins with a heading, which would begin another section. */
const oneLine = (text: string) => text.replace(/^\s*#+\s+/, "").replace(/[\r\n]+/g, " ");
