/*
 * Puts a fake in place of the browser's `Notification` and checks what the chat notifier and the
 * planner reminders leave on it. The fake adds itself to the shared `desktop` list when built and
 * takes itself off when closed; `shown` reads the texts from there. `createNotifier` fills a query
 * cache so that names come without the host, and `consent` builds the requests that go to
 * `follow`.
 */
import { QueryClient } from "@tanstack/react-query";
import { toast } from "sonner";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PendingUserInputRequest } from "#bridge/contracts/user-input.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { ChatNotifier } from "./chat-notifier.ts";
import { remindOfDueTasks } from "./use-planner-reminders.ts";

/** What stands on the desktop. */
let desktop: FakeNotification[] = [];

/**
 * An `EventTarget`, so that a test can send it a click as the desktop would.
 */
class FakeNotification extends EventTarget {
  static permission: NotificationPermission;
  readonly text: string;

  constructor(title: string, { body }: NotificationOptions) {
    super();
    this.text = `${title}: ${body}`;
    desktop.push(this);
  }

  close(): void {
    desktop = desktop.filter((other) => other !== this);
  }
}

beforeEach(() => {
  desktop = [];
  FakeNotification.permission = "granted";
  vi.stubGlobal("Notification", FakeNotification);
  // The real focus would depend on what the test browser is doing.
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** The user looks at chat 1; chat 2 belongs to the app "Shop" too. */
function createNotifier({ enableChatEventNotifications = true } = {}) {
  const cache = new QueryClient();
  cache.setQueryData(queryKeys.settings.user, { enableChatEventNotifications });
  cache.setQueryData(queryKeys.chats.list({ appId: 5 }), [{ id: 2, appId: 5, title: "Cart" }]);
  cache.setQueryData(queryKeys.apps.detail({ appId: 5 }), { name: "Shop" });
  const notifier = new ChatNotifier(cache, () => 1);
  // The map is the whole set of open requests, so one that is left out of the next call counts as
  // gone.
  const follow = (...entries: PendingUserInputRequest[]) =>
    notifier.followRequests(new Map(entries.map((entry) => [entry.descriptor.requestId, entry])));
  return { notifier, follow };
}

function consent(toolName: string, chatId = 2, classifier: "racing" | "review" = "review") {
  // The tool's name doubles as the request's ID, so a second call with the same name stands for
  // the same request.
  const request = { requestId: toolName, chatId, toolName, deadlineAt: 0 };
  const server = { kind: "mcp-consent", serverId: 1, serverName: "files" } as const;
  // Only the outer `classifier` follows the parameter; the descriptor's stays at "racing".
  const descriptor = { ...request, ...server, classifier: "racing" } as const;
  return { status: "awaiting", descriptor, deadlineAt: 0, classifier } as const;
}

/** All lookups are answered from the cache, so they are over after one task. */
async function shown(): Promise<string[]> {
  await new Promise((resolve) => setTimeout(resolve));
  return desktop.map(({ text }) => text);
}

const approval = (tool: string) => `Shop: "${tool}" wants to run. Click to review and approve.`;

test("an approval is notified only while it needs a user who is elsewhere", async () => {
  const { follow } = createNotifier();
  // The second call comes before any lookup has ended. "seen" is in the chat on screen, "raced" is
  // still racing and "settled" has gone by then, which leaves "open".
  follow(consent("seen", 1), consent("raced", 2, "racing"), consent("settled"), consent("open"));
  follow(consent("seen", 1), consent("raced", 2, "racing"), consent("open"));
  expect(await shown()).toEqual([approval("open")]);
  // Without "open" in the set its notification closes, while "raced" has changed from racing to
  // review.
  follow(consent("raced"));
  expect(await shown()).toEqual([approval("raced")]);

  createNotifier({ enableChatEventNotifications: false }).follow(consent("unwanted"));
  expect(await shown()).toHaveLength(1);
});

test("coming back closes finished turns but not other chats' approvals; a click opens the chat", async () => {
  const host = new TestHost();
  host.accept(windowInfrastructureContracts.focusChat);
  const { notifier, follow } = createNotifier();
  const invocationRef = { kind: "chat-stream", entityKey: 2, operationId: "turn" } as const;
  await notifier.notifyFinishedTurn({ chatId: 2, invocationRef, outcome: "cancelled" });
  await notifier.notifyFinishedTurn({ chatId: 2, invocationRef, outcome: "completed" });
  follow(consent("open"));
  expect(await shown()).toEqual(["Shop: Cart", approval("open")]);

  notifier.handleWindowFocus();
  // The approval is now first in the list, so the click below goes to it.
  expect(await shown()).toEqual([approval("open")]);
  desktop[0]?.dispatchEvent(new Event("click"));
  expect(await shown()).toEqual([]);
  expect(host.take(windowInfrastructureContracts.focusChat)).toEqual([{ chatId: 2 }]);
});

test("a chat at which the user looks in another window needs no notification", async () => {
  const host = new TestHost();
  host.answer(windowInfrastructureContracts.isUserAtChat, ({ chatId }) => chatId === 2);
  const { notifier, follow } = createNotifier();
  follow(consent("seen"), consent("open", 3));
  const invocationRef = { kind: "chat-stream", entityKey: 2, operationId: "turn" } as const;
  await notifier.notifyFinishedTurn({ chatId: 2, invocationRef, outcome: "completed" });
  // The host's answer may take longer than one task, hence the polling. Chat 3 is not in the
  // cache, so only a part of the text is compared.
  await expect.poll(shown).toEqual([expect.stringContaining('"open" wants to run')]);
});

test("a database to set up calls a user back from other programs, until it is set up", async () => {
  new TestHost().answer(windowInfrastructureContracts.isUserAtChat, () => false);
  const { follow } = createNotifier();
  const request = (requestId: string) => {
    const kind = { kind: "integration", followUpPrompt: "", classifier: "none" } as const;
    const descriptor = { ...kind, requestId, chatId: 2, deadlineAt: 0 };
    return { status: "awaiting", descriptor, deadlineAt: 0, classifier: "none" } as const;
  };
  follow(request("seen"));
  expect(await shown()).toEqual([]);
  vi.mocked(document.hasFocus).mockReturnValue(false);
  follow(request("open"));
  await expect.poll(shown).toEqual(["Shop: Database integration setup needs your input"]);
  follow();
  expect(await shown()).toEqual([]);
});

test("without permission the user is warned once", async () => {
  FakeNotification.permission = "denied";
  const warning = vi.spyOn(toast, "warning");
  createNotifier().follow(consent("one"), consent("two"));
  expect(await shown()).toEqual([]);
  expect(warning.mock.calls.map(([text]) => text)).toEqual([
    expect.stringMatching(/^"one" from "files" needs your/),
  ]);
});

test("a planner task is reminded of once at each threshold", async () => {
  // The tags in the local storage hold this time, so a new one for each run does not meet tags
  // stored earlier.
  const dueAt = new Date();
  const task = { id: 1, title: "Ship", status: "todo", dueAt } as const;
  // At 61 minutes the hour's reminder is still 1 minute early. At 59.5 it is half a minute late
  // and shown; at 59 its tag is already stored. At 30 it is past its grace of 1.5 minutes, and the
  // next is 25 minutes early. At 4 that one is shown, and at 3.9 its tag stops it. Task 2 is done
  // and skipped.
  for (const minutes of [61, 59.5, 59, 30, 4, 3.9])
    remindOfDueTasks([task, { ...task, id: 2, status: "done" }], Number(dueAt) - minutes * 60_000);
  expect(await shown()).toEqual([
    "Ship: Planner task due in one hour.",
    "Ship: Planner task due in five minutes.",
  ]);

  // The computer has slept until then.
  remindOfDueTasks([{ ...task, id: 3, title: "Call" }], Number(dueAt) - 60_000);
  // One minute before the due time this reminder is 4 minutes late, within its grace of 5; the
  // hour's is 59 minutes late and stays away.
  expect(await shown()).toContain("Call: Planner task due in five minutes.");
});
