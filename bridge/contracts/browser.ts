/*
 * Declares the requests and events through which windows drive embedded browser sessions, with a
 * zod schema for what crosses each channel. `createSession` turns a profile id into a `sessionId`,
 * and the calls that place, show, steer or close a session must send that id back. Page changes
 * and the progress of automation travel the other way, as the events at the end.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { okSchema } from "./common.ts";

const sessionId = z.string();
/**
 * One to 48 lowercase letters, digits or hyphens: `work-2` passes, while `Work`, `a/b` and the
 * empty string are refused.
 */
const profileId = z.string().regex(/^[a-z0-9-]{1,48}$/);
const selector = z.string().min(1).max(500);
/**
 * Zero passes, so an import that found nothing is still a valid answer; fractions and negative
 * numbers are not.
 */
const count = z.int().nonnegative();

/** Which cookies and storage an embedded browser session uses. */
const browserProfileSchema = z.object({
  id: profileId,
  name: z.string().min(1).max(80),
  /** Kept across restarts. */
  persistent: z.boolean(),
});
export type BrowserProfile = z.infer<typeof browserProfileSchema>;

/**
 * `type` decides which other fields are required: `click` without a selector fails, `back` needs
 * nothing more. The url must parse as a whole one, so `example.com` without a scheme is refused.
 * `fill` accepts an empty value but none above 20,000 characters.
 */
const browserActionSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("navigate"), url: z.url() }),
  z.object({ type: z.literal("back") }),
  z.object({ type: z.literal("forward") }),
  z.object({ type: z.literal("reload") }),
  z.object({ type: z.literal("click"), selector }),
  z.object({ type: z.literal("fill"), selector, value: z.string().max(20_000) }),
]);
export type BrowserAction = z.infer<typeof browserActionSchema>;

/**
 * `url` is a plain string here, unlike in `navigate`, so a page's address isn't refused for its
 * form.
 */
const browserChangedEventSchema = z.object({
  sessionId,
  url: z.string(),
  title: z.string(),
  loading: z.boolean(),
});
export type BrowserChangedEvent = z.infer<typeof browserChangedEventSchema>;

/** How far an operation of the agent on a page has come. */
const browserAutomationEventSchema = z.object({
  phase: z.enum(["started", "completed", "failed"]),
  tool: z.string(),
  args: z.record(z.string(), z.unknown()).default({}),
  url: z.string().optional(),
  /** Why it failed. */
  message: z.string().optional(),
  /** What a reading of the page found. */
  elements: z.array(z.object({ index: z.number(), tag: z.string(), text: z.string() })).optional(),
  /** In milliseconds since the epoch. */
  timestamp: z.number(),
});
/**
 * Inferred from the parsed side of the schema: `args` is required in this type, although a payload
 * may omit it and gets `{}`.
 */
export type BrowserAutomationEvent = z.infer<typeof browserAutomationEventSchema>;

/**
 * `runAction` spreads the shape of `okSchema` to answer with a `url` beside `ok`.
 */
export const browserContracts = {
  createSession: defineContract({
    channel: "browser:create-session",
    input: z.object({ profileId }),
    /** `homePage` is the start page, and the site of typed searches. */
    output: z.object({ sessionId, profile: browserProfileSchema, homePage: z.string() }),
  }),
  setBounds: defineContract({
    channel: "browser:set-bounds",
    input: z.object({
      sessionId,
      x: z.number(),
      y: z.number(),
      width: z.number(),
      height: z.number(),
    }),
    output: okSchema,
  }),
  setVisible: defineContract({
    channel: "browser:set-visible",
    input: z.object({ sessionId, visible: z.boolean() }),
    output: okSchema,
  }),
  /** Brings the sign-ins of an installed browser along. */
  importSession: defineContract({
    channel: "browser:import-session",
    input: z.object({ executablePath: z.string().min(1), profilePath: z.string().min(1) }),
    output: z.object({ imported: count, domains: count }),
  }),
  runAction: defineContract({
    channel: "browser:run-action",
    input: z.object({ sessionId, action: browserActionSchema }),
    output: z.object({ ...okSchema.shape, url: z.string() }),
  }),
  closeSession: defineContract({
    channel: "browser:close-session",
    input: z.object({ sessionId }),
    output: okSchema,
  }),
};

export const browserEvents = {
  changed: defineEvent({ channel: "browser:changed", payload: browserChangedEventSchema }),
  automation: defineEvent({ channel: "browser:automation", payload: browserAutomationEventSchema }),
};
