/*
 * Pins down what parseFileSymbols finds in small scripts: kinds, names, line ranges and called
 * names, and what it must ignore in comments, strings, regular expressions and page text. Two
 * further tests cover signatures and the limit on work for broken code.
 */
import { expect, test } from "vitest";
import { parseFileSymbols } from "./parse-symbols.ts";

test.each([
  [
    "a function and what it calls",
    "\nexport default function App({ a }) {\n  if (a) z(App(), b.c ());\n}",
    ["function App 2-4 c,z"],
  ],
  [
    "a method, only inside a block",
    "render() {\n}\nclass A {\n  render(): Node {\n    if (x) {}\n  }\n}",
    ["class A 3-7 render", "method render 4-6 "],
  ],
  [
    "arrow functions",
    "const one = (x) => f(x);\nlet two: F = async y => {\n  g();\n};\nconst three = 3;",
    ["variable one 1-1 f", "variable two 2-4 g"],
  ],
  [
    "names in any script",
    "const größe = () => maß();\nfunction Käufer() {}",
    ["variable größe 1-1 maß", "function Käufer 2-2 "],
  ],
  [
    "types",
    "type Id = string;\ninterface B {\n}\nenum C { X }",
    ["type Id 1-1 ", "interface B 2-3 ", "enum C 4-4 "],
  ],
  [
    "nothing in comments and strings",
    "// function a() {\n/* class B { */ x = 'function c() { \\' }';\nfunction d() {}",
    ["function d 3-3 "],
  ],
  [
    "what follows a template literal",
    "function a() {\n  return `} ${b({ c: `x` })} {`;\n}\nfunction d() {}",
    ["function a 1-3 b", "function d 4-4 "],
  ],
  [
    "what follows the quotes and braces of regular expressions",
    "function a(b) {\n  return b.split(/[`/]/).map(\n    /'{/g,\n  );\n}\nconst c = () => (\n  <p\n  /> / {d()} / 2\n);",
    ["function a 1-5 map,split", "variable c 6-9 d"],
  ],
  [
    "what is divided by, after a `!` and on a new line",
    "function a(b) {\n  return b! / c(); // {\n}\nfunction d(e) {\n  return e\n    / f(); // {\n}",
    ["function a 1-3 c", "function d 4-7 f"],
  ],
  [
    "all of a component whose parameters or result take several lines",
    "export function A({\n  b,\n}: Props): { c: D } {\n  e();\n}\nconst F = (g: (h: I) => J) => (\n  <p>\n    Don't\n    {k()}\n  </p>\n)\nfunction l() {}",
    ["function A 1-5 e", "variable F 6-11 k", "function l 12-12 "],
  ],
  ["no use of a word such as class", "const a = (\n  <p>\n    a class of {b}\n  </p>\n);", []],
  ["an unfinished file", "function a() {\n  b(`", ["function a 1-2 b"]],
])("finds %s", (_what, source, expected) => {
  // A symbol that calls nothing ends in a blank, which the expected strings must keep.
  const symbols = parseFileSymbols(source).map(
    ({ kind, name, startLine, endLine, dependencies }) =>
      `${kind} ${name} ${startLine}-${endLine} ${dependencies.join()}`,
  );
  expect(symbols).toEqual(expected);
});

test("the signature of a single line has its strings too", () => {
  // The \r\n between the lines must not end up in a signature.
  const lines = ['type Mode = "on" | "off"', "const greet = () => 'hello'"];
  expect(parseFileSymbols(lines.join("\r\n")).map((symbol) => symbol.signature)).toEqual(lines);
});

// Each block runs to the end of the text, so a full search would take quadratic time. The budget
// of 20 times the text's length is spent after about 20 such symbols.
test("a file that opens ever more blocks is read at once", () => {
  expect(parseFileSymbols("a() {\n".repeat(100_000)).length).toBeLessThan(100);
});
