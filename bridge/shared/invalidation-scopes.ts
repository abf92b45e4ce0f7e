import { z } from "zod";

const id = z.number().int().positive();
const bare = <const F extends string>(family: F) => z.object({ family: z.literal(family) });
const ofApp = <const F extends string>(family: F) =>
  z.object({ family: z.literal(family), appId: id.optional() });

/** One family of cached data that windows have to fetch again. */
export const queryInvalidationScopeSchema = z.discriminatedUnion("family", [
  bare("apps"),
  bare("chats"),
  bare("tasks"),
  ofApp("planner"),
  z.object({ family: z.literal("missions"), projectId: id.nullable().optional() }),
  bare("skills"),
  bare("app-collections"),
  bare("media"),
  bare("settings"),
  bare("prompts"),
  bare("themes"),
  bare("language-models"),
  bare("context-paths"),
  bare("token-count"),
  z.object({ family: z.literal("app"), appId: id }),
  ofApp("versions"),
  ofApp("branches"),
  ofApp("problems"),
  ofApp("uncommitted-files"),
  z.object({ family: z.literal("chat"), chatId: id }),
  z.object({
    family: z.literal("provider-status"),
    provider: z.enum(["github", "supabase", "neon"]),
  }),
  bare("mcp-servers"),
  bare("mcp-catalog"),
  bare("mcp-consents"),
  z.object({ family: z.literal("mcp-tools"), serverId: id.optional() }),
  bare("tessorin-bridge"),
  bare("morvint-bridge"),
]);
export type QueryInvalidationScope = z.infer<typeof queryInvalidationScopeSchema>;

/** Scopes with one key count as the same. */
export function invalidationScopeKey(scope: QueryInvalidationScope): string {
  switch (scope.family) {
    case "app":
    case "planner":
    case "versions":
    case "branches":
    case "problems":
    case "uncommitted-files":
      return `${scope.family}:${scope.appId ?? "*"}`;
    case "chat":
      return `chat:${scope.chatId}`;
    case "provider-status":
      return `provider-status:${scope.provider}`;
    case "mcp-tools":
      return `mcp-tools:${scope.serverId ?? "*"}`;
    default:
      return scope.family;
  }
}

/** The coarse scope that covers every scope of its key, for windows that missed too much. */
export function compactRecoveryScope(scope: QueryInvalidationScope): QueryInvalidationScope {
  switch (scope.family) {
    case "app":
      return { family: "apps" };
    case "chat":
      return { family: "chats" };
    case "versions":
    case "branches":
    case "problems":
    case "uncommitted-files":
    case "mcp-tools":
      return { family: scope.family };
    default:
      return scope;
  }
}

/** One scope a key: at the place of the key's first occurrence, with the fields of its last. */
export function dedupeScopes(scopes: readonly QueryInvalidationScope[]): QueryInvalidationScope[] {
  return [...new Map(scopes.map((scope) => [invalidationScopeKey(scope), scope])).values()];
}

/** One announcement of the host; epochs count up by one, so a window notices what it missed. */
export const queryInvalidationBatchSchema = z.object({
  epoch: id,
  scopes: z.array(queryInvalidationScopeSchema).min(1),
  /** The window whose request caused the batch, and what that window updates by itself. */
  originWindowSessionId: z.uuid().optional(),
  originHandledScopes: z.array(queryInvalidationScopeSchema).optional(),
});
export type QueryInvalidationBatch = z.infer<typeof queryInvalidationBatchSchema>;

export const queryInvalidationMessageSchema = z.object({
  invalidations: z.array(queryInvalidationBatchSchema).min(1),
  /** Covers everything ever announced, for a window that finds a gap. */
  recoveryScopes: z.array(queryInvalidationScopeSchema),
});
export type QueryInvalidationMessage = z.infer<typeof queryInvalidationMessageSchema>;
