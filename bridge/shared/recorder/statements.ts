// Host and window both number a recording's steps by their index in `recordedBodyStatements`.
import {
  type RecordedAction,
  type RecordedTestDraft,
  type RecorderLocator,
  type Viewport,
  recordingNeedsAuth,
} from "./records.ts";

/** Every text of a recording comes from the previewed page, and enters the code only through this. */
const quote = (text: string) => JSON.stringify(text);

const locatorMethods = {
  testid: "getByTestId",
  role: "getByRole",
  placeholder: "getByPlaceholder",
  label: "getByLabel",
  text: "getByText",
  css: "locator",
} satisfies Record<RecorderLocator["kind"], string>;

/** The locator's expression without the leading `page.`. */
export function playwrightLocatorCode(locator: RecorderLocator): string {
  const options = locatorOptions(locator).join(", ");
  const call = `${locatorMethods[locator.kind]}(${quote(locator.value)}${options && `, { ${options} }`})`;
  const { nth, within, frames = [] } = locator;
  const page = frames.map((frame) => `${playwrightLocatorCode(frame)}.contentFrame().`).join("");
  const place = within?.role ? `getByRole(${quote(within.role)})` : 'locator("*")';
  const filter = within ? `${place}.filter({ hasText: ${quote(within.text)} }).` : "";
  const part = within && !within.role ? `${filter}filter({ has: page.${call} }).last().` : filter;
  return `${page}${part}${call}${nth === undefined ? "" : `.nth(${nth})`}`;
}

function locatorOptions({ kind, name, exact }: RecorderLocator): string[] {
  const exactness = exact ? ["exact: true"] : [];
  if (kind === "role") return name ? [`name: ${quote(name)}`, ...exactness] : [];
  return kind === "testid" || kind === "css" ? [] : exactness;
}

type Answer = Extract<RecordedAction, { kind: "accept" | "dismiss" }>;

const isAnswer = (action: RecordedAction): action is Answer =>
  action.kind === "accept" || action.kind === "dismiss";

/** `answers` are those to what the page asks because of the action, maybe only after a while. */
export function recordedActionStatement(
  action: RecordedAction,
  answers: readonly Answer[] = [],
): string {
  // On one line, whatever the page put into it.
  if (action.kind === "skipped") return `// Not recorded: ${action.what.replaceAll(/\s+/g, " ")}`;
  const calls = isAnswer(action)
    ? answerCalls([action])
    : [...answerCalls(answers), callCode(action)];
  return `await ${together(calls)};${mayFail(action) ? ` ${unsureNote}` : ""}`;
}

/** Ends a statement that the next change of the page may break. */
export const unsureNote = "// Found only by its position.";

function mayFail(action: RecordedAction): boolean {
  const { locator, to } = { locator: undefined, to: undefined, ...action };
  return [locator, to].some((one) => one !== undefined && isUnsure(one));
}

/** Whether it finds the element only by its place among others. */
export const isUnsure = ({ kind, value, nth, within, frames = [] }: RecorderLocator): boolean =>
  frames.some(isUnsure) ||
  (nth === undefined ? value.includes(" > ") && kind === "css" : !within || kind === "css");

/** The test waits for each question, or the next step would answer a late one. */
function answerCalls([first, ...others]: readonly Answer[]): string[] {
  if (!first) return [];
  const text = first.kind === "accept" && first.answer !== undefined ? quote(first.answer) : "";
  const answer = together([...answerCalls(others), `dialog.${first.kind}(${text})`]);
  return [`page.waitForEvent("dialog").then((dialog) => ${answer})`];
}

const together = (calls: string[]) =>
  calls.length === 1 ? calls[0] : `Promise.all([${calls.join(", ")}])`;

type Step = Exclude<RecordedAction, Answer | { kind: "skipped" }>;

function callCode(action: Step): string {
  if (action.kind === "scroll") return scrollCall(action);
  if (action.kind === "drag") return dragCall(action);
  const target = "locator" in action && action.locator && playwrightLocatorCode(action.locator);
  if (action.kind === "waitFor" && action.active) {
    // After fast typing, some lists only mark their entry, and don't name it at the field.
    const entry = `(field.ariaActiveDescendantElement ?? field.ariaControlsElements?.[0]?.querySelector("[aria-selected=true]"))`;
    const active = `page.${target}.evaluate((field) => ${entry}?.textContent)`;
    return `expect(async () => expect(await ${active}).toBe(${quote(action.active)})).toPass()`;
  }
  return `page.${target ? `${target}.` : ""}${callOf(action)}`;
}

/** A list that loads its rows in parts has to be scrolled again after each. */
function scrollCall({ locator, list, left, top }: Extract<Step, { kind: "scroll" }>): string {
  const scroll = list
    ? `page.${playwrightLocatorCode(list)}.evaluate((list) => list.scrollTo(${left}, ${top}))`
    : `page.evaluate(() => scrollTo(${left}, ${top}))`;
  const row = `page.${playwrightLocatorCode(locator)}.waitFor({ timeout: 1000 })`;
  return `expect(async () => { await ${scroll}; await ${row}; }).toPass()`;
}

function dragCall({ locator, from, to: target, at: to }: Extract<Step, { kind: "drag" }>): string {
  const [source, destination] = [locator, target].map(playwrightLocatorCode);
  return `drag(page.${source}, page.${destination}, ${optionsCode({ from, to })})`;
}

/**
 * Playwright's own drag is done before most lists have seen it: they look where the pointer is with a
 * timer, or wait until their rows have moved out of the way.
 */
export const dragFunction = `/** Drags as a hand does, in the page's own time. The places are from the elements' corners. */
async function drag(source: Locator, target: Locator, places: Record<"from" | "to", { x: number; y: number }>) {
  const page = source.page();
  const rest = (ms: number) =>
    page.evaluate(
      (time) => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, time))),
      ms,
    );
  const placeIn = async (element: Locator, { x, y }: { x: number; y: number }) => {
    const box = await element.boundingBox();
    return { x: (box?.x ?? 0) + x, y: (box?.y ?? 0) + y };
  };
  await source.hover({ position: places.from });
  // No further than needed: the other end has to stay in sight.
  await target.evaluate((element) => element.scrollIntoView({ block: "nearest", inline: "nearest" }));
  // What was dropped before may still be on its way.
  await rest(300);
  const from = await placeIn(source, places.from);
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await rest(200);
  const to = await placeIn(target, places.to);
  for (let part = 0.05; part < 1.01; part += 0.05) {
    await page.mouse.move(from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part);
    await rest(10);
  }
  await rest(300);
  await page.mouse.up();
}`;

function callOf(action: Exclude<Step, { kind: "scroll" | "drag" }>): string {
  switch (action.kind) {
    case "navigate":
      return `goto(${quote(action.path)})`;
    case "back":
      return "goBack()";
    case "forward":
      return "goForward()";
    case "press":
      return `${action.locator ? "" : "keyboard."}press(${quote(action.key)})`;
    case "fill":
      return `${action.byKeys ? "pressSequentially" : "fill"}(${quote(action.value)})`;
    case "select": {
      const values = action.values.map(quote).join(", ");
      return `selectOption(${action.values.length === 1 ? values : `[${values}]`})`;
    }
    case "click":
    case "dblclick": {
      const { kind, locator: _, ...options } = action;
      return `${kind}(${optionsCode(options)})`;
    }
    case "waitFor":
      return `waitFor(${optionsCode({ state: action.state })})`;
    default:
      return `${action.kind}()`;
  }
}

/** An object literal as a person writes it; empty without any option. */
function optionsCode(options: object): string {
  const entries = Object.entries(options).filter(([, value]) => value !== undefined);
  const code = entries.map(([name, value]) => `${name}: ${valueCode(value)}`).join(", ");
  return code && `{ ${code} }`;
}

const valueCode = (value: unknown): string =>
  typeof value === "object" && value !== null && !Array.isArray(value)
    ? optionsCode(value)
    : JSON.stringify(value);

export function recordedBodyStatements(draft: RecordedTestDraft): string[] {
  const [first] = draft.actions;
  const opensItsOwnPage = first?.kind === "navigate" && first.initial;
  return [
    ...(recordingNeedsAuth(draft) ? ["await signIn(page);"] : []),
    ...stepStatements([
      ...(opensItsOwnPage ? [] : [{ kind: "navigate", path: "/" } as const]),
      ...draft.actions,
    ]),
  ];
}

/** An answer belongs to the step before it. */
function stepStatements(actions: readonly RecordedAction[]): string[] {
  const steps: { action: RecordedAction; answers: Answer[] }[] = [];
  for (const action of actions) {
    if (isAnswer(action)) steps.at(-1)?.answers.push(action);
    else steps.push({ action, answers: [] });
  }
  return steps.map(({ action, answers }) => recordedActionStatement(action, answers));
}

/** Playwright clicks as soon as a page from a server shows, and the scripts that take the click may come later. */
const withLoading = (statement: string): string[] =>
  /^await page\.(goto|reload)\(/.test(statement)
    ? [
        statement,
        "// Before its scripts have loaded, a page may take no clicks. Some never stop loading.",
        'await page.waitForLoadState("networkidle", { timeout: 5000 }).catch(() => {});',
      ]
    : [statement];

export function renderRecordedSpec(spec: {
  testName: string;
  includeSignIn: boolean;
  viewport?: Viewport | undefined;
  bodyStatements: readonly string[];
}): string {
  const drags = spec.bodyStatements.some((statement) => /(^await |, )drag\(page\./.test(statement));
  return [
    `import { test, expect${drags ? ", type Locator" : ""} } from "@playwright/test";`,
    ...(spec.includeSignIn ? ['import { signIn } from "./fixtures/test-user";'] : []),
    "",
    ...(spec.viewport ? [`test.use(${optionsCode({ viewport: spec.viewport })});`, ""] : []),
    // A hand needs its time, and Playwright ends a test after 30 seconds.
    ...(drags ? ["test.slow();", "", dragFunction, ""] : []),
    `test(${quote(spec.testName)}, async ({ page }) => {`,
    ...spec.bodyStatements.flatMap(withLoading).map((line) => `  ${line}`),
    "});",
    "",
  ].join("\n");
}
