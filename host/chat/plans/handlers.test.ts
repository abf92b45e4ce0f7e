/*
 * Drives the plan handlers through a window's requests against a test project. One case follows a
 * plan from creation to deletion, the other tries an id that leaves the plans folder.
 */
import { expect, test } from "vitest";
import { planContracts } from "#bridge/contracts/plan.ts";
import { startChatTestHost } from "../requests/test-support/test-host.ts";

const { window, projects } = startChatTestHost();
const { createPlan, deletePlan, getPlan, getPlanForChat, updatePlan } = planContracts;

test("a chat's plan is created, changed and deleted", async () => {
  const appId = projects.add("Shop").id;
  // Quotes, a line break and a backslash test the escaping, and the dashes in the content must not
  // end the front matter early. The break comes back as a space.
  const plan = { appId, chatId: 12, title: 'A "cart"\nin C:\\"', content: "# Steps\n---\nOne" };
  const planId = await window.request(createPlan, plan);
  const created = await window.request(getPlan, { appId, planId });
  expect(created).toMatchObject({
    ...plan,
    title: 'A "cart" in C:\\"',
    summary: null,
    status: "accepted",
  });
  // Chat 1 must not find the file of chat 12, though its number begins alike.
  expect(await window.request(getPlanForChat, { appId, chatId: 1 })).toBeNull();

  // Creating it again replaces the same file, and createdAt survives, as the comparison below
  // shows.
  await window.request(createPlan, plan);
  await window.request(updatePlan, { appId, id: planId, summary: "Short" });
  expect(await window.request(getPlanForChat, { appId, chatId: 12 })).toEqual({
    ...created,
    summary: "Short",
    updatedAt: expect.any(String),
  });

  await window.request(deletePlan, { appId, planId });
  await expect(window.request(getPlan, { appId, planId })).rejects.toThrow(
    `Plan not found: ${planId}`,
  );
});

test("a plan id cannot name a file outside the plans", async () => {
  const appId = projects.add("Shop", { "README.md": "# Shop" }).id;
  await expect(window.request(deletePlan, { appId, planId: "../../README" })).rejects.toThrow(
    "Invalid plan ID",
  );
});
