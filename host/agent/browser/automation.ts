import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isGuardedAddress } from "#bridge/shared/guarded-address.ts";
import { isRecord } from "#bridge/shared/json.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { isUnattended, waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";
import { readSettings } from "#host/core/settings/index.ts";
import type { Gesture } from "#bridge/shared/embedded-view.ts";
import type { EmbeddedView, MayPost, WindowEndpoint } from "#host/desktop/types.ts";
import { stringifyToolOutput } from "../tool-set/output.ts";
import { markOutsideText, outsideMarkLength } from "#bridge/shared/outside-text.ts";
import { skipped, type ToolCall, ToolFailure } from "../tool-set/tool.ts";
import {
  askBeforeChoosing,
  noteNamedAddresses,
  pressesByAddress,
} from "../tools/composed-texts.ts";
import { isPreviewOf, mayTryOut } from "../tools/own-preview.ts";
import { notPublic } from "../tools/public-page.ts";
import { askBeforeOperation, askBeforePressing, mustAskToPress, type Press } from "./ask-before.ts";
import { mayLoad } from "./embedded/addresses.ts";
import { DialogNotice, executeEmbeddedBrowserOperation } from "./embedded/execute.ts";
import { gestureOfKeys } from "./embedded/input.ts";
import { inOwnWindow } from "./embedded/operations.ts";
import type { BrowserSessions, PageOwner } from "./embedded/sessions.ts";
import {
  describeSteps,
  findAgain,
  findRepeated,
  leftNote,
  type MarkedElements,
  markElements,
  withElement,
} from "./recipes/find-again.ts";
import { fillRecipeVariables, findMissingVariables, type RecipeStep } from "./recipes/steps.ts";
import {
  getRecipeByFingerprint,
  listRecipesForDomain,
  recordRecipeOutcome,
  saveFinishedTask,
} from "./recipes/store.ts";
import type { Extension } from "./tessorin/extension-link.ts";
import {
  acceptsDialog,
  asText,
  type BrowserOperation,
  findBrowserOperation,
  type OperationArgs,
} from "./vocabulary.ts";

const log = createLogger("browser");

export interface BrowserAutomationServices {
  sessions: BrowserSessions;
  extension: Extension;
}

interface Caller {
  /** The window that sent the chat request, if it is open. */
  window: WindowEndpoint | undefined;
  call: ToolCall;
  /** Throws unless the user lets this be sent. Absent where nobody wants to be asked. */
  beforeSubmission: ((submission: object) => Promise<void>) | undefined;
}

interface Recording {
  /** That of the turn. */
  requestId: string;
  steps: RecipeStep[];
}

type OwnOperation = { name: string; args: OperationArgs; call: ToolCall };

/** Sub-agents of one chat work side by side. */
const agentOf = ({ chatId, agentTaskContext }: ToolCall) =>
  `${chatId} ${agentTaskContext?.taskId ?? ""}`;

/** Else an agent leaves a form there for the user to check, or a nightly run waits for his yes to a cookie banner. */
const unseen =
  "The user does not see this page, and it closes when your work ends. He may not be there to allow a press, so leave cookie banners alone.";

const noWindow = () => new ToolFailure("Embedded browser is unavailable for this window.");

/** Runs the agent's operations in one of the two browsers, and turns finished tasks into recipes. */
export class BrowserAutomation {
  readonly #sessions: BrowserSessions;
  readonly #extension: Extension;
  /** The steps of each agent's task in progress, by its window. */
  readonly #windowRecipeRecordings = new WeakMap<WindowEndpoint, Map<string, Recording>>();

  /**
   * The agent that has last found its page in a browser, which all chats of a window share. Empty where
   * another one has left that page, and not arrived.
   */
  readonly #lastAgents = new WeakMap<object, string>();

  /** What the latest reading of a page, or in the user's own browser, has numbered. */
  readonly #numbered = new WeakMap<object, MarkedElements>();

  /** The addresses that approved links have opened. By the same token, the next link may delete something else. */
  readonly #pressedAddresses = new Set<string>();

  /** The pages on which a chat's turn has put numbers. */
  readonly #numberedPages = new Map<number, Set<EmbeddedView>>();

  /** The page of each sub-agent that has used the browser, until it ends. */
  readonly #pagesOfSubAgents = new Map<string, string>();

  constructor({ sessions, extension }: BrowserAutomationServices) {
    this.#sessions = sessions;
    this.#extension = extension;
  }

  /**
   * Who works beside the page that the panel shows, in one of his own. While a scheduled task or a mission's
   * worker is at work, the user may be filling in a form there. A sub-agent works in the page of its chat,
   * unless another sub-agent does: they would leave each other's pages.
   */
  #pageOwner(call: ToolCall): PageOwner | undefined {
    const { chatId, sender, agentTaskContext: task } = call;
    const ofChat = isUnattended(chatId)
      ? { name: String(chatId), untilEnded: () => waitForChatActorIdle(chatId) }
      : undefined;
    const ended = task?.ended;
    if (!ended) return ofChat;
    const agent = agentOf(call);
    const pageOfChat = `${sender?.id} ${ofChat?.name}`;
    const pages = this.#pagesOfSubAgents;
    if (!pages.has(agent)) {
      const isTaken = [...pages.values()].includes(pageOfChat);
      pages.set(agent, isTaken ? agent : pageOfChat);
      void ended.then(() => pages.delete(agent));
    }
    return pages.get(agent) === pageOfChat ? ofChat : { name: agent, untilEnded: () => ended };
  }

  /**
   * The calls of one step start together, but reading a page follows going there. And while the user is
   * asked about a page, nobody else may leave it.
   */
  run(tool: string, args: OperationArgs, caller: Caller): Promise<unknown> {
    const { window, call } = caller;
    const page = `${window?.id} ${this.#pageOwner(call)?.name ?? ""}`;
    const browser = isExternalMode() ? "external" : page;
    return withKeyedLock(`browser-automation:${browser}`, () => this.#run(tool, args, caller));
  }

  async #run(tool: string, args: OperationArgs, caller: Caller): Promise<unknown> {
    const { window, call } = caller;
    if (tool === "find_recipe") {
      if (!window) throw noWindow();
      const recipes = listRecipesForDomain(this.#domain(args, window, call));
      return markOutsideText(stringifyToolOutput(recipes), "a web page");
    }
    return tool === "run_recipe"
      ? this.#runRecipe(args, caller)
      : this.#runStep(tool, args, caller);
  }

  async #runStep(tool: string, args: OperationArgs, caller: Caller): Promise<string> {
    const { window, call } = caller;
    const operation = findBrowserOperation(tool);
    if (!operation)
      throw new ToolFailure(
        `Unknown browser operation ${tool}. Call action=discover for the supported operations.`,
      );
    const elements = window && this.#elementsOf(window, call);
    const output = await this.#routeBrowserOperation(operation, args, caller);
    // Afterwards: a step that failed would fail in each replay.
    if (window && operation.name === "done") this.#finishTask(window, call, args);
    else if (window)
      this.#record(window, call, withElement({ tool: operation.name, args }, elements));
    return output;
  }

  #record(window: WindowEndpoint, call: ToolCall, step: RecipeStep): void {
    const recordings = this.#windowRecipeRecordings.get(window) ?? new Map<string, Recording>();
    this.#windowRecipeRecordings.set(window, recordings);
    const steps = this.#recordedSteps(window, call);
    recordings.set(agentOf(call), { requestId: call.requestId, steps });
    steps.push(step);
  }

  /** Those of this turn: not every task ends with "done", and the next one's recipe would hold its steps, too. */
  #recordedSteps(window: WindowEndpoint, call: ToolCall): RecipeStep[] {
    const recording = this.#windowRecipeRecordings.get(window)?.get(agentOf(call));
    return recording?.requestId === call.requestId ? recording.steps : [];
  }

  /** What the agent has before it. */
  #elementsOf(window: WindowEndpoint, call: ToolCall): MarkedElements | undefined {
    if (isExternalMode()) return this.#numbered.get(this.#extension);
    const session = this.#sessions.getWindowWorkSession(window, this.#pageOwner(call)?.name);
    return session && this.#numbered.get(session.currentPage.get());
  }

  #domain({ domain }: OperationArgs, window: WindowEndpoint, call: ToolCall): string {
    const session = this.#sessions.getWindowWorkSession(window, this.#pageOwner(call)?.name);
    return asText(domain) || urlHostname(session?.view.url() ?? "");
  }

  #finishTask(window: WindowEndpoint, call: ToolCall, args: OperationArgs): void {
    const steps = this.#recordedSteps(window, call);
    this.#windowRecipeRecordings.get(window)?.delete(agentOf(call));
    const [instruction, domain] = [asText(args.text).trim(), this.#domain(args, window, call)];
    if (asText(args.success) !== "false") saveFinishedTask({ instruction, domain, steps });
  }

  async #runRecipe(args: OperationArgs, caller: Caller): Promise<unknown> {
    const fingerprint = asText(args.fingerprint);
    const recipe = getRecipeByFingerprint(fingerprint);
    if (!recipe)
      throw new ToolFailure(`No saved browser recipe was found for fingerprint ${fingerprint}.`);
    const { window, call } = caller;
    if (!window) throw noWindow();
    const variables = isRecord(args.variables) ? args.variables : {};
    const missing = findMissingVariables(recipe.steps, variables);
    if (missing.length > 0)
      throw new ToolFailure(`Nothing was done. Missing recipe variables: ${missing.join(", ")}`);
    // Whoever repeats a task for several people may say "done" once. Its recipe would then lead through all of them.
    this.#windowRecipeRecordings.get(window)?.delete(agentOf(call));
    const steps = fillRecipeVariables(recipe.steps, variables);
    const outputs: string[] = [];
    let failure: { error: string } | undefined;
    try {
      for (const step of findRepeated(steps)) {
        const input = findAgain(step, this.#elementsOf(window, call));
        // Records it again: the model goes on from here, and the recipe that it leaves has to begin where this one does.
        outputs.push(await this.#runStep(step.tool, input, caller));
      }
    } catch (error) {
      failure = { error: errorMessage(error) };
    }
    // A turn that the user stops says nothing about the recipe.
    call.abortSignal?.throwIfAborted();
    recordRecipeOutcome(fingerprint, !failure);
    const rest = steps.slice(outputs.length);
    const report = stringifyToolOutput({
      fingerprint,
      completed: rest.length === 0,
      ...failure,
      ...(rest.length > 0 && {
        note: leftNote,
        stepsLeft: markOutsideText(describeSteps(rest), "a web page"),
      }),
      outputs,
    });
    if (failure) throw new ToolFailure(report);
    return report;
  }

  /** The numbers beside the elements are for the model, and in the way of the user. */
  #removeNumbersAfterTurn(chatId: number, page: EmbeddedView): void {
    const pages = this.#numberedPages.get(chatId) ?? new Set();
    pages.add(page);
    if (this.#numberedPages.has(chatId)) return;
    this.#numberedPages.set(chatId, pages);
    waitForChatActorIdle(chatId)
      .finally(() => this.#numberedPages.delete(chatId))
      .then(() => Promise.all(Array.from(pages, (one) => one.act("removeBadges"))))
      .catch((error: unknown) => log.debug("A page kept its numbers:", error));
  }

  /**
   * An agent knows the page that it has opened or read. Since then another chat may have gone elsewhere,
   * and a click on "[3] Coffee" would press what is number 3 there, such as "Pay".
   */
  #assertOwnPage(browser: object, { name, args, call }: OwnOperation): void {
    const last = this.#lastAgents.get(browser);
    if (last === undefined || last === agentOf(call)) return;
    if (this.#findsPage(browser, name) || leavesPageAlone.has(name)) return;
    // Else a dialog of the other page could keep everybody from leaving it.
    if (name === "answer_dialog" && !acceptsDialog(args)) return;
    throw skipped(
      "Nothing was done: another chat or agent has used this browser since, and its page may be open now. Use go_to_url or read_page first. If a dialog is in the way, answer it with accept false.",
    );
  }

  /** Runs an operation after which its agent knows the page. One that fails may have left it all the same. */
  async #findPage<T>(browser: object, { name, call }: OwnOperation, work: () => Promise<T>) {
    if (!this.#findsPage(browser, name)) return work();
    const agent = agentOf(call);
    if ((this.#lastAgents.get(browser) ?? agent) !== agent) this.#lastAgents.set(browser, "");
    const result = await work();
    this.#lastAgents.set(browser, agent);
    return result;
  }

  /** The user's own browser has tabs, and an agent knows those that it has opened. */
  #findsPage(browser: object, name: string): boolean {
    return findsPage.has(name) || (browser === this.#extension && name === "switch_tab");
  }

  async #routeBrowserOperation(
    { name, embedded, isEmbeddedOnly }: BrowserOperation,
    args: OperationArgs,
    { window, call, beforeSubmission }: Caller,
  ): Promise<string> {
    const { abortSignal, appId, chatId, maxLength } = call;
    // The turn may have been stopped while the call waited for those before it.
    abortSignal?.throwIfAborted();
    // A page of the app may show what only its server should know.
    const readMask = () => call.inFolder(readPrintedMask);
    const mask = readsPage.has(name) ? await readMask() : null;
    const mark = (output: string) => (mask ? markOutsideText(mask(output), "a web page") : output);
    if (isExternalMode() && !isEmbeddedOnly) {
      this.#assertOwnPage(this.#extension, { name, args, call });
      const url = URL.parse(asText(args.url));
      const pages = { appIds: [appId], openedByUser: new Set<string>() };
      if (beforeSubmission && mayPress({ name, args, call }, null))
        await beforeSubmission({ operation: name, ...args });
      else await askBeforeOperation({ name, args, page: null }, call);
      if (url && !(await mayLoad({ url: url.href, isDocument: true }, pages))) throw notPublic(url);
      call.begin();
      const result = await this.#findPage(this.#extension, { name, args, call }, () =>
        this.#extension.callTessorinTool(name, args, {
          signal: abortSignal,
          isUnattended: isUnattended(chatId),
        }),
      );
      const elements = name === "read_page" && markElements(result);
      if (elements) this.#numbered.set(this.#extension, elements);
      return mark(stringifyToolOutput(result));
    }
    if (!window) throw noWindow();
    const session = await this.#sessions.ensureWindowWorkSession(window, this.#pageOwner(call));
    this.#assertOwnPage(session, { name, args, call });
    session.appId = appId;
    const { currentPage } = session;
    const place = URL.parse(leavesPage.has(name) ? asText(args.url) : currentPage.get().url());
    if (place && !(await this.#sessions.isForAgent(place.href, appId)))
      throw new ToolFailure(
        `${place.host} is on this computer or in its network, and a page has led there. You may use it once the user has entered its address in the browser panel himself.`,
      );
    const shown = () => {
      const page = currentPage.get();
      const dialog = name === "answer_dialog" && page.openDialog();
      return [page, URL.parse(page.url())?.origin, dialog];
    };
    let step = { operation: embedded, args };
    const asked = shown();
    const page = URL.parse(currentPage.get().url());
    const isPressed = this.#pressedAddresses.has(page?.href ?? "");
    const describe = (mayFill: boolean) =>
      describePress(currentPage.get(), { name, args, call, mayFill, isPressed });
    // A mission asks each time that something is sent.
    const maySend =
      mayChange(name, args) ||
      mayPress({ name, args, call }, isPressed ? null : page) ||
      (isPressed && name === "reload");
    const found = beforeSubmission && maySend && (await describe(true));
    const filling = found && "fillsIn" in found ? found.fillsIn : undefined;
    const sent = found && !("fillsIn" in found) && found;
    if (filling) step = { operation: "browser_click_field", args };
    // What is chosen in a form a script may still save at once, such as a vote. That needs the same yes as in any chat.
    const mayPressNow = mayChange(name, args) && filling !== "focus";
    // He does not see the page, and the button may only say "Yes". A page with a dialog answers nothing.
    const readAround = async () =>
      sent && "element" in sent
        ? currentPage.get().act("textAround", actsOnElement.has(name) ? Number(args.index) : null)
        : "";
    const around = await readAround();
    const press = sent || (mayPressNow && mustAskToPress(page, call) && (await describe(false)));
    if (press && "opens" in press) {
      step = { operation: "browser_follow_link", args: { url: press.opens } };
      await askBeforeChoosing(new URL(press.opens), call);
    } else if (sent) await beforeSubmission?.({ ...sent, ...(around && { around }) });
    else if (press && "page" in press) await askBeforePressing(page, press, call);
    else await askBeforeOperation({ name, args, page }, call);
    // Meanwhile the page or the user may have gone elsewhere, he may have answered the page's dialog, and a
    // window may have opened or closed. His yes is not for what is there now.
    if (
      (mayChange(name, args) || name === "execute_js") &&
      shown().some((one, index) => one !== asked[index])
    )
      throw skipped("The page was left meanwhile, so nothing was done. Read the one that is open.");
    // Nor is it for another price on the same button, or beside it.
    const isSame =
      !press ||
      !("page" in press) ||
      (isDeepStrictEqual(await describe(Boolean(sent)), press) &&
        isDeepStrictEqual(amountsIn(await readAround()), amountsIn(around)));
    if (!isSame)
      throw skipped(
        "The page has changed while the user was asked, so nothing was done. Read it again.",
      );
    if (embedded === "browser_read_page") this.#removeNumbersAfterTurn(chatId, currentPage.get());
    // A link may lead to a place in the same page, whose scripts send something then.
    const ask = sent && "page" in sent ? undefined : beforeSubmission;
    const findAnswer =
      (maySend || noticedByPage.test(name)) &&
      (await askBeforeForms(currentPage.get(), { name, args, call }, ask));
    const { operation, args: input } = step;
    const execute = async () => {
      call.begin();
      const done = await executeEmbeddedBrowserOperation(session, operation, input, abortSignal);
      const answer = findAnswer && findAnswer();
      if (answer) await answer.then(() => currentPage.get().settle());
      return done;
    };
    // Nobody can leave a page that shows a dialog, or read it, so it stays with the agent that may answer.
    const isKept = (name === "read_page" ? currentPage.get() : session.view).openDialog() !== null;
    const running = isKept ? execute() : this.#findPage(session, { name, args, call }, execute);
    const describeNotice = async ({ message }: DialogNotice) => (await readMask())(message);
    const result = await running.catch(async (error: unknown) => {
      abortSignal?.throwIfAborted();
      if (error instanceof DialogNotice)
        throw new Error(await describeNotice(error), { cause: error });
      // A page can replace what a script calls, and have it throw any text.
      throw name === "execute_js" ? new Error(mark(errorMessage(error)), { cause: error }) : error;
    });
    const shownPage = URL.parse(currentPage.get().url());
    const isLink = sent && "element" in sent && sent.element?.startsWith("a ");
    if (isLink && shownPage && isGuardedAddress(shownPage.href, page?.href ?? ""))
      this.#pressedAddresses.add(shownPage.href);
    if (shownPage && !isPreviewOf(appId, shownPage)) noteNamedAddresses(chatId, shownPage.href);
    if (result instanceof DialogNotice) return describeNotice(result);
    const notes = [currentPage.isInPanel() ? "" : inOwnWindow, session.owner ? unseen : ""]
      .filter(Boolean)
      .map((note) => `\n${note}`)
      .join("");
    const reading = readingSchema.safeParse(result).data;
    if (!reading) return mark(stringifyToolOutput(result));
    this.#numbered.set(currentPage.get(), markElements(result) ?? new Map());
    return mark(formatReading(reading, maxLength - outsideMarkLength - notes.length)) + notes;
  }
}

const readingSchema = z.object({
  url: z.string(),
  title: z.string(),
  elements: z.array(
    z.object({
      index: z.number(),
      tag: z.string(),
      text: z.string(),
      field: z.string(),
      isInView: z.boolean(),
    }),
  ),
  leftOut: z.array(z.string()),
});

/**
 * A line for each element, which takes a fifth of the room; of a page with too many, for those that
 * the window shows.
 */
function formatReading(
  { title, url, elements, leftOut }: z.infer<typeof readingSchema>,
  maxLength: number,
): string {
  const closed = leftOut.map((site) => `Left out: a frame of ${site}.`);
  // What a field holds, such as a letter, keeps its lines when it is written anew.
  const textOf = ({ text, field }: (typeof elements)[number]) =>
    text === field ? text.replaceAll(/\s+/g, " ") : text;
  const format = (shown: typeof elements, ...notes: string[]) =>
    [
      `${title} (${url})`,
      ...shown.map((element) => `[${element.index}] ${element.tag} ${textOf(element)}`),
      ...closed,
      ...notes,
    ].join("\n");
  const whole = format(elements);
  if (whole.length <= maxLength) return whole;
  const inView = elements.filter((element) => element.isInView);
  const rest = elements.length - inView.length;
  return format(
    inView,
    `Left out: ${rest} elements further up or down. Scroll there and read again.`,
  );
}

/** Whether an operation may press something on the page that sends a form, or do the same by a script. */
function mayPress({ name, args: { keys, url }, call }: OwnOperation, page: URL | null): boolean {
  if (name === "send_keys") return gestureOfKeys(asText(keys)) !== "move";
  // A text may name an address that does what a press on its link would.
  if (opensAddress.has(name)) return pressesByAddress(asText(url), call, page?.href);
  return ["click_element", "select_dropdown_option", "execute_js"].includes(name);
}

/** The numbers of a text, without those of a clock or a countdown, which have two digits. */
const amountsIn = (text: string): string[] =>
  Array.from(text.matchAll(/\d(?:[.,]?\d)*(?: \d{3})*/g), ([number]) => number).filter(
    (number) => number.length > 2,
  );

const opensAddress = new Set(["go_to_url", "open_tab"]);

const actsOnElement = new Set(["click_element", "input_text", "select_dropdown_option"]);

/**
 * Some pages save at once what is changed in a field: notes that are emptied are lost then, and so is a file for
 * which Delete is pressed. A dialog that nobody may refuse would keep everybody on its page.
 */
const mayChange = (name: string, args: OperationArgs): boolean =>
  name === "answer_dialog" ? acceptsDialog(args) : name === "send_keys" || actsOnElement.has(name);

function gestureOf(name: string, { keys }: OperationArgs): Gesture {
  if (name === "send_keys") return gestureOfKeys(asText(keys));
  if (name === "input_text") return "write";
  if (name === "select_dropdown_option") return "choose";
  return name === "click_element" ? "click" : "press";
}

/**
 * As the user is asked; null for what sends nothing, or only within the app that the model builds. Of a link or a
 * search only its address is opened: a script could send something at a click.
 */
async function describePress(
  page: EmbeddedView,
  {
    name,
    args,
    call,
    mayFill,
    isPressed,
  }: {
    name: string;
    args: OperationArgs;
    call: ToolCall;
    mayFill: boolean;
    isPressed: boolean;
  },
): Promise<Press | { opens: string } | { fillsIn: "focus" | "choice" } | null> {
  const address = URL.parse(page.url());
  if (opensAddress.has(name) || name === "reload")
    return { operation: name, ...args, page: page.url() };
  const dialog = page.openDialog();
  // From its app a script may also write to another site, as to a team's chat.
  const isOutward = /(?:https?|wss?):|["'`]\/\//i.test(
    asText(args.code).replaceAll(address?.origin ?? "", ""),
  );
  // In it there may be a frame of another site, as for bookings.
  const isOwn = address !== null && mayTryOut(address, call) && !isOutward;
  if (isOwn && dialog) return null;
  // An alert leaves no choice.
  if (dialog?.type === "alert") return null;
  if (dialog) return { operation: name, ...args, page: page.url(), question: dialog.message };
  const index = actsOnElement.has(name) ? Number(args.index) : null;
  const gesture = gestureOf(name, args);
  const target = await page.act("describePress", index, { isOwn, gesture, mayFill, isPressed });
  // A text for a link fails by itself.
  if (target && "opens" in target)
    return gesture === "click" || gesture === "enter" ? target : null;
  if (target && "fillsIn" in target) return target;
  return target && { operation: name, ...args, ...target };
}

/**
 * A script may send a form as soon as something in it is changed, and no page tells that before. So the form waits
 * while `ask` shows it to the user. Returns how to find his answer, which throws if he refuses.
 */
async function askBeforeForms(
  page: EmbeddedView,
  { name, args, call }: OwnOperation,
  ask: Caller["beforeSubmission"],
): Promise<() => Promise<unknown> | undefined> {
  // By where each form goes with what: a yes to one is none to the next.
  const answers = new Map<string, Promise<void>>();
  const index = actsOnElement.has(name) ? Number(args.index) : null;
  const any = { isOwn: false, gesture: "press", mayFill: false } as const;
  // Now: a page that is about to go answers nothing more. Nor does one that shows a dialog.
  const isHere = ask && !leavesPage.has(name) && !page.openDialog();
  const changed = isHere && (await page.act("describePress", index, any));
  const mayPost: MayPost = async ({ url: sendsTo, postData }) => {
    // The model may try out its own app. By a form of another site, that app sends letters, too.
    if (mayTryOut(new URL(sendsTo), call)) return true;
    const form = `${sendsTo} ${postData}`;
    const answer =
      answers.get(form) ??
      ask?.({ operation: name, ...args, ...changed, sendsTo }) ??
      Promise.resolve();
    answers.set(form, answer);
    return answer.then(
      () => true,
      () => false,
    );
  };
  await page.judgeForms(ask ? mayPost : null);
  return () => (answers.size > 0 ? Promise.all(answers.values()) : undefined);
}

/**
 * They need no approval, but a script may send a form then: "No" to "Keep your booking?" cancels it, and a page may save
 * what it holds as it is left.
 */
const noticedByPage =
  /^(answer_dialog|close_tab|scroll_.*|(previous|next)_page|go_to_url|open_tab|search_google|go_back|forward|reload)$/;

/** The operations that do nothing with the page that is open. */
const leavesPage = new Set(
  "go_to_url open_tab search_google go_back switch_tab close_tab done".split(" "),
);

/** The operations after which an agent knows which page is open, and what its numbers mean. */
const findsPage = new Set("go_to_url open_tab search_google read_page".split(" "));

const leavesPageAlone = new Set("cache_content wait done".split(" "));

/** The operations whose results hold what the page says. */
const readsPage = new Set(
  "read_page get_dropdown_options select_dropdown_option execute_js cache_content".split(" "),
);

function isExternalMode(): boolean {
  const { enableBrowserTessorinBridge, webAutomationSessionSource } = readSettings();
  return enableBrowserTessorinBridge === true && webAutomationSessionSource === "external";
}

const urlHostname = (url: string) => URL.parse(url)?.hostname || "embedded";
