/*
 * Answers the window's requests for a new app, for a copy of an app and for a new chat project. A
 * creation with an operation id is tracked in firstPromptCreations from before the work begins
 * until it has failed or been completed, and the undo handed over at the end can delete the new
 * app again. A creation without an id, like the other two requests, passes straight through.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { toAppView, toLocatedAppView } from "../app-records.ts";
import { copyApp } from "../copy-app.ts";
import { createApp } from "../create-app.ts";
import { createChatProject } from "../create-chat-project.ts";
import { deleteApp } from "../delete-app.ts";
import { firstPromptCreations } from "../first-prompt-creations.ts";
import type { AppServices } from "../services.ts";

export function registerCreateApp(services: AppServices): void {
  registerContractHandler(appContracts.createApp, async ({ sender }, input) => {
    const { firstPromptCreationOperationId: operationId, ...wanted } = input;
    if (operationId === undefined) return view(await createApp(wanted));

    // The check handed to createApp asks about this same id, so the id is tracked before the
    // creation begins.
    firstPromptCreations.track(operationId, sender);
    const assertWanted = () => firstPromptCreations.assertWanted(operationId);
    // After a failure there is no app id to undo, so the operation is just committed and the error
    // goes on to the caller.
    const created = await createApp(wanted, assertWanted).catch((error: unknown) => {
      firstPromptCreations.commit(operationId);
      throw error;
    });
    await firstPromptCreations.complete(operationId, () => undo(services, created.app.id));
    return view(created);
  });

  registerContractHandler(appContracts.copyApp, async (_event, input) => ({
    app: toAppView(await copyApp(services, input)),
  }));

  registerContractHandler(appContracts.createChatProject, (_event, { name, directory }) => ({
    appId: createChatProject(name, directory),
  }));
}

function view({ app, chatId }: Awaited<ReturnType<typeof createApp>>) {
  return { app: toLocatedAppView(app), chatId };
}

/** The window has given up what it wanted the app for. */
async function undo(services: AppServices, appId: number): Promise<void> {
  try {
    await deleteApp(services, appId, { allowMissing: true, publishDisposal: false });
  } finally {
    // Published even when the deletion throws, so that queries for apps and chats don't keep
    // showing the state before it.
    queryInvalidationBus.publish([{ family: "apps" }, { family: "chats" }]);
  }
}
