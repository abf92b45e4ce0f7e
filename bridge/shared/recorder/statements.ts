// Host and window both number a recording's steps by their index in `recordedBodyStatements`.
import {
  type RecordedAction,
  type RecordedTestDraft,
  type RecorderLocator,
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
  return locator.nth === undefined ? call : `${call}.nth(${locator.nth})`;
}

function locatorOptions({ kind, name, exact }: RecorderLocator): string[] {
  const exactness = exact ? ["exact: true"] : [];
  if (kind === "role") return name ? [`name: ${quote(name)}`, ...exactness] : [];
  return kind === "testid" || kind === "css" ? [] : exactness;
}

export function recordedActionStatement(action: RecordedAction): string {
  const target = "locator" in action && action.locator && playwrightLocatorCode(action.locator);
  return `await page.${target ? `${target}.` : ""}${callOf(action)};`;
}

function callOf(action: RecordedAction): string {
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
      return `fill(${quote(action.value)})`;
    case "select": {
      const values = action.values.map(quote).join(", ");
      return `selectOption(${action.values.length === 1 ? values : `[${values}]`})`;
    }
    default:
      return `${action.kind}()`;
  }
}

export function recordedBodyStatements(draft: RecordedTestDraft): string[] {
  const [first] = draft.actions;
  const opensItsOwnPage = first?.kind === "navigate" && first.initial;
  return [
    ...(recordingNeedsAuth(draft) ? ["await signIn(page);"] : []),
    ...(opensItsOwnPage ? [] : ['await page.goto("/");']),
    ...draft.actions.map(recordedActionStatement),
  ];
}

export function renderRecordedSpec(spec: {
  testName: string;
  includeSignIn: boolean;
  bodyStatements: readonly string[];
}): string {
  return [
    'import { test, expect } from "@playwright/test";',
    ...(spec.includeSignIn ? ['import { signIn } from "./fixtures/test-user";'] : []),
    "",
    `test(${quote(spec.testName)}, async ({ page }) => {`,
    ...spec.bodyStatements.map((statement) => `  ${statement}`),
    "});",
    "",
  ].join("\n");
}
