/*
 * Handles a window's request to install packages that an answer proposed. The request names only
 * the chat and the packages, so the handler finds the message by its content and passes its id on
 * with the app's. An unknown chat or an unmatched tag ends in a NotFound error before anything is
 * installed.
 */
import { eq } from "drizzle-orm";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { chats, db } from "#host/core/database/index.ts";
import { applyAddDependencyTag, hasDependencyTag } from "../applier/install-dependencies.ts";
import { messagesOf } from "../records/load-messages.ts";

/** Installs the packages of an answer's tag on demand. */
export function registerAddDependency(): void {
  registerContractHandler(miscContracts.addDependency, async (_event, { chatId, packages }) => {
    const notFound = (what: string) =>
      new VelkrinStudioError(`${what} not found`, ErrorKind.NotFound);
    const chat = db.query.chats
      .findFirst({ where: eq(chats.id, chatId), with: { app: true } })
      .sync();
    if (!chat) throw notFound(`Chat ${chatId}`);
    // Messages come oldest first, so the search from the end picks the newest one with this tag.
    const message = messagesOf(chatId).findLast(({ content }) =>
      hasDependencyTag(content, packages),
    );
    if (!message) throw notFound(`Message with packages ${packages.join(", ")}`);
    await applyAddDependencyTag({ packages, messageId: message.id, appId: chat.app.id });
  });
}
