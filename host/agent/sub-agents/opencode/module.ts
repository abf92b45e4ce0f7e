// What the bridge needs of the external runtime's module. The module is not shipped: whoever has
// one names its file in VELKRIN_STUDIO_AGENT_RUNTIME_MODULE.
import type { LanguageModelV4 } from "@ai-sdk/provider";

export interface OpenCodeModule {
  createRuntime(options: OpenCodeOptions): Promise<OpenCodeRuntime>;
}

interface OpenCodeOptions {
  app: { name: string; version: string };
  database: { path: string };
  models: { fetch: boolean };
  config: { project: boolean; claude: boolean; content: string };
  fs: { filewatcher: boolean };
  plugins: OpenCodePlugin[];
}

/**
 * Only both fields together name a model: the bridge joins them into one key to find the client
 * that it has lent.
 */
export interface OpenCodeModelRef {
  id: string;
  providerID: string;
}

export interface OpenCodePermissionRule {
  action: string;
  resource: string;
  effect: "allow" | "ask" | "deny";
}

/**
 * A session is created first, and its `id` is the `sessionID` of the other calls. Since `prompt`
 * returns early, how the execution ended is learned from the events.
 */
export interface OpenCodeRuntime {
  listModels(): Promise<OpenCodeModelRef[]>;
  createSession(options: {
    agent: string;
    model: OpenCodeModelRef;
    location: { directory: string };
    permissions: OpenCodePermissionRule[];
    metadata: Record<string, string>;
  }): Promise<{ id: string }>;
  /** Events published after the first one was asked for are kept until they are read. */
  subscribe(types: readonly OpenCodeEvent["type"][]): AsyncIterable<OpenCodeEvent>;
  /** Returns once the prompt is accepted, before the execution ends. */
  prompt(request: { sessionID: string; text: string }): Promise<void>;
  interrupt(request: { sessionID: string }): Promise<void>;
  /**
   * `requestID` takes the `id` of a "permission.asked" event.
   */
  replyToPermission(reply: {
    sessionID: string;
    requestID: string;
    decision: "once" | "reject";
  }): Promise<void>;
  removeSession(request: { sessionID: string }): Promise<void>;
  close(): Promise<void>;
}

export interface OpenCodePermissionQuestion {
  action: string;
  resources: string[];
  message?: string;
}

/**
 * Maps the type of each event to its data. An entry added here also extends `OpenCodeEvent` and
 * the types that `subscribe` accepts.
 */
interface EventData {
  "session.text.delta": { ordinal: number; delta: string };
  "session.text.ended": { ordinal: number; text: string };
  "session.tool.input.started": { id: string; name: string };
  "session.tool.called": { id: string; input: unknown; executed: boolean };
  "session.tool.success": { id: string; content: unknown; executed: boolean };
  "session.tool.failed": { id: string; content?: unknown; error: unknown; executed: boolean };
  "session.step.ended": { tokens: { input: number; output: number } };
  "session.execution.succeeded": object;
  "session.execution.failed": { error: unknown };
  "session.execution.interrupted": object;
  "permission.asked": OpenCodePermissionQuestion & { id: string };
}

/**
 * A union with one member per entry of `EventData`, so a check of `type` narrows `data`: for
 * "session.step.ended" it holds `tokens` and `sessionID`. Every event carries the `sessionID`, by
 * which a reader can tell sessions apart.
 */
export type OpenCodeEvent = {
  [Type in keyof EventData]: { type: Type; data: EventData[Type] & { sessionID: string } };
}[keyof EventData];

export interface OpenCodePlugin {
  id: string;
  setup(host: OpenCodePluginHost): void;
}

/**
 * Hooks return nothing, so a replacement is made by assigning to the call object that they are
 * given.
 */
export interface OpenCodePluginHost {
  transformProviders(transform: (registry: OpenCodeProviderRegistry) => void): void;
  /** A hook may replace the field that bears its name. */
  hook(name: "sdk", hook: (call: { model: OpenCodeModelRef; sdk?: unknown }) => void): void;
  hook(
    name: "language",
    hook: (call: { model: OpenCodeModelRef; language?: LanguageModelV4 }) => void,
  ): void;
}

/**
 * `get` gives undefined for an unknown provider, and its models come as a map while `add` takes an
 * array. The bridge copies a record it has got and adds it under an id of its own.
 */
export interface OpenCodeProviderRegistry {
  get(providerId: string): { provider: object; models: Map<string, object> } | undefined;
  add(provider: { info: { id: string }; models: OpenCodeModelRef[] }): void;
}
