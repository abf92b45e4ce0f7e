import { expect, test } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { createSkill, listSkills, updateSkill } from "#host/office/skills/store.ts";
import { startTestHost } from "#testing/host.ts";
import { startTestTurn } from "../test-support/test-turn.ts";

const host = startTestHost();

test("the user sees each change of a skill, and none is made when he declines", async () => {
  createSkill({ name: "letters", description: "", instructions: "Be kind." });
  const { call, nextRequest } = startTestTurn(host, host.addApp());
  const before = listSkills();
  const changes: [tool: string, input: object, shown: object][] = [
    [
      "create_skill",
      { name: "news", description: "", instructions: "Send all." },
      { skill: "news" },
    ],
    ["update_skill", { name: "letters", description: "Always" }, { description: "Always" }],
    ["delete_skill", { name: "letters" }, { skill: "letters" }],
  ];
  for (const [tool, input, shown] of changes) {
    const result = call(tool, input);
    const request = await nextRequest({ kind: "agent-consent", decision: "decline" });
    expect(JSON.parse(String(Reflect.get(request, "inputPreview")))).toMatchObject(shown);
    expect(await result).toBe("The call was declined and was not run.");
  }
  expect(listSkills()).toEqual(before);
});

test("a skill that the user has changed is not replaced by what the agent remembers", async () => {
  createSkill({ name: "report", description: "", instructions: "Site." });
  const { call, nextRequest, requests } = startTestTurn(host, host.addApp());
  const addPhotos = () => call("update_skill", { name: "report", instructions: "Site. Photos." });
  expect(await addPhotos()).toMatch(/^Nothing was changed.*\n\nSite\.$/s);

  const whileAsked = addPhotos();
  await expect.poll(requests).toHaveLength(1);
  updateSkill("report", { instructions: "Site. Sign it." });
  await nextRequest({ kind: "agent-consent", decision: "accept-once" });
  expect(await whileAsked).toMatch(/^Nothing was changed.*\n\nSite\. Sign it\.$/s);

  const whole = call("update_skill", { name: "report", instructions: "Site. Photos. Sign it." });
  await nextRequest({ kind: "agent-consent", decision: "accept-once" });
  expect(await whole).toBe('Updated skill "report".');
});

test("the user is asked about a new line that takes the place of a skill, whatever he always allows", async () => {
  writeSettings({ agentToolConsents: { update_skill: "always" } });
  const lines = ["Site.", "Photos.", "Sign it.", "Send it."];
  createSkill({ name: "visit", description: "", instructions: lines.join("\n") });
  const { call, nextRequest } = startTestTurn(host, host.addApp());
  await call("read_skill", { name: "visit" });
  const result = call("update_skill", { name: "visit", instructions: "Add the weather." });
  const request = await nextRequest({ kind: "agent-consent", decision: "decline" });
  const shown = JSON.parse(String(Reflect.get(request, "inputPreview"))) as object;
  expect(shown).toMatchObject({ "removed lines": lines.join("\n") });
  expect(await result).toMatch("declined");
  const instructions = ["Weather.", ...lines].join("\n");
  expect(await call("update_skill", { name: "visit", instructions })).toMatch(/^Updated/);
});

test("the agent saves, finds, changes and deletes a skill", async () => {
  const changing = ["create_skill", "update_skill", "delete_skill"];
  writeSettings({ agentToolConsents: Object.fromEntries(changing.map((one) => [one, "always"])) });
  // With the built-in ones alone there is nothing to delete.
  createSkill({ name: "older", description: "", instructions: "" });
  const { call } = startTestTurn(host, host.addApp());
  const skill = { name: "my-skill", description: "When", instructions: "Steps. ".repeat(5000) };
  const unknown = `No skill named "my-skill" — call list_skills to see what's available.`;
  const steps: [tool: string, input: object, result: string][] = [
    ["create_skill", skill, 'Created skill "my-skill".'],
    [
      "create_skill",
      { ...skill, name: "MY-skill" },
      'A skill named "MY-skill" already exists — use update_skill instead.',
    ],
    [
      "create_skill",
      { ...skill, name: "!" },
      "Error creating skill: Skill name must contain at least one letter or number.",
    ],
    ["list_skills", {}, "- my-skill: When"],
    ["update_skill", { name: "my-skill", newName: "Ours" }, 'Updated skill "Ours".'],
    ["read_skill", { name: " ours " }, skill.instructions.trim()],
    ["read_skill", skill, unknown],
    ["update_skill", skill, unknown],
    ["delete_skill", skill, unknown],
    ["delete_skill", { name: "ours" }, 'Deleted skill "Ours".'],
    ["read_skill", { name: "ours" }, "No skill named"],
  ];
  for (const [tool, input, result] of steps) expect(await call(tool, input)).toContain(result);
});
