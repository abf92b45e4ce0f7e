import type { LanguageModelV4, SharedV4ProviderOptions } from "@ai-sdk/provider";
import type { CallFailure } from "#host/chat/stream/agent-tools.ts";
import type { TokenCounts } from "#host/chat/stream/token-usage.ts";
import type { AgentToolSet } from "../tool-set/tool.ts";

export const maxKeptActions = 100;

/** What a sub-agent's loop is given, whichever runtime carries it out. */
export interface Subtask {
  model: LanguageModelV4;
  systemPrompt: string;
  prompt: string;
  maxSteps: number;
  callSettings: {
    maxOutputTokens: number;
    temperature?: number;
    providerOptions?: SharedV4ProviderOptions;
  };
  isChatProject: boolean;
  abortSignal: AbortSignal;
  /** After each step, so that a run that fails or is cancelled counts too. */
  onTokensUsed(tokens: TokenCounts): void;
}

export interface SubtaskTools {
  tools: AgentToolSet;
  /** Why the calls with these ids have done nothing, which their results tell only in words. */
  failures: Map<string, CallFailure>;
  /** The tools that the model is not shown in its next step. */
  hidden?: ReadonlySet<string>;
  /** What the model must know about tools that it was to get, and has not. */
  missing?: string[];
}

export interface SubAgentAction {
  tool: string;
  input: unknown;
  outputPreview?: string;
}

export interface SubtaskResult {
  status: "complete" | "partial" | "blocked";
  text: string;
  notes: string;
  hasReadOutsideText?: boolean;
  inputTokens: number;
  outputTokens: number;
  actionsTaken: SubAgentAction[];
}

/** A value on one short line. */
export function previewOf(value: unknown, maxLength = 350): string {
  const text = typeof value === "string" ? value : (JSON.stringify(value) ?? "");
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > maxLength ? `${line.slice(0, maxLength).toWellFormed()}…` : line;
}

export function joinTexts(texts: string[]): string {
  return texts
    .map((text) => text.trim())
    .filter(Boolean)
    .join("\n\n");
}
