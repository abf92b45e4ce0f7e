/** The operations that may take minutes, in words for those who wait for them. */
const longOperations: Partial<Record<string, string>> = {
  "run-agent-command": "a command of the agent",
  "call-mcp-tool": "a call to a plugin",
  "run-sql": "the SQL of an answer",
  "install-packages": "the installation of packages",
  "app-runtime:install": "the installation of packages",
  "app-runtime:start": "the start of its server",
  "app-runtime:restart": "the restart of its server",
  "create Neon project": "the creation of its database",
  "set Neon project": "the connection of its database",
  "upgrade-app": "an upgrade",
  "create-migration-file": "the creation of a migration file",
  "sync-capacitor": "the build of its mobile apps",
  "run-app-tests": "its tests",
  "start-recording": "the recording of a test",
  "git:commit": "a commit",
  "github:push": "a sync with GitHub",
  "github:pull": "a sync with GitHub",
  "github:fetch": "a sync with GitHub",
  "github:rebase": "a sync with GitHub",
  "github:connect-repo": "a sync with GitHub",
};

/** Nobody looks at these, so nobody is told when they wait. */
const unattended = new Set(["garbage-collect-app-runtime", "save-app-screenshot"]);

export const describeLongOperation = (operation: string) => longOperations[operation];

/** Whether someone must be told that the first operation waits for the other. */
export const needsNotice = (operation: string, other: string) =>
  !unattended.has(operation) && !isSecondStart(operation, other);

/** Who opens an app again while its server starts sees in the preview how far that is. */
const isSecondStart = (operation: string, other: string) =>
  operation === "app-runtime:start" && operation === other;

/** Whether the operation ends with the app's server. An installation may never end by itself. */
export const endsWithServer = (operation: string) => operation.startsWith("app-runtime:");
