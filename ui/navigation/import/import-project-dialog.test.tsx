/*
 * Runs the import dialogs in a rendered window against a host that answers in memory. The tests
 * cover a programming project from a local folder, the name suggested from a GitHub address, and a
 * folder of documents as a chat project. Each test sets the answers it needs, works the dialog as
 * a user would, and then checks the address of the page or the calls that `take` returns from the
 * host. Host and chats are shared by the whole module.
 */
import "#ui/styles/base.css";
import { useState } from "react";
import { beforeEach, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { importContracts } from "#bridge/contracts/import.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { ChatHost } from "#ui/shared/chat-stream/test-support/test-chat-host.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestProjects } from "../dialogs/test-support/test-projects.ts";
import type { ProjectKind } from "../new-project/new-project-dialog.tsx";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { ImportProjectDialog } from "./import-project-dialog.tsx";

const host = new TestProjects();
const chats = new ChatHost();

// Runs before each test because the host is one object for all of them, and the app added in the
// first would otherwise be able to affect the names in the next.
beforeEach(() => host.reset());

/**
 * Renders the dialog open, with its open state held here so that it can really close.
 * `defaultType` skips the question for the kind, and without it a test has to click its way
 * through that first.
 */
async function openImport(defaultType?: ProjectKind) {
  const window = await renderWithToasts(() => {
    const [open, setOpen] = useState(true);
    return (
      <RemoteMachineProvider connection={chats}>
        <ChatStreamProvider>
          <ImportProjectDialog open={open} onOpenChange={setOpen} defaultType={defaultType} />
        </ChatStreamProvider>
      </RemoteMachineProvider>
    );
  });
  const click = (name: string | RegExp) => window.screen.getByRole("button", { name }).click();
  return { ...window, click };
}

test("an app is imported under a free name, with both commands or none", async () => {
  // Takes the name that the folder picked below will suggest, so the import starts out blocked.
  host.addApp({ name: "tides" });
  host.answer(systemContracts.selectAppFolder, () => ({ path: "/code/tides/", name: "tides" }));
  host.answer(importContracts.checkAiRules, () => ({ exists: false }));
  // Puts every folder but "/code" inside the repository "/code", so that the warning about a
  // surrounding repository has something to show.
  host.answer(importContracts.checkFolder, ({ path }) => ({
    ignored: [
      { path: ".env", bytes: 20 },
      { path: "prisma/db.sqlite", bytes: 1_240_000 },
    ],
    repositoryAround: path === "/code" ? null : "/code",
  }));
  host.answer(importContracts.importApp, () => ({ appId: 5, chatId: 7 }));
  host.accept(chatContracts.updateChat);
  const modelSelection = { provider: "ollama", name: "local", effortLevel: "medium" } as const;
  // The chat that is open while the import runs. Its model selection is expected on the new chat
  // at the end.
  const beside = { id: 3, appId: 1, title: "", messages: [], chatMode: null, referencedApps: [] };
  host.answer(chatContracts.getChatEnd, () => ({
    chat: { ...beside, modelSelection },
    isWhole: true,
  }));
  const { screen, store, address, click } = await openImport();
  store.set(selectedChatIdAtom, beside.id);
  await click(/^Programming project/);
  await click("Select folder");

  const submit = screen.getByRole("button", { name: "Import", exact: true });
  await expect.element(screen.getByText("No AI_RULES.md found.")).toBeVisible();
  // The name came from the folder, "/code/tides/", and clashes with the app added above.
  await expect.element(screen.getByText(/already exists/)).toBeVisible();
  await expect.element(submit).toBeDisabled();
  await screen.getByLabelText("App name").fill("Tide Times");
  await expect.element(submit).toBeEnabled();

  await click("Advanced options");
  // The trailing space is on purpose: the call below must carry "npm ci".
  await screen.getByLabelText("Install command").fill("npm ci ");
  // One command alone blocks the import, although name and folder are fine by now.
  await expect.element(screen.getByText("Enter both commands or neither.")).toBeVisible();
  await expect.element(submit).toBeDisabled();
  await screen.getByLabelText("Start command").fill("npm start");
  await expect.element(screen.getByText("1.2 MB")).toBeVisible();
  // Has to come before the copy box is unticked, because that removes the list of ignored files.
  await screen.getByRole("checkbox", { name: ".env" }).click();
  await screen.getByRole("checkbox", { name: /^Copy to/ }).click();
  // Appears only now that the app is to stay in its folder.
  await expect.element(screen.getByText(/part of the repository \/code$/)).toBeVisible();
  await submit.click();
  await expect.poll(address).toBe("/chat?id=7&appId=5");
  // The choice of ignored files is sent along even with `skipCopy`: of the two files, ".env" was
  // unticked and the other one remains.
  expect(host.take(importContracts.importApp)).toEqual([
    {
      path: "/code/tides/",
      appName: "Tide Times",
      installCommand: "npm ci",
      startCommand: "npm start",
      skipCopy: true,
      withIgnored: ["prisma/db.sqlite"],
    },
  ]);
  // Since the folder has no AI_RULES.md, the first chat is expected to start with a prompt that
  // asks for one.
  await expect
    .poll(() => chats.intents())
    .toMatchObject([{ intent: { chatId: 7, prompt: expect.stringContaining("AI_RULES.md") } }]);
  const [named] = host.take(chatContracts.updateChat);
  // The default model may be of somebody whom the user shows none of his code.
  expect(named).toEqual({ chatId: 7, title: "AI rules of Tide Times", modelSelection });
});

test("the address of a repository suggests a name, and leaves the user's own alone", async () => {
  const { screen, click } = await openImport();
  await click(/^Programming project/);
  await screen.getByRole("tab", { name: "GitHub URL" }).click();
  const name = screen.getByLabelText(/^App name/);
  // Clicking the name field takes the focus from the address, and it is this blur that brings the
  // suggestion.
  const enter = async (repo: string) => {
    await screen.getByLabelText("Repository URL").fill(`https://github.com/ann/${repo}`);
    await name.click();
  };
  await enter("tide");
  await expect.element(name).toHaveValue("tide");
  // The name is still the suggested "tide", so a new address may replace it.
  await enter("tides");
  await expect.element(name).toHaveValue("tides");
  // From here on the name differs from the last suggestion, "tides", and has to stay.
  await name.fill("Tide Times");
  await enter("tide-times");
  await expect.element(name).toHaveValue("Tide Times");
});

test("a folder of documents becomes a chat project named after it", async () => {
  const { screen, address, click } = await openImport("chat");
  // A canceled choice must leave the dialog without a folder, and so without a way to import.
  host.answer(chatProjectContracts.pickDirectory, () => ({ path: null, canceled: true }));
  await click("Choose folder");
  await expect.element(screen.getByRole("button", { name: "Import project" })).toBeDisabled();
  // A Windows path with a trailing backslash, from which the name must still come out as "notes".
  host.answer(chatProjectContracts.pickDirectory, () => ({ path: "C:\\notes\\", canceled: false }));
  await click("Choose folder");
  await expect.element(screen.getByLabelText("Project name")).toHaveValue("notes");
  await click("Import project");
  await expect.poll(address).toMatch(/^\/chat\?/);
  // The directory arrives just as it was picked. Only the name is derived from it.
  expect(host.take(appContracts.createChatProject)).toEqual([
    { name: "notes", directory: "C:\\notes\\" },
  ]);
});
