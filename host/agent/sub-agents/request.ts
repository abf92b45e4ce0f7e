/** A bounded piece of work for a sub-agent. */
export interface SubAgentRequest {
  description: string;
  role?: string;
  context?: string;
  /** Files and folders of the project; all of it when absent. */
  allowedFiles?: string[];
  toolAllowlist?: string[];
  /** Decided by the description when absent. */
  needsOfficeTools?: boolean;
  /** The MCP servers whose tools the sub-agent gets. */
  mcpServers?: string[];
  maxSteps?: number;
  /** An earlier task whose actions are not to be repeated. */
  resumeFromTaskId?: string;
  missionSlug?: string;
  botName?: string;
}
