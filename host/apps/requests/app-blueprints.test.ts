/*
 * Checks the review of a blueprint through its registered handlers, from the first edits to
 * approval and beyond. Blueprints are presented directly, without a request; after that one test
 * window sends the requests, while a second one shows what other windows are told. The window and
 * the handlers are shared by the tests, so each test works on a chat of its own.
 */
import { randomUUID } from "node:crypto";
import { gt } from "drizzle-orm";
import { expect, test } from "vitest";
import { appBlueprintContracts, appBlueprintEvents } from "#bridge/contracts/app-blueprint.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { apps, chats, db, messages } from "#host/core/database/index.ts";
import { findBlueprint, presentBlueprint } from "../app-blueprints.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerAppBlueprintHandlers } from "./app-blueprints.ts";

const projects = temporaryProjects();
registerAppBlueprintHandlers();
const window = new TestWindow();
const { approve, getOpen, editField, editVisual, addVisual, removeVisual } = appBlueprintContracts;
const visual = { type: "logo", description: "A cup", prompt: "Draw a cup" } as const;

/** Adds the answer that presents it, too. */
function present(chatId: number, appName: string): void {
  // The message and the blueprint get the same id, which ties a blueprint to one answer and not
  // merely to the chat. The undo test depends on that when it deletes an answer.
  const requestId = randomUUID();
  db.insert(messages).values({ chatId, role: "assistant", content: "", requestId }).run();
  presentBlueprint(chatId, {
    requestId,
    appName,
    userPrompt: "A shop for cups",
    attachments: [],
    templateId: "react",
    themeId: "default",
    designDirection: "Warm",
    primaryColor: "#aa3300",
    visuals: [],
  });
}

function addBlueprint(): number {
  const appId = projects.add("shop").id;
  // Sets the flag that approval has to clear. There is no filter, so it applies to every row of
  // the table.
  db.update(apps).set({ needsAppBlueprint: true }).run();
  const chatId = db.insert(chats).values({ appId }).returning().get().id;
  present(chatId, "Shop");
  return chatId;
}

test("a blueprint is edited until it is approved, and then stays as it is", async () => {
  const chatId = addBlueprint();
  const other = new TestWindow();
  // Has to come before the edits, so that their broadcasts can reach this window.
  windowRegistry.ensureRegistered(other);
  const { visualId } = await window.request(addVisual, { chatId, ...visual });
  // Has the same contents as the first visual, so the id alone decides which of the two is
  // removed.
  const { visualId: unwanted } = await window.request(addVisual, { chatId, ...visual });
  await window.request(removeVisual, { chatId, visualId: unwanted });
  const visualEdit = { chatId, visualId, field: "prompt", value: "Draw two cups" } as const;
  await window.request(editVisual, visualEdit);
  const fieldEdit = { chatId, field: "appName", value: "Cups" } as const;
  await window.request(editField, fieldEdit);
  const shown = { appName: "Cups", visuals: [{ prompt: "Draw two cups" }] };
  // The last update shows both edits at once, so it carries the blueprint as it stands and not
  // just the latest change. Array lengths are compared too, so the single visual also proves that
  // the unwanted one is gone.
  expect(other.received(appBlueprintEvents.update.channel).at(-1)).toMatchObject({ data: shown });
  // The window that makes an edit isn't sent the update for it.
  expect(window.received(appBlueprintEvents.update.channel)).toEqual([]);
  expect(await other.request(getOpen, { chatId })).toMatchObject(shown);
  await window.request(approve, { chatId });

  const approved = {
    appName: "Cups",
    approved: true,
    visuals: [{ id: visualId, ...visual, prompt: "Draw two cups" }],
  };
  expect(findBlueprint(chatId)).toMatchObject(approved);
  // The approved blueprint still exists, as the check above shows, but it no longer counts as
  // open.
  expect(await other.request(getOpen, { chatId })).toBe(null);
  expect(db.select().from(apps).get()?.needsAppBlueprint).toBe(false);
  expect(other.received(appBlueprintEvents.approved.channel)).toEqual([{ chatId }]);

  // Pairs each late request with the words that its refusal must contain. The edits repeat values
  // that were accepted before, so approval is what makes the difference.
  const late: [Promise<unknown>, string][] = [
    [window.request(editField, fieldEdit), "edit"],
    [window.request(editVisual, visualEdit), "edit"],
    [window.request(addVisual, { chatId, ...visual }), "add visual to"],
    [window.request(removeVisual, { chatId, visualId }), "remove visual from"],
  ];
  for (const [request, change] of late) {
    await expect(request).rejects.toMatchObject({
      message: `Cannot ${change} approved app blueprint for chat ${chatId}`,
      kind: "precondition",
    });
  }
  // Compares with the same state as before the late requests, which shows that they were refused
  // before they changed anything.
  expect(findBlueprint(chatId)).toMatchObject(approved);
});

test("an undo of the answer with a later blueprint brings back the former one", async () => {
  const chatId = addBlueprint();
  // The second blueprint takes the place of the first for this chat, but must not erase it.
  present(chatId, "Cups");
  expect(await window.request(getOpen, { chatId })).toMatchObject({ appName: "Cups" });
  // The first answer has id 1 here, so this deletes just the second one, as an undo would. The
  // blueprint isn't touched directly.
  db.delete(messages).where(gt(messages.id, 1)).run();
  expect(await window.request(getOpen, { chatId })).toMatchObject({ appName: "Shop" });
});

test("a chat without a blueprint takes edits and approval without effect, and no visuals", async () => {
  // No chat is made with this id, so there is no blueprint to find.
  const chatId = 7;
  await window.request(approve, { chatId });
  await window.request(editField, { chatId, field: "appName", value: "Cups" });
  await window.request(removeVisual, { chatId, visualId: "visual_1" });
  expect(await window.request(getOpen, { chatId })).toBe(null);
  // Adding can't pass silently like the requests above, because its answer is the id of a new
  // visual.
  const added = window.request(addVisual, { chatId, ...visual });
  await expect(added).rejects.toThrow("No app blueprint found for chat 7 when adding visual");
});
