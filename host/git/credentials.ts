export const gitHubWebOrigin = "https://github.com";

/**
 * Lets one run reach GitHub with the user's token. The environment is the only way by which a token
 * goes to git: addresses and arguments are kept in files and shown in process lists.
 */
export function gitAuthEnv(token?: string): Record<string, string> {
  // The empty helper switches off every configured one, which might ask or store.
  const config = [["credential.helper", ""]];
  if (token) {
    const login = Buffer.from(`${token}:x-oauth-basic`).toString("base64");
    config.push([`http.${gitHubWebOrigin}/.extraheader`, `Authorization: Basic ${login}`]);
  }
  return {
    GIT_TERMINAL_PROMPT: "0",
    GIT_CONFIG_COUNT: String(config.length),
    ...Object.fromEntries(
      config.flatMap(([key = "", value = ""], n) => [
        [`GIT_CONFIG_KEY_${n}`, key],
        [`GIT_CONFIG_VALUE_${n}`, value],
      ]),
    ),
  };
}
