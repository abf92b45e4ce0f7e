import { expect, test } from "vitest";
import { importsOf, productFiles, sourceOf } from "./imports.ts";

/** What is dangerous has one way in. Only these files, or files of these folders, may import it. */
const doors: Record<string, string[]> = {
  "libpg-query": ["host/cloud/sql/"],
  // A model's SQL reaches a database only where it has been judged.
  "host/cloud/neon/sql.ts": ["host/cloud/", "host/chat/applier/run-sql.ts"],
  "host/cloud/supabase/sql.ts": ["host/cloud/", "host/chat/applier/run-sql.ts"],
};

test("nobody goes round a door", () => {
  const intruders = productFiles.flatMap((file) =>
    importsOf(file)
      .filter((name) => doors[name]?.every((allowed) => !file.startsWith(allowed)))
      .map((name) => `${file} -> ${name}`),
  );
  expect(intruders).toEqual([]);
});

/** The values that a file imports from these modules; "*" for all of a module. */
const namesFrom = (file: string, modules: RegExp) =>
  Array.from(
    sourceOf(file).matchAll(/\bimport(?! type)(?: \{([^}]*)\}[^"]*|[^{"]*)"([^"]+)"/g),
    ([, names = "*", from = ""]) => (modules.test(from) ? names.split(",") : []),
  )
    .flat()
    .map((name) => name.trim())
    .filter((name) => name && !name.startsWith("type "));

test("only host/base/project-folder.ts opens and changes the files of projects", () => {
  const others = [
    // The application's own files and those of the system.
    "host/base/",
    "host/core/",
    "host/desktop/",
    "host/main/",
    "host/relay/",
    "host/agent/code-index/symbol-store.ts",
    "host/agent/type-checks/stand-in-config.ts",
    "host/apps/ai-rules.ts",
    "host/apps/maintenance/old-changes.ts",
    "host/apps/maintenance/old-snapshots.ts",
    "host/apps/upgrades/component-tagger.ts",
    "host/chat/prompts/text.ts",
    "host/chat/stream/unfinished-answers.ts",
    "host/git/ignore-rules.ts",
    "host/git/libcurl-shim.ts",
    "host/git/own-hooks.ts",
    "host/git/repo-config.ts",
    "host/office/media/thumbnails/",
    "host/office/skills/",
    "host/runner/node/",
    "host/runner/pnpm/ask-for-version.ts",
    "host/runner/pnpm/managed-major.ts",
    "host/runner/pnpm/managed-pnpm.ts",
    "host/runner/requests/managed-node.ts",
    "host/versions/actor/checkpoints.ts",
    // In processes of their own, which may be ended at any time.
    "host/agent/code-explorer/worker/",
    "host/cloud/supabase/dependency-analysis/",
    // What keeps, copies, moves or removes whole entries as they are, links among them.
    "host/apps/changes/",
    "host/apps/files/copy-tree.ts",
    "host/apps/files/transfer.ts",
    "host/apps/folders/",
    "host/apps/requests/symlinks.ts",
    "host/apps/templates/",
    "host/git/empty-folders.ts",
    "host/git/inspection/diff.ts",
    "host/git/locks.ts",
    "host/office/media/changes.ts",
  ];
  // These only look: at names, times and sizes. Folders harm nobody.
  const harmless =
    /^((access|exists|lstat|mkdir|mkdtemp|readdir|readlink|realpath|stat|statfs|watch)(Sync)?|constants|isUnfinishedWrite)$/;
  const modules = /^(node:)?fs(\/promises)?$|\/(write-whole-file|rename)\.ts$/;
  const intruders = productFiles
    .filter((file) => file.startsWith("host/") && !others.some((place) => file.startsWith(place)))
    .flatMap((file) =>
      namesFrom(file, modules)
        .filter((name) => !harmless.test(name))
        .map((name) => `${file}: ${name}`),
    );
  expect(intruders).toEqual([]);
});

test("each place is known that reads or writes files with their secrets where a model takes part", () => {
  const whole = /^(openFileWithinRoot|(read|write)Project(File|Text)(Sync)?|readFileToOpen)$/;
  const found = productFiles.filter(
    (file) =>
      /^host\/(agent|chat)\//.test(file) &&
      namesFrom(file, /\/(project-folder|bounded-reader)\.ts$/).some((name) => whole.test(name)),
  );
  // Others read by `readTextForModel` and its like, and write by `editText` and
  // `writeModelText`: a text that a model was shown lacks the secrets of the file.
  expect(found.toSorted()).toEqual([
    "host/agent/code-index/symbol-index.ts",
    "host/agent/missions/guard-ledger.ts",
    "host/agent/missions/ledger.ts",
    "host/agent/sandbox/host-calls.ts",
    "host/agent/sub-agents/opencode/mask-results.ts",
    "host/agent/tools/app/read-logs.ts",
    "host/agent/tools/files/edit-text.ts",
    "host/agent/tools/files/office-search.ts",
    "host/agent/tools/office/office-files.ts",
    "host/agent/tools/own-preview.ts",
    "host/agent/type-checks/preconditions.ts",
    "host/chat/applier/change-files.ts",
    "host/chat/applier/copy-file.ts",
    "host/chat/applier/dry-run.ts",
    "host/chat/applier/write-text.ts",
    "host/chat/codebase/extract-codebase.ts",
    "host/chat/compaction/transcript.ts",
    "host/chat/plans/plan-file.ts",
    "host/chat/stream/input/presentation.ts",
  ]);
});

test("an agent's tools reach no address but by the ways that are closed to this machine's network", () => {
  const requests = (file: string) =>
    /\b(fetch|createView)\(/.test(sourceOf(file)) ||
    namesFrom(file, /^node:https?$/).some((name) => /^(get|request)\b/.test(name));
  const found = productFiles.filter((file) => file.startsWith("host/agent/") && requests(file));
  expect(found.toSorted()).toEqual([
    // Each page that the browser loads asks `mayLoad`.
    "host/agent/browser/embedded/sessions.ts",
    "host/agent/browser/subsystem.ts",
    // The address of the catalog is the application's own.
    "host/agent/mcp/catalog/remote-catalog.ts",
    "host/agent/tools/public-page.ts",
  ]);
});

/** What needs a thought in every place that does it. Add a new one here once it does as is said. */
const places: Record<string, { code: RegExp; files: string[] }> = {
  // What a page, a file or a server has written goes in through `quoteOutsideText`, and what a model
  // has written through `withoutAppMentions`.
  "sends a prompt in the user's name": {
    code: /\bstreamMessage\b/,
    files: [
      "ui/composer/chat/use-submit-chat-message.ts",
      "ui/composer/home/use-home-submit.ts",
      "ui/preview/plan/use-plan-comments.ts",
      "ui/preview/security/use-security-fixes.ts",
      "ui/preview/security/use-security-review.ts",
      "ui/recorded-tests/assertions/use-decision.ts",
      "ui/recorded-tests/use-agent-request.tsx",
      "ui/shared/chat-actions/chat-action-button.tsx",
      "ui/shared/chat-actions/use-summarize-to-new-chat.ts",
      "ui/shared/chat-stream/use-chat-stream.ts",
      "ui/shared/first-prompt/use-ports.ts",
      "ui/shared/use-fix-request.tsx",
      "ui/transcript/cards/blueprint/use-approval.ts",
      "ui/transcript/cards/progress-cards.tsx",
      "ui/transcript/last-turn/use-last-turn.ts",
    ],
  },
  // In the folder of a project, a program obeys what lies there: `inProject` decides whether it may.
  "starts a program in a folder without asking": {
    code: /^(?![^]*\binProject\()(?=[^]*\bcwd\b)[^]*(?<!toolchain\.)\b(startProcess|spawnBuffered|run(CommandForOutput|LoggedCommand|StreamingCommand|PtyCommand)|spawnPty|spawn|execFile|fork)\(/,
    files: [
      // The user has approved the command.
      "host/agent/tools/app/execute-command.ts",
      // With a compiler that may run.
      "host/agent/type-checks/run-type-check.ts",
      // The search obeys nothing there.
      "host/apps/text-search.ts",
      "host/apps/upgrades/toolchain.ts",
      "host/base/processes.ts",
      "host/base/spawn-buffered.ts",
      "host/desktop/browser/app-window.ts",
      // Leaves out what a repository names.
      "host/git/run.ts",
      "host/recorded-tests/toolchain/streaming-command.ts",
      "host/relay/engine/terminals.ts",
      "host/runner/pnpm/managed-pnpm.ts",
      "host/runner/pnpm/self-heal.ts",
      "host/runner/processes/pty.ts",
      "host/runner/processes/run-command-for-output.ts",
      "host/runner/processes/run-pty-command.ts",
      "host/runner/servers/docker.ts",
      // The user's own terminal.
      "host/runner/terminal/session-manager.ts",
    ],
  },
  // A project brings the patterns, and Node would compare some for hours: `globToRegExp` never does.
  "compares names with a pattern as Node does": {
    code: /\bmatchesGlob\b/,
    // Jest has signs that only Node knows. There, the braces are gone before, and the name is short.
    files: ["host/recorded-tests/toolchain/unit-tests.ts"],
  },
  // `gitPush` publishes only what the user has seen, wherever the settings of the project would lead.
  "pushes versions to a server": {
    code: /\/run\.ts"[^]*\["push",/,
    files: ["host/git/publish.ts"],
  },
  // The user sees all of it, by `WholeText` or `revealAll`.
  "lets the user approve something": {
    code: /\bipcClient\.\w+\.approve|userInput\.respond\b|\bcreateServer\.mutate/,
    files: [
      "ui/composer/proposals/use-proposal.ts",
      "ui/settings/mobile-host/paired-devices.tsx",
      "ui/settings/plugins/add-plugin-dialog.tsx",
      "ui/shared/user-input/mission-approval.tsx",
      "ui/shared/user-input/request-store.ts",
      "ui/transcript/cards/blueprint/use-approval.ts",
    ],
  },
  // Every user of the machine can connect, so it asks for a secret. `createUserServer` hears only ours.
  "accepts connections": {
    code: /\bcreateServer\(/,
    files: [
      "host/agent/browser/tessorin/bridge.ts",
      "host/base/user-server.ts",
      // Has one script for everybody, and takes nothing.
      "host/desktop/app-data.ts",
      "host/desktop/instance-lock.ts",
      "host/desktop/server/page-server.ts",
    ],
  },
};

test.each(Object.entries(places))("each place that %s is known", (_, { code, files }) => {
  const found = productFiles.filter((file) => code.test(sourceOf(file)));
  expect(found.toSorted()).toEqual(files);
});
