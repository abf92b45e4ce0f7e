// Agents and people edit ledgers, so reading is lenient and never fails. Each may have a line of any
// length: no pattern here may try more than one end for every beginning.
import {
  type Mission,
  type MissionMilestone,
  type MissionPendingApproval,
  missionStatusSchema,
  type MissionTeamMember,
} from "#bridge/contracts/mission.ts";
import { defaultManager, milestoneIdAt, policyHeaderKeys } from "./ledger-format.ts";

const checkbox = /^- \[[ xX/]\]\s*/;
const checked = /^- \[[xX]\]/;
const botTag = /\[(?:🤖|Bot:)\s*([^\][\s][^\][]*)\]/i;
const ownSection =
  /^## [\d.]* *(?:Objective & Context|Milestones|Team Roster|Approvals Pending|Consensus & Decisions Log|Execution Ledger & History)/i;
const guardrailLabel = /^\*?Guardrail:\*?\s*/i;

export function parseMissionLedger(text: string, slug: string): Mission {
  const header = (key: string) => new RegExp(`^${key}:(.*)`, "m").exec(text)?.[1]?.trim() || null;
  const flag = (key: string) => (header(key) ?? "true").toLowerCase() === "true";
  const time = (key: string) => {
    const ms = Date.parse(header(key) ?? "");
    return new Date(Number.isNaN(ms) ? Date.now() : ms).toISOString();
  };
  const projectId = Number(header("PROJECT_ID") ?? NaN);
  const brief = sectionBody(text, "Objective & Context");
  const log = listMissionSection(text, "Consensus & Decisions Log");
  return {
    title: header("# Mission") ?? slug,
    slug: header("MISSION_SLUG") ?? slug,
    status: missionStatusSchema.safeParse(header("STATUS")?.toUpperCase()).data ?? "PLANNING",
    projectId: Number.isFinite(projectId) ? projectId : null,
    manager: header("MANAGER") ?? defaultManager,
    createdAt: time("CREATED"),
    updatedAt: time("UPDATED"),
    objective: labelledValues(brief, "Objective")[0] ?? "Execute autonomous mission",
    context: labelledValues(brief, "Context(?: & Docs)?"),
    deliverables: labelledValues(brief, "Deliverables?"),
    milestones: linesOf(sectionBody(text, "Milestones"), "- [").map(parseMilestone),
    teamRoster: linesOf(sectionBody(text, "Team Roster"), "- ").map(parseMember),
    approvalsPending: sectionBody(text, "Approvals Pending")
      .split(/^(?=- \[[ xX/]\])/m)
      .map((block) => block.trim())
      .filter((block) => block.startsWith("- ["))
      .map(parseApproval),
    decisions: log.filter((line) => !guardrailLabel.test(line)),
    guardrails: log
      .filter((line) => guardrailLabel.test(line))
      .map((line) => line.replace(guardrailLabel, "")),
    history: listMissionSection(text, "Execution Ledger & History"),
    hitlPolicy: {
      enabled: flag(policyHeaderKeys.enabled),
      blockExternalCommunication: flag(policyHeaderKeys.blockExternalCommunication),
      blockGitPush: flag(policyHeaderKeys.blockGitPush),
      blockFinancialSpend: flag(policyHeaderKeys.blockFinancialSpend),
      blockDestructiveFs: flag(policyHeaderKeys.blockDestructiveFs),
    },
    activeBot: header("ACTIVE_BOT"),
    nextMilestoneId: header("NEXT_MILESTONE"),
    lastError: header("LAST_ERROR"),
  };
}

/**
 * The lines of a section of a Markdown text, without their bullets and the marks of headings. A number
 * stays: "3. Quartal" and "15. März" begin with one, too.
 */
export function listMissionSection(text: string, title: string): string[] {
  return linesOf(sectionBody(text, title))
    .map((line) => line.replace(/^(?:[-*]|#+)\s+/, ""))
    .filter(Boolean);
}

/** What agents and people have added under headings of their own. */
export const addedSections = (text: string): string[] =>
  text
    .split(/\n(?=## )/)
    .slice(1)
    .filter((section) => !ownSection.test(section))
    .map((section) => section.trim());

function sectionBody(text: string, title: string): string {
  const section = new RegExp(`(?:^|\\n)## [\\d.]* *${title}[^\\n]*([^]*?)(?=\\n## |$)`, "i");
  return section.exec(text)?.[1]?.trim() ?? "";
}

function linesOf(body: string, prefix = ""): string[] {
  return body
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line.startsWith(prefix));
}

function labelledValues(body: string, label: string): string[] {
  const lines = body.matchAll(new RegExp(`^[ \\t]*[-*] +\\*\\*${label}:\\*\\*(.*)`, "gim"));
  return [...lines].map(([, value = ""]) => value.trim());
}

function parseMilestone(line: string, index: number): MissionMilestone {
  const botName = botTag.exec(line)?.[1]?.trim();
  const unfinished = line.startsWith("- [/]") ? "in_progress" : "todo";
  return {
    id: milestoneIdAt(index),
    title: line.replace(checkbox, "").replace(botTag, "").trim(),
    status: checked.test(line) ? "done" : unfinished,
    ...(botName && { botName }),
  };
}

function parseMember(line: string): MissionTeamMember {
  const text = line.slice(1).trim();
  // A role may hold parentheses of its own: "Domain Specialist (Synthesized)".
  const [, name, role, rest = ""] =
    /^\*\*((?:[^*]|\*(?!\*))+)\*\*\s*(?:\((.*?)\)\s*)?:(.*)/.exec(text) ?? [];
  if (name === undefined) {
    // As "**Ann:** tests". Each write would put further asterisks around those that stay.
    const plain = text.replaceAll("**", "");
    const [before = "", between = ""] = plain.split(":").map((part) => part.trim());
    return { name: before || "Worker", role: "Worker", responsibilities: between || plain };
  }
  // As we write it, the names go to the end of the line, and may hold periods of their own.
  const tools = /(?:Equipped with:?|MCPs?:)(.*(?= MCPs\.$)|[^.]*)/i.exec(rest);
  const mcpTools = tools?.[1]
    ?.split(/[,&]/)
    .map((tool) => tool.trim().replace(/ MCPs?$/, ""))
    .filter(Boolean);
  return {
    name: name.trim(),
    role: role?.trim() || "Worker",
    responsibilities: rest.slice(0, tools?.index).trim().replace(/\.$/, ""),
    ...(mcpTools && { mcpTools }),
  };
}

function parseApproval(block: string, index: number): MissionPendingApproval {
  // Only at the start of a line: a command must not be able to supply its own summary or status.
  const field = (label: string) =>
    new RegExp(`^[ \\t]*(?:[-*] +)?(?:\\*\\*)?${label}:(?:\\*\\*)?(.*)`, "im")
      .exec(block)?.[1]
      ?.trim()
      .replace(/^\*\*(.*)\*\*$/, "$1")
      .replace(/^`(.*)`$/, "$1");
  const idTag = /\[ID:([^\][]*)\]/;
  const [firstLine = ""] = block.split("\n", 1);
  const command = field("Command");
  const undecided = field("Status") === "REJECTED" ? "rejected" : "pending";
  return {
    id: idTag.exec(block)?.[1]?.trim() || `apprv_${index + 1}`,
    requestingBot: field("Requesting Bot")?.replace(/^🤖\s*/, "") || "Worker",
    tool: field("Tool") || "unknown_tool",
    actionCategory: field("Action Category") || "general",
    summary: field("Summary") || firstLine.replace(checkbox, "").replace(idTag, "").trim(),
    status: checked.test(block) ? "approved" : undecided,
    ...(command && { command }),
  };
}
