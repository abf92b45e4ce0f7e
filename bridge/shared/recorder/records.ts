import { z } from "zod";
import { parseJson } from "../json.ts";

/** How a journey, and the test made from it, signs the test user in. */
const testAuthModeSchema = z.enum(["none", "neon-better-auth", "supabase-password"]);
export type TestAuthMode = z.infer<typeof testAuthModeSchema>;

const credentials = { email: z.string(), password: z.string() };

/** How the preview signs the throwaway test user in. */
export const recordingAuthSetupSchema = z.discriminatedUnion("mode", [
  z.object({ mode: z.literal("none") }),
  z.object({ mode: z.literal("neon-better-auth"), ...credentials }),
  z.object({
    mode: z.literal("supabase-password"),
    ...credentials,
    projectUrl: z.string(),
    anonKey: z.string(),
  }),
]);
export type RecordingAuthSetup = z.infer<typeof recordingAuthSetupSchema>;

const locatorInPage = z.object({
  kind: z.enum(["testid", "role", "placeholder", "label", "text", "css"]),
  value: z.string().max(1024),
  /** The accessible name that goes with a role. */
  name: z.string().max(1024).optional(),
  exact: z.boolean().optional(),
  /** Which one of several matches. */
  nth: z.int().nonnegative().optional(),
  /**
   * What holds the element, by a text in it: a row of a list or table, or, without a role, the
   * smallest part of the page with this text and such an element.
   */
  within: z
    .object({ role: z.string().max(1024).optional(), text: z.string().max(1024) })
    .optional(),
});

/** How a recorded element is found again. */
const recorderLocatorSchema = locatorInPage.extend({
  /** The frames that the app embeds around the element, the outermost first. */
  frames: z.array(locatorInPage).max(10).optional(),
});
export type RecorderLocator = z.infer<typeof recorderLocatorSchema>;

/** Whether a path leads to a page of the app itself, whatever the app's address is. */
export function isAppRelativePath(path: string): boolean {
  // Browsers drop these characters before they read an address, so "/\n/host" names a host.
  const read = path.replaceAll(/[\t\n\r]/g, "");
  const origin = "http://app.invalid";
  return /^\/(?![/\\])/.test(read) && URL.parse(read, origin)?.origin === origin;
}

const locator = recorderLocatorSchema;
const value = z.string().max(10_000);

/** From the element's corner, in CSS pixels. */
const position = z.object({ x: z.number(), y: z.number() });
const clickPlace = {
  locator,
  /** Absent for the element's middle. */
  position: position.optional(),
};
export type ClickPlace = z.infer<z.ZodObject<typeof clickPlace>>;

/** One step of a recorded journey. */
export const recordedActionSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("click"),
    ...clickPlace,
    button: z.literal("right").optional(),
    modifiers: z.array(z.enum(["Alt", "Control", "Meta", "Shift"])).optional(),
  }),
  z.object({ kind: z.literal("dblclick"), ...clickPlace }),
  z.object({ kind: z.literal("hover"), locator }),
  /** For a row that is not in the page, or not yet loaded, before its list has scrolled that far. */
  z.object({
    kind: z.literal("scroll"),
    locator,
    /** Absent when the page itself scrolls. */
    list: locator.optional(),
    left: z.number(),
    top: z.number(),
  }),
  /** For what appears a moment after typing, and which the next key chooses. */
  z.object({
    kind: z.literal("waitFor"),
    locator,
    /** For an entry that only screen readers find, beside the one that is seen. */
    state: z.literal("attached").optional(),
    /** The text of the entry that the list of this field has to mark. */
    active: value.optional(),
  }),
  /** A drop on the dragged element itself is one beside it, on no other element. */
  z.object({ kind: z.literal("drag"), locator, from: position, to: locator, at: position }),
  /** How the user answered what the page asked in a box of the browser during the step before. */
  z.object({ kind: z.literal("accept"), answer: value.optional() }),
  z.object({ kind: z.literal("dismiss") }),
  /** Something that no test can do again, such as choosing a file. */
  z.object({ kind: z.literal("skipped"), what: z.string().max(200) }),
  z.object({
    kind: z.literal("fill"),
    locator,
    value,
    /** For an empty field whose app waits for keys, and for what is typed into a formatted text. */
    byKeys: z.literal(true).optional(),
  }),
  z.object({
    kind: z.literal("press"),
    /** Absent for a key pressed on the page. */
    locator: locator.optional(),
    key: z.string().max(64),
  }),
  z.object({ kind: z.literal("check"), locator }),
  z.object({ kind: z.literal("uncheck"), locator }),
  z.object({ kind: z.literal("select"), locator, values: z.array(value).max(100) }),
  z.object({
    kind: z.literal("navigate"),
    path: z
      .string()
      .max(2048)
      .refine(isAppRelativePath, { message: "navigate path must be app-relative" }),
    /** The page where the journey began. */
    initial: z.literal(true).optional(),
  }),
  z.object({ kind: z.literal("back") }),
  z.object({ kind: z.literal("forward") }),
  z.object({ kind: z.literal("reload") }),
]);
export type RecordedAction = z.infer<typeof recordedActionSchema>;

/** For what the previewed page reports: only the window may mark the page where a journey began. */
export function parseRecordedAction(data: unknown): RecordedAction | undefined {
  const { data: action, error } = recordedActionSchema.safeParse(data);
  // Left out without a word, it would be missed only when the test fails.
  if (error?.issues.some(({ code }) => code === "too_big"))
    return { kind: "skipped", what: "a step with a very long text." };
  return action?.kind === "navigate" ? { kind: "navigate", path: action.path } : action;
}

export const maxRecordedActions = 5000;

const maxTestNameLength = 120;

const viewportSchema = z.object({ width: z.int().positive(), height: z.int().positive() });
export type Viewport = z.infer<typeof viewportSchema>;

export const recordedTestDraftSchema = z.object({
  version: z.literal(1),
  draftId: z.string().min(1).max(128),
  testName: z.string().trim().min(1).max(maxTestNameLength).optional(),
  authMode: testAuthModeSchema,
  /** The preview's size: many apps have other menus on a narrow page. */
  viewport: viewportSchema.optional(),
  actions: z.array(recordedActionSchema).max(maxRecordedActions),
});
export type RecordedTestDraft = z.infer<typeof recordedTestDraftSchema>;

export function recordingNeedsAuth(draft: Pick<RecordedTestDraft, "authMode">): boolean {
  return draft.authMode !== "none";
}

/** A test's name on one line, no longer than a draft may hold; empty without a name. */
export function normalizeTestName(name = ""): string {
  return name.replaceAll(/\s+/g, " ").trim().slice(0, maxTestNameLength).trim();
}

/** One line of a proposed test: a recorded step, or something to check after it. */
const assertionProposalItemSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("step"),
    /** Index into the statements of the test's body. */
    stepIndex: z.int().nonnegative(),
    text: z.string().max(20_000),
  }),
  z.object({
    kind: z.literal("assertion"),
    id: z.string().min(1).max(128),
    text: z.string().max(2000),
    code: value.nullable(),
    needsCode: z.boolean(),
    origin: z.enum(["model", "user"]),
  }),
]);
export type AssertionProposalItem = z.infer<typeof assertionProposalItemSchema>;

export const assertionProposalItemsSchema = z.array(assertionProposalItemSchema).max(10_000);

export const assertionProposalIdSchema = z.string().max(128);

/** What the response tag of proposed assertions holds as JSON. */
const assertionProposalPayloadSchema = z.object({
  version: z.literal(2),
  appId: z.int(),
  draft: recordedTestDraftSchema,
  testTitle: z.string(),
  specPath: z.string().nullable(),
  items: assertionProposalItemsSchema,
  pendingWriteItems: assertionProposalItemsSchema.optional(),
});
export type AssertionProposalPayload = z.infer<typeof assertionProposalPayloadSchema>;

export function parseAssertionPayload(json: string): AssertionProposalPayload | undefined {
  return assertionProposalPayloadSchema.safeParse(parseJson(json)).data;
}

export type AssertionItem = Extract<AssertionProposalItem, { kind: "assertion" }>;

export function isAssertionItem(item: AssertionProposalItem): item is AssertionItem {
  return item.kind === "assertion";
}

export function countAssertionItems(items: readonly AssertionProposalItem[]): number {
  return items.filter(isAssertionItem).length;
}
