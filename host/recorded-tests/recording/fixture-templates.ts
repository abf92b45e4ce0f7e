/*
 * Holds the source text of the sign-in helpers that are written into users' projects. The texts
 * are compared whole with files on disk, so changing a character here makes helpers written
 * earlier count as the user's own, and they are no longer replaced. Both variants read their
 * credentials from environment variables and throw if these are missing. The Supabase one must run
 * before the page is opened: its init script stores the session ahead of the app's own scripts. A
 * host whose first label is `abc` gives the storage key `sb-abc-auth-token`.
 */
import type { TestAuthMode } from "#bridge/shared/recorder/records.ts";

/**
 * Without "none", the record below must hold a text for each remaining mode, and can be indexed
 * without a check.
 */
export type FixtureMode = Exclude<TestAuthMode, "none">;

/**
 * Filled in when this module loads, unlike the escaped `\${...}` parts of the templates, which
 * stay in the written file and are evaluated when the test runs.
 */
const provisionHint =
  "Run this test from VelkrinStudio's Tests panel so an isolated user is provisioned.";

/**
 * The mode in the first line marks which variant was written. It is part of the compared text.
 */
const head = (mode: FixtureMode) => `// velkrin-studio-generated-fixture: ${mode}
import { expect, type Page } from "@playwright/test";
`;

/** The text of `signIn` for each way of signing in. A file that differs from both is the user's. */
export const authFixtures: Record<FixtureMode, string> = {
  "neon-better-auth": `${head("neon-better-auth")}
// Signs in the isolated test user of this run through the app's own Better Auth route.
export async function signIn(page: Page): Promise<void> {
  const email = process.env.VELKRIN_STUDIO_TEST_USER_EMAIL;
  const password = process.env.VELKRIN_STUDIO_TEST_USER_PASSWORD;
  if (!email || !password) {
    throw new Error(
      "VELKRIN_STUDIO_TEST_USER_EMAIL / VELKRIN_STUDIO_TEST_USER_PASSWORD are not set. ${provisionHint}",
    );
  }
  const { origin } = new URL(process.env.VELKRIN_STUDIO_TEST_BASE_URL ?? "http://localhost:32100");
  // page.request shares the browser's cookies. No page is open yet, so the headers that the
  // app's request-forgery check asks for are set by hand.
  const response = await page.request.post(\`\${origin}/api/auth/sign-in/email\`, {
    headers: { origin, referer: \`\${origin}/\` },
    data: { email, password },
  });
  expect(response.ok(), \`Better Auth sign-in failed (\${response.status()})\`).toBe(true);
}
`,

  "supabase-password": `${head("supabase-password")}
// Signs in the isolated test user of this run with Supabase's password grant, and stores the
// session where the app's Supabase client looks for it.
export async function signIn(page: Page): Promise<void> {
  const url = process.env.VELKRIN_STUDIO_TEST_SUPABASE_URL;
  const anonKey = process.env.VELKRIN_STUDIO_TEST_SUPABASE_ANON_KEY;
  const email = process.env.VELKRIN_STUDIO_TEST_USER_EMAIL;
  const password = process.env.VELKRIN_STUDIO_TEST_USER_PASSWORD;
  if (!url || !anonKey || !email || !password) {
    throw new Error(
      "Supabase test credentials are not set. ${provisionHint}",
    );
  }
  const response = await page.request.post(\`\${url}/auth/v1/token?grant_type=password\`, {
    headers: { apikey: anonKey, "Content-Type": "application/json" },
    data: { email, password },
  });
  expect(response.ok(), \`Supabase sign-in failed (\${response.status()})\`).toBe(true);
  const projectRef = new URL(url).hostname.split(".")[0];
  await page.context().addInitScript(({ key, session }) => localStorage.setItem(key, session), {
    key: \`sb-\${projectRef}-auth-token\`,
    session: JSON.stringify(await response.json()),
  });
}
`,
};
