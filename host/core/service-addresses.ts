import { buildMode } from "#host/base/build-mode.ts";

/** Outside services; a build or the environment says where they are. */
const variables = {
  api: "MORVINT_API_URL",
  /** The start page of the embedded browser; its path "/search" takes the agent's searches. */
  browserHome: "MORVINT_BROWSER_HOME_URL",
  documentation: "MORVINT_DOCS_URL",
  gateway: "MORVINT_GATEWAY_URL",
  gitHub: "MORVINT_GITHUB_URL",
  gitHubApi: "MORVINT_GITHUB_API_URL",
  gitHubGit: "MORVINT_GITHUB_GIT_URL",
  googleAccounts: "MORVINT_GOOGLE_ACCOUNTS_URL",
  googleApi: "MORVINT_GOOGLE_API_URL",
  googleOAuth: "MORVINT_GOOGLE_OAUTH_URL",
  /** Holds "{service}" in place of the name of each server. */
  googleWorkspaceMcp: "MORVINT_GOOGLE_WORKSPACE_MCP_URL",
  helpChat: "MORVINT_HELP_CHAT_URL",
  /** The control plane and the relay for phones. */
  mobileCloud: "MORVINT_CLOUD_URL",
  neonApi: "MORVINT_NEON_API_URL",
  neonSql: "MORVINT_NEON_SQL_URL",
  nodeDownloads: "MORVINT_NODE_DOWNLOADS_URL",
  nodeMirror: "MORVINT_NODE_MIRROR_URL",
  oauthRelay: "MORVINT_OAUTH_RELAY_URL",
  supabaseApi: "MORVINT_SUPABASE_API_URL",
  /** Holds "{ref}" in place of the project's reference. */
  supabaseProject: "MORVINT_SUPABASE_PROJECT_URL",
  updates: "MORVINT_UPDATES_URL",
  vercelApi: "MORVINT_VERCEL_API_URL",
  webSearch: "MORVINT_WEB_SEARCH_URL",
  website: "MORVINT_WEBSITE_URL",
} as const;

/** The base address without a slash at its end, or null: then what needs the service is left out. */
export function serviceAddress(
  service: keyof typeof variables,
  env: NodeJS.ProcessEnv = process.env,
): string | null {
  return env[variables[service]]?.trim().replace(/\/+$/, "") || null;
}

/** The origins of the website and of the documentation, whose pages our windows show in frames. */
export function makerSiteOrigins(): string[] {
  return [serviceAddress("website"), serviceAddress("documentation")].flatMap(
    (address) => URL.parse(address ?? "")?.origin ?? [],
  );
}

/** When this is set, custom and local providers go through the gateway too. */
export function engineUrlOverride(): string | undefined {
  return process.env.VELKRIN_STUDIO_ENGINE_URL?.trim().replace(/\/+$/, "") || undefined;
}

/** The maker's gateway for models and cloud sandboxes, or null when this installation has none. */
export function engineBaseUrl(): string | null {
  return engineUrlOverride() ?? serviceAddress("gateway");
}

/** GitHub's website, its REST API, and the base of its git remotes. A test build never reaches it. */
export function gitHubAddresses(): { web: string; api: string; git: string } {
  const fake =
    buildMode() === "test" && `http://127.0.0.1:${process.env.FAKE_LLM_PORT || 3500}/github`;
  const web = serviceAddress("gitHub") ?? (fake || "https://github.com");
  return {
    web,
    api: serviceAddress("gitHubApi") ?? (fake ? `${fake}/api` : "https://api.github.com"),
    git: serviceAddress("gitHubGit") ?? (fake ? `${fake}/git` : web),
  };
}

/** A test build never reaches Vercel. */
export function vercelApiBaseUrl(): string {
  const fake =
    buildMode() === "test" && `http://127.0.0.1:${process.env.FAKE_LLM_PORT || 3500}/vercel/api`;
  return serviceAddress("vercelApi") ?? (fake || "https://api.vercel.com");
}

export function googleAddresses() {
  const api = serviceAddress("googleApi") ?? "https://www.googleapis.com";
  return {
    authorization: `${serviceAddress("googleAccounts") ?? "https://accounts.google.com"}/o/oauth2/v2/auth`,
    token: `${serviceAddress("googleOAuth") ?? "https://oauth2.googleapis.com"}/token`,
    drive: `${api}/drive/v3`,
    driveUpload: `${api}/upload/drive/v3`,
  };
}
