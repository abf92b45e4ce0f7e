/*
 * Checks what the parsers extract from the text of an answer: file writes, renames, copies,
 * deletes, packages, SQL, commands and a summary. Most cases build their input with the two
 * helpers below, so bodies arrive exactly as typed. One takes its input from the host's formatter
 * instead, which ties reading and writing of tags together.
 */
import { expect, test } from "vitest";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import * as parsers from "./parsers.ts";

/**
 * Nothing is escaped here, so a case can pass raw markup or entities. Empty attributes leave no
 * space behind the name.
 */
const tag = (kind: string, attributes: string, body = "") =>
  `<velkrin-studio-${kind}${attributes && ` ${attributes}`}>${body}</velkrin-studio-${kind}>`;
const write = (body: string) => tag("write", 'path="a.md"', body);

// A fence goes only if it wraps the whole body: prose before or after it, or a second block, keeps
// everything. With a fenced block inside a fenced file, just the outer pair goes. Entities stay,
// since the path is a Markdown file.
test.each([
  ["\n```tsx\nconst a = 1;\n```\n", "const a = 1;"],
  ["```", ""],
  ["<![CDATA[\n  a < b\n]]>", "  a < b"],
  ["const a = 1;\n```", "const a = 1;"],
  ["# Use\n```sh\nnpm start\n```", "# Use\n```sh\nnpm start\n```"],
  ["```sh\nnpm start\n```\nstarts it.", "```sh\nnpm start\n```\nstarts it."],
  ["```sh\na\n```\nor\n```sh\nb\n```", "```sh\na\n```\nor\n```sh\nb\n```"],
  ["```md\n# Use\n```sh\nnpm start\n```\n```", "# Use\n```sh\nnpm start\n```"],
  ["<p>if a &lt; b</p>", "<p>if a &lt; b</p>"],
  ["Write &lt;p&gt;", "Write &lt;p&gt;"],
])("reads the file text of the body %j", (body, content) => {
  expect(parsers.parseWriteTags(write(body))).toEqual([{ path: "a.md", content }]);
});

// One level is decoded, so `&amp;amp;` becomes `&amp;`. In the second case the entity belongs to
// the program, and decoding it would change the string.
test.each([
  ["const a = () =&gt; (&lt;p&gt;a &amp;amp; b&lt;/p&gt;);", "const a = () => (<p>a &amp; b</p>);"],
  ['const entities = { less: "&lt;" };', 'const entities = { less: "&lt;" };'],
])("decodes code only if it was escaped as a whole: %s", (body, content) => {
  expect(parsers.parseWriteTags(tag("write", 'path="a.ts"', body))[0]?.content).toBe(content);
});

// The description already contains `&lt;`, which would come back as `<` if it were decoded once
// too often.
test("reads back what the host formats", () => {
  const written = { path: "a&b.ts", description: 'Say "<hi>" &lt;' };
  expect(parsers.parseWriteTags(formatResponseTag("write", written, "a < b &amp;"))).toEqual([
    { ...written, content: "a < b &amp;" },
  ]);
});

// The name `write-plan` begins with `write`, so matching by prefix would return the plan as a
// file.
test.each([
  ["a plan", tag("write-plan", 'path="plan.md"', "Plan")],
  ["a tag without a path", tag("write", 'path=""', "lost")],
])("finds the write after %s", (_what, before) => {
  expect(parsers.parseWriteTags(before + write("x"))).toEqual([{ path: "a.md", content: "x" }]);
});

test("takes tags inside a file's text for text", () => {
  const body = tag("delete", 'path="src"') + tag("search-replace", 'path="b"', "x");
  expect(parsers.summarizeResponseActions(write(body))).toBe("1 write");
  expect(parsers.parseWriteTags(write(body))[0]?.content).toBe(body);
});

const copy = { from: "a/b.png", to: "c.png" };

// A target ending in a slash takes a file in under its own name: `a/x.ts` to `b/` gives `b/x.ts`.
// A folder with a trailing slash becomes the target itself, so `a/` to `b/` gives `b`. The last
// case counts packages, not tags.
test.each([
  [parsers.parseWriteTags, '<velkrin-studio-write path="a">cut off', []],
  [
    parsers.parseWriteTags,
    tag("write", 'path=" `.\\a\\b` "', "x"),
    [{ path: "a/b", content: "x" }],
  ],
  [
    parsers.parseRenameTags,
    tag("rename", 'from="a" to="b" description="c"'),
    [{ from: "a", to: "b" }],
  ],
  [parsers.parseRenameTags, tag("rename", 'to="b" from="a"'), [{ from: "a", to: "b" }]],
  [parsers.parseRenameTags, tag("rename", 'from="a/" to="b/"'), [{ from: "a", to: "b" }]],
  [
    parsers.parseRenameTags,
    tag("rename", 'from="a/x.ts" to="b/"'),
    [{ from: "a/x.ts", to: "b/x.ts" }],
  ],
  [parsers.parseRenameTags, tag("rename", 'from="a/b/" to="."'), [{ from: "a/b", to: "b" }]],
  [parsers.parseCopyTags, tag("copy", 'from="a/b.png" to="./"'), [{ ...copy, to: "b.png" }]],
  [
    parsers.parseDeleteTags,
    tag("delete", 'description="x" path="a"') + tag("delete", 'path="b"'),
    ["a", "b"],
  ],
  [
    parsers.parseAddDependencyTags,
    tag("add-dependency", 'packages=" a  b, c "', "added &lt;2&gt;"),
    ["a", "b", "c"],
  ],
  [
    parsers.parseExecuteSqlTags,
    tag("execute-sql", "", "```sql\nselect 1\n```"),
    [{ content: "select 1" }],
  ],
  [
    parsers.parseCopyTags,
    `<velkrin-studio-copy to="c.png" from="a/b.png" />${tag("copy", 'from="a/b.png" to="c.png"')}`,
    [copy, copy],
  ],
  [parsers.parseCopyTags, tag("copy", 'from="a"'), []],
  [
    parsers.parseChatSummary,
    tag("chat-summary", "", " A &amp;\nB ") + tag("chat-summary", "", "C"),
    "A &\nB",
  ],
  [parsers.parseChatSummary, tag("chat-summary", "", " "), undefined],
  [
    parsers.parseCommandTags,
    tag("command", 'type="restart"') + tag("command", 'type="rebuild"'),
    ["restart", "rebuild"],
  ],
  [
    parsers.summarizeResponseActions,
    tag("add-dependency", 'packages="a b"') + write("x"),
    "1 write, 2 dependency installs",
  ],
])("%o reads %s", (parse, text, expected) => {
  expect(parse(text)).toEqual(expected);
});
