import { gitHubAddresses } from "#host/core/service-addresses.ts";

/** A run gives up when the server sends nothing for this long: it holds the repository meanwhile. */
const stallSeconds = 60;

/**
 * Lets one run reach GitHub with the user's token. The environment is the only way by which a token
 * goes to git: addresses and arguments are kept in files and shown in process lists.
 */
export function gitAuthEnv(
  token?: string,
  settings: readonly [key: string, value: string][] = [],
): Record<string, string> {
  const config = [
    ...settings,
    // The empty helper switches off every configured one, which might ask or store.
    ["credential.helper", ""],
    ["http.lowSpeedLimit", "1"],
    ["http.lowSpeedTime", String(stallSeconds)],
  ];
  if (token) {
    const login = Buffer.from(`${token}:x-oauth-basic`).toString("base64");
    config.push([`http.${gitHubAddresses().git}/.extraheader`, `Authorization: Basic ${login}`]);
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
