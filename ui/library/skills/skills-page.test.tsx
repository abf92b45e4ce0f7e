/*
 * Checks in a browser page that editing one field of a skill does not overwrite another that
 * changed in the meantime. A test host answers the calls, and the skill is replaced while the
 * dialog is open.
 */
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { skillContracts } from "#bridge/contracts/skill.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { TestLibrary } from "#ui/navigation/test-support/test-library.ts";
import "#ui/styles/base.css";
import { SkillsPage } from "./skills-page.tsx";

test("saving an edited skill keeps what the agent has changed in it meanwhile", async () => {
  const host = new TestLibrary();
  // Reassigned below; the list answer reads the variable at each call, so a refetch gets the new
  // version.
  let skill = {
    name: "deploy",
    description: "To deploy",
    instructions: "Build",
    updatedAt: new Date(1),
  };
  host.answer(skillContracts.listSkills, () => ({ skills: [skill] }));
  host.answer(skillContracts.updateSkill, () => skill);
  await renderWithToasts(SkillsPage);
  await page.getByRole("button", { name: "Edit" }).click();
  await page.getByLabelText("When should the agent use this?").fill("Before a release");

  skill = { ...skill, instructions: "Build, then test", updatedAt: new Date(2) };
  host.invalidate([{ family: "skills" }]);
  await expect
    .element(page.getByLabelText("Instructions", { exact: true }))
    .toHaveValue("Build, then test");
  await page.getByRole("button", { name: "Save changes" }).click();
  // The instructions must be absent, as the user did not touch them. An undefined `newName` does
  // not matter to `toEqual`.
  await vi.waitFor(() =>
    expect(host.take(skillContracts.updateSkill)).toEqual([
      { name: "deploy", description: "Before a release" },
    ]),
  );
});
