import { createEmulator, type Emulator } from "emulate";
import { forward, type LocalService } from "./server.ts";

export const vercelToken = "vercel-secret-token";

/**
 * Vercel, played by an emulator that others wrote. Added here are what it lacks: the check of the
 * token, the token's default team, a new project's domain, and two older forms of responses.
 */
export class VercelService implements LocalService {
  readonly path = "/vercel/api";
  /** Not the first team that Vercel lists. */
  defaultTeam = { id: "", slug: "" };
  #emulator!: Emulator;

  async start(): Promise<void> {
    const seed = {
      tokens: { [vercelToken]: { login: "ann" } },
      vercel: { users: [{ username: "ann" }], teams: [{ slug: "studio" }, { slug: "agency" }] },
    };
    this.#emulator = await createEmulator({ service: "vercel", port: 0, seed });
    const { teams } = await this.call<{ teams: { id: string; slug: string }[] }>("/v2/teams");
    this.defaultTeam = teams.at(-1) ?? this.defaultTeam;
  }

  stop = () => this.#emulator.close();

  env(url: string) {
    return { MORVINT_VERCEL_API_URL: url };
  }

  async respond(request: Request, path: string): Promise<Response> {
    if (request.headers.get("authorization") !== `Bearer ${vercelToken}`)
      return Response.json(
        { error: { code: "forbidden", message: "Not authorized" } },
        { status: 403 },
      );
    const url = new URL(request.url);
    if (!url.searchParams.has("teamId")) url.searchParams.set("teamId", this.defaultTeam.id);
    const emulatedPath = path === "/v9/projects" ? "/v10/projects" : path;
    const response = await forward(new Request(url, request), this.#emulator.url + emulatedPath);
    if (!response.ok) return response;

    if (path.startsWith("/v2/teams/"))
      return Response.json(((await response.json()) as { team: unknown }).team);
    if (path === "/v11/projects") {
      const { id, name } = (await response.clone().json()) as { id: string; name: string };
      await this.call(`/v10/projects/${id}/domains`, { name: `${name}.vercel.app` });
    }
    return response;
  }

  /** A request of the user's own, in the default team: a GET, or with a body a POST. */
  async call<T>(path: string, body?: object): Promise<T> {
    const url = new URL(this.#emulator.url + path);
    if (this.defaultTeam.id) url.searchParams.set("teamId", this.defaultTeam.id);
    const response = await fetch(url, {
      headers: { authorization: `Bearer ${vercelToken}`, "content-type": "application/json" },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
    });
    return (await response.json()) as T;
  }
}
