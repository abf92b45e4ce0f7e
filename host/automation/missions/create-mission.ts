/*
 * Turns a brief into a mission that is ready to run: a team, its ledger, its planner cards and its
 * tasks. The manager comes first, followed by the specialists that the objective selects, and each
 * worker owns one milestone. The position in that list ties everything together, since ledger,
 * cards and tasks all take their milestone id from it. The ledger is written before the rest
 * because the slug and the mission that the prompts quote come from it. Nothing is started here.
 */
import type { z } from "zod";
import type {
  Mission,
  missionContracts,
  MissionMilestone,
  MissionTeamMember,
} from "#bridge/contracts/mission.ts";
import { listEnabledMcpServers } from "#host/agent/mcp-servers.ts";
import { defaultManager, milestoneIdAt } from "#host/agent/missions/ledger-format.ts";
import { createMissionLedger } from "#host/agent/missions/ledger.ts";
import { insertMilestoneCards } from "../planner/cards.ts";
import type { MissionProject } from "../projects.ts";
import { createTask, type NewTask } from "../tasks/records.ts";
import { type MissionPersona, missionPersonas, selectMissionPersonas } from "./personas.ts";

type MissionBrief = z.output<typeof missionContracts.createMission.input>;

/** One member of the team, with the milestone that is its part. */
interface Worker extends MissionTeamMember {
  milestoneTitle: string;
  task: Pick<NewTask, "botType" | "role" | "mcpServerIds">;
  promptParagraphs(mission: Mission): string[];
}

/** Writes the ledger, one card for each milestone and one task for each worker. */
export function createMission(project: MissionProject, brief: MissionBrief): Mission {
  const { projectId, projectPath } = project;
  // A name of spaces alone counts as none.
  const manager = brief.manager?.trim() || defaultManager;
  const workers = [managerOf(manager), ...selectMissionPersonas(brief.objective).map(specialistOf)];
  const milestones = workers.map(({ milestoneTitle, name }, index): MissionMilestone => ({
    id: milestoneIdAt(index),
    title: milestoneTitle,
    status: index === 0 ? "in_progress" : "todo",
    botName: name,
  }));
  const teamRoster = workers.map(({ name, role, responsibilities, mcpTools }) => ({
    name,
    role,
    responsibilities,
    mcpTools,
  }));
  const mission = createMissionLedger(projectPath, {
    ...brief,
    projectId,
    manager,
    milestones,
    teamRoster,
  });

  insertMilestoneCards(
    milestones.map(({ id, title, status, botName }, position) => ({
      appId: projectId,
      title,
      description: mission.objective,
      status,
      priority: botName === missionPersonas.qaSentinel.name ? "medium" : "high",
      position,
      botName,
      missionSlug: mission.slug,
      missionMilestoneId: id,
    })),
  );
  // Tasks are inserted in the team's order, and loadMissionTasks sorts by task id, so this loop
  // fixes the order in which the milestones run.
  for (const [index, worker] of workers.entries()) {
    const task = {
      ...worker.task,
      title: `${mission.title} · ${worker.name}`,
      prompt: worker.promptParagraphs(mission).join("\n\n"),
      // The mission's runner starts it, never the scheduler.
      enabled: false,
      projectId,
      missionSlug: mission.slug,
      missionMilestoneId: milestoneIdAt(index),
      botName: worker.name,
    };
    createTask(task, brief.fromChatId);
  }
  return mission;
}

/**
 * An empty list joins to an empty string, which is falsy, so the fallback text stands in; two
 * deliverables "A" and "B" give "A; B".
 */
const briefing = ({ title, slug, objective, context, deliverables }: Mission) => [
  `MISSION: ${title} (${slug})`,
  `OBJECTIVE: ${objective}`,
  `CONTEXT: ${context.join("; ") || "Project workspace"}`,
  `DELIVERABLES: ${deliverables.join("; ") || "Verified mission outcome"}`,
];

function managerOf(name: string): Worker {
  return {
    name,
    role: "Manager",
    responsibilities: "Directs strategy, verifies outputs, and manages the consensus ledger",
    milestoneTitle: "Strategic Planning & Team Decomposition",
    task: { botType: "custom", role: "architect" },
    // A function, because it quotes the mission, which exists only once the ledger is written,
    // after the team has been chosen.
    promptParagraphs: (mission) => [
      `You are ${name}, the accountable mission manager.`,
      ...briefing(mission),
      'Inspect the project and supporting context. Then give each worker a part, so that together they make all that the objective asks for. They were chosen by single words of it, and need not keep to their titles. Add the parts, the strategy, dependencies, risks and acceptance criteria to the section "Consensus & Decisions Log" of the ledger, each as one line that begins with "- ". Keep the milestones and their order: the application goes by them. Do not perform specialist execution yourself.',
    ],
  };
}

function specialistOf(persona: MissionPersona): Worker {
  // Only the server's name is lowered, so a category must be in lower case to match: "mail" would
  // find "Team Mail". The ids go into the task at creation, so a server enabled later is not added
  // by this code.
  const servers = listEnabledMcpServers().filter(({ name }) =>
    persona.targetMcpCategories.some((word) => name.toLowerCase().includes(word)),
  );
  return {
    name: persona.name,
    role: persona.title,
    responsibilities: persona.description,
    mcpTools: servers.map(({ name }) => name),
    milestoneTitle:
      persona.key === missionPersonas.qaSentinel.key
        ? "Verify deliverables, guardrails, and completion evidence"
        : `${persona.title}: execute assigned mission work`,
    task: {
      botType: persona.archetype,
      role: persona.role,
      mcpServerIds: servers.map(({ id }) => id),
    },
    promptParagraphs: (mission) => [
      persona.systemPrompt,
      ...briefing(mission),
      `YOUR PART: What the manager gives you in the ledger, even if your role is another one. Where he gives you nothing: ${persona.deliverable} Leave the others' parts to them.`,
    ],
  };
}
