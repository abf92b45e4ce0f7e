/*
 * Checks that when a request changes what a window shows, another window is told to fetch it
 * again. `openApp` prepares an app and reads a set of views as a baseline; `change` then makes one
 * request, reads the views again and compares them with the reading before. A view that differs
 * without its scope being announced is noted in `untold`, which each test expects to stay empty.
 * The check goes one way: an announcement for a view that did not change is not reported. Changes
 * must be awaited one by one, because they share the last reading and the count of messages.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { githubContracts } from "#bridge/contracts/github.ts";
import { importContracts } from "#bridge/contracts/import.ts";
import { missionContracts } from "#bridge/contracts/mission.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { plannerContracts } from "#bridge/contracts/planner.ts";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { skillContracts } from "#bridge/contracts/skill.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { taskContracts } from "#bridge/contracts/task.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { agentContracts } from "#bridge/contracts/agent.ts";
import { contextContracts } from "#bridge/contracts/context.ts";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { mediaContracts } from "#bridge/contracts/media.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import type { ContractInput, IpcContract } from "#bridge/shared/contract.ts";
import {
  compactRecoveryScope,
  invalidationScopeKey,
  type QueryInvalidationMessage,
  type QueryInvalidationScope,
} from "#bridge/shared/invalidation-scopes.ts";
import { createMissionLedger } from "#host/agent/missions/ledger.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";

const host = startTestHost();

/** What a window may show, by the scope that makes it fetch that again. */
async function readViews({ appId, chatId }: { appId: number; chatId: number }) {
  // The annotation keeps the generic signature of `request`, so each contract is still checked
  // against its input, and the arrow function keeps `host.window` as the receiver.
  const read: typeof host.window.request = (...request) => host.window.request(...request);
  // The requests start while this array is built, so they run side by side. A scope may stand here
  // more than once, as `themes` does, when one announcement has to refresh several views. A view
  // that is not listed is not checked.
  const views: [QueryInvalidationScope, Promise<unknown>][] = [
    [{ family: "apps" }, read(appContracts.listApps, undefined)],
    [{ family: "app", appId }, read(appContracts.getApp, appId)],
    [{ family: "app-collections" }, read(appCollectionContracts.list, undefined)],
    [{ family: "chats" }, read(chatContracts.getChats, undefined)],
    [{ family: "chat", chatId }, read(chatContracts.getChat, chatId)],
    [{ family: "versions", appId }, read(versionContracts.listVersions, { appId })],
    [{ family: "branches", appId }, read(githubContracts.listLocalBranches, { appId })],
    [{ family: "uncommitted-files", appId }, read(gitContracts.getUncommittedFiles, { appId })],
    [{ family: "tasks" }, read(taskContracts.listTasks, {})],
    [{ family: "planner" }, read(plannerContracts.listTasks, {})],
    [{ family: "missions" }, read(missionContracts.listMissions, {})],
    [{ family: "skills" }, read(skillContracts.listSkills, undefined)],
    [{ family: "settings" }, read(settingsContracts.getUserSettings, undefined)],
    [{ family: "settings" }, read(agentContracts.getTools, undefined)],
    [{ family: "prompts" }, read(promptContracts.list, undefined)],
    [{ family: "themes" }, read(templateContracts.getCustomThemes, undefined)],
    [{ family: "themes" }, read(templateContracts.getAppTheme, { appId })],
    [{ family: "language-models" }, read(languageModelContracts.getProviders, undefined)],
    [{ family: "language-models" }, read(languageModelContracts.getModelsByProviders, undefined)],
    [{ family: "context-paths" }, read(contextContracts.getContextPaths, { appId })],
    [{ family: "app", appId }, read(miscContracts.getAppEnvVars, { appId })],
    [{ family: "media" }, read(mediaContracts.listAllMedia, undefined)],
  ];
  // `Promise.all` keeps the order of the list, which lets `change` compare two readings by index.
  return Promise.all(
    views.map(async ([scope, view]) => {
      // Views are compared as JSON text. A failed request becomes null instead of ending the test:
      // when a view can no longer be read, its text turns into null and counts as a change, while
      // failing twice in a row counts as no change.
      const state = await view.then(JSON.stringify, () => null);
      // Either key is enough for the view to count as told: that of the scope itself or that of
      // its compact recovery form.
      return { state, keys: [scope, compactRecoveryScope(scope)].map(invalidationScopeKey) };
    }),
  );
}

/** An app with two chats, and a function that makes a request and notes what it leaves untold. */
async function openApp() {
  const app = host.addApp({ "a.txt": "1", "b.txt": "1", ".morvint/media/a.png": "1" });
  const appId = app.id;
  const mission = { title: "Open", objective: "A shop", milestones: [], teamRoster: [] };
  createMissionLedger(app.folder, mission);
  // The second chat is there to be deleted in the test of chats, while the views keep reading the
  // first one.
  const [chatId, otherChatId] = [host.addChat(appId), host.addChat(appId)];
  db.insert(messages).values({ chatId, role: "user", content: "Hello" }).run();
  // Requests are made by `host.window`, but the messages are read from this second window, so the
  // tests cover windows that did not ask for the change.
  const other = host.openWindow();
  const announced = () => {
    // Flushed first, so that invalidations still waiting in the bus are in the list. The list
    // holds everything received since the window opened, which is why `change` cuts off the part
    // it has already counted.
    queryInvalidationBus.flush();
    return other.received("window:query-invalidations") as QueryInvalidationMessage[];
  };
  const untold: string[] = [];
  // The baseline for the first change. Messages that arrived up to here are skipped through
  // `seen`.
  let shown = await readViews({ appId, chatId });
  let seen = announced().length;

  // Makes the request, notes untold views and returns the result, so a test can use a new id in
  // its next step. A refused request rejects here and ends the test.
  async function change<C extends IpcContract>(contract: C, input: ContractInput<C>) {
    const result = await host.window.request(contract, input);
    // Counted before the views are read again, while `told` is gathered afterwards, so what the
    // reading itself sets off counts for this change and for the next. With `seen` at 4, a count
    // of 6 here and 7 messages after the reading, this change looks at indexes 4 to 6, and the
    // next one starts at 6.
    const { length } = announced();
    const now = await readViews({ appId, chatId });
    const told = announced()
      .slice(seen)
      .flatMap(({ invalidations }) => invalidations.flatMap(({ scopes }) => scopes))
      .map(invalidationScopeKey);
    // Only a view that differs from the last reading and has neither of its keys among the
    // announced ones is noted, with the channel at fault and the key of its exact scope.
    for (const [index, { state, keys }] of now.entries())
      if (state !== shown[index]?.state && !keys.some((key) => told.includes(key)))
        untold.push(`${contract.channel} changes ${keys[0]}`);
    // Moved forward even after a miss, so that a difference is blamed on one request and not again
    // on those that follow.
    shown = now;
    seen = length;
    return result;
  }
  return { app, appId, chatId, otherChatId, change, untold };
}

// Every window fetches again what has changed, because the contract of the change names it.

test("changes of an app reach every window", async () => {
  const { appId, change, untold } = await openApp();
  const shops = { name: "Shops", appIds: [appId] };
  const { id: collectionId } = await change(appCollectionContracts.create, shops);
  // Empties the collection as well as renaming it, so that assigning the app in the next step is a
  // real change.
  await change(appCollectionContracts.update, { id: collectionId, name: "Stores", appIds: [] });
  await change(appCollectionContracts.assignApps, { collectionId, appIds: [appId] });
  await change(appCollectionContracts.delete, collectionId);
  await change(appContracts.addToFavorite, { appId });
  await change(appContracts.setTestingEnabled, { appId, enabled: true });
  await change(appContracts.renameApp, { appId, appName: "New name", appPath: "new-name" });
  const commands = { installCommand: "true", startCommand: "true", previewUrl: null };
  await change(appContracts.updateAppCommands, { appId, ...commands });
  const branch = { appId, branchType: "production" } as const;
  await change(neonContracts.setSelectedDatabaseBranchType, branch);
  const copy = { appId, newAppName: "Copy", withHistory: false };
  // The copy is what gets deleted further down. The app that the views read has to survive for the
  // later steps.
  const { app } = await change(appContracts.copyApp, copy);
  // Sets a folder and then clears it again, so both directions are compared.
  for (const folder of [host.home, null]) await change(systemContracts.setCustomAppsFolder, folder);
  await change(appContracts.changeAppLocation, { appId, parentDirectory: host.home });
  await change(appContracts.deleteApp, { appId: app.id });
  // The folder brings a media file of its own, so importing it can alter the list of media besides
  // the list of apps. The chat project below does the same with another file.
  const path = join(host.home, "elsewhere");
  writeFiles(path, { ".morvint/media/b.png": "1" });
  await change(importContracts.importApp, { path, appName: "Imported" });
  const directory = join(host.home, "notes");
  writeFiles(directory, { ".morvint/media/c.png": "1" });
  await change(appContracts.createChatProject, { name: "Notes", directory });
  const changes = [{ to: { key: "NAME", value: "Shop" } }];
  await change(miscContracts.changeAppEnvVars, { appId, changes });
  // The pattern names a file that `openApp` has written.
  const patterns = { contextPaths: [{ globPath: "a.txt" }], smartContextAutoIncludes: [] };
  await change(contextContracts.setContextPaths, { appId, chatContext: patterns });
  expect(untold).toEqual([]);
});

test("changes of files and versions reach every window", async () => {
  const { app, appId, change, untold } = await openApp();
  // Taken before any edit, so the note and the favorite below go to a version that was already in
  // the baseline, not to the commit made in between.
  const versionId = app.git("rev-parse", "HEAD");
  // The first file exists with the content "1", so it is overwritten; the second one is new.
  for (const filePath of ["a.txt", "new.txt"])
    await change(appContracts.editAppFile, { appId, filePath, content: "2" });
  await change(fileManagerContracts.createFile, { appId, path: "c.txt" });
  await change(fileManagerContracts.deletePaths, { appId, paths: ["b.txt"] });
  await change(gitContracts.commitChanges, { appId, message: "Second" });
  // The commit comes just before, so this file is left uncommitted for the discard to act on.
  await change(fileManagerContracts.createFile, { appId, path: "e.txt" });
  await change(gitContracts.discardChanges, { appId, files: [] });
  await change(versionContracts.setVersionNote, { appId, versionId, note: "First" });
  await change(versionContracts.setVersionFavorite, { appId, versionId, isFavorite: true });
  await change(appContracts.renameBranch, { appId, oldBranchName: "main", newBranchName: "trunk" });
  expect(untold).toEqual([]);
});

test("changes of chats reach every window", async () => {
  const { appId, chatId, otherChatId, change, untold } = await openApp();
  const answer = { chatId, role: "assistant", content: "Done" } as const;
  // Written straight to the database after the baseline was read. Whatever this and the update
  // below alter in the views therefore shows up in the first `change`, and the announcement of
  // that request has to cover it.
  const { id: messageId } = db.insert(messages).values(answer).returning().get();
  // Without a condition this reaches every chat. Both now refer to the app, so renaming it can
  // also alter what the views of chats show.
  db.update(chats)
    .set({ referencedAppIds: [appId] })
    .run();
  await change(proposalContracts.rejectProposal, { chatId, messageId });
  await change(appContracts.renameApp, { appId, appName: "Named anew", appPath: "named-anew" });
  await change(chatContracts.createChat, appId);
  await change(chatContracts.updateChat, { chatId, title: "Title" });
  await change(chatContracts.setChatFavorite, { chatId, isFavorite: true });
  await change(chatContracts.deleteMessages, chatId);
  // Deletes the chat that the views do not read by id, so the list of chats is what can change
  // here.
  await change(chatContracts.deleteChat, otherChatId);
  expect(untold).toEqual([]);
});

test("changes of tasks, cards, missions, skills and settings reach every window", async () => {
  const { appId, change, untold } = await openApp();
  // Each reading is compared with the one just before it, not with the baseline. A deletion that
  // brings a list back to its first state is therefore still seen as a change.
  const task = await change(taskContracts.createTask, { title: "Nightly", prompt: "Test" });
  await change(taskContracts.updateTask, { taskId: task.id, title: "Daily" });
  await change(taskContracts.deleteTask, task.id);
  const card = await change(plannerContracts.createTask, { title: "Card", appId });
  await change(plannerContracts.moveTask, { taskId: card.id, status: "done", position: 0 });
  await change(plannerContracts.deleteTask, card.id);
  // Missions are addressed by the slug that creation returns, where tasks and cards go by id.
  const { slug } = await change(missionContracts.createMission, { title: "M", objective: "O" });
  await change(missionContracts.updateStatus, { slug, status: "PAUSED" });
  const skill = { name: "tidy", description: "Tidies", instructions: "Tidy up" };
  await change(skillContracts.createSkill, skill);
  await change(skillContracts.updateSkill, { name: "tidy", description: "Cleans" });
  // Skills have no id here: the name given at creation is the key for updating and deleting.
  await change(skillContracts.deleteSkill, "tidy");
  await change(settingsContracts.setUserSettings, { zoomLevel: "110" });
  expect(untold).toEqual([]);
});

test("changes of the library and of the models reach every window", async () => {
  const { appId, change, untold } = await openApp();
  const prompt = await change(promptContracts.create, { title: "Tidy", content: "Tidy up" });
  await change(promptContracts.update, { id: prompt.id, title: "Clean" });
  await change(promptContracts.delete, prompt.id);
  const theme = await change(templateContracts.createCustomTheme, { name: "Sea", prompt: "Blue" });
  // Chosen for the app before it is edited and deleted, so that those two steps can also affect
  // the view of the app's theme. A theme with the id 7 is chosen as "custom:7".
  await change(templateContracts.setAppTheme, { appId, themeId: `custom:${theme.id}` });
  await change(templateContracts.updateCustomTheme, { id: theme.id, name: "Lake" });
  await change(templateContracts.deleteCustomTheme, { id: theme.id });
  const provider = { id: "own", name: "Own", apiBaseUrl: "http://127.0.0.1:9/v1" };
  await change(languageModelContracts.createCustomProvider, provider);
  await change(languageModelContracts.editCustomProvider, { ...provider, name: "Ours" });
  // The provider was created with the id "own", but its models and its deletion refer to it with
  // the prefix "custom::".
  const providerId = "custom::own";
  const model = { providerId, apiName: "small", displayName: "Small" };
  await change(languageModelContracts.createCustomModel, model);
  await change(languageModelContracts.deleteModel, { providerId, modelApiName: "small" });
  // Comes after its model is deleted, so that each of the two deletions is compared by itself.
  await change(languageModelContracts.deleteCustomProvider, { providerId });
  // `readViews` files the list of tools under the `settings` scope, so a changed consent has to
  // announce that scope.
  await change(agentContracts.setConsent, { toolName: "write_file", consent: "never" });
  expect(untold).toEqual([]);
});
