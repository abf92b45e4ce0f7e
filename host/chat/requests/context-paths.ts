/*
 * Reads and stores which paths of an app go into the context of its chats. On reading, each stored
 * entry is returned with the number of files it covers and their estimated tokens. These figures
 * are computed anew for every request and are not stored.
 */
import { contextContracts, type ContextPathEntry } from "#bridge/contracts/context.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { loadApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { parseChatContext } from "../codebase/chat-context.ts";
import { measureCodebase } from "../codebase/extract-codebase.ts";
import { collectCodebaseFiles } from "../codebase/select-files.ts";

export function registerContextPaths(): void {
  registerContractHandler(contextContracts.getContextPaths, async (_event, { appId }) => {
    const app = loadApp(appId);
    if (!app.path) throw new VelkrinStudioError("App path not set", ErrorKind.Precondition);
    const appPath = resolveAppDirectory(app);
    const context = parseChatContext(app.chatContext);
    // With a concurrency of 1, and the three lists awaited in turn, only one measurement of a
    // request runs at a time.
    const measureEach = (entries: ContextPathEntry[]) =>
      mapConcurrently(entries, 1, (entry) => measure(appPath, entry));
    return {
      contextPaths: await measureEach(context.contextPaths),
      smartContextAutoIncludes: await measureEach(context.smartContextAutoIncludes),
      excludePaths: await measureEach(context.excludePaths),
    };
  });

  registerContractHandler(contextContracts.setContextPaths, (_event, { appId, chatContext }) => {
    updateApp(appId, { chatContext });
  });
}

/**
 * Measures an entry as if it were the only context path, even one from the exclude list. A file
 * that two entries match therefore counts in both, and the figures can't simply be added up.
 */
async function measure(appPath: string, entry: ContextPathEntry) {
  const chatContext = { contextPaths: [entry], smartContextAutoIncludes: [] };
  const files = await collectCodebaseFiles(appPath, chatContext);
  return {
    ...entry,
    files: files.filter(({ isIncluded }) => isIncluded).length,
    tokens: await measureCodebase(appPath, chatContext),
  };
}
