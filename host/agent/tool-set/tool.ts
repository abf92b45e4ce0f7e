import type { Schema } from "ai";
import type { z } from "zod";
import type { LocalAgentToolOptions } from "./options.ts";

/** What a tool knows of the turn or sub-agent run that calls it. */
export interface ToolCall extends LocalAgentToolOptions {
  abortSignal: AbortSignal | undefined;
  /** When the turn or the sub-agent run began. */
  startedAt: number;
  /** In characters. What a result has beyond it is cut out of its middle, so fit it before. */
  maxLength: number;
}

/**
 * One tool. The tool set runs the guard, validates the input, checks the file scope and turns a
 * failure into a text, so `run` only does the work.
 */
export interface AgentTool<Input = unknown> {
  name: string;
  /** For the model. */
  description: string;
  input: z.ZodType<Input>;
  /** The paths in the input that must be within a sub-agent's allowed files. */
  scopedPaths?(input: Input): string[];
  /** Precedes the message of whatever `run` throws, such as "Error reading src/App.tsx". */
  failure(input: Partial<Input>): string;
  /** For a text that the model wants whole, such as a file: how many times longer it may be. */
  lengthFactor?: number;
  /** A result that is no text reaches the model as indented JSON. */
  run(input: Input, call: ToolCall): unknown;
  /** For placeholders, which have no effect that a consent could forbid. */
  skipsGuard?: boolean;
}

/** For `run` to throw when its message is the whole result, without the tool's `failure` text. */
export class ToolFailure extends Error {}

/** Infers the type of the input from its schema. */
export const defineTool = <Input>(tool: AgentTool<Input>): AgentTool => tool;

export type ToolExecutor = (
  input: unknown,
  callOptions: { abortSignal?: AbortSignal; toolCallId?: string },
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
