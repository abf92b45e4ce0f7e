import type { QueryKey } from "@tanstack/react-query";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { queryKeys } from "../query-keys.ts";

type Family = QueryInvalidationScope["family"];
type ScopeOf<F extends Family> = Extract<QueryInvalidationScope, { family: F }>;

/** For families that hold something for each app: the keys of one, or of all. */
const ofApp =
  (keys: { all: QueryKey; byApp: (app: { appId: number }) => QueryKey }) =>
  ({ appId }: { appId?: number }): QueryKey[] => [
    appId === undefined ? keys.all : keys.byApp({ appId }),
  ];

const versionsOfApp = ofApp({ all: queryKeys.versions.all, byApp: queryKeys.versions.list });
const { appFiles, tests, contextPaths, appEnvVars, appUpgrades, supabase } = queryKeys;
/** What its files tell: its tests and variables are some, and by them it needs an upgrade or not. */
const filesOfApp = (scope: { appId?: number }) => [
  ...[
    appFiles,
    { all: tests.all, byApp: tests.list },
    contextPaths,
    appEnvVars,
    appUpgrades,
    { all: ["is-capacitor"], byApp: appUpgrades.isCapacitor },
    { all: ["supabase", "legacyAppKey"], byApp: supabase.legacyAppKeyForApp },
  ].flatMap((keys) => ofApp(keys)(scope)),
  // Some views count what a prompt sends of them.
  queryKeys.tokenCount.all,
];

const keysOfFamily: { [F in Family]: (scope: ScopeOf<F>) => QueryKey[] } = {
  apps: () => [queryKeys.apps.all],
  // Any chat can hold the last security review of its app, the last run of a task or a mission, or a
  // searched text.
  chats: () => [
    queryKeys.chats.all,
    queryKeys.securityReview.all,
    queryKeys.tasks.all,
    queryKeys.missions.all,
    queryKeys.apps.allSearches,
  ],
  tasks: () => [queryKeys.tasks.all],
  // The board of all apps shows the tasks of each of them.
  planner: ({ appId }) =>
    appId === undefined
      ? [queryKeys.planner.all]
      : [queryKeys.planner.list({ appId }), queryKeys.planner.list({})],
  missions: () => [queryKeys.missions.all],
  skills: () => [queryKeys.skills.list],
  "app-collections": () => [queryKeys.appCollections.all],
  media: () => [queryKeys.media.all],
  settings: () => [queryKeys.settings.all, queryKeys.agentTools.all],
  prompts: () => [queryKeys.prompts.all],
  themes: () => [queryKeys.customThemes.all, queryKeys.appTheme.all, queryKeys.tokenCount.all],
  "language-models": () => [
    queryKeys.languageModels.providers,
    queryKeys.languageModels.byProviders,
    queryKeys.languageModels.lists,
    // A provider names a variable that may hold its key.
    queryKeys.settings.envVars,
    // A model names the size of its context.
    queryKeys.tokenCount.all,
  ],
  "context-paths": () => [queryKeys.contextPaths.all],
  "token-count": () => [queryKeys.tokenCount.all],
  // Whatever changes an app or its versions may have changed files that are open in an editor.
  app: (scope) => [queryKeys.apps.detail(scope), ...filesOfApp(scope)],
  versions: (scope) => [...versionsOfApp(scope), ...filesOfApp(scope)],
  branches: ofApp(queryKeys.branches),
  problems: ofApp(queryKeys.problems),
  "uncommitted-files": ofApp(queryKeys.uncommittedFiles),
  chat: (scope) => [
    queryKeys.chats.detail(scope),
    queryKeys.proposals.detail(scope),
    queryKeys.agentTasks.forChat(scope),
    queryKeys.tokenCount.all,
    queryKeys.securityReview.all,
  ],
  "provider-status": ({ provider }) => [queryKeys.settings.all, queryKeys[provider].all],
  "mcp-servers": () => [queryKeys.mcp.servers],
  "mcp-catalog": () => [queryKeys.mcp.catalog],
  "mcp-consents": () => [queryKeys.mcp.consents],
  "mcp-tools": () => [queryKeys.mcp.toolsByServer.all],
  "tessorin-bridge": () => [queryKeys.tessorin.status],
  "morvint-bridge": () => [queryKeys.morvint.all],
};

/** What a window has cached of a family that changed in the host. */
export function queryKeysForScope(scope: QueryInvalidationScope): QueryKey[] {
  return (keysOfFamily[scope.family] as (scope: QueryInvalidationScope) => QueryKey[])(scope);
}
