import type { Schema } from "ai";
import type { z } from "zod";
import type { CallFailure, TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import type { LocalAgentToolOptions } from "./options.ts";

/** What a tool knows of the turn or sub-agent run that calls it. */
export interface ToolCall extends LocalAgentToolOptions {
  abortSignal: AbortSignal | undefined;
  toolCallId: string | undefined;
  /** The work of the call starts. Throws when the turn was stopped while the call waited for that. */
  begin(): void;
  /**
   * Throws unless the user agrees, or always allows the tool. Tells whether he has seen the question. Only
   * for a tool that `mayAsk`.
   */
  ask(question: Omit<Approval<unknown>, "input">): Promise<boolean>;
  /** The files and folders that the input names. */
  places: string[];
  /** When the turn or the sub-agent run began. */
  startedAt: number;
  /** In characters. What a result has beyond it is cut out of its middle, so fit it before. */
  maxLength: number;
}

/** The main agent of a turn, or sub-agents by what their role may do. */
export type AgentKind = "main" | "reader" | "tester" | "editor";

export const everyAgent: readonly AgentKind[] = ["main", "reader", "tester", "editor"];

/** From the least to the greatest. */
export const toolEffects = ["reads", "acts", "edits"] as const;
export type ToolEffect = (typeof toolEffects)[number];

export type ToolTopic = "office" | "media";

/** What a user is asked about a call. */
export interface Approval<Input> {
  /** What the tool does, in words for him. */
  description: string;
  /** The call as he sees it. */
  shown: unknown;
  /** Asks also one who always allows the tool. */
  evenAlways?: boolean;
  /** What `run` receives once he has agreed. */
  input: Input;
}

/**
 * One tool. The tool set runs the guard, validates the input, checks the file scope, asks the user
 * and turns a failure into a text, so `run` only does the work.
 */
export interface AgentTool<Input = unknown> {
  name: string;
  /**
   * "reads": changes nothing of the user, and so is allowed by default, also in ask mode. "edits":
   * changes files of the app.
   */
  effect: ToolEffect;
  /** Each call asks the user, unless he always allows the tool. All others run without asking. */
  asksFirst?(input: Input, call: ToolCall): Approval<Input> | Promise<Approval<Input>>;
  /** Some calls ask the user, by `ask`. */
  mayAsk?: true;
  /** Without it: the main agent, and sub-agents that may edit. */
  offeredTo?: readonly AgentKind[];
  /**
   * It takes the tool to read and change an app, or the user has set up what it needs. A model with a
   * small window, as local ones have at first, gets no others.
   */
  isEssential?: true;
  /** Sub-agents get the tool only for such work. */
  topic?: ToolTopic;
  /** Takes long and leaves alone what other calls read, so several may run at the same time. */
  runsBeside?: true;
  /** The tool may wait for minutes for other work on the app, and then calls `begin` itself. */
  beginsItself?: true;
  /** The tool is of no use in a chat project. */
  needsCode?: boolean;
  /** Whether the turn has what the tool needs; a model pays for each tool that it is sent. */
  isUsable?(turn: TurnToolContext): boolean;
  /** For the user, where the permissions page needs other words than the model. */
  summary?: string;
  /** For the model. */
  description: string;
  input: z.ZodType<Input>;
  /** The files and folders that the input names: a sub-agent may be denied them, and an undo restores them. */
  scopedPaths?(input: Input): string[];
  /** Precedes the message of whatever `run` throws, such as "Error reading src/App.tsx". */
  failure(input: Partial<Input>): string;
  /** For a text that the model wants whole, such as a file: how many times longer it may be. */
  lengthFactor?: number;
  /** A result that is no text reaches the model as indented JSON. */
  run(input: Input, call: ToolCall): unknown;
}

/** For `run` to throw when its message is the whole result, without the tool's `failure` text. */
export class ToolFailure extends Error {
  readonly reason: CallFailure;

  constructor(message: string, reason: CallFailure = {}) {
    super(message);
    this.reason = reason;
  }
}

/** Says why a call has done nothing, for which it is not to blame. */
export const skipped = (message: string) => new ToolFailure(message, { wasSkipped: true });

/** Infers the type of the input from its schema. */
export const defineTool = <Input>(tool: AgentTool<Input>): AgentTool => tool;

export type ToolExecutor = (
  input: unknown,
  callOptions: {
    abortSignal?: AbortSignal;
    toolCallId?: string;
    isApproved?: boolean;
    /** Those that the model has answered with the call. */
    messages?: unknown;
  },
) => Promise<unknown>;

/** A tool as the model client takes it. */
interface AgentToolDefinition {
  description: string;
  inputSchema: Schema;
  execute: ToolExecutor;
}

export type AgentToolSet = Record<string, AgentToolDefinition>;

/** The result of a tool whose service is missing where it is called. */
export const notAvailable = "not available in this build";
