/*
 * Declares a help chat that can be asked with a plain request or as a stream, both on one channel
 * and with one input, and cancelled by its session id.
 */
import { z } from "zod";
import { defineContract, defineEvent, defineStream } from "#bridge/shared/contract.ts";
import { okSchema } from "./common.ts";

/**
 * Used bare as the input of `cancel`, and as a property everywhere else.
 */
const sessionId = z.string();
const helpRequest = z.object({ sessionId, message: z.string() });

export const helpContracts = {
  /** Asks without following the answer; `helpStreamContract` is the same request with its events. */
  start: defineContract({ channel: "help:chat:start", input: helpRequest, output: okSchema }),
  cancel: defineContract({ channel: "help:chat:cancel", input: sessionId, output: okSchema }),
};

/**
 * `keyField` names the property that ties events to their request, so each payload here has to
 * carry `sessionId`.
 */
export const helpStreamContract = defineStream({
  channel: "help:chat:start",
  input: helpRequest,
  keyField: "sessionId",
  events: {
    chunk: defineEvent({
      channel: "help:chat:response:chunk",
      payload: z.object({ sessionId, delta: z.string() }),
    }),
    end: defineEvent({ channel: "help:chat:response:end", payload: z.object({ sessionId }) }),
    error: defineEvent({
      channel: "help:chat:response:error",
      payload: z.object({ sessionId, error: z.string() }),
    }),
  },
});
