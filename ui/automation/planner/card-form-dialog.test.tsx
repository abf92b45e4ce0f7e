import "#ui/styles/base.css";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { plannerContracts } from "#bridge/contracts/planner.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { CardFormDialog } from "./card-form-dialog.tsx";

test("an edit saves only what was edited, since the card may have moved meanwhile", async () => {
  const host = new TestHost();
  host.answer(appContracts.listApps, () => ({ apps: [] }));
  host.accept(plannerContracts.updateTask);
  const card = { id: 4, title: "Shelves", status: "todo", dueAt: new Date(0) } as const;
  const { screen } = await renderWithToasts(() => (
    <CardFormDialog open onOpenChange={() => {}} draft={card} />
  ));
  await screen.getByRole("textbox", { name: "Title" }).fill("Oak shelves");
  await screen.getByRole("button", { name: "Save changes" }).click();
  await expect
    .poll(() => host.take(plannerContracts.updateTask))
    .toEqual([{ taskId: 4, title: "Oak shelves" }]);
});
