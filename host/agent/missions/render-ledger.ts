/*
 * Turns a Mission into the Markdown text that `save` writes and parseMissionLedger reads back. The
 * title and the `KEY: value` lines come first, then six numbered sections, with small helpers
 * making the lines of each kind. Headings, labels and checkbox marks have to match the parser's
 * patterns, or a value falls back to its default at the next read. Nothing here touches the disk.
 */
import type {
  Mission,
  MissionMilestone,
  MissionPendingApproval,
  MissionTeamMember,
} from "#bridge/contracts/mission.ts";
import { defaultManager, policyHeaderKeys } from "./ledger-format.ts";

const milestoneMarks = { done: "x", in_progress: "/", todo: " " };
/**
 * Of these words the parser looks only for REJECTED. Approval is read from the ticked checkbox,
 * which wins over the status line, and everything else counts as pending.
 */
const approvalStatuses = {
  pending: "BLOCKED_AWAITING_APPROVAL",
  approved: "APPROVED",
  rejected: "REJECTED",
};

export function renderMissionLedger(mission: Mission): string {
  const { manager, createdAt } = mission;
  // One element per line of the file, since the last step flattens line breaks within each
  // element. Approvals get a blank line before each, and `slice(1)` drops the first; without
  // approvals the list stays empty and the placeholder appears.
  const lines = [
    `# Mission: ${mission.title}`,
    "",
    ...headerLines(mission),
    "",
    ...section("1. Objective & Context", [
      `- **Objective:** ${mission.objective}`,
      `- **Context & Docs:** ${mission.context.join("; ") || "Attached project workspace"}`,
      `- **Deliverables:** ${mission.deliverables.join("; ") || "Completed milestones and verified artifacts"}`,
    ]),
    ...section(
      "2. Milestones & Progress",
      mission.milestones.map(milestoneLine),
      `- [ ] Phase 1: Strategic Planning [🤖 ${defaultManager}]`,
    ),
    ...section(
      "3. Team Roster & Responsibilities",
      mission.teamRoster.map(memberLine),
      `- **${manager}** (Manager): Directs workflow and manages consensus.`,
    ),
    ...section(
      "4. Approvals Pending (HITL)",
      mission.approvalsPending.flatMap((approval) => ["", ...approvalLines(approval)]).slice(1),
      "- (No pending approvals)",
    ),
    ...section(
      "5. Consensus & Decisions Log",
      [
        ...mission.decisions.map((decision) => `- ${decision}`),
        ...mission.guardrails.map((guardrail) => `- *Guardrail:* ${guardrail}`),
      ],
      "- Initial consensus established.",
    ),
    ...section(
      "6. Execution Ledger & History",
      mission.history.map((entry) => `- ${entry}`),
      `- [${createdAt}] [${manager}] Mission initialized.`,
    ),
  ];
  // A line break in a value would lose the rest of it, or let an error text set the policy.
  return lines.map((line) => line.replace(/[\r\n\u2028\u2029]+/g, " ")).join("\n");
}

/**
 * The closing "" gives a blank line after each section, and the final line break of the text, on
 * which `save` relies to set added sections apart.
 */
function section(heading: string, body: string[], whenEmpty = ""): string[] {
  return [`## ${heading}`, ...(body.length > 0 ? body : [whenEmpty]), ""];
}

/**
 * Each key must begin its line, and the parser takes the first match in the text, so these lines
 * stand ahead of the sections.
 */
function headerLines(mission: Mission): string[] {
  const { hitlPolicy } = mission;
  const values = {
    STATUS: mission.status,
    PROJECT_ID: mission.projectId,
    MISSION_SLUG: mission.slug,
    MANAGER: mission.manager,
    CREATED: mission.createdAt,
    UPDATED: mission.updatedAt,
    ACTIVE_BOT: mission.activeBot,
    NEXT_MILESTONE: mission.nextMilestoneId,
    LAST_ERROR: mission.lastError,
    [policyHeaderKeys.enabled]: hitlPolicy.enabled,
    [policyHeaderKeys.blockExternalCommunication]: hitlPolicy.blockExternalCommunication,
    [policyHeaderKeys.blockGitPush]: hitlPolicy.blockGitPush,
    [policyHeaderKeys.blockFinancialSpend]: hitlPolicy.blockFinancialSpend,
    [policyHeaderKeys.blockDestructiveFs]: hitlPolicy.blockDestructiveFs,
  };
  // Null becomes an empty value, which reads back as null. With `||` instead of `??`, a policy
  // switch of false would also be left empty, and an empty switch reads as true.
  return Object.entries(values).map(([key, value]) => `${key}: ${value ?? ""}`);
}

/**
 * The id is not written: the parser derives it from the position, so reordering milestones
 * renumbers them. "Draft" in progress with bot Ann gives `- [/] Draft [🤖 Ann]`.
 */
function milestoneLine({ status, title, botName }: MissionMilestone): string {
  return `- [${milestoneMarks[status]}] ${title}${botName ? ` [🤖 ${botName}]` : ""}`;
}

/**
 * One period is removed before one is added, so "Writes tests" and "Writes tests." come out alike
 * and periods do not pile up over repeated writes.
 */
function memberLine({ name, role, responsibilities, mcpTools }: MissionTeamMember): string {
  const tools = mcpTools?.length ? ` Equipped with ${mcpTools.join(", ")} MCPs.` : "";
  return `- **${name}** (${role}): ${responsibilities.replace(/\.$/, "")}.${tools}`;
}

function approvalLines(approval: MissionPendingApproval): string[] {
  const { id, status, command } = approval;
  return [
    `- [${status === "approved" ? "x" : " "}] [ID: ${id}] ${approval.summary}`,
    `  - **Requesting Bot:** 🤖 ${approval.requestingBot}`,
    `  - **Tool:** \`${approval.tool}\``,
    `  - **Action Category:** \`${approval.actionCategory}\``,
    `  - **Status:** ${approvalStatuses[status]}`,
    ...(command ? [`  - **Command:** \`${command}\``] : []),
  ];
}
