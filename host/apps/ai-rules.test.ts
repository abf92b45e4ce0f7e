import { expect, test } from "vitest";
import {
  aiRulesPath,
  appendServerLayerRules,
  readAiRulesFile,
  restoreAiRulesFile,
} from "./ai-rules.ts";
import { temporaryProjects } from "./test-support/test-projects.ts";

const projects = temporaryProjects();

test.each([
  [null, ""],
  ["Rules", "Rules\n\n"],
  ["Rules\n", "Rules\n\n"],
])("appends the server layer to %j once, and takes it back", async (before, start) => {
  const folder = projects.folder("app", before === null ? {} : { "AI_RULES.md": before });
  const read = () => readAiRulesFile(aiRulesPath(folder));
  expect(await appendServerLayerRules(folder)).toEqual({ backup: before, wasAppended: true });
  const appended = await read();
  expect(appended).toMatch(
    new RegExp(`^${start}<!-- nitro:start -->\n.*<!-- nitro:end -->\n$`, "s"),
  );
  expect(await appendServerLayerRules(folder)).toEqual({ backup: appended, wasAppended: false });

  await restoreAiRulesFile(folder, before);
  expect(await read()).toBe(before);
});
