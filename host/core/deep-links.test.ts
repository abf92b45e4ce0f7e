/*
 * Sends link texts through one real handler whose window and account services are fakes, then
 * checks what reached the page, which error boxes appeared and what the settings hold. The handler
 * is built once, so its fakes read the variables at the top of the module when they are called,
 * and a test changes behaviour by setting them before it sends a link. Each test starts with a new
 * page and reset mocks.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { createDeepLinkHandler, type DeepLinkServices } from "./deep-links.ts";
import { readSettings, writeSettings } from "./settings/index.ts";
import { temporarySettings } from "./settings/test-support/test-store.ts";

temporarySettings();

let page: TestWindow;
const focus = vi.fn<() => void>();
const showErrorBox = vi.fn<DeepLinkServices["showErrorBox"]>();
const completeDeepLinkLogin = vi.fn<DeepLinkServices["completeDeepLinkLogin"]>();
const listSupabaseOrganizations = vi.fn<DeepLinkServices["listSupabaseOrganizationsForToken"]>();
const showQuestion = vi.fn<DeepLinkServices["showQuestion"]>();
let isClaimed = false;
let isExpected = true;

const handleDeepLink = createDeepLinkHandler({
  // The cast hides that only these members exist; a handler that used more of the window would
  // fail at run time.
  mainWindow: () =>
    ({ page, isMinimized: () => false, show: () => {}, focus }) as unknown as ShellWindow,
  showErrorBox,
  showQuestion,
  isReturnExpected: () => isExpected,
  // Runs the save whether or not a sign-in claims it and turns a throw into a result, so both
  // outcomes of a failed save can be tested.
  finishConnectionFlowReturn: async (_provider, saveTokens) => {
    try {
      await saveTokens();
      return { ok: true, claimed: isClaimed };
    } catch (error) {
      return { ok: false, claimed: isClaimed, error };
    }
  },
  // Throws at once instead of rejecting; the handler calls it inside an async function, which
  // makes a rejection of it.
  saveNeonTokens: () => {
    throw new Error("disk full");
  },
  listSupabaseOrganizationsForToken: listSupabaseOrganizations,
  completeDeepLinkLogin,
});

beforeEach(() => {
  page = new TestWindow();
  isClaimed = false;
  isExpected = true;
  vi.resetAllMocks();
  // The reset also removes return values. The handler calls `catch` on the result of this mock, so
  // it has to return a promise again.
  completeDeepLinkLogin.mockResolvedValue();
});

const received = () => page.received("deep-link-received");
/**
 * `btoa` takes only characters up to U+00FF. The outer encoding keeps a "+" from being read as a
 * blank.
 */
const encode = (record: object) => encodeURIComponent(btoa(JSON.stringify(record)));
const tokens = "token=a&refreshToken=b&expiresIn=3600";

test("offers reach the window with their known fields only", async () => {
  const prompt = { title: "T", description: "D", content: "C" };
  // The capitals check that the scheme matches in any case, and `extra` that unknown fields are
  // dropped.
  await handleDeepLink(`MORVINTSTUDIO://add-prompt?data=${encode({ ...prompt, extra: 1 })}`);
  const server = { type: "stdio", command: "npx tool" };
  await handleDeepLink(`morvint://add-mcp-server?name=Tool&config=${encode(server)}`);
  expect(received()).toEqual([
    { type: "add-prompt", payload: prompt },
    { type: "add-mcp-server", payload: { name: "Tool", config: server } },
  ]);
  expect(showErrorBox).not.toHaveBeenCalled();
});

// In Latin-1 "ü" is the single byte FC, which is not valid UTF-8, so the handler falls back to
// Latin-1; in UTF-8 it is C3 BC.
test.each(["latin1", "utf8"] as const)("a prompt keeps its letters in %s", async (encoding) => {
  const prompt = { title: "Grüße", description: "à la carte", content: "C" };
  const data = Buffer.from(JSON.stringify(prompt), encoding).toString("base64");
  await handleDeepLink(`morvint://add-prompt?data=${encodeURIComponent(data)}`);
  expect(received()).toEqual([{ type: "add-prompt", payload: prompt }]);
});

test("a prompt arrives whole from a page that has not encoded its base64", async () => {
  const prompt = { title: "Arrows", description: "", content: ">>>" };
  const data = btoa(JSON.stringify(prompt));
  // Guards the test itself: without a "+" in the data, nothing would turn into a blank on the way.
  expect(data).toContain("+");
  await handleDeepLink(`morvint://add-prompt?data=${data}`);
  expect(received()).toEqual([{ type: "add-prompt", payload: prompt }]);
});

// The first link names a known host, so the scheme must be checked too. In the second, the capital
// in the host survives parsing and matches no handler.
test.each([
  ["https://add-prompt?data=x", "Invalid Protocol"],
  ["morvint://Add-prompt?data=x", "Invalid deep link URL"],
  ["morvint://add-prompt", "Invalid URL"],
  ["morvint://add-prompt?data=%%%", "Invalid Prompt Data"],
  [
    `morvint://add-mcp-server?name=x&config=${encode({ type: "http" })}`,
    "Invalid MCP Server Configuration",
  ],
  ["velkrinStudio://neon-oauth-return?token=a&refreshToken=b&expiresIn=soon", "Invalid URL"],
  ["velkrinStudio://supabase-oauth-return?token=a&refreshToken=b&expiresIn=0", "Invalid URL"],
])("%s shows the box %s", async (url, title) => {
  await handleDeepLink(url);
  expect(showErrorBox.mock.calls.map(([shown]) => shown)).toEqual([title]);
  expect(received()).toEqual([]);
});

describe("a provider's tokens", () => {
  // Stored secrets may carry fields besides `value`, and the timestamp comes from the clock, so
  // neither is compared exactly.
  const saved = (access: string) => ({
    accessToken: expect.objectContaining({ value: access }),
    refreshToken: expect.objectContaining({ value: "b" }),
    expiresIn: 3600,
    tokenTimestamp: expect.any(Number),
  });

  test("are kept for the first organization, beside those of others", async () => {
    const older = {
      accessToken: { value: "old" },
      refreshToken: { value: "b" },
      expiresIn: 3600,
      tokenTimestamp: 1,
    };
    writeSettings({ supabase: { organizations: { older } } });
    listSupabaseOrganizations.mockResolvedValue([{ slug: "first" }, { slug: "second" }]);
    await handleDeepLink(`morvint://supabase-oauth-return?${tokens}`);
    expect(readSettings().supabase).toEqual({
      organizations: { older: saved("old"), first: saved("a") },
    });
  });

  test("are kept without an organization when none can be listed", async () => {
    listSupabaseOrganizations.mockRejectedValue(new Error("offline"));
    await handleDeepLink(`morvint://supabase-oauth-return?${tokens}`);
    expect(readSettings().supabase).toEqual(saved("a"));
  });

  test("that nobody asked for are kept only after the user agrees", async () => {
    isExpected = false;
    listSupabaseOrganizations.mockResolvedValue([]);
    // Answers are button indexes: 1 cancels the first link, before anything is saved, and 0
    // connects the second.
    showQuestion.mockResolvedValueOnce(1).mockResolvedValueOnce(0);
    await handleDeepLink(`morvint://supabase-oauth-return?${tokens}`);
    // Holds only if no Supabase settings remain from an earlier test.
    expect(readSettings().supabase).toBeUndefined();
    await handleDeepLink(`morvint://supabase-oauth-return?${tokens}`);
    expect(readSettings().supabase).toEqual(saved("a"));
  });

  test.each([
    [false, [["Unable to Save Settings", "Failed to save Neon credentials: disk full"]]],
    [true, []],
  ])("that cannot be saved are reported once; claimed: %s", async (claimed, boxes) => {
    // A sign-in that claimed the return shows the failure itself, so the handler stays silent.
    isClaimed = claimed;
    await handleDeepLink(`morvint://neon-oauth-return?${tokens}`);
    expect(showErrorBox.mock.calls).toEqual(boxes);
  });
});

test("a device login brings up the window; whether it counts is decided by its state", async () => {
  await handleDeepLink("morvint://morvint-login?deviceAccessToken=t&deviceId=d&state=s");
  await handleDeepLink("morvint://morvint-auth-return?token=t");
  // Only the first link has a device id, so only it attempts a login, yet both reveal the window
  // and notify the page.
  expect(completeDeepLinkLogin.mock.calls).toEqual([[{ token: "t", deviceId: "d", state: "s" }]]);
  expect(received()).toEqual([{ type: "morvint-auth-return" }, { type: "morvint-auth-return" }]);
  expect(focus).toHaveBeenCalledTimes(2);
});
