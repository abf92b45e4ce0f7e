interface ClientCredentials {
  client_id: string;
  client_secret?: string;
  token_endpoint_auth_method?: string;
}

/** Adds the client's credentials to a token request, in a way that the server supports. */
export function authenticateClient(
  client: ClientCredentials,
  supportedMethods: readonly string[],
  headers: Headers,
  params: URLSearchParams,
): void {
  const { client_id: id, client_secret: secret } = client;
  const method = chooseMethod(client, supportedMethods);
  if (secret && method === "client_secret_basic") {
    const pair = `${formEncodeClientCredential(id)}:${formEncodeClientCredential(secret)}`;
    headers.set("Authorization", `Basic ${btoa(pair)}`);
    return;
  }
  params.set("client_id", id);
  if (secret && method === "client_secret_post") params.set("client_secret", secret);
}

/** The method counts only for a client that has a secret. */
function chooseMethod(client: ClientCredentials, supported: readonly string[]): string {
  const usable = ["client_secret_basic", "client_secret_post", "none"];
  const method =
    supported.length === 0
      ? client.token_endpoint_auth_method
      : usable.find((name) => supported.includes(name));
  return method ?? "client_secret_basic";
}

/** As RFC 6749, appendix B, asks. */
function formEncodeClientCredential(text: string): string {
  return encodeURIComponent(text)
    .replaceAll(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
    .replaceAll("%20", "+");
}
