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

/** What needs a thought in every place that does it. Add a new one here once it does as is said. */
const places: Record<string, { code: RegExp; files: string[] }> = {
  // What a page, a file or a server has written goes in through `quoteOutsideText`.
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
  // The user sees all of it, by `WholeText` or `revealAll`.
  "lets the user approve something": {
    code: /\bipcClient\.\w+\.approve|userInput\.respond\b|\bcreateServer\.mutate/,
    files: [
      "ui/automation/missions/milestones-panel.tsx",
      "ui/composer/proposals/use-proposal.ts",
      "ui/settings/mobile-host/paired-devices.tsx",
      "ui/settings/plugins/add-plugin-dialog.tsx",
      "ui/shared/user-input/request-store.ts",
      "ui/transcript/cards/blueprint/use-approval.ts",
    ],
  },
  // Every user of the machine can connect, so it asks for a secret, or looks at who does.
  "accepts connections": {
    code: /\bcreateServer\(/,
    files: [
      "host/agent/browser/tessorin/bridge.ts",
      "host/agent/mcp/oauth/loopback.ts",
      "host/cloud/drive/callback-server.ts",
      "host/desktop/instance-lock.ts",
      "host/desktop/server/page-server.ts",
      "host/relay/browser-login.ts",
      "worker/preview-proxy/server.ts",
    ],
  },
};

test.each(Object.entries(places))("each place that %s is known", (_, { code, files }) => {
  const found = productFiles.filter((file) => code.test(sourceOf(file)));
  expect(found.toSorted()).toEqual(files);
});
