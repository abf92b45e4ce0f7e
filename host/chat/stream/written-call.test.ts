/*
 * Checks hasWrittenCall against answers of models: forms that count as a call written out as text,
 * look-alikes that do not, and long runs of blank lines or fences. The first two tables hold one
 * answer for each case, and the same string serves as the title of its test. A new pattern in the
 * detector needs a row in the first table for the form it finds and one in the second for the
 * nearest harmless text.
 */
import { expect, test } from "vitest";
import { hasWrittenCall } from "./written-call.ts";

// Several rows end with a sentence after the call, such as "It is there.", because models go on as
// if the call had run. A call must count with and without such an ending.
test.each([
  '{"name": "read_file", "arguments": {"file_path": "a.ts"}}',
  '```json\n{\n  "tool": "read_file",\n  "input": {}\n}\n```',
  '```json\n{"name": "write_file", "arguments": {"content": "{}"}}\n```\n\nThe page is ready!',
  '{"name": "write_file", "parameters": {"path": "a.ts"}}\n\nThe page is ready!',
  '```json\n{"type": "function", "function": {"name": "read_file", "arguments": {}}}\n```\nIt is there.',
  '```json\n{"name": "write_file", "arguments": {"content": "```sh\\nnpm i\\n```"}}\n```\nIt is written.',
  '[TOOL_CALLS] [{"name": "read_file", "arguments": {}}]',
  '<tool_call>\n{"name": "open_file", "arguments": {}}\n</tool_call>',
  "<function=read_file>\n<parameter=file_path>\na.ts\n</parameter>\n</function>\nIt is there.",
  "<write_file>\n<path>a.ts</path>\n<content>\n1\n</content>\n</write_file>\nIt is written.",
  '<studio-write path="src/a.ts">\n1\n</studio-write>\nIt is written.',
  '[read_file(file_path="a.ts"), read_file(file_path="b.ts")]',
  'write_file(file_path="a.ts", content="""\n1\n""")',
  'write_file({"file_path": "a.ts", "content": "1"})',
  '```python\ndefault_api.write_file(\n    file_path="a.ts",\n    content="1",\n)\n```',
  '```tool_code\nprint(read_file(file_path="a.ts"))\n```',
  '<|python_tag|>{"name": "read_file", "parameters": {"file_path": "a.ts"}}',
  '[TOOL_CALLS]read_file[ARGS]{"file_path": "a.ts"}',
  '<|channel|>commentary to=functions.read_file <|constrain|>json<|message|>{"file_path": "a.ts"}',
  '<|start|>assistant to=functions.read_file<|channel|>commentary json<|message|>{"file_path": "a.ts"}',
  'Action: read_file\nAction Input: {"file_path": "a.ts"}',
])("%s is a call in text", (call) => {
  // The sentence and blank line in front make sure that a call is found after prose and not just
  // at the start of an answer.
  expect(hasWrittenCall(`I read the file.\n\n${call}`)).toBe(true);
});

// Each row comes close to a call but lacks something: a list stands where the arguments should be
// an object, a schema describes a tool, a sentence after the block explains it, or the function is
// not one of the usual tools.
test.each([
  'The function is:\n```ts\nconst call = { "name": "a", "arguments": [] };\n```\nUse it so.',
  '```json\n{\n  "name": "my-app",\n  "version": "1.0.0"\n}\n```',
  '```json\n{"name": "build", "args": ["--watch"]}\n```',
  '```json\n{"name": "get_weather", "parameters": {"type": "object"}}\n```',
  '```tsx\n<Document file="report.pdf" />\n```',
  "```\n<tool_call>\n{}\n</tool_call>\n```\nSo it looks.",
  '```xml title="a.xml"\n<tool_call>\n{}\n</tool_call>\n```\nSo it looks.',
  "[read_file(path)](src/read.ts) reads it.",
  "read_file(path) reads it.",
  '```python\nsend_mail(to="ada@bank.example")\n```',
  'create_engine(url="sqlite://") opens it.',
  "A call begins with `<tool_call>` there.",
  "<|channel|>final<|message|>It is ready.",
  'Add this route:\n<Route path="/a" element={<A />} />',
  '<velkrin-studio-write path="src/a.ts">\n1\n</velkrin-studio-write>',
])("%s is none", (text) => {
  // No prose is put in front here, so the text is judged exactly as the row gives it.
  expect(hasWrittenCall(text)).toBe(false);
});

// The title uses %j, so that the line breaks show as \n instead of breaking the title.
test.each(["\n", "```\n"])("%j, with which some models go on and on, takes no time", (text) => {
  // 20,000 repeats are enough for a pattern that backtracks over blank lines to stall the run.
  expect(hasWrittenCall(`It is ready.\n${text.repeat(20_000)}.`)).toBe(false);
  // The call after the blank lines must still be found, so the detector may not simply give up on
  // long input.
  expect(hasWrittenCall(`It is ready.${"\n".repeat(20_000)}<tool_call>`)).toBe(true);
});
