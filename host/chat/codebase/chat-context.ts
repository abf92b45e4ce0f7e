import { type AppChatContext, appChatContextSchema } from "#bridge/contracts/context.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("context_paths_utils");

/** Reads an app's stored globs; what does not fit the schema counts as none. */
export function parseChatContext(stored: unknown): Required<AppChatContext> {
  const parsed = stored ? appChatContextSchema.safeParse(stored) : undefined;
  if (parsed?.error) logger.warn("Invalid contextPaths data:", parsed.error.message);
  const {
    contextPaths = [],
    smartContextAutoIncludes = [],
    excludePaths = [],
  } = parsed?.data ?? {};
  return { contextPaths, smartContextAutoIncludes, excludePaths };
}
