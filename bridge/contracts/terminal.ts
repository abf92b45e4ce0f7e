import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { okSchema } from "./common.ts";

const sessionId = z.string().min(1);
const sessionRef = z.object({ sessionId });
const size = { cols: z.int().min(1).max(500), rows: z.int().min(1).max(200) };
const offset = z.int().nonnegative();

/** How a shell ended; both are null when it was killed or removed. */
const exit = { exitCode: z.number().nullable(), signal: z.number().nullish() };

const terminalOpenResultSchema = z.object({
  sessionId: z.string(),
  shell: z.string(),
  cwd: z.string(),
  appName: z.string(),
  scrollback: z.string(),
  /** False when the window joined the session that the app already had. */
  created: z.boolean(),
  exited: z.object(exit).optional(),
  /** The app whose session had to make space. */
  evicted: z.object({ appId: z.number(), appName: z.string() }).optional(),
});
export type TerminalOpenResult = z.infer<typeof terminalOpenResultSchema>;

/** The offsets count the characters of the session's whole output. */
export const terminalDataEventSchema = z.object({
  sessionId: z.string(),
  chunk: z.string(),
  startOffset: offset,
  endOffset: offset,
});
export type TerminalDataEvent = z.infer<typeof terminalDataEventSchema>;

export const terminalExitEventSchema = z.object({ sessionId: z.string(), ...exit });

/** Each session has two event channels of its own, named when it starts. */
export const terminalDataChannelPrefix = "terminal:data:";
export const terminalExitChannelPrefix = "terminal:exit:";

export const terminalContracts = {
  open: defineContract({
    channel: "terminal:open",
    input: z.object({ appId: z.number(), ...size }),
    output: terminalOpenResultSchema,
  }),
  close: defineContract({ channel: "terminal:close", input: sessionRef, output: okSchema }),
  kill: defineContract({ channel: "terminal:kill", input: sessionRef, output: okSchema }),
  write: defineContract({
    channel: "terminal:write",
    input: z.object({ sessionId, data: z.string().max(1024 * 1024) }),
    output: okSchema,
  }),
  resize: defineContract({
    channel: "terminal:resize",
    input: z.object({
      sessionId,
      ...size,
      /** Makes the program draw its screen again also if it has this size already. */
      mustRedraw: z.boolean().optional(),
    }),
    output: okSchema,
  }),
  serialize: defineContract({
    channel: "terminal:serialize",
    input: sessionRef,
    /** The size is the one for which the end of the output was written. */
    output: z.object({ scrollback: z.string(), scrollbackEndOffset: offset, ...size }),
  }),
};
