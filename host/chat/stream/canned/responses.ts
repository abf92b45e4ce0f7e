// Fixed answers with which tests drive a whole turn without a model.

const lines = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join("\n");

/**
 * The attributes go in unescaped, so a description may itself contain angle brackets, as the one
 * with <a> does.
 */
const write = (path: string, attributes: string, code: string) =>
  `<velkrin-studio-write path="${path}" ${attributes}>\n${code}\n</velkrin-studio-write>`;

const addDependency = (packages: string) =>
  `I'll add that dependency for you.\n<velkrin-studio-add-dependency packages="${packages}"></velkrin-studio-add-dependency>\nEOM`;

/**
 * Files are numbered from 0, so a count of 5000 ends with file_4999.
 */
const stress = (heading: string, count: number, code: (file: number) => string) =>
  [
    heading,
    lines(count, (file) =>
      write(`src/stress/file_${file}.ts`, `description="Stress file ${file}"`, code(file)),
    ),
    "EOM",
  ].join("\n");

/**
 * Gives 106 lines: 22 for the interface, 22 for the constant, 60 for twenty helpers of three
 * lines, and 2 for the last exports. In file 3, field4 has the value 3 + 4 = 7.
 */
const largeFile = (file: number) => `export interface Data${file} {
${lines(20, (field) => `  field${field}: number;`)}
}
export const data: Data${file} = {
${lines(20, (field) => `  field${field}: ${file + field},`)}
};
${lines(20, (field) => `export function helper${field}(value: number) {\n  return value + data.field${field};\n}`)}
export const id = ${file};
export default data;`;

const typeError = "This will get a TypeScript error.";

/**
 * The values are functions, so the thousands of stress files are put together only when a prompt
 * asks for them. A Map also finds nothing for names such as "constructor", which a plain object
 * would inherit.
 */
const builders = new Map<string, () => string>(
  Object.entries({
    "ts-error": () =>
      `${typeError}\n${write(
        "src/bad-file.ts",
        `description="${typeError}"`,
        'import Missing from "no-such-module";\n\nnew Missing().noSuchMethod();',
      )}\nEOM`,
    "add-dep": () => addDependency("deno"),
    "add-non-existing-dep": () => addDependency("@morvint-test/does-not-exist"),
    "add-multiple-deps": () => addDependency("react-router-dom react-query"),
    write: () =>
      `Hello world\n${write("src/hello.ts", 'content="Hello world"', 'console.log("Hello world");')}\nEOM`,
    "string-literal-leak": () =>
      `BEFORE TAG\n${write(
        "src/pages/Links.tsx",
        'description="Uses <a> tags for links."',
        'import React from "react";',
      )}\nAFTER TAG`,
    "stress-many-writes-small": () =>
      stress("Generating 5000 small files for stress test.", 5000, (file) =>
        lines(5, (line) => `export const value${line} = ${file + line};`),
      ),
    "stress-many-writes-large": () =>
      stress("Generating 10000 ~100-line files for stress test.", 10_000, largeFile),
  }),
);

/**
 * Keeps each finished text for the life of the process, so a stress answer is built once.
 */
const built = new Map<string, string>();

/** The answer that the prompt names with "[velkrin-studio-qa=<name>]", if there is one. */
export function findCannedResponse(prompt: string): string | undefined {
  // If a prompt holds several markers, the first one counts.
  const name = /\[velkrin-studio-qa=([^\]]+)\]/.exec(prompt)?.[1] ?? "";
  const text = built.get(name) ?? builders.get(name)?.();
  // Unknown names are not stored, so prompts cannot fill the map with them.
  if (text !== undefined) built.set(name, text);
  return text;
}
