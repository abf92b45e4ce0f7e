/** How this process runs; test builds handle test-only channels and keep secrets readable. */
export type BuildMode = "production" | "development" | "test";

export function buildMode(env: NodeJS.ProcessEnv = process.env): BuildMode {
  if (env.NODE_ENV === "test" || env.E2E_TEST_BUILD === "true") return "test";
  return env.NODE_ENV === "development" ? "development" : "production";
}

/** A variable by which tests replace something; any other build ignores it. */
export function testVariable(name: string): string | undefined {
  return (buildMode() === "test" && process.env[name]) || undefined;
}

/** In this build outside services are not asked: their clients return fixed values. */
export function isEndToEndBuild(): boolean {
  return process.env.E2E_TEST_BUILD === "true";
}
