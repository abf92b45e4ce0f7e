/*
 * Sets up one agent turn on a test host, so that a test can call its tools directly. The turn's
 * context, an empty assistant message in the database and the tools all belong to the same chat
 * and request. A tool's question goes to the window opened here, where nextRequest finds it and
 * can answer it. A test should therefore start such a call without awaiting it, answer through
 * nextRequest, and then await the call. One abort signal reaches both calls and questions, so
 * cancel affects both.
 */
import { randomUUID } from "node:crypto";
import { createOpenAICompatible } from "@ai-sdk/openai-compatible";
import { vi } from "vitest";
import type { UserInputRequest, UserInputResponse } from "#bridge/contracts/user-input.ts";
import { userInputContracts, userInputEvents } from "#bridge/contracts/user-input.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { requestAgentToolConsent, requestQuestionnaire } from "#host/chat/user-input/index.ts";
import { db, messages } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import type { TestApp, TestHost } from "#testing/host.ts";
import type { BrowserAutomationServices } from "../browser/automation.ts";
import { createBrowserAutomationTool } from "../browser/tool.ts";
import type { AgentServices } from "../services.ts";
import { buildTurnTools } from "../turn-tools.ts";

/**
 * The browser tool gets an empty object for its services, so a test that really uses the browser
 * must pass its own browserTool.
 */
export const noServices: AgentServices = {
  browserTool: createBrowserAutomationTool({} as BrowserAutomationServices),
  tools: [],
  turnTools: () => [],
  mcp: { listTools: async () => ({}) },
};

/**
 * Settings and services are merged one level deep: a test that passes providerSettings replaces
 * the whole default, including the openrouter key. The other context fields replace the defaults
 * outright.
 */
export interface TestTurnOptions extends Partial<Omit<TurnToolContext, "settings">> {
  settings?: Partial<TurnToolContext["settings"]>;
  services?: Partial<AgentServices>;
  contextWindow?: number;
}

/** The real tools of a turn in a new chat, called by the test in place of a model. */
export function startTestTurn(
  host: TestHost,
  app: Pick<TestApp, "id">,
  { settings, services, contextWindow, ...fields }: TestTurnOptions = {},
) {
  const chatId = fields.chatId ?? host.addChat(app.id);
  const window = host.openWindow();
  const cancellation = new AbortController();
  const abortSignal = cancellation.signal;
  const baseURL = process.env.OPENROUTER_BASE_URL ?? "";
  const provider = createOpenAICompatible({ name: "openrouter", baseURL, includeUsage: true });
  const turn = {
    appId: app.id,
    inFolder: (work) => workInFolder(app.id, "test-turn", work),
    chatId,
    requestId: randomUUID(),
    knownFiles: new KnownFiles(),
    chatMode: "local-agent" as const,
    isChatProject: false,
    usesPlanner: false,
    prompt: "Build it",
    attachmentNames: [],
    settings: {
      ...readSettings(),
      providerSettings: { openrouter: { apiKey: { value: "key" } } },
      ...settings,
    },
    selectedModel: { provider: "openrouter", name: "gpt-4.1", effortLevel: "medium" as const },
    modelClient: { model: provider("gpt-4.1"), builtinProviderId: "openrouter" },
    sender: window,
    abortSignal,
    needsAppBlueprint: false,
    planAcceptInNewChat: false,
    hasReadOthers: () => false,
    onTodosUpdate: vi.fn(),
    onFilesChanged: vi.fn(),
    onToolCallBegun: vi.fn(),
    onToolCallFailed: vi.fn(),
    onTokensUsed: vi.fn(),
    writeTag: vi.fn(),
    showImage: vi.fn(),
    endTurn: vi.fn(),
    // The request is spread last, so a signal of its own takes the place of the turn's.
    requestToolConsent: (request) => requestAgentToolConsent(chatId, { abortSignal, ...request }),
    requestQuestionnaire: (questions, request) =>
      requestQuestionnaire(chatId, questions, { abortSignal, ...request }),
    ...fields,
  } satisfies TurnToolContext;
  // The id is read from the finished turn, since a test may have passed its own requestId.
  const answer = { chatId, requestId: turn.requestId, content: "" };
  db.insert(messages)
    .values({ ...answer, role: "assistant" })
    .run();
  const tools = buildTurnTools({ ...noServices, ...services }, turn, contextWindow);
  // The index of the next unseen request among those of this chat. With two requests waiting, the
  // first nextRequest returns index 0 and the second index 1. It grows only after the wait
  // succeeds, so a wait that times out skips nothing.
  let seenRequests = 0;

  async function call(name: string, input: unknown = {}): Promise<string> {
    const tool = tools[name];
    if (!tool) throw new Error(`The turn has no tool ${name}`);
    // The tool's name doubles as the call id, so two calls of one tool can't be told apart by id
    // in the mocks.
    return String(await tool.execute(input, { abortSignal, toolCallId: name }));
  }

  const requests = () =>
    (window.received(userInputEvents.requested.channel) as UserInputRequest[]).filter(
      (request) => request.chatId === chatId,
    );

  /** Waits for the next question to the user, and gives the response if there is one. */
  async function nextRequest(response?: UserInputResponse): Promise<UserInputRequest> {
    const request = await vi.waitUntil(() => requests()[seenRequests], { interval: 5 });
    seenRequests++;
    if (response)
      await window.request(userInputContracts.respond, { requestId: request.requestId, response });
    return request;
  }

  return {
    ...turn,
    window,
    tools,
    call,
    // A result that isn't JSON, such as a failure told in plain words, makes this reject.
    callForJson: async (name: string, input?: unknown): Promise<unknown> =>
      JSON.parse(await call(name, input)),
    requests,
    nextRequest,
    cancel: () => cancellation.abort(),
  };
}
