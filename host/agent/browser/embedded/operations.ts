/*
 * Carries out the agent's browser operations on an embedded page. Most entries of the table are
 * wrapped so that the address is read once the work is done. Those that click, type, choose or
 * answer a dialog pass their input to effectsOf, which listens first, then acts, waits for loading
 * and turns what happened into a note. Because an input can open or close a window, the page acted
 * on and the page reported may differ.
 */
import { setTimeout as wait } from "node:timers/promises";
import { browserSearchUrl } from "#bridge/shared/browser-addresses.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { EmbeddedView } from "#host/desktop/types.ts";
import { assertNoServedSecret } from "../../tools/own-preview.ts";
import { notPublic } from "../../tools/public-page.ts";
import { acceptsDialog, asText, type OperationArgs } from "../vocabulary.ts";
import { clickAt, moveTo, sendKeys } from "./input.ts";
import { homePage, normalizeBrowserUrl } from "./addresses.ts";
import { type CurrentPage, describeRefusedDownload } from "./sessions.ts";

/** `current` is where the agent works once the operation has opened or closed a page. */
type Operation<Result = unknown> = (
  view: EmbeddedView,
  args: OperationArgs,
  current: CurrentPage,
) => Promise<Result>;

const tabId = "embedded-task-tab";

export const inOwnWindow =
  "You are now in a window that a page has opened. close_tab closes it; switch_tab leaves it open and goes back.";

/**
 * A missing index becomes null rather than NaN, and stays apart from element 0.
 */
const optionalIndex = ({ index }: OperationArgs) => (index === undefined ? null : Number(index));
/**
 * Falls back only where Number() gives NaN: undefined and "abc" do, while null and "" count as 0.
 */
const numberOr = (value: unknown, fallback: number) =>
  Number.isNaN(Number(value)) ? fallback : Number(value);

const onlyFocus =
  "This gave the field the focus, and no more. If a list or a calendar should have opened, write what you would choose there.";

/** Adds the page's address, as it is after the operation, to its result. */
const withUrl =
  (operation: Operation<object | void>): Operation =>
  async (view, args, current) => ({
    ...(await operation(view, args, current)),
    url: current.get().url(),
  });

/** Much of what a click does begins a moment later: a download, or what a button fetches first. */
const momentMs = 300;
const longestStartMs = 2_000;

/** Waits for the page that an input may load, and tells what else has come of it. */
async function effectsOf(
  view: EmbeddedView,
  current: CurrentPage,
  input: () => Promise<void>,
): Promise<object> {
  const notes: string[] = [];
  // Calls itself for windows that opened windows open in turn. The callback adds to stops,
  // declared below, so it must not run before that line has.
  const follow = (page: EmbeddedView): (() => void)[] => [
    page.on("page-opened", (opened) => stops.push(...follow(opened))),
    page.on("download-refused", (name) => notes.push(describeRefusedDownload(name))),
    page.on("file-wanted", () =>
      notes.push("The page wants a file, and only the user can choose one. He is being asked."),
    ),
  ];
  // Listening starts before the input, or an early event would be missed.
  const stops = [...follow(view), ...current.followLoads()];
  try {
    await unlessClosed(view, input());
    await wait(momentMs);
    const opened = current.get();
    // The page of a new window may not have been asked for yet. Some windows never get one.
    if (opened !== view && !opened.url() && !opened.isLoading()) {
      // The first change ends the wait, whatever it is; a window that never changes costs two
      // seconds at most.
      const { promise: hasBegun, resolve } = Promise.withResolvers<void>();
      stops.push(opened.on("changed", resolve));
      await Promise.race([hasBegun, wait(longestStartMs)]);
    }
    // Settles the page where the agent is now, which need not be the one that took the input.
    await unlessClosed(current.get(), current.get().settle());
  } finally {
    for (const stop of stops) stop();
  }
  // Asked first, since after a close the current page can differ from the view as well, and the
  // other note would be wrong.
  if (view.isDestroyed()) notes.push("This window has closed, and you are back in the one before.");
  else if (current.get() !== view) notes.push(inOwnWindow);
  return notes.length > 0 ? { note: notes.join(" ") } : {};
}

/** A sign-in closes its own window, before it replies. */
const unlessClosed = (page: EmbeddedView, work: Promise<void>) =>
  work.catch((error: unknown) => {
    // Only the failure of a page that is gone is dropped; any other ends the operation.
    if (!page.isDestroyed()) throw error;
  });

async function load(view: EmbeddedView, args: OperationArgs): Promise<void> {
  const url = normalizeBrowserUrl(asText(args.url));
  try {
    await view.load(url);
  } catch (error) {
    // For a blocked address the assertion may throw an error of its own; where it does not, the
    // general refusal follows. Either way a failed load never counts as done.
    if (!errorMessage(error).includes("ERR_BLOCKED_BY_CLIENT")) throw error;
    await assertNoServedSecret(new URL(url));
    throw notPublic(new URL(url));
  }
}

const move = (step: "back" | "forward" | "reload") =>
  withUrl(async (view) => {
    await view[step]();
    await view.settle();
  });

const scrollToEnd = (position: "top" | "bottom") =>
  withUrl(async (view, args) => {
    const index = optionalIndex(args);
    await view.act("scrollToPercent", index, position === "top" ? 0 : 100);
    return { index, position };
  });

const scrollByPage = (direction: -1 | 1) =>
  withUrl(async (view, args) => {
    const index = optionalIndex(args);
    await view.act("scrollByPage", index, direction);
    return { index, direction };
  });

/**
 * The satisfies clause checks each entry yet keeps the exact keys, from which
 * EmbeddedOperationName is made. The executor sorts operations by these names: one that is in none
 * of its sets wakes the page, does not wait for the first page to open, and is refused while a
 * dialog is open.
 */
export const embeddedOperations = {
  browser_go_to_url: withUrl(load),
  /** As a click on the link, without what the page's scripts would do then. */
  browser_follow_link: withUrl(load),
  browser_search: withUrl(async (view, args) => {
    const query = asText(args.query);
    await view.load(browserSearchUrl(query, homePage()));
    return { query };
  }),
  browser_read_page: (view) => view.act("mapElements"),
  browser_click: withUrl(async (view, args, current) => {
    const index = Number(args.index);
    // Located once to aim the mouse and again after the move, because hovering can change the
    // page. If control is no longer the same, the throw comes before the click, and effectsOf
    // still removes its listeners.
    const { place, control } = await view.act("locate", index);
    const effects = await effectsOf(view, current, async () => {
      await moveTo(view, place);
      await view.act("afterQueuedTasks");
      // Many a card shows its buttons only under the mouse. Whoever wanted the card has not asked for these.
      const now = await view.act("locate", index);
      if (now.control !== control)
        throw new Error(
          `Under the mouse, element ${index} shows something else to press, so nothing was clicked. Read the page again.`,
        );
      // Takes the second place, as the element may have shifted since the first.
      await clickAt(view, now.place);
    });
    return { clicked: true, index, ...effects };
  }),
  /** As a click, without what lies around or over the field. */
  browser_click_field: withUrl(async (view, args, current) => {
    const index = Number(args.index);
    await view.act("locate", index);
    let note = {};
    const effects = await effectsOf(view, current, async () => {
      if (await view.act("clickField", index)) note = { note: onlyFocus };
    });
    // The effects are spread last, so a note of theirs replaces onlyFocus.
    return { clicked: true, index, ...note, ...effects };
  }),
  browser_input: withUrl(async (view, args, current) => {
    const index = Number(args.index);
    // Under another name it would empty the field.
    if ((args.text ?? null) === null) throw new Error("There is no text.");
    const effects = await effectsOf(view, current, () =>
      view.act("input", index, asText(args.text)),
    );
    return { input: true, index, ...effects };
  }),
  browser_back: move("back"),
  browser_forward: move("forward"),
  browser_reload: move("reload"),
  browser_wait: withUrl(async (_view, { seconds }) => {
    // Here 45 becomes 30, -2 becomes 0 and "soon" becomes 3. The ceiling keeps a wait well under
    // the executor's limit of 90 seconds.
    const waitedSeconds = clamp(numberOr(seconds, 3), 0, 30);
    await wait(waitedSeconds * 1000);
    return { waitedSeconds };
  }),
  browser_scroll_to_percent: withUrl(async (view, args) => {
    const percent = clamp(numberOr(args.percent, 0), 0, 100);
    const index = optionalIndex(args);
    await view.act("scrollToPercent", index, percent);
    return { percent, index };
  }),
  browser_scroll_to_top: scrollToEnd("top"),
  browser_scroll_to_bottom: scrollToEnd("bottom"),
  browser_previous_page: scrollByPage(-1),
  browser_next_page: scrollByPage(1),
  browser_scroll_to_text: withUrl(async (view, args) => {
    const text = asText(args.text);
    const tag = await view.act("scrollToText", text);
    return tag ? { found: true, text, tag } : { found: false, text };
  }),
  browser_send_keys: withUrl(async (view, { keys }, current) => {
    const sent = asText(keys);
    const effects = await effectsOf(view, current, () => sendKeys(view, sent));
    return { sent, ...effects };
  }),
  browser_get_dropdown_options: withUrl(async (view, args) => {
    const index = Number(args.index);
    return { index, options: await view.act("dropdownOptions", index) };
  }),
  browser_select_dropdown_option: withUrl(async (view, args, current) => {
    const index = Number(args.index);
    // Filled inside the callback, since effectsOf hands back notes only. It stays empty if the
    // window closes before selectOption replies.
    let selected = {};
    const effects = await effectsOf(view, current, async () => {
      selected = await view.act("selectOption", index, asText(args.option ?? args.text));
    });
    return { index, ...selected, ...effects };
  }),
  async browser_execute_js(view, args) {
    const code = asText(args.code);
    if (!code.trim()) throw new Error("JavaScript code is required.");
    // Read before anything is awaited, so it is the site as the operation began. The check built
    // from it also precedes the code in both retries below.
    const { origin } = URL.parse(view.url()) ?? {};
    // A page that is busy can make the script wait until another site has taken its place.
    const evaluate = (script: string) =>
      view.evaluate(
        origin
          ? `if (location.origin !== "${origin}") throw new Error("Another site has opened.");\n${script}`
          : script,
      );
    try {
      return await evaluate(code);
    } catch (error) {
      // A second try repeats no effects where the code failed to parse, as none of it has run.
      // After an earlier "const total = 1", the same line is sent in braces and gets a scope of
      // its own. The line break before the closing brace keeps a final // comment from swallowing
      // it.
      const message = errorMessage(error);
      // Models like to use the names of an earlier script again, and to write the body of a function.
      if (/^SyntaxError: .* already been declared/.test(message)) return evaluate(`{${code}\n}`);
      // In the function form only a return gives a value: "return 5" yields 5 once the promise
      // settles, while "await ready" alone yields undefined.
      if (!/^SyntaxError: (Illegal return|await is only valid)/.test(message)) throw error;
      return evaluate(`(async () => {${code}\n})()`);
    }
  },
  browser_cache_content: (view) => view.act("readText"),
  browser_open_tab: withUrl(async (view, args) => {
    await load(view, args);
    return { tabId, reused: true };
  }),
  browser_switch_tab: withUrl(async () => ({
    tabId,
    switched: true,
    note: "Studio uses one isolated automation tab per task.",
  })),
  async browser_close_tab(view, _args, current) {
    // The panel's own page is not the agent's to close, so the request ends in a note and no
    // error.
    if (current.isInPanel())
      return {
        tabId,
        closed: false,
        note: "The task tab stays available until the browser panel is closed.",
      };
    // Must come before current.get(), which is read for the page that the agent goes back to.
    view.close();
    return { closed: true, url: current.get().url() };
  },
  browser_answer_dialog: withUrl(async (view, args, current) => {
    if (!view.openDialog()) throw new Error("No dialog is open.");
    const accept = acceptsDialog(args);
    // Left undefined when no text was given, which keeps that case apart from an empty answer.
    const text = args.text === undefined ? undefined : asText(args.text);
    const effects = await effectsOf(view, current, () => view.answerDialog(accept, text));
    return { answered: true, accept, ...effects };
  }),
  browser_done: withUrl(async () => ({ completed: true })),
} satisfies Record<string, Operation>;

export type EmbeddedOperationName = keyof typeof embeddedOperations;
