// What the prompts teach is done to the letter here, with the packages themselves and PostgreSQL.
import { cpSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { loadApp } from "#host/apps/app-records.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { addNitroPlugin } from "#host/cloud/nitro/vite-config.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { installTaughtPackages } from "#testing/scaffold.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { parseExecuteSqlTags } from "../response-tags/parsers.ts";
import { buildDatabasePrompt } from "./index.ts";

const services = { neon: new NeonService(), supabase: new SupabaseService() };
serveForTests(services.neon, services.supabase);
const host = startTestHost();

const supabaseProjectId = "a".repeat(20);
/**
 * The project brings a first branch with it, so the id of the one added in `beforeAll` depends on
 * the order of calls there.
 */
const neonLink = { neonProjectId: "project-1", neonDevelopmentBranchId: "br-3" };

beforeAll(async () => {
  writeSettings({ neon: accountTokens(), supabase: accountTokens() });
  await services.supabase.addProject("Shop");
  const branch = await services.neon.addBranch(await services.neon.addProject("Shop"), "verified");
  // Set on the service's own object, so that the Neon prompt includes its code for email
  // verification.
  branch.auth = { require_email_verification: true };
});

let packages: string;
// Without a limit: on a fresh machine they are downloaded first.
beforeAll(async () => void (packages = join(await installTaughtPackages(), "node_modules")), 0);

/**
 * Adds a new app for each call. The dependencies decide which framework is detected, and with it
 * which code the prompt teaches.
 */
function promptFor(row: Partial<AppRecord>, dependencies: Record<string, string> = {}) {
  const { id } = host.addApp({ "package.json": JSON.stringify({ dependencies }) }, row);
  const settings = { supabase: { accessToken: { value: "token" } } };
  return buildDatabasePrompt({ app: loadApp(id), chatMode: "build", settings });
}

/**
 * Code appears in two forms, a `code-template` tag with attributes or a fenced `ts` or `tsx`
 * block. Named groups tell them apart: just one of `template` and `fenced` is set for a match.
 */
const codeBlock =
  /<code-template (?<attributes>[^>]*)>\n(?<template>.*?)\n<\/code-template>|```tsx?\n(?<fenced>.*?)\n```/gs;

/**
 * The prompt shows this effect without its surroundings. The hook around it supplies the imports
 * and state setters that the effect may use, and returns the state so that the values are used
 * too.
 */
const effectInComponent = (effect: string) => `
import type { Session } from "@supabase/supabase-js";
import { useEffect, useState } from "react";
import { useNavigate } from "react-router-dom";
import { supabase } from "@/integrations/supabase/client";

export function useAuthSession() {
  const navigate = useNavigate();
  const [session, setSession] = useState<Session | null>(null);
  const [isLoading, setIsLoading] = useState(true);
  const [isRecovering, setIsRecovering] = useState(false);
  ${effect}
  return { session, isLoading, isRecovering };
}`;

/** The blocks of a text by the path that it names for each. */
function readCode(text: string): Record<string, string> {
  const files: Record<string, string> = {};
  for (const { groups = {}, index } of text.matchAll(codeBlock)) {
    const { attributes = "", template, fenced = "" } = groups;
    // Shell commands share the tag but are nothing to compile.
    if (attributes.includes('"bash"')) continue;
    const code = template ?? fenced;
    if (code.startsWith("useEffect(")) {
      files["src/use-auth-session.ts"] = effectInComponent(code);
      continue;
    }
    // The path comes from the `file` attribute, else from a `// File:` line in the code, else from
    // the last path in backticks ahead of the block. A block without any of these fails the test.
    const path =
      /file="([^"]+)"/.exec(attributes)?.[1] ??
      /^\/\/ File: (\S+)/m.exec(code)?.[1] ??
      [...text.slice(0, index).matchAll(/`([\w/[\].-]+\.tsx?)`/g)].at(-1)?.[1] ??
      expect.unreachable(`No path for:\n${code}`);
    // Some files have a second form.
    const isOther = path in files && files[path] !== code;
    // A block at position 120 with other code for `app/page.tsx` is kept as `app/page-120.tsx`, so
    // both forms are compiled. An exact repeat just writes the same entry again.
    files[isOther ? path.replace(/(?=\.tsx?$)/, `-${index}`) : path] = code;
  }
  return files;
}

async function expectToCompile({ folder }: TestApp, ...configs: string[]): Promise<void> {
  // The imports of the taught code are resolved from the app folder, so the link must exist before
  // the compiler starts.
  symlinkSync(packages, join(folder, "node_modules"));
  const compiler = join(applicationFolder, "node_modules/typescript/bin/tsc");
  const run = async (config: string) => {
    // These flags override what a project file says about incremental builds, so that runs side by
    // side write no build information.
    const args = [compiler, "--noEmit", "--incremental", "false", "--tsBuildInfoFile", "null"];
    const { stdout } = await spawnBuffered({
      command: "node",
      args: [...args, "--pretty", "false", "--project", config],
      cwd: folder,
    });
    return stdout;
  };
  // The compiler reports errors on stdout, so an empty output for each config means success, and a
  // failure shows the messages in the diff.
  expect(await Promise.all(configs.map(run))).toEqual(configs.map(() => ""));
}

const readText = (path: string) => readFileSync(join(applicationFolder, path), "utf8");

/** Edge functions run in Deno. */
const deno = `
declare module "npm:@supabase/supabase-js@2" {
  export * from "@supabase/supabase-js";
}
declare const Deno: {
  env: { get(name: string): string | undefined };
  serve(handler: (request: Request) => Promise<Response>): void;
};`;

test("the code for Vite compiles in the scaffold", async () => {
  // One app cannot have both databases in its prompt, so the code of the two is read from separate
  // prompts and compiled together.
  const nitro = readCode(await promptFor(neonLink, { vite: "8", nitro: "3" }));
  // The edge function is taken out, because it is written below under `src`, where the app's
  // config covers it, next to declarations for what Deno provides.
  const { "supabase/functions/hello/index.ts": edgeFunction = "", ...supabase } = readCode(
    await promptFor({ supabaseProjectId }, { vite: "8" }),
  );
  // An exact list, so that a block which is no longer recognised or gets another path fails here
  // and is not silently left uncompiled.
  expect(Object.keys({ ...nitro, ...supabase })).toEqual([
    "server/utils/db.ts",
    "server/routes/api/todos.get.ts",
    "src/integrations/supabase/client.ts",
    "src/use-auth-session.ts",
    "src/pages/Login.tsx",
  ]);
  const app = host.addApp();
  cpSync(join(applicationFolder, "scaffold"), app.folder, { recursive: true });
  // Written after the scaffold is copied, so that taught files replace those of the same path. The
  // Vite config is the scaffold's own, changed by the function that adds Nitro to real apps.
  app.write({
    ...nitro,
    ...supabase,
    "src/edge-function.ts": edgeFunction,
    "src/deno.d.ts": deno,
    ...readCode(readText("host/apps/server-layer-rules.md")),
    ...readCode(readText("host/chat/prompts/test-support/vite-sign-in.md")),
    "vite.config.ts": await addNitroPlugin("vite.config.ts", readText("scaffold/vite.config.ts")),
  });
  await expectToCompile(app, "tsconfig.app.json", "tsconfig.node.json");
});

test("the code for tests compiles", async () => {
  const files = readCode(readText("host/chat/prompts/texts/guides/writing-tests.md"));
  // Guards against a pattern that finds fewer blocks, as an empty project would prove nothing.
  expect(Object.keys(files)).toHaveLength(3);
  // Playwright is taken from the packages of this program, not from the linked ones.
  const compilerOptions = {
    strict: true,
    skipLibCheck: true,
    module: "ESNext",
    moduleResolution: "bundler",
    types: ["node"],
    paths: { "@playwright/test": [join(applicationFolder, "node_modules/@playwright/test")] },
  };
  const app = host.addApp({ ...files, "tsconfig.json": JSON.stringify({ compilerOptions }) });
  await expectToCompile(app, "tsconfig.json");
});

test("the code for Next.js compiles", async () => {
  const files = readCode(await promptFor(neonLink, { next: "^16" }));
  // Counts second forms of a file as well, since `readCode` stores them under a path of their own.
  expect(Object.keys(files)).toHaveLength(13);
  // `@/` is tried at the root and then in `src`, so the taught files may lie in either.
  const compilerOptions = {
    strict: true,
    skipLibCheck: true,
    jsx: "preserve",
    lib: ["ES2023", "DOM", "DOM.Iterable"],
    module: "ESNext",
    moduleResolution: "bundler",
    types: ["node", "next"],
    paths: { "@/*": ["./*", "./src/*"] },
  };
  const app = host.addApp({ ...files, "tsconfig.json": JSON.stringify({ compilerOptions }) });
  await expectToCompile(app, "tsconfig.json");
});

/** What each Supabase project begins with. */
const supabaseRoles = `
CREATE ROLE anon; CREATE ROLE authenticated; CREATE ROLE service_role BYPASSRLS;
CREATE SCHEMA auth;
GRANT USAGE ON SCHEMA auth TO anon, authenticated;
CREATE TABLE auth.users (id uuid PRIMARY KEY, raw_user_meta_data jsonb);
CREATE FUNCTION auth.uid() RETURNS uuid LANGUAGE sql STABLE
  AS $$ SELECT current_setting('request.account', true)::uuid $$;`;

test("the SQL runs, and its policies let users see and change what is meant for them", async () => {
  const prompt = await promptFor({ supabaseProjectId });
  const { postgres } = services.supabase;
  const database = await postgres.createDatabase();
  const run = (sql: string) => postgres.query(database, sql);
  // Has to come first: the roles, `auth.users` and `auth.uid()` are Supabase's own, and an empty
  // PostgreSQL database lacks them.
  await run(supabaseRoles);
  // One after the other and in the order of the prompts, since a statement may build on the tables
  // of an earlier one.
  for (const { content } of [prompt, await promptFor(neonLink)].flatMap(parseExecuteSqlTags))
    await run(content);

  const [ann, bob] = [
    "00000000-0000-0000-0000-00000000000a",
    "00000000-0000-0000-0000-00000000000b",
  ];
  // Acts as a signed-in user. The role makes the policies apply, and the setting is what
  // `auth.uid()` above returns.
  const as = (user: string, sql: string) =>
    run(`SET ROLE authenticated; SET request.account = '${user}'; ${sql}`);
  await run(`INSERT INTO auth.users VALUES ('${ann}', '{"first_name": "Ann"}'), ('${bob}', '{}')`);
  // No statement here inserts a profile, so the row must come from what the taught SQL does when a
  // user is added. Bob was added as well, yet Ann gets just her own row.
  expect(await as(ann, "SELECT first_name FROM profiles")).toEqual([{ first_name: "Ann" }]);

  const write = (owner: string) => `INSERT INTO notes (user_id, body) VALUES ('${owner}', 'Tea')`;
  const change = "UPDATE notes SET body = 'Mine' RETURNING body";
  await as(ann, write(ann));
  // Bob may not create a note in Ann's name, even though he may use the table.
  await expect(as(bob, write(ann))).rejects.toThrow("row-level security");
  // Visitors who are not signed in are stopped by the missing grant, before any policy is
  // consulted.
  await expect(run(`SET ROLE anon; SELECT * FROM notes`)).rejects.toThrow("permission denied");
  // A policy hides rows without an error, so a forbidden read is an empty list.
  expect(await as(bob, "SELECT body FROM notes")).toEqual([]);

  // The prompt's fenced `sql` block is not in a tag and so has not run yet. It opens the notes to
  // other users for reading.
  await run(/```sql\n(.*?)\n```/s.exec(prompt)?.[1] ?? expect.unreachable());
  expect(await as(bob, "SELECT body FROM notes")).toEqual([{ body: "Tea" }]);
  // Reading was opened but writing was not: Bob's update matches no row and returns nothing, while
  // the same statement changes Ann's note for her.
  expect(await as(bob, change)).toEqual([]);
  expect(await as(ann, change)).toEqual([{ body: "Mine" }]);
});
