/*
 * Follows assertion proposals from the tag in a chat message to a Playwright spec in the app's
 * folder, using the requests that a window sends. A test host supplies apps, chats and the window,
 * and a scripted model gives the answers. The first test goes through a whole chat turn; the
 * others insert a finished assistant message with `propose` and then apply or discard it. Outcomes
 * are read from the response, from the tag in the message, and from the files or git status of the
 * app.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { sql } from "drizzle-orm";
import { parseSync } from "oxc-parser";
import { expect, onTestFinished, test } from "vitest";
import { recordingContracts } from "#bridge/contracts/recording.ts";
import { testsContracts } from "#bridge/contracts/tests.ts";
import { userInputContracts } from "#bridge/contracts/user-input.ts";
import {
  type AssertionProposalItem,
  type AssertionProposalPayload,
  isAssertionItem,
  type RecordedTestDraft,
} from "#bridge/shared/recorder/records.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { userInputService } from "#host/chat/user-input/index.ts";
import { db, messages } from "#host/core/database/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { authFixtures } from "../recording/fixture-templates.ts";
import { buildAssertionTag, findAssertionTag } from "./proposal-tag.ts";

const model = scriptModel();
const host = startTestHost();
const { window } = host;

/**
 * In a replacement string of `String.replace`, `$&` stands for the whole match, so this text would
 * come out changed if a spec or tag were filled in that way. The angle brackets do the same job
 * for the markup of the tag.
 */
const draft: RecordedTestDraft = {
  version: 1,
  draftId: "draft",
  authMode: "none",
  actions: [{ kind: "click", locator: { kind: "text", value: "<Buy $& go>" } }],
};
const urlCheck = (path: string) => `await expect(page).toHaveURL("${path}");`;
/**
 * The draft has one action but two steps: opening the page is step 0 and the click is step 1.
 */
const step = (stepIndex: number) => ({ kind: "step", stepIndex, text: "Step" }) as const;
/**
 * The id also serves as the description and, by default, as the expected path: `check("a")`
 * expects the URL `/a`.
 */
const check = (id: string, code: string | null = urlCheck(`/${id}`)) =>
  ({ kind: "assertion", id, text: id, code, needsCode: false, origin: "model" }) as const;
const read = (app: TestApp, path: string) => readFileSync(join(app.folder, path), "utf8");

const modelOfChat = { provider: "lmstudio", name: "of-chat", effortLevel: "medium" } as const;

/** A proposal whose turn has ended. */
function propose(app: TestApp, fields: Partial<AssertionProposalPayload> = {}) {
  // A chat for each proposal, so that two proposals of one app don't wait for each other at the
  // lock, which is keyed by chat.
  const chatId = host.addChat(app.id, { modelSelection: modelOfChat });
  const ref = { appId: app.id, chatId, proposalId: crypto.randomUUID() };
  const items = [step(0), step(1), check("a")];
  const payload: AssertionProposalPayload = {
    version: 2,
    appId: app.id,
    draft,
    testTitle: "T",
    specPath: null,
    items,
    ...fields,
  };
  const content = buildAssertionTag({ ...ref, status: "proposed", payload });
  db.insert(messages).values({ chatId: ref.chatId, role: "assistant", content }).run();
  return {
    ...ref,
    // Without an argument the proposed items go back unchanged, as when the user approves without
    // editing.
    apply: (plan: AssertionProposalItem[] = payload.items) =>
      window.request(testsContracts.applyTestAssertions, { ...ref, items: plan }),
    discard: () => window.request(testsContracts.discardTestAssertions, ref),
    // Parses the message again, so it shows what an approval has written and not the payload
    // above.
    stored: () => findAssertionTag(messagesOf(ref.chatId)[0]?.content ?? "", ref.proposalId),
  };
}

test("a card that is approved while its turn waits stays approved, and a retry can propose again", async () => {
  const app = host.addApp(undefined, { testingEnabled: true });
  // The tool call below names this draft by its id, so it has to be saved before the turn starts.
  await window.request(recordingContracts.saveRecordedTestDraft, { appId: app.id, draft });
  const assertions = [{ afterStep: 1, description: "In the cart", code: urlCheck("/cart") }];
  const input = { recordingId: "draft", testName: "Buy  it", steps: ["Open", "Buy"], assertions };
  // The first call describes one step of a recording that has two and is turned down. The model
  // then gets another go within the same turn.
  model.reply(
    { tools: { generate_test_assertions: { ...input, steps: ["Buy"] } } },
    { tools: { generate_test_assertions: input } },
    "Written.",
  );
  const chat = await TestChat.open(window, host.addChat(app.id, { chatMode: "local-agent" }));
  const turn = await chat.submit("Add assertions");
  await chat.shows('status="proposed"');

  const request = userInputService.getPending()[0]?.descriptor;
  if (request?.kind !== "test-assertions") throw new Error("The turn asks nothing.");
  const { requestId, proposalId } = request;
  // Reads the answer anew at each call, because the approval rewrites the tag while the turn is
  // still waiting.
  const tag = async () => findAssertionTag(await chat.answer(), proposalId);
  const items = (await tag())?.payload?.items ?? [];
  const ref = { appId: app.id, chatId: chat.id, proposalId };
  // The approval writes the spec first; the response after it passes the result to the waiting
  // turn, which can then finish.
  const approval = await window.request(testsContracts.applyTestAssertions, { ...ref, items });
  const response = { kind: "test-assertions", ...approval } as const;
  await window.request(userInputContracts.respond, { requestId, response });
  await chat.completionOf(turn);

  // The request id goes away with the approval, since no turn waits for an answer any more.
  expect(await tag()).toMatchObject({ status: "approved", requestId: undefined });
  // `[^]*` also matches line breaks. The order matters: the refusal, then the written spec, then
  // the model's closing words.
  expect(await chat.answer()).toMatch(/must hold 2 descriptions[^]*recorded-buy-it[^]*Written\.$/);
  // An `A` in the first column means that the new spec is staged but not committed.
  expect(app.git("status", "--short")).toBe("A  e2e-tests/recorded-buy-it.spec.ts");
  const changes = await readRecord(chat.shown.at(-1)?.requestId ?? "");
  expect(changes?.map(({ path }) => path)).toContain(approval.specPath);
  // The first line names the draft and the proposal, which is how a later approval recognizes a
  // spec that it has already written. The two spaces in the test name have become one.
  expect(read(app, approval.specPath))
    .toBe(`// velkrin-studio-recording-draft-id: "draft" "${proposalId}"
import { test, expect } from "@playwright/test";

test("Buy it", async ({ page }) => {
  await page.goto("/");
  // Before its scripts have loaded, a page may take no clicks. Some never stop loading.
  await page.waitForLoadState("networkidle", { timeout: 5000 }).catch(() => {});
  await page.getByText("<Buy $& go>").click();
  ${urlCheck("/cart")}
});
`);

  // The same draft may be proposed again although its spec exists by now. The cancel at the end
  // keeps the turn from waiting for an answer that won't come.
  model.reply({ tools: { generate_test_assertions: input } });
  await chat.submit("Add assertions", { redo: true });
  await chat.shows('status="proposed"');
  await chat.cancel();
});

test("edited checks get their code from the chat's model, and none from the window", async () => {
  const app = host.addApp();
  const proposal = propose(app, { items: [step(0), step(1), check("kept"), check("edited")] });
  // One usable answer, one that does more than look at the page, and one for an assertion whose
  // code wasn't asked for.
  const written = [
    { id: "edited", code: urlCheck("/new") },
    { id: "added", code: "await expect(process.exit()).toBeVisible();" },
    { id: "kept", code: urlCheck("/unasked") },
  ];
  model.reply(`Here: ${JSON.stringify({ assertions: written })}`);
  // The plan adds a check before the first step, rewords and moves another, and sends different
  // code for the one with an unchanged description.
  const { specPath, ...result } = await proposal.apply([
    check("added", urlCheck("/forged")),
    step(0),
    { ...check("edited"), text: "Another page" },
    step(1),
    check("kept", "process.exit();"),
  ]);
  expect(result).toEqual({
    appliedCount: 2,
    warning: expect.stringMatching(/^1 edited assertion/),
  });
  // The first path is the page's opening. `/new` comes from the model and `/kept` from the stored
  // proposal; neither `/forged` nor `/unasked` gets in.
  expect(read(app, specPath).match(/"\/\w*"/g)).toEqual(['"/"', '"/new"', '"/kept"']);
  // The added check has no step before it, hence the -1.
  expect(JSON.stringify(model.requests)).toContain("added | after step -1 | added");
  // The default one may be of somebody whom the user shows nothing of this chat.
  expect(model.requests).toMatchObject([{ model: modelOfChat.name }]);
});

test("a model that fails costs only the edited checks, and unit tests that fail are named, too", async () => {
  model.fail(400, "No");
  const app = host.addApp({ "package.json": JSON.stringify({ scripts: { test: "vitest run" } }) });
  // `a` is part of the proposal and keeps its code. `b` is unknown to it and needs the model, so
  // one of two is applied.
  const result = await propose(app).apply([step(0), step(1), check("a"), check("b")]);
  const warning = expect.stringMatching(/Couldn't[^]*Vitest takes the specs/);
  expect(result).toMatchObject({ appliedCount: 1, warning });
});

test("a recording is written once, and a decision is final", async () => {
  // The user's own file already has the name that a recording without a test name gets, which
  // pushes the spec to the suffix `-2`.
  const app = host.addApp({ "e2e-tests/recorded-recorded-test.spec.ts": "// Mine" });
  const [first, rival, closed] = [propose(app), propose(app), propose(app)];
  // Steps must keep their recorded order. The refusal decides nothing, so the same proposal can
  // still be applied below.
  await expect(first.apply([step(1), step(0)])).rejects.toThrow("doesn't match the recorded steps");
  await closed.discard();
  await expect(closed.apply()).rejects.toThrow("This assertion plan was closed");

  // Letters of other scripts stay in the file name together with their combining marks, while the
  // emoji is dropped.
  const named = propose(host.addApp(), { draft: { ...draft, testName: "हिन्दी ❤️ ทดสอบ ที่นี่" } });
  expect((await named.apply()).specPath).toBe("e2e-tests/recorded-हिन्दी-ทดสอบ-ที่นี่.spec.ts");

  const specPath = "e2e-tests/recorded-recorded-test-2.spec.ts";
  // Both proposals come from the same draft but live in different chats, so they really run side
  // by side. Either may win, which is why the counts are sorted: the winner reports 1, the other
  // 0, and both name the same file.
  const both = await Promise.all([first.apply(), rival.apply()]);
  expect(both).toMatchObject([{ specPath }, { specPath }]);
  expect(both.map(({ appliedCount }) => appliedCount).toSorted((a, b) => a - b)).toEqual([0, 1]);
  // Discarding after the approval changes nothing; the next attempt still finds the test
  // generated.
  await first.discard();
  expect(await first.apply()).toMatchObject({ warning: "This test was already generated." });
  expect(readdirSync(join(app.folder, "e2e-tests"))).toHaveLength(2);
});

test("a retry after a crash approves what was written", async () => {
  const app = host.addApp();
  // The state after a crash between writing the spec and storing the approval: the pending items
  // are stored and the file exists, but the status is still `proposed`. The count of 2 comes from
  // the pending items, as the proposed ones hold a single check.
  const proposal = propose(app, { pendingWriteItems: [step(0), check("x"), step(1), check("y")] });
  const specPath = "e2e-tests/recorded-x.spec.ts";
  app.write({
    [specPath]: `// velkrin-studio-recording-draft-id: "draft" "${proposal.proposalId}"\r\n`,
  });
  expect(await proposal.apply()).toEqual({ specPath, appliedCount: 2 });
  expect(proposal.stored()?.payload?.items.filter(isAssertionItem)).toHaveLength(2);
});

test("an approval that can't be stored takes its files back", async () => {
  const fixture = "e2e-tests/fixtures/test-user.ts";
  const app = host.addApp({ [fixture]: authFixtures["neon-better-auth"] });
  const proposal = propose(app, { draft: { ...draft, authMode: "supabase-password" } });
  // Only an update that would store the approval fails, so the files are already written when the
  // error comes.
  db.run(sql`create trigger full_disk before update on messages
    when new.content like '%status="approved"%' begin select raise(fail, 'full'); end`);
  // Runs in the middle of the test and again when it finishes, hence `if exists`. The second run
  // keeps a failed test from leaving the trigger to the next ones.
  const mend = () => void db.run(sql`drop trigger if exists full_disk`);
  onTestFinished(mend);
  await expect(proposal.apply()).rejects.toThrow("full");
  // Both the new spec and the overwritten fixture are back to what was committed.
  expect(app.git("status", "--short")).toBe("");

  mend();
  await proposal.apply();
  expect(read(app, fixture)).toBe(authFixtures["supabase-password"]);
});

test("no text of a recording becomes code, or a path outside the spec folder", async () => {
  // Holds what could end a string, a comment, a template or a line, and a step up to the parent
  // folder.
  const text = '../"); process.exit(); //\\\n\u2028process.exit(); `${1}` */';
  const locator = { kind: "role", value: text, name: text } as const;
  const actions: RecordedTestDraft["actions"] = [
    { kind: "select", locator, values: [text, text] },
    { kind: "skipped", what: text },
  ];
  const hostile = { ...draft, draftId: text, testName: text, actions };
  const app = host.addApp();
  const { specPath } = await propose(app, { draft: hostile }).apply();
  // Each run of other characters becomes one dash, and those at the ends are dropped, so no slash
  // or dot of the name reaches the path.
  expect(specPath).toBe("e2e-tests/recorded-process-exit-process-exit-1.spec.ts");
  const { program, errors } = parseSync("spec.ts", read(app, specPath));
  expect(errors).toEqual([]);
  // Looks at the syntax tree because the words may well stand inside strings. Only an identifier
  // gives `"name":"process"`.
  expect(JSON.stringify(program)).not.toContain('"name":"process"');

  const linked = host.addApp();
  // The spec folder is a link to a place outside the app. The write has to be refused before a
  // file appears there.
  symlinkSync(host.home, join(linked.folder, "e2e-tests"));
  await expect(propose(linked).apply()).rejects.toThrow("outside the app");
  expect(existsSync(join(host.home, "recorded-recorded-test.spec.ts"))).toBe(false);
});
