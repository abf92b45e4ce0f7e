/*
 * Checks how security findings are read from stored answers, and how a chat for fixing them is
 * created or found again. The tests write answers with finding tags straight into the database and
 * then ask through the contracts, so no model has to run. Which review counts as the latest shows
 * in the findings that come back.
 */
import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { type SecurityFinding, securityContracts } from "#bridge/contracts/security.ts";
import { db, messages } from "#host/core/database/index.ts";
import { startTestHost } from "#testing/host.ts";
import { addAnswer, tag } from "../test-support/answers.ts";

const host = startTestHost();
const { window } = host;
const { getLatestSecurityReview, getOrCreateSecurityFixChat } = securityContracts;

const leak: SecurityFinding = {
  title: "Leaked key",
  level: "critical",
  description: "In the bundle.",
};
const open: SecurityFinding = { title: "Open route", level: "low", description: "No check." };
/**
 * Takes plain strings, so that a test can also write a level that the contract does not know, such
 * as "severe".
 */
const findingTag = ({ title, level, description }: Record<string, string>) =>
  tag("security-finding", { title, level }, `\n${description}\n`);

test("the same findings of the latest review always lead to the same chat", async () => {
  const appId = host.addApp().id;
  // A review in an older chat of the same app, whose finding must not turn up in the latest one.
  addAnswer(host.addChat(appId), findingTag({ ...leak, title: "Older" }));
  const modelSelection = { provider: "ollama", name: "own", effortLevel: "medium" } as const;
  const reviewChatId = host.addChat(appId, { chatMode: "build", modelSelection });
  // The level "Low" is written with a capital here and must be read as "low".
  addAnswer(reviewChatId, findingTag(leak) + findingTag({ ...open, level: "Low" }));
  const fix = (...findings: SecurityFinding[]) =>
    window.request(getOrCreateSecurityFixChat, { appId, reviewChatId, findings });

  // Both requests are under way at once and name the findings in opposite order. Neither may lead
  // to a second chat.
  const [both, again] = await Promise.all([fix(leak, open), fix(open, leak)]);
  expect(again).toEqual({ chatId: both.chatId, created: false });
  // The chat for a single finding takes its title from that finding, and its mode and model from
  // the review chat.
  const { chatId } = await fix(leak);
  expect(await window.request(chatContracts.getChat, chatId)).toMatchObject({
    title: "Fix: Leaked key",
    chatMode: "build",
    modelSelection,
  });
  const review = await window.request(getLatestSecurityReview, appId);
  // The second finding has no fixChatId, because it has only been sent together with the first.
  expect([review.chatId, review.findings]).toEqual([
    reviewChatId,
    [{ ...leak, fixChatId: chatId }, open],
  ]);

  // Once the chat is deleted, the same finding must get a new one and not the id of the old.
  await window.request(chatContracts.deleteChat, chatId);
  expect(await fix(leak)).toMatchObject({ created: true });
});

test("a clean review counts once it has ended, and its chat may go on", async () => {
  const appId = host.addApp().id;
  addAnswer(host.addChat(appId), findingTag(leak));
  // Stores a question and its answer in a new chat, so that each call adds a later candidate for
  // the latest review.
  const ask = (content: string, answer: string) => {
    const chatId = host.addChat(appId);
    db.insert(messages).values({ chatId, role: "user", content }).run();
    addAnswer(chatId, answer);
    return chatId;
  };
  const latest = async () => (await window.request(getLatestSecurityReview, appId)).findings;
  ask("/security-review", "Reading\n\n[Response interrupted]");
  ask("/security-review", "[No response] The key is wrong.");
  ask("/security-review", `Reading${tag("step-limit", { steps: "50", limit: "50" })}`);
  ask("/security-review", tag("output", { type: "warning", message: "Model refused" }));
  // None of the four answers above is a finished review: they were interrupted, empty, stopped at
  // the step limit or refused. The one finding of the first chat still counts.
  expect(await latest()).toHaveLength(1);
  const chatId = ask("/security-review", "I found nothing.");
  db.insert(messages).values({ chatId, role: "user", content: "Thanks" }).run();
  addAnswer(chatId, "You are welcome.");
  expect(await latest()).toEqual([]);
});

test("refuses malformed findings and the review of another app", async () => {
  const appId = host.addApp().id;
  const reviewChatId = host.addChat(appId);
  // An answer whose only finding has an unknown level is no review, so the request fails instead
  // of giving an empty list.
  addAnswer(reviewChatId, findingTag({ ...leak, level: "severe" }));
  await expect(window.request(getLatestSecurityReview, appId)).rejects.toThrow(
    "No security review found",
  );
  await expect(
    window.request(getOrCreateSecurityFixChat, {
      appId: host.addApp().id,
      reviewChatId,
      findings: [leak],
    }),
  ).rejects.toThrow("Security review chat not found for this app");
});
