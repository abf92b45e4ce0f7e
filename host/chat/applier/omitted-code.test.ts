/*
 * Checks the notes about text that a model leaves out when it writes a file anew.
 * `describeOmission` and `describeGap` look for remarks that stand in place of code,
 * `describeMissingRows` for lists with gaps or with most rows gone, and `describeLostLines` for
 * pages that the app no longer leads to. Each takes the path, the former text and the written one,
 * and returns undefined if there is nothing to say. Many cases come in pairs, so that a wider
 * pattern soon trips over a harmless line.
 */
import { expect, test } from "vitest";
import {
  describeGap,
  describeLostLines,
  describeMissingRows,
  describeOmission,
} from "./omitted-code.ts";

test.each([
  "// ... rest of the code unchanged",
  "// ...existing code...",
  "  {/* ... */}",
  "{/* Rest of the component remains the same */}",
  "return x; // … Rest bleibt gleich",
  "{/* rest stays the same */}",
  "// unchanged",
  "// Other routes omitted for brevity",
  "/* other styles stay the same */",
  "# ... (remaining settings)",
  "<!-- existing content here -->",
  "// Existing code",
  "... rest of the JSX ...",
])("%s stands in place of code", (line) => {
  // The message has to quote the remark itself, without its indentation, so that the model can
  // find it.
  expect(describeOmission("a.tsx", "const a = 1;\n", `const a = 2;\n${line}\n`)).toContain(
    line.trim(),
  );
  // A remark that the file held before is not the answer's doing, even if it is now indented by
  // two more spaces.
  expect(describeOmission("a.tsx", `${line}\n`, `const a = 2;\n  ${line}\n`)).toBeUndefined();
});

// These look much like remarks: spread syntax, dots in a label, or prose with "rest", "other" or
// "unchanged".
test.each([
  "// Loading...",
  "// ...props,",
  "<Card {...rest} />",
  'placeholder="https://..."',
  "// The rest of the week is free",
  "// Prices stay unchanged",
  "// Nothing here",
  "{/* Code */}",
  "// Other guests see the menu only",
  "const [first, ...rest] = all; // the newest one",
  'href="#" title="..."',
  "i--; // ready",
  "  ...previous,",
  "[...existing, next]",
])("%s stands for itself", (line) => {
  expect(describeOmission("a.tsx", "", line)).toBeUndefined();
});

/**
 * Eight lines, so that a remark in their place stands for several.
 */
const imports = Array.from("abcdefgh").map((name) => `import ${name} from "./${name}.ts";\n`);

// The remarks come in many languages and scripts, since models write them in the language of the
// user. Some cases also have new code below the remark, which must not pass for a replacement of
// what is gone.
test.each([
  ["a.tsx", "// imports stay the same\nstart(b);"],
  ["a.tsx", "// Existing imports\nstart(b, c);"],
  ["a.tsx", "// Importe wie bisher\n"],
  ["a.tsx", "...\n"],
  ["a.tsx", "{/* imports */}\nstart(b);\n{/* form */}\n}"],
  ["a.py", "# 其余代码不变\n"],
  ["a.tsx", "// Importe wie bisher\nstart(b, c);"],
  ["a.tsx", "/* los demás imports sin cambios */\nstart(b, c);"],
  ["a.tsx", "// Giữ nguyên các món khác\nstart(b, c);"],
  ["a.tsx", "// Ostatak koda bez promjena\nstart(b, c);"],
  ["a.tsx", "// el resto igual\nstart(b, c);"],
  ["a.tsx", "// 이하 동일\nstart(b, c);"],
  ["a.tsx", "// die übrigen Importe\nstart(b, c);"],
  ["a.tsx", "// 其他菜品\nstart(b, c);"],
  ["a.tsx", "// մյուս սյունակները\nstart(b, c);"],
  ["a.tsx", "// अन्य कॉलम\nstart(b, c);"],
  ["a.tsx", "// الأعمدة الأخرى\nstart(b, c);"],
  ["a.tsx", "...\nstart(b, c);"],
  ["a.md", "(Rest bleibt unverändert)\nstart(b, c);"],
  ["a.md", "- ... (bisherige Regeln)\n- start(b, c);"],
  ["a.md", "The rest of the rules stays unchanged.\nstart(b, c);"],
])("in %s, %j stands in place of several lines", (path, written) => {
  const before = `${imports.join("")}start(a);\n`;
  // The first import stays and the other seven go, unless the written text brings them back.
  const after = `${imports[0]}${written}`;
  // Either check may notice the remark, so these cases do not fix which of them does.
  const problem = describeOmission(path, before, after) ?? describeGap(path, before, after);
  expect(problem).toContain("stands in place of");
});

test("a note may stand before new code in place of what an app does", () => {
  const before = "add = () => {\n  setOrders([...orders, order]);\n  clear();\n  focus();\n};\n";
  // Three statements give way to a remark and one new call, so new code below a remark does not
  // excuse what is lost.
  const after = "add = () => {\n  // Wie bisher speichern\n  toast(order.name);\n};\n";
  expect(describeGap("a.tsx", before, after)).toContain("stands in place of");
});

test("what an answer moves to another file is not missing", () => {
  const list = "<ul>\n<li>Ada</li>\n<li>Ben</li>\n<li>Cleo</li>\n</ul>\n";
  const after = "<main>\n{/* The list has its own file */}\n<List />\n</main>\n";
  // The last argument holds what the answer writes elsewhere. The five lines of the list are found
  // there, so the remark is a plain explanation.
  expect(describeGap("a.tsx", `<main>\n${list}</main>\n`, after, list)).toBeUndefined();
});

test("a note may stand in place of two lines", () => {
  const before = "<form>\n<input name='a' />\n<input name='b' />\n<button />\n</form>\n";
  const after = "<form onSubmit={send}>\n{/* Các ô nhập như cũ */}\n<button />\n</form>\n";
  expect(describeOmission("a.tsx", before, after)).toContain("would be lost");
});

// Here lines go on purpose: they become comments, make way for other code, or are simply removed.
// A comment next to the new code, even one that begins with "Otherwise", is no remark about
// omitted lines.
test.each([
  ["commented out", "a.ts", imports.map((line) => `// ${line}`).join("")],
  ["replaced by a variable of CSS", "a.css", "--radius: 1rem;\n"],
  ["replaced by code with a comment", "a.ts", "// The only one\nimport all from './all.ts';\n"],
  ["replaced by code with another comment", "a.ts", "// Otherwise\nimport all from './all.ts';\n"],
  [
    "replaced by code that names settings",
    "a.ts",
    "// Uses env.VITE_URL\nimport all from './all.ts';\n",
  ],
  ["removed", "a.ts", ""],
  ["summed up", "a.md", "See [the list](list.md) (eight files).\n- [ ] Sort them\n"],
])("lines may be %s", (_what, path, written) => {
  expect(describeOmission(path, `${imports.join("")}start();\n`, `${written}start();\n`)).toBe(
    undefined,
  );
});

test("a guide may hold examples", () => {
  // Dots in a fenced example or in a heading belong to the guide.
  expect(describeOmission("README.md", "", "```\n// ...\n```\n# ...")).toBeUndefined();
  // A comment of HTML is invisible to readers of the guide, so dots in it are noted even though
  // the file is new.
  expect(describeOmission("README.md", "", "<!-- ... -->")).toContain("would be lost");
});

// The neighbours decide. "48 more orders" after a first row is a gap, "12 in all" above it is not.
// A name of "..." in a row of data is a gap, while `loading: "..."` is a label, and "…" between
// the pages 1 and 9 is a usual sign.
test.each([
  ["orders.ts", "[\n  1,\n  // ... the other 48\n]", true],
  ["orders.ts", "[\n  1,\n  // 48 more orders\n]", true],
  ["orders.ts", "[\n  1,\n  // die restlichen Bestellungen\n]", true],
  ["orders.html", "<tr></tr>\n<!-- বাকি ৪৮টি -->\n</tbody>", true],
  ["orders.html", "<option>Ana</option>\n<!-- დანარჩენი -->\n</select>", true],
  ["prices.ts", "{\n  soles: 40,\n  // 48 more repairs\n}", true],
  ["orders.csv", "1,Anna\n... 48 more\n", true],
  ["orders.md", "| 1 | Anna |\n| ... | ... |\n", true],
  ["orders.ts", '[\n  { id: 1, name: "Anna" },\n  { id: 2, name: "..." },\n]', true],
  ["orders.json", '[{\n  "name": "...",\n  "phone": "..."\n}]', true],
  ["orders.html", "<tr>\n  <td>...</td>\n</tr>", true],
  ["orders.ts", "[\n  1,\n  // և այլն\n]", true],
  ["orders.md", "1. Anna\n\n… (und 48 weitere)\n", true],
  ["a.ts", "[\n  1,\n  // { id: 2 },\n]", false],
  ["a.ts", "[\n  // 12 in all\n  1,\n]", false],
  ["a.ts", "{\n  port: 3000,\n  // 3001 is the preview\n}", false],
  ["a.ts", "} catch {\n  // Keep the existing one\n}", false],
  ["a.ts", "[\n  1,\n  // Add more here\n]", true],
  ["a.ts", "if (a === b) return a; // unchanged\n", false],
  ["a.ts", "// First the name\n// ... and then the rest of\nstart();\n", false],
  ["a.ts", "[\n  ...[1, 2].map(start),\n  ...(0, all)(start),\n]", false],
  ["bn.json", '{ "loading": "লোড হচ্ছে…" }', false],
  ["texts.ts", '{\n  loading: "...",\n  more: "More…",\n}', false],
  ["a.tsx", '<li>1</li>\n<li className="px-2">…</li>\n<li>9</li>', false],
  ["a.tsx", 'show("...");\n<Input\n  placeholder="..."\n/>', false],
])("in the new file %s, %j: a list has a gap: %s", (path, written, hasGap) => {
  expect(describeMissingRows(path, "", written) !== undefined).toBe(hasGap);
  // A gap that was there before is not reported again.
  expect(describeMissingRows(path, written, written)).toBeUndefined();
});

test("a list that has lost most of its rows is noted, a page that is written anew is not", () => {
  // Each row begins with its index, so rows with the same text still differ, and a shorter list
  // holds the first rows of a longer one.
  const rows = (count: number, text: string) =>
    Array.from({ length: count }, (_, index) => `${index},${text}\n`).join("");
  const describe = (after: string) => describeMissingRows("a.txt", rows(46, "Anna"), after);
  // 12 of 46 rows stay and one is new, which makes the 13 of the message.
  expect(describe(`${rows(12, "Anna")}60,Bob\n`)).toContain("had 46 lines, and now has 13.");
  // No former row is left, so the text counts as written anew.
  expect(describe(rows(30, "Bob"))).toBeUndefined();
  // 30 of 46 rows stay, so most are still there.
  expect(describe(rows(30, "Anna"))).toBeUndefined();
  expect(describe(rows(12, "Anna"))).toContain("now has 12.");
  // The two rows that stay are not the first of the list, and no note is expected.
  expect(describe("2,Anna\n40,Anna\n")).toBeUndefined();
  expect(describe("")).toBeUndefined();
});

// The new row has the form of the old ones where a note is expected. Elements with other
// properties, calls for a text, and a loop that draws the rows from data are ordinary ways to
// replace repeated lines.
test.each([
  ["a.ts", "[", '{ id: 1, name: "Anna" },', '{ id: 7, name: "Bob" },', true],
  ["a.md", "# Shop", "## Prices\n\nText", "## New\n\nText", true],
  ["a.ts", "", "export const load = () => 1;", "export const save = () => 2;", true],
  ["package.json", "{", '"react": "19.0.0",', '"dayjs": "1.11.0",', true],
  ["a.css", "", ".card {\n  margin: 0;\n}", "h1 {\n  margin: 0;\n}", true],
  ["a.csv", "name;phone", "Anna;1", "Bob;2", true],
  ["a.txt", "", "Anna owes 40", "Bob owes 20", true],
  [".gitignore", "", "dist/", "uploads/", true],
  ["a.tsx", "", '<Card title="One" />', '<Card title="Two" />', false],
  ["a.html", "<ul>", "<li>Anna</li>", "<li>Bob</li>", true],
  ["a.tsx", "<p>", '{t("one")}', '{t("two")}', false],
  ["a.tsx", "<ul>", "<li>Anna</li>", "{names.map((name) => (\n<li>{name}</li>\n))}", false],
])("in %s, a single new row in place of many is noted", (path, first, row, written, isNoted) => {
  const text = (rows: string) => `${first}\n${rows}\n`;
  const before = text(Array.from({ length: 8 }, () => row).join("\n"));
  expect(describeMissingRows(path, before, text(written)) !== undefined).toBe(isNoted);
  // `replace` with a string takes out the first match alone, so seven of the eight rows stay,
  // which is a normal deletion.
  expect(describeMissingRows(path, before, before.replace(`${row}\n`, ""))).toBeUndefined();
});

test("pages to which the app no longer leads are named", () => {
  // A page is given as its path and, after a space, its component. Without one the name comes from
  // the path: "/harvest" leads to Pharvest.
  const app = (...pages: string[]) =>
    pages
      .map((page) => page.split(" "))
      .map(
        ([path, name = path!.replace("/", "P")]) =>
          `<Route path="${path}" element={<${name} />} />\n`,
      )
      .join("");
  const before = app("/", "/harvest", "/costs", "* NotFound");
  // `leaving` lists the files that go with the answer, and `elsewhere` is the text that it writes
  // to other files.
  const describe = (after: string, leaving?: string[], elsewhere?: string) =>
    describeLostLines("src/App.tsx", before, after, leaving, elsewhere);
  // The full stop and the space end the list, so the lost route of NotFound must not be named
  // after /costs.
  expect(describe(app("/", "/weather"))).toContain("no longer leads to /harvest, /costs. ");
  expect(describe(app("/", "/harvest", "/costs", "/weather"))).toBeUndefined();
  // The path is new, but Pcosts is still shown, so the page can be reached.
  expect(describe(app("/", "/harvest", "/expenses Pcosts"))).toBeUndefined();
  // The file of the page goes as well, so its missing route is intended.
  expect(describe(app("/", "/harvest"), ["src/pages/Pcosts.tsx"])).toBeUndefined();
  // Just the page whose file stays is named.
  expect(describe(app("/"), ["src/pages/Pcosts.tsx"])).toContain("no longer leads to /harvest. ");
  // The app itself stands at "/" now.
  expect(describe("export default Game;")).toContain("no longer leads to /harvest, /costs. ");
  // The answer has moved them to another file.
  expect(describe("useRoutes(routes)", [], app("/", "/harvest", "/costs"))).toBeUndefined();
  // There are no routes here, but the pages are still imported, as an app with tabs would do, and
  // that is enough.
  const tabs = ["/", "harvest", "costs"].map((name) => `import P${name} from "./pages/P${name}";`);
  expect(describe(tabs.join("\n"))).toBeUndefined();
});
