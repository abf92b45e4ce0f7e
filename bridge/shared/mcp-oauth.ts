export const DEFAULT_MCP_OAUTH_CALLBACK_PORT = 53_682;

/** Where an authorization server sends the browser once the user has signed in. */
export const mcpOAuthRedirectUri = (port: number | string) => `http://localhost:${port}/callback`;
