/*
 * Raises desktop notifications for requests that wait for the user and for finished turns, unless
 * the user is already looking at the chat. Requests arrive as a full set each time and are
 * compared with the previous set, which decides what to announce and what to withdraw. Both kinds
 * then take a similar path: check that the notice is wanted, get permission, look up the app name,
 * check again and show. The repeated checks matter because the user may return, or a request may
 * be settled, during any of the waits.
 */
import type { QueryClient } from "@tanstack/react-query";
import type { UserInputRequest } from "#bridge/contracts/user-input.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { FinishedChatStream } from "#ui/shared/chat-stream/manager.ts";
import {
  hasNotifications,
  notificationPermission,
  requestNotificationPermission,
  showNotification,
} from "#ui/shared/notifications/desktop-notifications.ts";
import type { UserInputRequests } from "#ui/shared/user-input/entries.ts";
import { resolveAppName } from "./resolve-app-name.ts";
import { userSettingsQuery } from "#ui/base/data/use-settings.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { getChatMetadata } from "./get-chat-metadata.ts";

/**
 * Permission requests, warnings and the clean-up on focus are kept apart by topic.
 */
type Topic = "approval" | "completion";

interface Shown {
  topic: Topic;
  chatId: number;
  notification: Notification;
}

const completionShownMs = 10_000;
const maxCompletionLength = 60;
const howToEnable = phrase("chat:composer.notifications.enableNotificationsVelkrinStudio");

/** Tells the user, on the desktop, about chats that they are not looking at. */
export class ChatNotifier {
  readonly #queryClient: QueryClient;
  readonly #getRoutedChatId: () => number | undefined;
  /** By tag. */
  readonly #shown = new Map<string, Shown>();
  /** The tags of the requests that wait for the user and have been dealt with. */
  #waiting: ReadonlySet<string> = new Set();
  // The user is asked, and warned, once for each topic in a window's life.
  readonly #asked = new Map<Topic, Promise<unknown>>();
  readonly #warned = new Set<Topic>();

  /**
   * The routed chat is passed as a function because it changes during the notifier's life and has
   * to be read at each check.
   */
  constructor(queryClient: QueryClient, getRoutedChatId: () => number | undefined) {
    this.#queryClient = queryClient;
    this.#getRoutedChatId = getRoutedChatId;
  }

  /** Notifies of the requests that are new, and withdraws the notifications of settled ones. */
  followRequests(requests: UserInputRequests): void {
    // Entries that are not awaiting, that a classifier may still settle or that have no
    // notification are dropped here. A racing request that later falls to the user then counts as
    // new and is announced at that point.
    const approvals = [...requests.values()].flatMap((entry) =>
      // A reviewer may still approve a racing request, and then the user is not needed.
      entry.status === "awaiting" && entry.classifier !== "racing"
        ? (approvalOf(entry.descriptor) ?? [])
        : [],
    );
    const before = this.#waiting;
    // The new set must be in place before the loops below, since the approval path checks it to
    // see whether its request still waits. If tags A and B become B and C, A is closed, C is
    // announced and B is left alone.
    this.#waiting = new Set(approvals.map(({ tag }) => tag));
    for (const tag of before) if (!this.#waiting.has(tag)) this.#close(tag);
    for (const approval of approvals)
      if (!before.has(approval.tag)) this.#notifyApproval(approval).catch(console.error);
  }

  async notifyFinishedTurn({ chatId, outcome, chatSummary }: FinishedChatStream): Promise<void> {
    const isWanted = () => this.#isUserElsewhere(chatId);
    // The cheap checks come first, so nobody is asked for permission over a turn that failed or
    // that they watched.
    if (outcome !== "completed" || !isWanted() || !hasNotifications()) return;
    const permission = await this.#permission("completion");
    // Only an outright denial leads to a warning; a prompt left unanswered ends quietly on the
    // next check.
    if (permission === "denied")
      this.#warnOnce(
        "completion",
        phrase("chat:composer.notifications.receiveChatCompletionAlerts", { howToEnable }),
      );
    if (permission !== "granted") return;
    const { title, chatTitle } = await this.#describe(chatId);
    // The question to the other windows is awaited first and this window is checked last, so
    // nothing can change between that check and the showing.
    if ((await isUserInOtherWindowAt(chatId)) || !isWanted()) return;
    const text =
      chatSummary ||
      chatTitle ||
      String(phrase("chat:composer.notifications.chatResponseCompleted"));
    // One tag per chat: a later turn of the same chat replaces the earlier notice.
    const tag = `velkrin-studio-chat-complete-${chatId}`;
    const body = truncateAtWord(text, maxCompletionLength);
    const notification = this.#show("completion", chatId, title, { tag, body });
    // The timer holds this very notification and not its tag, so it cannot close a newer one that
    // has taken over the tag.
    if (notification) setTimeout(() => notification.close(), completionShownMs);
  }

  /** The user is back: only approvals of other chats still need a notification. */
  handleWindowFocus(): void {
    // Closing removes the entry from the map during the loop, which JavaScript's Map iteration
    // allows.
    for (const [tag, { topic, chatId }] of this.#shown)
      if (topic === "completion" || chatId === this.#getRoutedChatId()) this.#close(tag);
  }

  /**
   * Unlike a completion, an approval stays on screen until the user reacts, because the chat is
   * waiting for the answer.
   */
  async #notifyApproval(approval: Approval): Promise<void> {
    const { chatId, tag, body, warning, isForBackground } = approval;
    const isWanted = () =>
      this.#waiting.has(tag) &&
      this.#isUserElsewhere(chatId) &&
      !(isForBackground && document.hasFocus());
    if (!isWanted()) return;
    const permission = await this.#permission("approval");
    // Only the request itself is checked here, so the in-window warning also reaches a user who
    // came back while the permission prompt was open.
    if (!this.#waiting.has(tag)) return;
    if (permission !== "granted") {
      if (warning) this.#warnOnce("approval", warning);
      return;
    }
    const { title } = await this.#describe(chatId);
    if (!(await isUserInOtherWindowAt(chatId)) && isWanted())
      this.#show("approval", chatId, title, { tag, body: String(body), requireInteraction: true });
  }

  /** Also false while notifications are turned off. */
  #isUserElsewhere(chatId: number): boolean {
    // Reads the cached settings without fetching. If they are not there yet, the result is false
    // and nothing is shown.
    const settings = this.#queryClient.getQueryData(userSettingsQuery.queryKey);
    const isLooking =
      this.#getRoutedChatId() === chatId &&
      document.visibilityState === "visible" &&
      document.hasFocus();
    return settings?.enableChatEventNotifications === true && !isLooking;
  }

  /**
   * Stores the promise and not its outcome, so calls that overlap share a single prompt. The
   * permission is read afresh afterwards, which picks up a change made since then.
   */
  async #permission(topic: Topic): Promise<NotificationPermission> {
    if (!this.#asked.has(topic)) this.#asked.set(topic, requestNotificationPermission());
    await this.#asked.get(topic);
    return notificationPermission();
  }

  #warnOnce(topic: Topic, message: Phrase): void {
    if (!this.#warned.has(topic)) showWarning(message);
    this.#warned.add(topic);
  }

  /**
   * A chat without metadata gets the general title and no chat title; the callers have to cope
   * with the latter.
   */
  async #describe(chatId: number) {
    const chat = await getChatMetadata(chatId, this.#queryClient);
    const title = chat ? await resolveAppName(chat.appId, this.#queryClient) : "Morvint Studio";
    return { title, chatTitle: chat?.title };
  }

  #show(
    topic: Topic,
    chatId: number,
    title: string,
    options: NotificationOptions & { tag: string },
  ) {
    const { tag } = options;
    // The old notification goes first, so that the map never loses track of one that is still on
    // screen.
    this.#close(tag);
    const notification = showNotification(title, options);
    if (!notification) return null;
    this.#shown.set(tag, { topic, chatId, notification });
    // The close event of a replaced notification can arrive after its successor was stored under
    // the same tag. The comparison keeps it from removing the newer entry.
    notification.addEventListener("close", () => {
      if (this.#shown.get(tag)?.notification === notification) this.#shown.delete(tag);
    });
    notification.addEventListener("click", () => {
      ipcClient.windowInfrastructure
        .focusChat({ chatId })
        .catch(() => showWarning(phrase("chat:composer.notifications.couldNotOpenChat")));
      notification.close();
    });
    return notification;
  }

  #close(tag: string): void {
    this.#shown.get(tag)?.notification.close();
    this.#shown.delete(tag);
  }
}

/**
 * A failed call counts as "not there": a notice too many is preferred to one that is missed.
 */
const isUserInOtherWindowAt = (chatId: number): Promise<boolean> =>
  ipcClient.windowInfrastructure.isUserAtChat({ chatId }).catch(() => false);

interface Approval {
  chatId: number;
  tag: string;
  body: Phrase;
  /** Shown in the window where the desktop shows nothing. */
  warning?: Phrase;
  /** Says nothing to a user who is at another chat of the same window. */
  isForBackground?: boolean;
}

/** Null for the kinds without a notification. */
function approvalOf(request: UserInputRequest): Approval | null {
  const { chatId, requestId } = request;
  // The request id makes the tag unique, so two requests of the same kind in one chat each keep a
  // notification. An integration request with id 7 gets a tag that ends in "integration-7".
  const about = (kind: string) => ({ chatId, tag: `velkrin-studio-${kind}-${requestId}` });
  switch (request.kind) {
    case "agent-consent":
      return { ...about(request.kind), ...textsOf(request.toolName) };
    case "mcp-consent": {
      // An empty server name is also replaced, so the warning always has a source to mention.
      const source = request.serverName || phrase("chat:composer.notifications.someMcpServer");
      return { ...about(request.kind), ...textsOf(request.toolName, source) };
    }
    case "mission-approval":
      return { ...about(request.kind), ...textsOf(request.approval.tool) };
    case "questionnaire": {
      const source = phrase("chat:composer.notifications.questions", {
        count: request.questions.length,
      });
      const name = phrase("chat:composer.notifications.planningQuestions");
      return { ...about("plan-questionnaire"), ...textsOf(name, source) };
    }
    // Has no warning text, so without permission this kind passes silently.
    case "integration": {
      const body = phrase("chat:composer.notifications.databaseSetupNeedsInput");
      return { ...about(request.kind), body, isForBackground: true };
    }
    default:
      return null;
  }
}

/**
 * The body leaves out the source, which appears just in the warning, and the warning also explains
 * how to turn notifications on.
 */
const textsOf = (toolName: string | Phrase, source?: string | Phrase) => ({
  body: phrase("chat:composer.notifications.wantsRunClickReview", { toolName }),
  warning: source
    ? phrase("chat:composer.notifications.toolOfNeedsApproval", { toolName, source, howToEnable })
    : phrase("chat:composer.notifications.toolNeedsApproval", { toolName, howToEnable }),
});
