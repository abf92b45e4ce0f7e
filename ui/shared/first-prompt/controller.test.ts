/*
 * Drives the controller with fake ports and a fake clock, and checks which ports it calls and in
 * what order. `start` builds a controller whose ports mostly write a short text to a log. `after`
 * sends events, moves the clock and hands back the log, emptied for the next call. An expected
 * string is therefore a transcript of one stretch of time, and a call that is missing, extra or
 * out of order breaks it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FirstPromptController } from "./controller.ts";
import type { FirstPromptPorts } from "./effect-runner.ts";
import type { FirstPromptEvent, FirstPromptPayload } from "./records.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const payload: FirstPromptPayload = {
  prompt: "A shop",
  attachments: [],
  chatMode: "build",
  isChatModeExplicit: false,
};
const submit = (changes = {}): FirstPromptEvent => ({
  type: "SUBMIT",
  payload: { ...payload, ...changes },
});
const ready: FirstPromptEvent = { type: "PROVIDERS_LOADED", anySetup: true };
/**
 * Rejects the first call and succeeds from the second on, so that a repeated step can pass. It
 * writes nothing to the log.
 */
const failOnce = () => vi.fn(async () => {}).mockRejectedValueOnce(new Error("No"));

function start(overrides: Partial<FirstPromptPorts> = {}) {
  const log: string[] = [];
  const note = (text: string) => void log.push(text);
  const controller = new FirstPromptController();
  controller.setPorts({
    // The mode is logged as `undefined` unless the payload says that the user chose it.
    createApp: async (_id, mode) => (
      note(`create app ${mode}`),
      { appId: 1, appName: "a", chatId: 2 }
    ),
    createChat: async (appId, _id, mode) => (note(`create chat in ${appId} ${mode}`), 3),
    commitCreation: () => note("commit"),
    cancelCreation: () => note("cancel"),
    runNeonTemplateHook: async () => note("database"),
    applyTheme: async () => note("theme"),
    openPreviewIfSetupRequired: async () => false,
    submitPrompt: (sent) => note(`send ${sent.payload.prompt} to ${sent.chatId}`),
    refreshQueries: async () => {},
    // Reads the state at the moment of the call, which shows whether the state was set before the
    // command ran.
    navigateHome: () => note(`home while ${controller.getSnapshot().type}`),
    showSetupDialog: () => note("dialog"),
    clearEditingBuffer: () => note("clear"),
    selectChat: (_appId, chatId) => note(`open ${chatId}`),
    showError: (message, failure) => note(`${failure}: ${message}`),
    settleDelayMs: 2000,
    ...overrides,
  });
  /** Sends the events, lets the time pass, and returns what has happened since the last call. */
  const after = async (ms: number, ...events: FirstPromptEvent[]) => {
    // All events go in before the clock moves, so `ready` arrives while the flow still waits for
    // the providers.
    for (const event of events) controller.send(event);
    await vi.advanceTimersByTimeAsync(ms);
    return log.splice(0).join(", ");
  };
  return { controller, after };
}

test("a prompt creates an app, is sent once, and opens its chat after the delay", async () => {
  const { controller, after } = start();
  // 1999 ms is one short of the settle delay of 2000, so the chat is not open yet. The second
  // prompt is refused for that reason. The 20 seconds after it also pass the 10 second provider
  // check, which must not bring up the dialog.
  expect(await after(1999, submit(), ready)).toBe(
    "create app undefined, database, theme, send A shop to 2, commit, clear",
  );
  expect(controller.send(submit())).toBe(false);
  expect(await after(20_000)).toBe("open 2");
  expect(controller.getSnapshot()).toEqual({ type: "idle" });
});

test("a prompt for an existing app creates only a chat, and opens it despite a failed check", async () => {
  const { after } = start({ openPreviewIfSetupRequired: () => Promise.reject(new Error("No")) });
  const event = submit({ selectedApp: { id: 9, name: "b" }, isChatModeExplicit: true });
  expect(await after(2000, event, ready)).toBe(
    "create chat in 9 build, send A shop to 3, commit, clear, postCreate: No, open 3",
  );
});

test("a prompt waits for a provider, also when the list is slow", async () => {
  const { after } = start();
  // 9999 + 1 ms is exactly the time limit of the provider check.
  expect(await after(9999, submit())).toBe("");
  expect(await after(1)).toBe("dialog");
  expect(await after(2000, { type: "PROVIDER_CONFIGURED" })).toMatch(
    /^home while creating, .*open 2$/,
  );
});

// Both cases open the dialog. After it a configured provider must start nothing, because the
// prompt was given up or, being a single space, has no content.
test.each<[string, FirstPromptEvent[]]>([
  ["a dismissed setup", [{ type: "ARM_FOR_SETUP", payload }, { type: "SETUP_DISMISSED" }]],
  ["an empty composer", [{ type: "ARM_FOR_SETUP", payload: { ...payload, prompt: " " } }]],
])("%s creates nothing and clears nothing", async (_what, events) => {
  expect(await start().after(20_000, ...events, { type: "PROVIDER_CONFIGURED" })).toBe("dialog");
});

test("a failed creation keeps the prompt, and setup can still be opened", async () => {
  const { after } = start({ createApp: () => Promise.reject(new Error("Disk full")) });
  // The commit is logged although nothing was created: the runner lets go of the operation at any
  // failed creation. No "clear" follows, so the composer keeps its text.
  expect(await after(0, submit(), ready)).toBe("commit, createApp: Disk full");
  expect(await after(0, { type: "ARM_FOR_SETUP", payload })).toBe("dialog");
});

test("after a failed step the app stays, and the next prompt continues in it", async () => {
  const { controller, after } = start({ applyTheme: failOnce() });
  expect(await after(0, submit(), ready)).toBe(
    "create app undefined, database, commit, postCreate: No",
  );
  // The theme step runs again and passes this time. No app is created, and the new text goes to
  // chat 2 of the first one.
  expect(await after(2000, submit({ prompt: "A blog" }))).toBe("send A blog to 2, clear, open 2");
  controller.dispose();
  expect(await after(0)).toBe("");
});

test("a window that closes before the prompt is sent has the app deleted", async () => {
  const theme = Promise.withResolvers<void>();
  const { controller, after } = start({ applyTheme: () => theme.promise });
  await after(0, submit(), ready);
  controller.dispose();
  theme.resolve();
  // One cancellation comes from the disposal, the other when the theme step ends after it.
  expect(await after(20_000)).toBe("cancel, cancel");
});
