/*
 * Runs the settings rows in a real browser page against a test host that stands in for the
 * application's main side. Each test creates the host with its stored settings, answers the
 * contracts that its rows call, and then renders them. The checks look at both ends: what the page
 * shows, and what has been stored or sent. Writes arrive later than clicks, so most stored values
 * are polled.
 */
import type { ComponentType } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { systemContracts, systemEvents } from "#bridge/contracts/system.ts";
import { TestModelHost } from "#ui/shared/models/test-support/test-model-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { SupabaseIntegrationSetting } from "./accounts.tsx";
import { CustomAppsFolderSetting } from "./apps-folder.tsx";
import { CloudSandboxExperimentSwitch, McpToolSearchSwitch } from "./experiments.tsx";
import { ImageModelSetting, VideoModelSetting } from "./media-models.tsx";
import { RouterCandidateModels } from "./models.tsx";
import { NodePathSetting } from "./node-path.tsx";
import { NodeRuntimeSetting } from "./node-runtime.tsx";
import { SwitchRows } from "./switch-rows.tsx";
import { WebAutomationSettings } from "./web-automation.tsx";
import "#ui/styles/base.css";

/**
 * These helpers return locators, which look the element up at the time of use, so they can be
 * called before it exists.
 */
const button = (name: string) => page.getByRole("button", { name });
const toggle = (name: string) => page.getByRole("switch", { name });
/**
 * Matches a part of the text, so a test can quote a few words of a longer sentence.
 */
const text = (part: string) => page.getByText(part, { exact: false });
const shows = (part: string) => expect.element(text(part)).toBeVisible();
/**
 * Puts the rows next to each other in one tree, so that they can affect one another as on the
 * settings page. The index serves as key because the list doesn't change.
 */
const render = (...rows: ComponentType[]) =>
  renderWithToasts(() => (
    <>
      {rows.map((Row, index) => (
        <Row key={index} />
      ))}
    </>
  ));

test("the cloud experiment keeps a flag that another window wrote, and warns while it is still in use", async () => {
  // Cloud mode is in use while the experiment's flag is unset, which is what brings up the
  // warning.
  const host = new TestModelHost({ runtimeMode2: "cloud" });
  await render(CloudSandboxExperimentSwitch);
  await shows("Cloud Sandbox is still active");
  // Changes the stored record behind the page's back, as another window would. The click then has
  // to add its flag to the stored experiments; writing back those the page had read would lose
  // enableFileEditing.
  host.settings = { ...host.settings, experiments: { enableFileEditing: true } };
  await toggle("Enable Cloud Sandbox").click();
  await expect.element(text("Cloud Sandbox is still active")).not.toBeInTheDocument();
  // The row follows the switch before the host has stored it.
  await expect
    .poll(() => host.settings.experiments)
    .toEqual({ enableFileEditing: true, enableCloudSandbox: true });
});

test("tool search is off without the sandbox, and keeps its stored value", async () => {
  const host = new TestModelHost();
  // SwitchRows needs a section, so it is wrapped in a component without props, which is what
  // render takes.
  await render(() => <SwitchRows section="advanced" />, McpToolSearchSwitch);
  await expect.element(toggle("Enable MCP tool search")).toBeChecked();
  await toggle("Enable sandbox script execution").click();
  await shows("Cannot be enabled unless");
  await expect.element(toggle("Enable MCP tool search")).not.toBeChecked();
  // The switch shows off while the stored value is still true: the sandbox overrides what is
  // displayed, not what the user chose.
  await expect.poll(() => host.settings.enableMcpToolSearch).toBe(true);
});

test("candidates differ by their custom model's id, and one uncheck removes duplicates", async () => {
  const gpt = { provider: "openai", name: "gpt-5.5" };
  // Shares provider and name with the catalog's "Tuned" model but has the id 9 instead of 4, so
  // the two have to count as different candidates.
  const otherTuned = { provider: "openai", name: "tuned", customModelId: 9 };
  // The same model is stored twice on purpose, with another one in between.
  const host = new TestModelHost({ autoModelCandidates: [gpt, otherTuned, gpt] });
  await render(RouterCandidateModels);
  const box = (name: string) => page.getByRole("checkbox", { name });
  await expect.element(box("GPT 5")).toBeChecked();
  // One click has to turn [gpt, otherTuned, gpt] into [otherTuned].
  await box("GPT 5").click();
  await expect.element(box("GPT 5")).not.toBeChecked();
  // Appends the catalog's own model with id 4 behind the stored one with id 9, instead of
  // replacing it.
  await box("Tuned").click();
  await expect.element(box("Tuned")).toBeChecked();
  await expect
    .poll(() => host.settings.autoModelCandidates)
    .toEqual([otherTuned, { ...otherTuned, customModelId: 4 }]);
});

test("the gateway's models are no candidates where it has no address", async () => {
  const host = new TestModelHost();
  await render(RouterCandidateModels);
  // Waits until the list is there. The next check reads the page once without waiting, and would
  // pass on an empty page too.
  await expect.element(page.getByRole("checkbox", { name: "GPT 5" })).toBeVisible();
  // Needs the exact name, as a part match could also find other labels that contain "Auto".
  const auto = page.getByRole("checkbox", { name: "Auto", exact: true });
  expect(auto.elements()).toEqual([]);
  // With an address for the providers, the same checkbox has to appear, which shows that the
  // address made the difference.
  host.providers = host.providers.map((one) => ({ ...one, apiBaseUrl: "https://gateway.test" }));
  await render(RouterCandidateModels);
  await expect.element(auto).toBeVisible();
});

test.each([
  ["its custom model gets another name", { name: "before", customModelId: 4 }, "Tuned"],
  ["another model has taken its place", { name: "gpt-5" }, "GPT 5.6"],
])("a candidate stays checked when %s", async (_case, model, label) => {
  // Stores a name that differs from the one in the catalog. The row has to find the model all the
  // same: by the custom id 4 in the first case, and as the successor of gpt-5 in the second.
  const host = new TestModelHost({ autoModelCandidates: [{ provider: "openai", ...model }] });
  host.models.openai?.push({ apiName: "gpt-5.6", displayName: "GPT 5.6", type: "cloud" });
  await render(RouterCandidateModels);
  const box = page.getByRole("checkbox", { name: label });
  await expect.element(box).toBeChecked();
  // Unchecking has to resolve the old name as well. Comparing the bare names would leave the entry
  // in the list.
  await box.click();
  await expect.poll(() => host.settings.autoModelCandidates).toEqual([]);
});

test("the media models start from what is stored, and a video model must be Google's", async () => {
  // The video model has a name from the Veo list but the wrong provider, so a check of the name
  // alone would accept it.
  const host = new TestModelHost({
    selectedImageModel: { provider: "openai", name: "old" },
    selectedVideoModel: { provider: "openai", name: "veo-2.0-generate-001" },
  });
  await render(ImageModelSetting, VideoModelSetting);
  await shows("Using openai / old");
  // Only the id is typed, so the provider has to stay the stored one, openai.
  await page.getByLabelText("Image model id").fill("  gpt-image-1 ");
  await button("Save").click();
  await shows("Using openai / gpt-image-1");

  await shows("isn't a video model");
  await page.getByRole("combobox", { name: "Video Model" }).click();
  // Picks the very name that was stored before. What changes is the provider, and that is enough
  // to remove the warning.
  await page.getByRole("option", { name: /^Veo 2.0/ }).click();
  await expect.element(text("isn't a video model")).not.toBeInTheDocument();
  await expect.poll(() => host.settings.selectedVideoModel?.provider).toBe("google");
});

test("Node.js is installed with progress, removed, and chosen by its folder", async () => {
  const host = new TestModelHost();
  // Stands for the state of the host. The status answer reads it on each request, so the page sees
  // a change only when it asks again.
  let isInstalled = false;
  host.answer(systemContracts.getNodejsStatus, () => ({
    nodeVersion: isInstalled ? "v24.1.0" : null,
    source: isInstalled ? ("managed" as const) : null,
    managedNodeInstalled: isInstalled,
    managedNodeVersion: null,
    managedNodeSupported: true,
    systemNodeTooOld: false,
    nodePath: null,
    pnpmVersion: null,
    nodeDownloadUrl: "",
  }));
  // Held open by the test, so that the install stays pending while the progress is checked.
  const install = Promise.withResolvers<{ nodeVersion: string }>();
  host.answer(systemContracts.installManagedNode, () => install.promise);
  // Plays a removal that fails halfway: the preference is already back to "system", but the call
  // ends in an error. The page has to fetch settings and status despite the error for the checks
  // after the click to pass.
  host.answer(systemContracts.removeManagedNode, () => {
    isInstalled = false;
    host.settings = { ...host.settings, nodeRuntimePreference: "system" };
    throw new Error("A file is in use");
  });
  host.accept(systemContracts.reloadEnvPath);
  await render(NodeRuntimeSetting, NodePathSetting);
  await shows("No usable Node.js found");

  await button("Install managed Node.js").click();
  // Shown before the host has sent any progress event.
  await shows("starting 0%");
  host.send(systemEvents.managedNodeInstallProgress, { phase: "downloading", percent: 40 });
  await shows("downloading 40%");
  // Both states change before the promise resolves, because the page fetches them as soon as the
  // install call returns.
  isInstalled = true;
  host.settings = { ...host.settings, nodeRuntimePreference: "managed" };
  install.resolve({ nodeVersion: "v24.1.0" });
  await shows("Node v24.1.0 - Morvint Studio-managed");
  await expect.element(page.getByRole("radio", { name: /^Managed/ })).toBeChecked();
  await button("Remove managed Node.js").click();
  await shows("No usable Node.js found");
  await expect.element(page.getByRole("radio", { name: /^System/ })).toBeChecked();

  // The first pick has no path and has to end in an error that names the selected folder; the
  // second one is applied.
  const picks = [null, "/opt/node/bin"];
  host.answer(systemContracts.selectNodeFolder, () => ({
    path: picks.shift() ?? null,
    canceled: false,
    selectedPath: "/opt/node",
  }));
  await button("Browse for Node.js").click();
  await shows('Could not find Node.js at the path "/opt/node"');
  await button("Browse for Node.js").click();
  await shows("/opt/node/bin");
  // Two picks lead to one reload: the failed pick must not get as far as storing or reloading, and
  // installing and removing don't ask for a reload from the page.
  await expect.poll(() => host.take(systemContracts.reloadEnvPath)).toHaveLength(1);
});

test("an apps folder that is gone is reported, and can be reset", async () => {
  const host = new TestModelHost();
  // Shared by the two answers below: setting the folder replaces it, so the next read returns the
  // default one.
  let folder = { path: "/gone", isPathAvailable: false, isPathDefault: false };
  host.answer(systemContracts.getCustomAppsFolder, () => folder);
  host.answer(systemContracts.setCustomAppsFolder, () => {
    folder = { path: "/apps", isPathAvailable: true, isPathDefault: true };
  });
  await render(CustomAppsFolderSetting);
  await shows("Your apps folder is inaccessible");
  await button("Reset to Default").click();
  await shows("Default Folder:");
  // A reset is sent as null, not as the path of the default folder, and it is sent once.
  expect(host.take(systemContracts.setCustomAppsFolder)).toEqual([null]);
});

test("disconnecting all of Supabase also turns migration files off", async () => {
  const host = new TestModelHost({
    supabase: { accessToken: { value: "t" } },
    enableSupabaseWriteSqlMigration: true,
  });
  host.answer(supabaseContracts.listOrganizations, () => [{ organizationSlug: "abcdefghijk" }]);
  await render(SupabaseIntegrationSetting);
  // The first eight letters of the slug are enough here, since the text is matched in part.
  await shows("Organization abcdefgh");
  await button("Disconnect all").click();
  await shows("All Supabase organizations disconnected");
  // One click has to change two settings: the stored connection goes away and the migration switch
  // turns to false.
  await expect.poll(() => host.settings.supabase).toBeUndefined();
  await expect.poll(() => host.settings.enableSupabaseWriteSqlMigration).toBe(false);
});

test("a chosen browser brings the paths that it has, and the executable field loses no letter", async () => {
  const host = new TestModelHost({ webAutomationExecutablePath: "/old" });
  // Holds what both browsers have in common. The null paths matter: they mean that the browser has
  // nothing to offer for that setting.
  const record = {
    executablePath: null,
    profilePath: null,
    sessionImport: "unsupported",
    note: "",
  } as const;
  host.answer(settingsContracts.getInstalledBrowsers, () => [
    { ...record, id: "opera" as const, name: "Opera", detected: false },
    { ...record, id: "safari" as const, name: "Safari", detected: true, profilePath: "/profile" },
  ]);
  await render(WebAutomationSettings);
  await shows("/profile");
  await page.getByRole("combobox", { name: "Preferred browser" }).click();
  // A browser that isn't detected is still listed, but can't be chosen.
  await expect.element(page.getByRole("option", { name: "Opera (not detected)" })).toBeDisabled();
  await page.getByRole("option", { name: "Safari" }).click();
  // Safari has a profile path and no executable path. The first is stored with the choice, while
  // "/old" stays instead of being overwritten with null.
  await expect
    .poll(() => host.settings)
    .toMatchObject({ webAutomationProfilePath: "/profile", webAutomationExecutablePath: "/old" });

  const writes: unknown[] = [];
  // Records each write and never answers it, so the field has to keep the typed letters without
  // any help from a finished write.
  host.answer(settingsContracts.setUserSettings, ({ webAutomationExecutablePath }) => {
    writes.push(webAutomationExecutablePath);
    return new Promise(() => {});
  });
  await page.getByLabelText("Browser executable (optional)").click();
  // Goes to the end of "/old" and types two letters. Each one causes a write of the whole text,
  // first "/olde" and then "/older"; a field that fell back to the stored value in between would
  // lose the "e".
  await userEvent.keyboard("{End}er");
  await expect.poll(() => writes).toEqual(["/olde", "/older"]);
});
