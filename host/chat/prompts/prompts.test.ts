/*
 * Checks the prompt texts themselves and the prompts that are built from them. The texts are read
 * straight from their folder and held against the tag vocabulary, the response parsers and the SQL
 * judge. The builders run with a test host and local Neon and Supabase services, and their results
 * are reduced by `outline` to a few landmarks, so that a test fixes the choice and the order of
 * sections but not their wording. The database tests rely on projects and branches that their
 * `beforeAll` creates in a set order.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, describe, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { RESPONSE_TAG_KINDS, PROMPT_TAG_KINDS } from "#bridge/shared/response-tags/vocabulary.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { type AppRecord, customThemes, db } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import * as parsers from "../response-tags/parsers.ts";
import { parseSearchReplaceBlocks } from "#bridge/shared/response-tags/search-replace.ts";
import { parseSecurityFindings } from "../security/findings.ts";
import { filterGuideForFramework } from "./guides.ts";
import * as prompts from "./index.ts";
import { textsFolder } from "./text.ts";

const services = { neon: new NeonService(), supabase: new SupabaseService() };
const server = serveForTests(services.neon, services.supabase);
const host = startTestHost();

/** The landmarks that a text holds, in its order. */
function outline(text: string, landmarks: string[]): string[] {
  // Two brackets before a capital letter are template syntax that was not filled in. As `outline`
  // checks this, it covers each prompt that passes through here.
  expect(text).not.toMatch(/\[\[[A-Z]/);
  return landmarks
    .filter((mark) => text.includes(mark))
    .toSorted((a, b) => text.indexOf(a) - text.indexOf(b));
}

describe("the texts", () => {
  const files = readdirSync(textsFolder, { recursive: true, encoding: "utf8" }).filter((name) =>
    name.endsWith(".md"),
  );
  const texts = files.map((name) => readFileSync(join(textsFolder, name), "utf8"));

  test("name only tags that exist", () => {
    // Widened to strings, since `includes` on the literal types would refuse an arbitrary name.
    const known: readonly string[] = [...RESPONSE_TAG_KINDS, ...PROMPT_TAG_KINDS];
    // The lookbehind takes the kind from opening tags, closing tags and bare mentions alike.
    const named = texts.join("\n").match(/(?<=velkrin-studio-)[a-z-]+/g) ?? [];
    expect(named.filter((kind) => !known.includes(kind))).toEqual([]);
  });

  // One check per kind of tag. A truthy result means that the example was accepted; for parsers
  // that return a list this is its first entry, which is `undefined` when nothing was recognised.
  const parserOf: Record<string, (example: string) => unknown> = {
    "search-replace": (example) =>
      parsers
        .parseSearchReplaceTags(example)
        .some(({ content }) => parseSearchReplaceBlocks(content).length > 0),
    write: (example) => parsers.parseWriteTags(example)[0],
    rename: (example) => parsers.parseRenameTags(example)[0],
    delete: (example) => parsers.parseDeleteTags(example)[0],
    command: (example) => parsers.parseCommandTags(example)[0],
    "add-dependency": (example) => parsers.parseAddDependencyTags(example)[0],
    "chat-summary": parsers.parseChatSummary,
    "security-finding": (example) => parseSecurityFindings(example)[0],
    "add-integration": (example) => example.includes("></"),
    "execute-sql": (example) => parsers.parseExecuteSqlTags(example)[0],
  };

  test("give only examples that our parsers accept", () => {
    // Splitting before each opening tag keeps the tag at the head of its piece, and `slice(1)`
    // drops the text ahead of the first split. A piece runs on to the next tag, so it may end with
    // prose.
    const examples = texts.flatMap((text) => text.split(/(?=<velkrin-studio-)/).slice(1));
    const kindOf = (example: string) => /^<velkrin-studio-([a-z-]+)/.exec(example)?.[1] ?? "";
    // Equal sets fail in both directions: for an example whose kind has no parser here, and for a
    // parser whose kind no text shows any more.
    expect(new Set(examples.map(kindOf))).toEqual(new Set(Object.keys(parserOf)));
    expect(examples.filter((example) => !parserOf[kindOf(example)]?.(example))).toEqual([]);
  });

  // Every copy of such an example would warn the user.
  test("show no SQL that deletes data", async () => {
    const queries = texts.flatMap((text) => parsers.parseExecuteSqlTags(text));
    const verdicts = await Promise.all(queries.map(({ content }) => judgeSql(content)));
    // Without this the next check would also pass if no query were found at all.
    expect(verdicts).not.toEqual([]);
    expect(verdicts.filter(({ deletesData }) => deletesData)).toEqual([]);
  });
});

describe("buildSystemPrompt", () => {
  // `$&` and `$1` have a meaning in the replacement string of `replace`, and `[[IF full]]` looks
  // like a condition of the templates. Rules come from the user's files, so all of it has to
  // arrive unchanged.
  const rules = "RULES $& $1 [[IF full]]";
  const toolNames = [
    "write_file",
    "spawn_subagent",
    "restart_app",
    "rebuild_app",
    "enable_nitro",
    "write_app_blueprint",
    "run_tests",
    "explore_code",
    "generate_image",
  ];
  // The base that each row below overrides. Its rules go without `[[IF full]]`, because `outline`
  // rejects any text with such brackets.
  const everything: prompts.SystemPromptOptions = {
    toolNames,
    aiRules: "RULES $& $1",
    themePrompt: "THEME",
    frameworkType: "vite",
    economyMode: true,
    appPath: "/apps/shop",
  };
  const [office, economy, viteNote] = [
    "### Office Document",
    "## Economy Mode",
    "# Server-side Code in Vite",
  ];
  const common = [
    "RULES $& $1",
    "THEME",
    "/apps/shop",
    "<server_layer>",
    office,
    economy,
    viteNote,
  ];

  // The lists give the order in the prompt, not just the choice. In the first two rows `hasServer`
  // alone removes the Vite note. A chat project shows neither rules nor theme, although both are
  // passed.
  test.each<[Partial<prompts.SystemPromptOptions>, string[]]>([
    [{ chatMode: "build", toolNames: [] }, ["RULES $& $1", viteNote, "THEME", economy]],
    [
      { chatMode: "build", toolNames: [], hasServer: true, economyMode: false },
      ["RULES $& $1", "THEME"],
    ],
    [{ chatMode: "ask" }, ["RULES $& $1", office, "THEME", economy]],
    [{ chatMode: "plan" }, ["RULES $& $1", "THEME", economy]],
    [
      { chatMode: "local-agent" },
      ["/apps/shop", "<server_layer>", "RULES $& $1", "THEME", office, economy],
    ],
    [
      { chatMode: "local-agent", frameworkType: "vite-nitro", appPath: undefined },
      ["RULES $& $1", "THEME", office, economy],
    ],
    [{ chatMode: "plan", chatProject: true }, ["/apps/shop", office, economy]],
  ])("orders the sections of %j", (options, expected) => {
    expect(outline(prompts.buildSystemPrompt({ ...everything, ...options }), common)).toEqual(
      expected,
    );
  });

  const blocks = {
    withBlueprint: "2. **Understand",
    explorer: "`explore_code`",
    testing: "<testing>",
    media: "`generate_image`",
    blueprint: "<app_blueprint>",
  };

  // Takes tools away from the full list, so that a row names just what the turn lacks.
  const without = (...names: string[]) => toolNames.filter((name) => !names.includes(name));

  // The testing part needs the setting and the tools together: the first row offers `run_tests`
  // with the setting absent, the last has the setting but no tools, and neither gets it.
  test.each<[Partial<prompts.SystemPromptOptions>, (keyof typeof blocks)[]]>([
    [{}, ["withBlueprint", "explorer", "media", "blueprint"]],
    [
      { toolNames: without("write_app_blueprint"), testingEnabled: true },
      ["explorer", "testing", "media"],
    ],
    [{ toolNames: [], testingEnabled: true }, []],
  ])("teaches the agent with %j only %j", (options, expected) => {
    const prompt = prompts.buildSystemPrompt({
      ...everything,
      chatMode: "local-agent",
      ...options,
    });
    expect(outline(prompt, Object.values(blocks))).toEqual(expected.map((name) => blocks[name]));
  });

  test("inserts the rules verbatim, and the default only when there is no file", async () => {
    const promptFor = async (files: Record<string, string>) =>
      prompts.buildSystemPrompt({
        toolNames,
        chatMode: "local-agent",
        aiRules: await prompts.readAiRules(host.addApp(files).folder),
      });
    // The tags around the rules show that nothing was added, trimmed or replaced between them.
    expect(await promptFor({ "AI_RULES.md": rules })).toContain(
      `<ai_rules>\n${rules}\n</ai_rules>`,
    );
    // An empty file counts as rules of its own, so the default does not step in.
    expect(await promptFor({ "AI_RULES.md": "" })).toContain("<ai_rules>\n\n</ai_rules>");
    // Ten characters 400,000 times are 4,000,000, of which `readAiRules` keeps 100,000. The bound
    // of 200,000 leaves room for the mode's text.
    const endless = await promptFor({ "AI_RULES.md": "Use tabs. ".repeat(400_000) });
    expect(endless.length).toBeLessThan(200_000);
    expect(endless).toContain("The rest of AI_RULES.md is left out");
    // `AGENTS.md` comes first in the order of search, and the first file with text ends it, so
    // `CLAUDE.md` is not quoted.
    expect(await promptFor({ "CLAUDE.md": "See AGENTS.md", "AGENTS.md": "Use tabs." })).toContain(
      "<ai_rules>\nFrom `AGENTS.md`:\n\nUse tabs.\n</ai_rules>",
    );
    expect(await promptFor({})).toContain("<ai_rules>\n# Tech Stack\n\nThis project has no rules");
  });
});

test("finds built-in and custom themes", () => {
  // The id is taken from the inserted row, as the database assigns it.
  const { id } = db.insert(customThemes).values({ name: "Mine", prompt: "Pink" }).returning().get();
  expect(prompts.getThemePrompt("default")).toContain("Default Theme");
  // In turn: a stored theme, a number without a row, an id that is no number, an unknown built-in
  // name, and no theme. All but the first give an empty text and do not throw.
  expect(
    [`custom:${id}`, "custom:99", "custom:abc", "other", null].map(prompts.getThemePrompt),
  ).toEqual(["<theme>\nPink\n</theme>", "", "", "", ""]);
});

test("a security review carries the app's own rules unless they are blank", async () => {
  const promptFor = (text: string) =>
    prompts.buildSecurityReviewPrompt(host.addApp({ "SECURITY_RULES.md": text }).folder);
  // The `$` makes sure that the app's rules are the last thing in the prompt.
  expect(await promptFor("No users.")).toMatch(
    /now\.\n\n# Project-specific security rules:\nNo users\.$/,
  );
  // Blank rules must take their heading with them, so the prompt ends where the general text does.
  expect(await promptFor(" \n")).toMatch(/review now\.$/);
});

describe("buildDatabasePrompt", () => {
  // A short piece of text for each part that can appear. `readGuide` stands for guides fetched
  // through a tool, `nextGuide` and `viteGuide` for sections of guides that are written out.
  const marks = {
    supabase: "sb_publishable_local",
    supabaseContext: "# Supabase Context",
    neon: "// Neon Database C",
    readGuide: "`read_guide`",
    nextGuide: "createNeonAuth(",
    viteGuide: "**The catch-all proxy",
    next: "<nextjs-instructions>",
    noProxyFile: "do not create it",
    nitro: "<vite-nitro-instructions>",
    generic: "## Generic Database",
    verification: "enabled on this Neon Auth branch",
    neonContext: "# Neon Project Info",
    offer: "<velkrin-studio-add-integration>",
  };
  // The services number what they create.
  const supabaseProjectId = "a".repeat(20);
  // These ids depend on the order of the calls in `beforeAll`. `broken` is an id that the setup
  // does not create, for an app whose branch cannot be found.
  const branchIds = { dev: "br-2", verified: "br-3", broken: "br-0" };
  const neon = (branch: keyof typeof branchIds) => ({
    neonProjectId: "project-1",
    neonDevelopmentBranchId: branchIds[branch],
  });

  beforeAll(async () => {
    writeSettings({ neon: accountTokens(), supabase: accountTokens() });
    await services.supabase.addProject("Shop");
    const verified = await services.neon.addBranch(
      await services.neon.addProject("Shop"),
      "verified",
    );
    // This changes the object that the service itself holds, so its later answers report the
    // requirement.
    verified.auth = { require_email_verification: true };
  });

  // With both services linked, Supabase wins. Next.js `^15.2.0` gets the note against a proxy
  // file, while `latest` holds no number and is treated as recent. Without dependencies the
  // framework is unknown, so the guides keep the sections of both stacks. The broken branch loses
  // the project info but still gets its instructions.
  test.each<[ChatMode, Partial<AppRecord>, Record<string, string>, (keyof typeof marks)[]]>([
    ["build", {}, {}, ["offer"]],
    ["local-agent", {}, {}, ["offer"]],
    ["ask", { type: "chat" }, {}, []],
    ["build", { supabaseProjectId, ...neon("dev") }, {}, ["supabase", "supabaseContext"]],
    ["local-agent", { supabaseProjectId }, {}, ["supabase", "supabaseContext"]],
    [
      "build",
      neon("verified"),
      { next: "^15.2.0" },
      ["neon", "nextGuide", "next", "noProxyFile", "verification", "neonContext"],
    ],
    [
      "local-agent",
      neon("verified"),
      { next: "latest" },
      ["neon", "readGuide", "next", "verification", "neonContext"],
    ],
    ["plan", neon("broken"), { vite: "1", nitro: "1" }, ["neon", "viteGuide", "nitro"]],
    ["build", neon("verified"), { vite: "1" }, ["neon", "viteGuide", "generic", "neonContext"]],
    ["build", neon("dev"), {}, ["neon", "nextGuide", "viteGuide", "generic", "neonContext"]],
  ])("%s with %j and %j", async (chatMode, row, dependencies, expected) => {
    const app = loadApp(host.addApp({ "package.json": JSON.stringify({ dependencies }) }, row).id);
    const settings = { supabase: { accessToken: { value: "token" } } };
    const prompt = await prompts.buildDatabasePrompt({
      app,
      chatMode,
      settings,
    });
    expect(outline(prompt, Object.values(marks))).toEqual(expected.map((name) => marks[name]));
    // The markers of framework sections must be gone, whether their content was kept or removed.
    expect(prompt).not.toContain("-only>");
  });

  test.each([
    ["supabase", { supabaseProjectId: "b".repeat(20) }],
    ["neon", neon("verified")],
  ])("goes on while %s fails or the user is signed out", async (service, row) => {
    const ask = async () => {
      const app = loadApp(host.addApp({}, row).id);
      return prompts.buildDatabasePrompt({ app, chatMode: "build", settings: {} });
    };
    // Neon is asked once while it still answers, which gives the failing call an earlier prompt to
    // fall back on. The Supabase row uses a project that no other test here asks for, so it has
    // nothing to fall back on.
    const known = service === "neon" && (await ask());
    // The pattern matches every request, and the answer repeats until `reset`, so retries fail as
    // well.
    server.script(/./, () => Response.json({ message: "Paused" }, { status: 503 }), {
      times: Infinity,
    });
    const prompt = await ask();
    // Comes before the check, so that a failed expectation does not leave the services failing for
    // later tests.
    server.reset();
    const expected = known
      ? `${known}\n\nNeon can't be reached now, so the tables above are those of an earlier prompt`
      : "Supabase can't be reached now, so the app's tables";
    expect(prompt).toContain(expected);
  });

  test("the framework is looked for where the app is by now", async () => {
    const files = { "package.json": JSON.stringify({ dependencies: { next: "^15.2.0" } }) };
    const app = loadApp(host.addApp(files, neon("verified")).id);
    const renaming = { appId: app.id, appName: "moved", appPath: "moved" };
    // `app` was loaded before the move and still holds the old folder. The Next.js part can be
    // found only if the builder looks up the present one.
    await host.window.request(appContracts.renameApp, renaming);
    const prompt = await prompts.buildDatabasePrompt({ app, chatMode: "build", settings: {} });
    expect(prompt).toContain(marks.next);
  });

  test("a guide must have both framework sections, on lines of their own", () => {
    // The first section has Windows line ends and is accepted. The second stands on one line,
    // where its markers do not count, so the error names that one.
    const guide =
      "<nextjs-only>\r\nNext\r\n</nextjs-only>\r\n<vite-nitro-only>Vite</vite-nitro-only>";
    expect(() => filterGuideForFramework(guide, "nextjs")).toThrow(
      "missing required <vite-nitro-only>",
    );
  });
});
