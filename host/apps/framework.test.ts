/*
 * Checks what is concluded about an app from the names of its configuration files and the
 * dependencies in its package.json. Each case writes a small project folder and asks one function
 * about it.
 */
import { expect, test } from "vitest";
import { detectAppFramework, hasOwnServer, readsEnvLocal } from "./framework.ts";
import { temporaryProjects } from "./test-support/test-projects.ts";

const projects = temporaryProjects();
const uses = (name: string) => ({ "package.json": `{"devDependencies":{"${name}":"1"}}` });

// A Vite configuration outranks the dependency "next", and "nitro" counts only beside Vite: alone
// it gives "other". The lone "{" makes JSON.parse throw, which ends as null.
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
  // The slash of a scoped package would otherwise make a nested folder.
  expect(await hasOwnServer(projects.folder(`with-${name.replace("/", "-")}`, uses(name)))).toBe(
    expected,
  );
});

// A plain server beside Vite turns the answer to false, but "next" wins even beside "express".
// "fastify" alone has no framework that would read the file.
test.each([
  [["vite", "@sveltejs/kit"], true],
  [["next", "express"], true],
  [["vite", "express"], false],
  [["fastify"], false],
  [["nuxt", "vite"], false],
])("the server of an app with %j reads .env.local: %s", async (names, expected) => {
  const dependencies = Object.fromEntries(names.map((name) => [name, "1"]));
  const files = { "package.json": JSON.stringify({ dependencies }) };
  expect(await readsEnvLocal(projects.folder("app", files))).toBe(expected);
});
