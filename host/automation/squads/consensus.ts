// `.workers/consensus.md`: what the squad runs of a project have proposed and done.
import type { WorkerConsensus } from "#bridge/contracts/worker.ts";
import { listMissionSection } from "#host/agent/missions/parse-ledger.ts";
import { readProjectTextSync, writeProjectFileSync } from "#host/base/project-folder.ts";

const maxHistoryLines = 50;

const consensusPath = ".workers/consensus.md";

export const defaultWorkerConsensus: WorkerConsensus = parseWorkerConsensus("");

/** Creates the file when it is missing. */
export function readWorkerConsensus(folder: string): WorkerConsensus {
  const text = readProjectTextSync(folder, consensusPath);
  if (text === null) write(folder, defaultWorkerConsensus);
  return text === null ? defaultWorkerConsensus : parseWorkerConsensus(text);
}

/** `event` goes into the history, after the time. */
export function updateWorkerConsensus(
  folder: string,
  { nextAction, event }: { nextAction: string; event: string },
): void {
  const stored = readWorkerConsensus(folder);
  const lastUpdated = new Date().toISOString();
  const history = [`${lastUpdated} — ${event}`, ...stored.history].slice(0, maxHistoryLines);
  write(folder, { ...stored, lastUpdated, nextAction, history });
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

function renderWorkerConsensus(consensus: WorkerConsensus): string {
  const oneLine = (text: string) => text.replace(/[\r\n]+/g, " ");
  const list = (entries: string[]) => entries.map((entry) => `- ${oneLine(entry)}`).join("\n");
  const sections = {
    "Last Updated": consensus.lastUpdated,
    "Current Phase": consensus.phase,
    "Next Action": oneLine(consensus.nextAction),
    "Active Projects": list(consensus.activeProjects),
    "What We Did": list(consensus.whatWeDid),
    "Key Decisions": list(consensus.keyDecisions),
    "Open Questions": list(consensus.openQuestions),
    History: list(consensus.history),
  };
  const texts = Object.entries(sections).map(([title, body]) => `## ${title}\n${body}\n`);
  return ["# Consensus\n", ...texts].join("\n");
}

function write(folder: string, consensus: WorkerConsensus): void {
  writeProjectFileSync(folder, consensusPath, renderWorkerConsensus(consensus));
}
