import type { UserInputQuestion, UserInputRequest } from "#bridge/contracts/user-input.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, mcpToolConsents } from "#host/core/database/index.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { UserInputService } from "./service.ts";

const logger = createLogger("user_input");

/** All questions that the host has for the user. */
export const userInputService = new UserInputService({
  clock: defaultClock,
  idSource: defaultIdSource,
  broadcast: broadcastToWindows,
  persistAlways,
  onCommandError: ({ type }, error) => logger.error(`User-input command failed: ${type}`, error),
});

function persistAlways(request: UserInputRequest): void {
  if (request.kind === "agent-consent") {
    const { agentToolConsents } = readSettings();
    writeSettings({ agentToolConsents: { ...agentToolConsents, [request.toolName]: "always" } });
    publishInvalidations([{ family: "settings" }]);
  } else if (request.kind === "mcp-consent") {
    db.insert(mcpToolConsents)
      .values({ serverId: request.serverId, toolName: request.toolName, consent: "always" })
      .onConflictDoUpdate({
        target: [mcpToolConsents.serverId, mcpToolConsents.toolName],
        set: { consent: "always" },
      })
      .run();
    publishInvalidations([{ family: "mcp-consents" }]);
  }
}

export interface ToolConsentRequest {
  /** The call in the chat's answer that waits for it; absent for one of a sub-agent. */
  toolCallId?: string | undefined;
  toolName: string;
  toolDescription?: string | null;
  inputPreview?: string | null;
  abortSignal?: AbortSignal | undefined;
}

/** Asks whether a tool may run. Null when the user has not answered in time, and after an abort. */
export async function requestAgentToolConsent(
  chatId: number,
  { abortSignal, ...tool }: ToolConsentRequest,
): Promise<boolean | null> {
  const requestId = userInputService.request({
    kind: "agent-consent",
    chatId,
    classifier: "none",
    ...tool,
  });
  const answer = await userInputService.park(requestId, abortSignal);
  return answer?.kind === "agent-consent" ? answer.decision !== "decline" : null;
}

/** Returns the answers by question id; null when the user gave none. */
export async function requestQuestionnaire(
  chatId: number,
  questions: UserInputQuestion[],
  { abortSignal, toolCallId }: Pick<ToolConsentRequest, "abortSignal" | "toolCallId">,
): Promise<Record<string, string> | null> {
  const requestId = userInputService.request({
    kind: "questionnaire",
    chatId,
    toolCallId,
    classifier: "none",
    questions,
  });
  const answer = await userInputService.park(requestId, abortSignal);
  return answer?.kind === "questionnaire" ? answer.answers : null;
}
