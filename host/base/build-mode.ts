/** How this process runs; test builds handle test-only channels and keep secrets readable. */
export type BuildMode = "production" | "development" | "test";

export function buildMode(env: NodeJS.ProcessEnv = process.env): BuildMode {
  if (env.NODE_ENV === "test" || env.E2E_TEST_BUILD === "true") return "test";
  return env.NODE_ENV === "development" ? "development" : "production";
}
