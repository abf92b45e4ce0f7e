import { randomBytes } from "node:crypto";

/** For a throwaway user. The domain is reserved, so no mail to it reaches anybody. */
export function newTestCredentials(appId: number): { email: string; password: string } {
  return {
    email: `velkrin-studio-test+${appId}-${Date.now()}@velkrin-studio.test`,
    password: randomBytes(24).toString("base64url"),
  };
}
