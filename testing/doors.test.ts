import { expect, test } from "vitest";
import { importsOf, productFiles } from "./imports.ts";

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
