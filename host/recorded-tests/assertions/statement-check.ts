/*
 * Decides whether code is a single Playwright assertion by parsing it and comparing its syntax
 * tree with short lists of allowed names. The walk goes from the outside in: the awaited matcher
 * call, an optional `not`, the `expect` call, and then the locator calls back to `page`. A kind of
 * node that no rule mentions makes the answer false, so new syntax is refused until somebody adds
 * it.
 */
import type { Node } from "oxc-parser";

const matchers = new Set(
  `toBeAttached toBeChecked toBeDisabled toBeEditable toBeEmpty toBeEnabled toBeFocused toBeHidden
  toBeInViewport toBeVisible toContainClass toContainText toHaveAccessibleDescription
  toHaveAccessibleName toHaveAttribute toHaveClass toHaveCount toHaveCSS toHaveId toHaveJSProperty
  toHaveRole toHaveText toHaveTitle toHaveURL toHaveValue toHaveValues`.split(/\s+/),
);

/**
 * A name belongs here only if its call gives another locator or frame, since `isPageChain` lets
 * further calls follow. `evaluate` would run code in the page and is therefore missing.
 */
const locatorMethods = new Set(
  `contentFrame filter first frameLocator getByAltText getByLabel getByPlaceholder getByRole getByTestId
  getByText getByTitle last locator nth`.split(/\s+/),
);

/**
 * Whether a model's code is one assertion about the page, made of locators and literals only. The
 * model has read texts of the recorded page, and its code runs on the user's machine.
 */
export async function isRecordedAssertionStatement(code: string): Promise<boolean> {
  const text = code.trim();
  // A cheap look at the text first, so that the parser is loaded only for code that has a chance.
  if (!/^await\s+expect\s*\(.*;$/.test(text) || /[\r\n]/.test(text)) return false;
  const { parseSync } = await import("oxc-parser");
  // The `.mjs` name makes this a JavaScript module: `await` may stand at the top level, and type
  // syntax such as `"/" as string` is an error.
  const { program, errors, comments } = parseSync("assertion.mjs", text);
  const [statement, ...more] = program.body;
  // Comments aren't part of `program.body` and have to be counted separately. `await
  // expect(page).toHaveURL("/"); // done;` gets past the text check above and is refused here.
  if (errors.length + comments.length + more.length > 0) return false;
  if (statement?.type !== "ExpressionStatement" || statement.expression.type !== "AwaitExpression")
    return false;

  const matcher = methodCall(statement.expression.argument, matchers);
  if (!matcher?.args.every(isLiteralValue)) return false;
  // In `expect(page).not.toBeVisible()` the matcher's object is `expect(page).not`, which is
  // peeled off to reach the call. Any other property, such as `resolves`, stays in place and fails
  // as an `expect` call.
  const negation = propertyAccess(matcher.object);
  return isExpectCall(negation?.name === "not" ? negation.object : matcher.object);
}

/**
 * The callee must be the bare name, which rules out `expect.soft`, and there is no room for a
 * second argument such as a message.
 */
function isExpectCall(node: Node): boolean {
  if (node.type !== "CallExpression" || !isIdentifier(node.callee, "expect")) return false;
  return node.arguments.length === 1 && node.arguments.every(isPageChain);
}

/**
 * Recurses towards the start of the chain: `page.locator("li").nth(-1)` is checked at `nth`, then
 * at `locator`, and ends at `page`.
 */
function isPageChain(node: Node): boolean {
  if (isIdentifier(node, "page")) return true;
  const call = methodCall(node, locatorMethods);
  return !!call && isPageChain(call.object) && call.args.every(isLocatorArgument);
}

/** Options may hold locators, as in `filter({ has: page.getByText("Milk") })`. */
function isLocatorArgument(node: Node): boolean {
  if (node.type === "ObjectExpression") return hasPlainProperties(node, isLocatorArgument);
  return isLiteralValue(node) || isPageChain(node);
}

/**
 * The elements of an array may be null, as a hole in `[1, , 2]` is, and these are refused like
 * unknown nodes.
 */
function isLiteralValue(node: Node | null): boolean {
  switch (node?.type) {
    case "Literal":
      // A regular expression that does not compile has no value.
      return !("regex" in node) || node.value !== null;
    case "UnaryExpression":
      // The tree has no negative literals: `-1` is a minus sign applied to the number 1.
      return (
        ["+", "-"].includes(node.operator) &&
        node.argument.type === "Literal" &&
        typeof node.argument.value === "number"
      );
    case "ArrayExpression":
      return node.elements.every(isLiteralValue);
    case "ObjectExpression":
      return hasPlainProperties(node, isLiteralValue);
    default:
      return false;
  }
}

/**
 * A spread isn't a `Property`, a computed key may run code, and a shorthand reads a variable.
 * Getters and methods fail at `isAllowed`, because their value is a function.
 */
function hasPlainProperties(
  { properties }: Extract<Node, { type: "ObjectExpression" }>,
  isAllowed: (value: Node) => boolean,
): boolean {
  return properties.every(
    (member) =>
      member.type === "Property" &&
      !member.computed &&
      !member.shorthand &&
      isAllowed(member.value),
  );
}

const isIdentifier = (node: Node, name: string) => node.type === "Identifier" && node.name === name;

/**
 * Accepts `a.b` but not `a["b"]`, so that the name compared with the lists is the one written in
 * the code.
 */
function propertyAccess(node: Node): { object: Node; name: string } | undefined {
  if (node.type !== "MemberExpression" || node.computed || node.property.type !== "Identifier")
    return undefined;
  return { object: node.object, name: node.property.name };
}

/**
 * Checks the name only. The arguments come back unchecked, and each caller applies its own rule to
 * them.
 */
function methodCall(node: Node, names: ReadonlySet<string>) {
  if (node.type !== "CallExpression") return undefined;
  const method = propertyAccess(node.callee);
  const args: Node[] = node.arguments;
  return method && names.has(method.name) ? { object: method.object, args } : undefined;
}
