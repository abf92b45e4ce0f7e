import { expect, test } from "vitest";
import { importsOf, productFiles, sourceOf } from "./imports.ts";

/** What is dangerous has one way in. Only these files, or files of these folders, may import it. */
const doors: Record<string, string[]> = {
  "libpg-query": ["host/cloud/sql/"],
  // A model's SQL reaches a database only where it has been judged.
  "host/cloud/neon/sql.ts": ["host/cloud/", "host/chat/applier/run-sql.ts"],
  "host/cloud/supabase/sql.ts": ["host/cloud/", "host/chat/applier/run-sql.ts"],
};

/**
 * These send prompts in the user's name. What a page, a file or a server has written goes into one
 * through `quoteOutsideText`, or through `useFixRequest`, which does it.
 */
const promptSenders = [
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
];

test("every place that sends a prompt is known", () => {
  const found = productFiles.filter((file) => /\bstreamMessage\b/.test(sourceOf(file)));
  expect(found.toSorted()).toEqual(promptSenders);
});

test("nobody goes round a door", () => {
  const intruders = productFiles.flatMap((file) =>
    importsOf(file)
      .filter((name) => doors[name]?.every((allowed) => !file.startsWith(allowed)))
      .map((name) => `${file} -> ${name}`),
  );
  expect(intruders).toEqual([]);
});
