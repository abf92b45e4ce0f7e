import { expect, test } from "vitest";
import { detectAppFramework, hasOwnServer } from "./framework.ts";
import { temporaryProjects } from "./test-support/test-projects.ts";

const projects = temporaryProjects();
const uses = (name: string) => ({ "package.json": `{"devDependencies":{"${name}":"1"}}` });

test.each([
  [{ "next.config.mjs": "", "vite.config.ts": "" }, "nextjs"],
  [uses("next"), "nextjs"],
  [{ ...uses("next"), "vite.config.mts": "" }, "vite"],
  [{ ...uses("vite"), "nitro.config.ts": "" }, "vite-nitro"],
  [{ ...uses("nitro"), "vite.config.js": "" }, "vite-nitro"],
  [uses("nitro"), "other"],
  [{ "package.json": "{" }, null],
])("%j is %s", async (files, framework) => {
  expect(await detectAppFramework(projects.folder("app", files))).toBe(framework);
});

test.each([
  ["express", true],
  ["@sveltejs/kit", true],
  ["vue", false],
])("an app with %s brings a server along: %s", async (name, expected) => {
  expect(await hasOwnServer(projects.folder(`with-${name.replace("/", "-")}`, uses(name)))).toBe(
    expected,
  );
});
