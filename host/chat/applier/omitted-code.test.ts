import { expect, test } from "vitest";
import { describeOmission } from "./omitted-code.ts";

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
  expect(describeOmission("a.tsx", "const a = 1;\n", `const a = 2;\n${line}\n`)).toContain(
    line.trim(),
  );
  expect(describeOmission("a.tsx", `${line}\n`, `const a = 2;\n  ${line}\n`)).toBeUndefined();
});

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
])("%s stands for itself", (line) => {
  expect(describeOmission("a.tsx", "", line)).toBeUndefined();
});

test("a guide may hold examples", () => {
  expect(describeOmission("README.md", "", "```\n// ...\n```\n# ...")).toBeUndefined();
  expect(describeOmission("README.md", "", "<!-- ... -->")).toContain("would be lost");
});
