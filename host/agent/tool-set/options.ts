import type { AgentToolConsent } from "#bridge/shared/settings/choices.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import type { SubAgentRole } from "../sub-agents/roles.ts";
import type { SubAgentRequest } from "../sub-agents/request.ts";
import type { TaskGraph } from "../sub-agents/task-graph.ts";

type Place = Pick<
  TurnToolContext,
  "inFolder" | "appId" | "chatId" | "requestId" | "knownFiles" | "chatMode" | "sender"
>;
/** A sub-agent lacks the first three. */
type Conversation = Pick<
  TurnToolContext,
  | "onTodosUpdate"
  | "onToolCallFailed"
  | "requestQuestionnaire"
  | "onToolCallBegun"
  | "requestToolConsent"
  | "writeTag"
>;

/** What one tool set is built from: that of a turn, or that of a sub-agent run. */
export interface LocalAgentToolOptions extends Place, Partial<Conversation> {
  /** As they are by now: what the user decides during a turn counts for its next call. */
  readConsents(): Partial<Record<string, AgentToolConsent>> | undefined;
  /** A sub-agent gets office and media tools only when its prompt asks for such work. */
  prompt: string;
  onFilesChanged(): void;
  budget?: AgentToolBudget;
  /** Absent in the main turn. */
  agentTaskContext?: AgentTaskContext;
  spawnSubAgent?(request: SubAgentRequest): Promise<string>;
  planTaskGraph?(graph: TaskGraph): Promise<string>;
}

export interface AgentTaskContext {
  taskId: string;
  /** Resolves when the sub-agent has ended; else it ends with the turn. */
  ended?: Promise<void>;
  agentRole: SubAgentRole;
  /** Files and folders of the project; null allows all. */
  allowedFiles: string[] | null;
  toolAllowlist: string[] | null;
  needsOfficeTools?: boolean | undefined;
  /** The mission whose ledger owns the work. */
  missionSlug?: string;
  /** Shown in the mission's approval requests. */
  botName?: string;
}

interface AgentToolBudget {
  toolCalls: number;
  maxToolCalls: number;
}
